/// What a family is: a recipe whose every number is an expression over its parameters. One set of values for the
/// parameters is a size. Lengths are millimetres, angles degrees; z runs up. A family that sits in a wall has x along
/// the wall from the opening's start, y across it from the middle, and z from the sill; any other stands with its
/// back on y = 0 and its front towards +y, in the middle of x.

export const FORMAT = 'orvane-family';
export const FORMAT_VERSION = 1;

export const PARAM_KINDS = ['length', 'angle', 'number', 'integer', 'yesno', 'pen', 'text', 'material', 'fill'] as const;
export type ParamKind = (typeof PARAM_KINDS)[number];
export type Value = number | string;
export type Values = Readonly<Record<string, Value>>;

export interface Param {
  key: string; // its name in expressions
  kind: ParamKind;
  value: Value; // of a size that says nothing else
  label?: string;
  formula?: string; // a derived parameter, no input
  instance?: true; // each placed element has its own
}

export const SOLID_KINDS = ['box', 'extrude', 'revolve', 'sweep'] as const;
export type SolidKind = (typeof SOLID_KINDS)[number];
export const PLANES = ['xy', 'xz', 'yz'] as const;
export type Plane = (typeof PLANES)[number];
export const DETAIL_LEVELS = ['coarse', 'medium', 'fine'] as const;
export type Detail = (typeof DETAIL_LEVELS)[number];

export type Point3 = [x: string, y: string, z: string];
/// The bulge shapes the edge to the next point: the tangent of a quarter of its arc's angle, positive when the arc runs
/// anticlockwise.
export type ProfilePoint = [u: string, v: string, bulge?: number];

export interface SolidArray {
  count: string;
  dx: string;
  dy: string;
  dz: string;
}
interface SolidHead {
  id: string;
  name?: string;
  visible?: string; // it is there where this isn't 0
  array?: SolidArray;
  style: string; // of STYLES
  material?: string; // id of a project material, or the key of a material parameter
  detail?: Detail; // the roughest level at which it is built
}
export type BoxSolid = SolidHead & { op: 'box'; x0: string; y0: string; z0: string; x1: string; y1: string; z1: string };
export type ExtrudeSolid = SolidHead & { op: 'extrude'; plane: Plane; at: string; profile: ProfilePoint[]; depth: string };
export type RevolveSolid = SolidHead & { op: 'revolve'; plane: Plane; at: string; profile: ProfilePoint[]; axis: [string, string, string, string]; angle: string };
export type SweepSolid = SolidHead & { op: 'sweep'; path: Point3[]; radius: string };
export type Solid = BoxSolid | ExtrudeSolid | RevolveSolid | SweepSolid;

export interface Boolean2 {
  id: string;
  op: 'union' | 'difference';
  a: string; // ids of solids or of Booleans before it
  b: string;
}

export const FILL_KEYS = ['none', 'solid', 'diagonal', 'cross', 'concrete', 'insulation', 'earth'] as const;
export const SYMBOL_KINDS = ['rect', 'line', 'circle', 'arc', 'poly', 'text'] as const;
export type SymbolKind = (typeof SYMBOL_KINDS)[number];
/// The expressions that each kind of symbol part has.
export const SYMBOL_FIELDS = {
  rect: ['x0', 'y0', 'x1', 'y1'],
  line: ['x0', 'y0', 'x1', 'y1'],
  circle: ['cx', 'cy', 'r'],
  arc: ['cx', 'cy', 'r', 'a0', 'a1'],
  poly: [],
  text: ['x', 'y', 'h'],
} as const satisfies Record<SymbolKind, readonly string[]>;
export const SYMBOL_SHARED = ['visible', 'pen', 'zmin', 'zmax', 'rot'] as const;
export type SymbolField = (typeof SYMBOL_SHARED)[number] | 'x0' | 'y0' | 'x1' | 'y1' | 'cx' | 'cy' | 'r' | 'a0' | 'a1' | 'x' | 'y' | 'h';

export type SymbolPart = {
  id: string;
  kind: SymbolKind;
  array?: { count: string; dx: string; dy: string };
  pts?: [string, string][];
  closed?: boolean;
  fill?: string;
  text?: string;
} & Partial<Record<SymbolField, string>>;

export interface PlanSymbol {
  mode: 'symbol' | 'cut'; // the plan shows it, or the cut body
  parts: SymbolPart[];
}

export const AXES = ['x', 'y', 'z'] as const;
export type Axis = (typeof AXES)[number];

/// A handle that drives a parameter.
export interface Hotspot {
  id: string;
  name?: string;
  kind: 'point' | 'edge';
  axis: Axis;
  drives: string;
  at: Point3;
  to?: Point3; // an edge's other end
}

/// Another family inside this one.
export interface Part {
  id: string;
  family: string;
  at: Point3;
  rot?: string; // quarter turns, in degrees
  values?: Record<string, string>; // its parameters as expressions over this family's
}

export const CONNECTOR_DOMAINS = ['pipe', 'duct'] as const;
export const CONNECTOR_DIRS = ['+x', '-x', '+y', '-y', '+z', '-z'] as const;
export interface Connector {
  id: string;
  name?: string;
  domain: (typeof CONNECTOR_DOMAINS)[number];
  system: string;
  x: string;
  y: string;
  z: string;
  dir: (typeof CONNECTOR_DIRS)[number];
  size: string;
  flow: 'in' | 'out' | 'both';
}

export const FAMILY_KINDS = ['door', 'window', 'fixture', 'furniture', 'generic'] as const;
export type FamilyKind = (typeof FAMILY_KINDS)[number];

export interface FamilySize {
  name: string;
  values: Values;
}

export interface FamilyRecipe {
  format: typeof FORMAT;
  version: 1;
  key: string;
  name: string;
  kind: FamilyKind;
  host: 'wall' | 'none';
  base: string; // the built-in door or window that it opens like
  category?: string;
  ifc: { class: string; predefined?: string };
  params: Param[];
  solids: Solid[];
  booleans: Boolean2[];
  symbol?: PlanSymbol;
  hotspots?: Hotspot[];
  parts?: Part[];
  connectors?: Connector[];
  fixture?: string;
  starter?: true;
  revision?: number;
  sizes?: FamilySize[]; // in files only
  uses?: FamilyRecipe[]; // in files only: the families inside it, the deepest first
}

export const LIMITS = {
  value: 1e7, points: 200, params: 100, solids: 200, booleans: 200, hotspots: 40, connectors: 20, parts: 40, name: 80, sizes: 1000, symbols: 200,
  copies: 500, // of one array
  shapes: 2000, // that one size may come to
  depth: 8, // of families inside families
} as const;

/// What an evaluation knows beside the parameters.
export const CONTEXT_NAMES: readonly string[] = ['WallThickness'];
export const KEY_PATTERN = /^[A-Za-z_][A-Za-z0-9_]{0,39}$/;

export interface Style {
  name: string; // text key
  rgb: readonly [number, number, number];
  transparency: number;
}
const style = (key: string, rgb: Style['rgb'], transparency = 0): [string, Style] => [key, { name: `fam.style.${key}`, rgb, transparency }];
export const STYLES: Readonly<Record<string, Style>> = Object.fromEntries([
  style('solid', [0.8, 0.79, 0.76]), style('white', [0.94, 0.94, 0.92]), style('wood', [0.76, 0.6, 0.42]), style('dark', [0.32, 0.3, 0.29]), style('metal', [0.66, 0.69, 0.72]),
  style('glass', [0.62, 0.78, 0.85], 0.6), style('cloth', [0.45, 0.54, 0.6]), style('stone', [0.6, 0.59, 0.57]), style('green', [0.42, 0.56, 0.33]), style('light', [0.98, 0.93, 0.78]),
]);

const WORDS: readonly string[] = ['text', 'material', 'fill'];
export const isWordKind = (kind: ParamKind): boolean => WORDS.includes(kind);

/// One line of text without control characters.
export const cleanText = (value: unknown, length: number): string =>
  typeof value === 'string' || typeof value === 'number' ? [...String(value).replace(/[\u0000-\u001f\u007f]/g, ' ').trim()].slice(0, length).join('') : ''; // eslint-disable-line no-control-regex

const MATERIAL = /^[\w:.-]{1,80}$/;

export function cleanValue(kind: ParamKind, value: unknown): Value {
  if (kind === 'text') return cleanText(value, 120);
  if (kind === 'material') return MATERIAL.test(String(value ?? '').trim()) ? String(value).trim() : '';
  if (kind === 'fill') return FILL_KEYS.find((key) => key === value) ?? 'none';
  const number = typeof value === 'string' && !value.trim() ? NaN : Number(value);
  const held = Number.isFinite(number) && Math.abs(number) <= LIMITS.value;
  if (kind === 'yesno') return Number.isFinite(number) && number !== 0 ? 1 : 0;
  if (kind === 'pen') return held ? Math.min(16, Math.max(1, Math.round(number))) : 1;
  if (!held) return 0;
  return (kind === 'integer' ? Math.round(number) : number) || 0;
}

type WithParams = Pick<FamilyRecipe, 'params'>;
export const inputParams = ({ params }: WithParams): Param[] => params.filter(({ formula }) => formula === undefined);
export const sizeParams = (family: WithParams): Param[] => inputParams(family).filter(({ instance }) => !instance);
export const instanceParams = (family: WithParams): Param[] => inputParams(family).filter(({ instance }) => instance);

function valuesOf(params: readonly Param[], values: Values | null | undefined): Record<string, Value> {
  return Object.fromEntries(
    params.map(({ key, kind, value }) => {
      const given = values && Object.hasOwn(values, key) ? values[key] : undefined;
      const usable = isWordKind(kind) ? given !== undefined : given !== undefined && given !== null && String(given).trim() !== '' && Number.isFinite(Number(given));
      return [key, usable ? cleanValue(kind, given) : value];
    }),
  );
}
export const sizeValues = (family: WithParams, values?: Values | null): Record<string, Value> => valuesOf(sizeParams(family), values);
export const instanceValues = (family: WithParams, values?: Values | null): Record<string, Value> => valuesOf(instanceParams(family), values);
export const fullValues = (family: WithParams, values?: Values | null): Record<string, Value> => valuesOf(inputParams(family), values);

/// Equal for two sets of values when their size values are equal.
export const sizeKey = (family: WithParams, values: Values): string => JSON.stringify(Object.entries(sizeValues(family, values)).sort(([a], [b]) => (a < b ? -1 : 1)));

/// What a size is called that nobody named.
export function defaultSizeName(family: Pick<FamilyRecipe, 'params' | 'name'>, values: Values, fmt: (mm: number) => string = (mm) => String(Math.round(mm))): string {
  const all = sizeValues(family, values);
  const lengths = sizeParams(family).filter(({ kind }) => kind === 'length').map(({ key }) => key);
  const shown = ['Width', 'Height'].every((key) => key in all) ? ['Width', 'Height'] : lengths.slice(0, 3);
  return shown.length ? shown.map((key) => fmt(Number(all[key]))).join(' × ') : family.name;
}

export const paramLabel = ({ label, key }: Param): string => label || key;
