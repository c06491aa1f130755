/// A library item: the one record in which a placeable object, a type, a kit or a data sheet travels
/// between the library, dropped files, drawings and the model. Records come from outside, so the readers
/// here take what they can use and never fail; `validateItem` says what is wrong with one.
///
/// Lengths are millimetres, angles degrees, weights kilograms. An item stands with its back on y = 0 and
/// its body at negative y, x runs to the right, and z up from the floor.

import { sha256 } from '../../base/sha256';
import type { Text } from '../../base/texts';
import MESSAGES from './library-item.texts';

export const FORMAT = 'orvane-library-item';
export const FORMAT_VERSION = 1;

/**
 * The checks in `validateItem` treat these as inclusive: a coordinate of exactly 10,000,000 still
 * passes. `text` is also the length to which `cleanText` cuts by default, so a text cleaned that
 * way cannot be too long for the check.
 */
export const LIMITS = {
  text: 2000, // characters of one field
  coord: 10_000_000, // mm, either way from the insertion point
  triangles: 200_000,
};

export interface LibraryItem {
  format: string;
  format_version: number;
  uuid?: string; // identity at the library service
  version?: number;
  name: string;
  kind: string; // "equipment", "symbol", "door", "window", "type", "kit", "data", "template", ...
  category: string; // "furniture/seating"
  description?: string;
  maker?: string;
  model?: string;
  ifc?: { class?: string; predefined?: string };
  plan: Plan;
  body: Body | null;
  clearances?: unknown[];
  params: ItemParams;
  source_attrs?: Record<string, string>; // attributes of the drawing block it was made from
  ports?: unknown[];
  variants?: { rows?: VariantRow[]; [member: string]: unknown };
  i18n?: Record<string, Translation>;
  license?: Record<string, unknown>;
  provenance?: { sha256?: string; [member: string]: unknown };
  kit?: Kit;
  data?: { format?: string; source?: { title?: string; edition?: string }; [member: string]: unknown };
  template?: Record<string, unknown>;
  type?: Record<string, unknown>;
  family?: unknown; // a recipe, read when it is taken in
}

export interface ItemParams {
  width?: number;
  depth?: number;
  height?: number;
  weight_kg?: number;
  elec?: Record<string, string>;
  plumb?: Record<string, string>;
  remarks?: string;
  [name: string]: unknown;
}

export interface Plan {
  layers: { name: string; color?: PlanColour }[];
  entities: PlanEntity[];
}

/// By layer, a drawing colour index (0: by block), or "#rrggbb".
export type PlanColour = null | number | string;

/**
 * The bulge belongs to the segment that starts at this point. On the last point it matters only
 * when the polyline is closed, where it bends the segment back to the first point.
 */
export type PlanPoint = [x: number, y: number, bulge?: number];

export type PlanEntity = { layer?: string; color?: PlanColour } & (
  | { type: 'line'; x1: number; y1: number; x2: number; y2: number }
  | { type: 'circle'; x: number; y: number; r: number }
  | { type: 'arc'; x: number; y: number; r: number; a0: number; a1: number } // counter-clockwise
  | { type: 'poly'; pts: PlanPoint[]; closed?: boolean }
  | Ellipse
  | { type: 'point'; x: number; y: number }
  | { type: 'text'; x: number; y: number; h: number; rot?: number; value: string }
  | { type: 'hatch'; loops: number[][] } // each x0, y0, x1, y1, ...
);

/**
 * `mx`, `my` is a vector from the centre, and the minor half-axis is that vector turned 90 degrees
 * counter-clockwise and scaled by `ratio`. `t0` and `t1` are degrees of the ellipse's parameter.
 * With `mx` 100, `my` 0 and `ratio` 0.5, a parameter of 90 gives the point 50 above the centre.
 */
export interface Ellipse {
  type: 'ellipse';
  cx: number;
  cy: number;
  mx: number; // the major half-axis
  my: number;
  ratio: number; // minor to major
  t0: number;
  t1: number;
}

/**
 * `x`, `y`, `z` is the corner with the lowest coordinates, not the centre. For an item with its
 * back on y = 0, `y` is therefore minus the depth. A missing `z` means 0, on the floor.
 */
export interface BoxBody {
  type: 'box';
  x: number;
  y: number;
  z?: number;
  w: number;
  d: number;
  h: number;
}
/**
 * `positions` is one flat run of x, y, z. `indices` holds three entries per triangle, and each
 * counts vertices rather than numbers: index 2 refers to positions 6, 7 and 8.
 */
export interface MeshBody {
  type: 'mesh';
  positions: number[];
  indices: number[];
}
export type Body = BoxBody | MeshBody;

/**
 * A missing `body` leaves the item's own body in force, while `body: null` says that the variant
 * has none. `itemAsVariant` depends on that difference, so a copy of a row must not fill in the
 * member.
 */
export interface VariantRow {
  id: string;
  name?: string;
  values?: Record<string, unknown>;
  body?: Body | null;
  footprint?: { x: number; y: number; w: number; d: number };
  ports?: unknown[];
}

export interface Translation {
  name?: string;
  description?: string;
  type?: string;
  params?: Record<string, string>;
}

export interface Kit {
  type: string; // "project-template" or "quick-kit"
  app?: string;
  file?: { format: string; data: string };
  apps?: string[];
  members?: { uuid: string; name?: string }[];
  summary?: string;
  version: string;
  changelog: { version: string; date: string; added: string[] }[];
}

export type XY = [x: number, y: number];

/// The classes by which the library panel's tabs divide items.
export const ITEM_CLASSES = ['symbol', 'type', 'asset'] as const;

// Making and reading records

/// A text as an item keeps it: one line without control characters, trimmed and cut.
export function cleanText(value: unknown, limit = LIMITS.text): string {
  // Each control character becomes a space, so a line break does not join two words. Trimming
  // comes before the cut, so a cut text may still end in a space. Values other than strings and
  // numbers give an empty text.
  if (typeof value !== 'string' && typeof value !== 'number') return '';
  // eslint-disable-next-line no-control-regex
  return String(value).replace(/[\u0000-\u001f\u007f]/g, ' ').trim().slice(0, limit);
}

/**
 * Each call builds new nested objects, so a caller may change the result without touching another
 * item.
 */
export function baseItem(name: unknown): LibraryItem {
  return {
    format: FORMAT,
    format_version: FORMAT_VERSION,
    name: cleanText(name) || 'Unnamed item',
    kind: 'equipment',
    category: 'other/other',
    description: '',
    maker: '',
    model: '',
    ifc: { class: 'IfcFurnishingElement', predefined: 'NOTDEFINED' },
    plan: { layers: [], entities: [] },
    body: null,
    clearances: [],
    params: {},
    source_attrs: {},
  };
}

/// Any record made fit for use: missing members filled, texts cleaned, and geometry that does not pass
/// its checks left out.
export function cleanItem(raw: unknown): LibraryItem {
  const given = isRecord(raw) ? raw : {};
  // The given record is spread over the defaults, so members unknown to this format survive. The
  // name is set once more at the end because the spread would put the uncleaned one back. The copy
  // is shallow: nested objects are still the caller's until they are replaced below.
  const item = { ...baseItem(given.name), ...given, name: cleanText(given.name) || 'Unnamed item' } as LibraryItem;
  item.format = FORMAT;
  item.format_version = FORMAT_VERSION;
  for (const field of ['kind', 'category', 'description', 'maker', 'model'] as const) {
    // A text that is empty after cleaning falls back to its default: "equipment" for the kind,
    // "other/other" for the category, and an empty text for the others.
    item[field] = cleanText(item[field]) || (baseItem('')[field] ?? '');
  }
  // servers may write an empty record as an empty list
  for (const field of ['source_attrs', 'params', 'ifc', 'license', 'provenance'] as const) {
    // Records are copied here, so later changes to `item.params` do not reach the given record. An
    // optional member that is absent stays absent.
    if (field in item) Object.assign(item, { [field]: isRecord(item[field]) ? { ...item[field] } : {} });
  }
  for (const field of ['elec', 'plumb'] as const) {
    if (field in item.params && !isRecord(item.params[field])) item.params[field] = {};
  }
  // Attributes whose value cleans to nothing are dropped. If two keys agree in their first 255
  // characters, the later one with a value wins.
  item.source_attrs = Object.fromEntries(
    Object.entries(item.source_attrs ?? {})
      .map(([key, value]) => [key.slice(0, 255), cleanText(value)])
      .filter(([, value]) => value),
  );
  const plan = isRecord(given.plan) ? given.plan : {};
  // Paths are cut to three parts so that a fault deep inside an element points to the whole
  // element: "plan.entities.3.x1" becomes "plan.entities.3", and "variants.rows.2.body.positions"
  // becomes "variants.rows.2". This has to run before the filters below, because the numbers in
  // the paths are positions in the unfiltered lists.
  const errors = new Set(validateItem(item, { partial: true }).errors.map((error) => error.path.split('.').slice(0, 3).join('.')));
  item.plan = {
    layers: list(plan.layers).filter((layer): layer is Plan['layers'][number] => isRecord(layer) && typeof layer.name === 'string'),
    entities: list(plan.entities).filter((entity, i): entity is PlanEntity => isRecord(entity) && !errors.has(`plan.entities.${i}`)),
  };
  // The path is "body" when the value is no object at all, and starts with "body." when one of its
  // members fails.
  if ([...errors].some((path) => path === 'body' || path.startsWith('body.'))) item.body = null;
  if (isRecord(item.variants)) {
    // A row with a faulty body or footprint goes as a whole. Rows without a text id may remain
    // here; `variantList` passes over them when reading.
    const rows = list(item.variants.rows).filter((_, i) => !errors.has(`variants.rows.${i}`));
    item.variants = { ...item.variants, rows: rows as VariantRow[] };
  }
  return item;
}

/// An item's data record joined with its shape record.
export function itemWithShape(data: LibraryItem, shape: Partial<LibraryItem>): LibraryItem {
  // The shape record decides plan and body even where it has none; those of the data record are
  // not used as a substitute. Width, depth and height follow the new body, and without a body the
  // data's own params stand.
  const item: LibraryItem = {
    ...data,
    plan: shape.plan ?? { layers: [], entities: [] },
    body: shape.body ?? null,
    clearances: shape.clearances ?? data.clearances ?? [],
    params: { ...data.params, ...sizes(bodyBox(shape.body ?? null)) },
  };
  if (shape.ports) item.ports = shape.ports;
  // IfcBuildingElementProxy is the IFC class for elements of no particular kind, so it must not
  // displace a more telling class in the data record.
  if (shape.ifc?.class && shape.ifc.class !== 'IfcBuildingElementProxy') item.ifc = shape.ifc;
  if (data.variants) {
    // Rows lose their body and footprint, so `itemAsVariant` then keeps the plan and body of the
    // shape record instead of going back to older geometry.
    const rows = variantList(data).map(({ body: _body, footprint: _footprint, ...row }) => row);
    item.variants = { ...data.variants, rows };
  }
  return item;
}

/**
 * Without a box the result is an empty object, so spreading it leaves sizes that are already there
 * untouched.
 */
const sizes = (box: BodyBox | null) => (box ? { width: box.w, depth: box.d, height: box.h } : {});

/// Gives an item a rectangle for its plan, its name in it, and a box for its body: centred on x, with the
/// back on y = 0.
export function boxItemGeometry(item: LibraryItem, w: number, d: number, h: number, z: number | undefined, label: unknown): void {
  const layer = 'EQUIP';
  const corners: PlanPoint[] = [[-w / 2, -d], [w / 2, -d], [w / 2, 0], [-w / 2, 0]];
  const pts = corners.map(([x, y]): PlanPoint => [round4(x), round4(y)]);
  item.plan = { layers: [{ name: layer, color: 7 }], entities: [{ type: 'poly', layer, color: null, pts, closed: true }] };

  const value = cleanText(label, 120);
  // The label starts at 18% of the depth, at most 150 mm high, and shrinks until it fills no more
  // than 90% of the width. For 600 by 600 and a label of 12 letters: 108 high would be 777.6 wide,
  // over the 540 allowed, so the height becomes 540 / 7.2 = 75.
  let th = Math.min(0.18 * d, 150);
  // a letter is about 0.6 of its height wide
  if (value.length * th * 0.6 > 0.9 * w) th = (0.9 * w) / (0.6 * value.length);
  // A label of 1 mm or less is left out. The insertion point is the text's lower left, so half of
  // the estimated width and height is taken off to centre it: in the example above x = -270 and y
  // = -300 - 37.5 = -337.5.
  if (value && th > 1) {
    const x = round4(-0.3 * value.length * th);
    item.plan.entities.push({ type: 'text', layer, color: null, x, y: round4(-d / 2 - th / 2), h: round4(th), rot: 0, value });
  }
  // A height of zero or less makes a flat item: it gets no body, and a height already in its
  // params is left as it was.
  item.body = h > 0 ? { type: 'box', x: round4(-w / 2), y: round4(-d), z: round4(z ?? 0), w: round4(w), d: round4(d), h: round4(h) } : null;
  item.params = { ...item.params, width: round4(w), depth: round4(d), ...(h > 0 ? { height: round4(h) } : {}) };
}

export interface KitSpec {
  type: string;
  name: string;
  app?: string;
  apps?: string[];
  summary?: string;
  ifcText?: string;
  members?: { uuid: string; name?: string }[];
  version?: string;
  added?: string[];
  date?: string; // YYYY-MM-DD
  description?: string;
}

/// A project template or a quick kit as an item. The item is there even when it fails its check.
export function kitItem(spec: KitSpec): Check & { item: LibraryItem } {
  // The default date is the day in UTC, which near midnight can differ from the local one.
  const { type, version = '0.1.0', added = ['First version'], date = new Date().toISOString().slice(0, 10) } = spec;
  const template = type === 'project-template';
  const kit: Kit = { type, version, changelog: [{ version, date, added: added.filter((line) => line) }] };
  // The two types fill different members: a template carries its app and the model text, a quick
  // kit its list of members and, if any are named, its apps.
  if (template) {
    kit.app = spec.app ?? '';
    kit.file = { format: 'ifc-step', data: spec.ifcText ?? '' };
  } else {
    if (spec.apps?.length) kit.apps = spec.apps;
    kit.members = (spec.members ?? []).map(({ uuid, name }) => (name ? { uuid, name: cleanText(name) } : { uuid }));
  }
  if (spec.summary) kit.summary = cleanText(spec.summary);
  const item: LibraryItem = {
    format: FORMAT,
    format_version: FORMAT_VERSION,
    name: cleanText(spec.name, 200),
    kind: 'kit',
    category: template ? 'kits/templates' : 'kits/quick',
    ...(spec.description ? { description: cleanText(spec.description) } : {}),
    plan: { layers: [], entities: [] },
    body: null,
    params: {},
    kit,
  };
  // The check's `ok` and `errors` are spread beside the item, so the caller decides what to do
  // with a kit that fails.
  return { item, ...validateItem(item, { partial: true }) };
}

// Variants

export function variantList(item: LibraryItem): VariantRow[] {
  // Reading goes through this list rather than `item.variants.rows`, because rows may come from
  // outside: entries that are no record or have no text id are passed over.
  const rows = isRecord(item.variants) ? item.variants.rows : undefined;
  return list(rows).filter((row): row is VariantRow => isRecord(row) && typeof row.id === 'string');
}

/// The row of an id. Without an id there is none: the item stands for itself.
export function variantOf(item: LibraryItem, id: string | null | undefined): VariantRow | null {
  // Where ids are repeated, the first row wins.
  return (id && variantList(item).find((row) => row.id === id)) || null;
}

/// The item read as one of its variants; `named` adds the variant's name to the item's.
export function itemAsVariant(item: LibraryItem, id: string | null | undefined, { named = false } = {}): LibraryItem {
  const row = variantOf(item, id);
  // With no matching row the very same object comes back, not a copy, so callers must not change
  // the result freely.
  if (!row) return item;
  // The variants are taken off because the result stands for one of them. The rest is a shallow
  // copy: the members set below belong to the result alone, the others are shared with `item`.
  const { variants: _variants, ...rest } = item;
  const read: LibraryItem = rest;
  if (named) read.name = cleanText(`${item.name} — ${row.name ?? row.id}`);
  if ('body' in row) read.body = row.body ?? null;
  if (Array.isArray(row.ports)) read.ports = row.ports;
  const { footprint } = row;
  // A footprint replaces the whole plan by one rectangle, with `x`, `y` as its lowest corner. With
  // x -400, y -600, w 800 and d 600 it runs from (-400, -600) to (400, 0). Layer "0" is added if
  // the item lacks it, so the rectangle's layer is in the list.
  if (footprint) {
    const { x, y, w, d } = footprint;
    const layers = item.plan?.layers ?? [];
    read.plan = {
      layers: layers.some((layer) => layer.name === '0') ? layers : [{ name: '0' }, ...layers],
      entities: [{ type: 'poly', layer: '0', color: null, closed: true, pts: [[x, y], [x + w, y], [x + w, y + d], [x, y + d]] }],
    };
  }
  const box = bodyBox(read.body);
  // The order of the spreads sets the rank: the item's params first, then the sizes of the body,
  // then the footprint for width and depth. The height thus still comes from the body.
  if (box || footprint) read.params = { ...item.params, ...sizes(box), ...(footprint ? { width: footprint.w, depth: footprint.d } : {}) };
  return read;
}

// Identity

/// JSON in one fixed form: no white space, members sorted by key, members without a value left out.
export function canonicalJson(value: unknown): string {
  // `Array.from` also visits holes in a list, which `map` would skip, so a hole is written as null
  // just as an undefined entry is.
  if (Array.isArray(value)) return `[${Array.from(value, (member) => canonicalJson(member)).join(',')}]`;
  if (isRecord(value)) {
    // The default sort compares UTF-16 code units and does not depend on the locale; a
    // locale-aware sort could give the same item different digests on two machines. `{b: 1, a:
    // [undefined]}` becomes `{"a":[null],"b":1}`.
    const members = Object.keys(value)
      .filter((key) => value[key] !== undefined)
      .sort()
      .map((key) => `${JSON.stringify(key)}:${canonicalJson(value[key])}`);
    return `{${members.join(',')}}`;
  }
  return JSON.stringify(value) ?? 'null';
}

/// The digest that identifies an item without a service identity. Where it came from is no part of it.
export function itemHash(item: LibraryItem): string {
  // `provenance` can hold a digest itself, so writing one there does not change the result. The
  // other members count, down to the description and the translations.
  const { provenance: _provenance, ...rest } = item;
  return sha256(new TextEncoder().encode(canonicalJson(rest)));
}

// Geometry

export function entityPoints(entity: PlanEntity): XY[] {
  switch (entity.type) {
    case 'line':
      return [[entity.x1, entity.y1], [entity.x2, entity.y2]];
    case 'circle':
      // These are two opposite corners of the square around the circle, not points on it. They
      // suffice for bounds, but a convex hull of them would be just a diagonal.
      return [[entity.x - entity.r, entity.y - entity.r], [entity.x + entity.r, entity.y + entity.r]];
    case 'arc':
      return arcSample(entity.x, entity.y, entity.r, entity.a0, entity.a1);
    case 'poly':
      return polyPoints(entity.pts, entity.closed);
    case 'ellipse':
      return ellipseSample(entity);
    case 'point':
    case 'text':
      // A text counts with its insertion point alone, so its letters may reach beyond the bounds
      // of the plan.
      return [[entity.x, entity.y]];
    case 'hatch':
      return entity.loops.flatMap(loopPoints);
    default:
      return [];
  }
}

export function loopPoints(loop: number[]): XY[] {
  // An odd number left at the end of a loop is dropped.
  return Array.from({ length: Math.floor(loop.length / 2) }, (_, i): XY => [loop[2 * i], loop[2 * i + 1]]);
}

export function polyPoints(pts: PlanPoint[], closed = false): XY[] {
  return pts.flatMap(([x, y, bulge = 0], i): XY[] => {
    // Only the inner points of a bend are added. Its end is the next vertex, which is written in
    // its own turn, and for the closing segment it is the first point, which is not repeated.
    const next = pts[i + 1] ?? (closed ? pts[0] : null);
    return next && Math.abs(bulge) > 1e-9 ? [[x, y], ...bulgeSample([x, y], [next[0], next[1]], bulge)] : [[x, y]];
  });
}

/// The inner points of an arc over a chord, about one for every 10 degrees. The bulge is the tangent of a
/// quarter of the arc's angle, positive when it runs counter-clockwise from a to b.
export function bulgeSample(a: XY, b: XY, bulge: number): XY[] {
  // From (0, 0) to (100, 0) with bulge 0.4142 the angle is just under 90 degrees, the radius about
  // 70.7 and `reach` about 0.5. The centre lies near (50, 50), left of the chord, and the arc sags
  // below it. Nine steps give 8 inner points.
  const angle = 4 * Math.atan(bulge);
  const chord = Math.hypot(b[0] - a[0], b[1] - a[1]);
  // Equal ends or a bulge of zero would divide by zero below; NaN also stops here.
  if (!chord || !angle) return [];
  const radius = chord / (2 * Math.sin(angle / 2)); // signed as the bulge is
  const reach = (radius * Math.cos(angle / 2)) / chord; // from the middle of the chord along its left normal
  // A negative bulge makes `reach` negative and puts the centre to the right of the chord. Past a
  // half circle the cosine changes sign and moves the centre to the other side. The points
  // themselves use the absolute radius, since `start` already holds the direction.
  const x = (a[0] + b[0]) / 2 - (b[1] - a[1]) * reach;
  const y = (a[1] + b[1]) / 2 + (b[0] - a[0]) * reach;
  const start = Math.atan2(a[1] - y, a[0] - x);
  const steps = Math.max(2, Math.ceil(Math.abs(angle) / radians(10)));
  return Array.from({ length: steps - 1 }, (_, k): XY => {
    const at = start + (angle * (k + 1)) / steps;
    return [x + Math.abs(radius) * Math.cos(at), y + Math.abs(radius) * Math.sin(at)];
  });
}

export function arcSample(x: number, y: number, r: number, a0: number, a1: number): XY[] {
  // With the major axis along x and a ratio of 1, the ellipse's parameter is the plain angle of
  // the circle.
  return ellipseSample({ type: 'ellipse', cx: x, cy: y, mx: r, my: 0, ratio: 1, t0: a0, t1: a1 });
}

export function ellipseSample({ cx, cy, mx, my, ratio, t0, t1 }: Ellipse): XY[] {
  let sweep = Math.min(t1 - t0, 360); // more would only go over the same points again
  // The curve runs counter-clockwise from `t0`, so an end that is not beyond the start goes on
  // through 360: 270 to 90 gives -180 and becomes 180. Equal angles give a full turn, not an empty
  // arc.
  if (sweep <= 0) sweep = (sweep % 360) + 360;
  if (!Number.isFinite(sweep)) return [];
  // Steps are 10 degrees at most, and a short arc still gets 8. Both ends are included, so a full
  // turn repeats its first point at the end.
  const steps = Math.max(8, Math.ceil(sweep / 10));
  return Array.from({ length: steps + 1 }, (_, i): XY => {
    const t = radians(t0 + (sweep * i) / steps);
    const [u, v] = [Math.cos(t), ratio * Math.sin(t)];
    return [cx + mx * u - my * v, cy + my * u + mx * v];
  });
}

export interface Bounds {
  minX: number;
  minY: number;
  maxX: number;
  maxY: number;
}

export function planBounds(plan: Plan | null | undefined): Bounds | null {
  const bounds = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity };
  for (const entity of plan?.entities ?? []) {
    for (const [x, y] of entityPoints(entity)) {
      // One NaN would turn the running minimum and maximum into NaN for good, so such points are
      // passed over.
      if (!Number.isFinite(x) || !Number.isFinite(y)) continue;
      bounds.minX = Math.min(bounds.minX, x);
      bounds.minY = Math.min(bounds.minY, y);
      bounds.maxX = Math.max(bounds.maxX, x);
      bounds.maxY = Math.max(bounds.maxY, y);
    }
  }
  // If no point counted, the bounds are still inside out, Infinity to -Infinity, and the plan has
  // none.
  return bounds.minX <= bounds.maxX ? bounds : null;
}

export interface BodyBox {
  x: number;
  y: number;
  z: number;
  w: number;
  d: number;
  h: number;
}

export function bodyBox(body: Body | null | undefined): BodyBox | null {
  if (body?.type === 'box') {
    const { x, y, z = 0, w, d, h } = body;
    return { x, y, z, w, d, h };
  }
  if (body?.type !== 'mesh' || !(body.positions?.length >= 3)) return null;
  const low = [Infinity, Infinity, Infinity];
  const high = [-Infinity, -Infinity, -Infinity];
  // The remainder by 3 is the axis: 0 for x, 1 for y, 2 for z.
  body.positions.forEach((value, i) => {
    low[i % 3] = Math.min(low[i % 3], value);
    high[i % 3] = Math.max(high[i % 3], value);
  });
  const [x, y, z] = low.map(round4);
  // Sizes are taken from the unrounded low corner, so that rounding happens once and not twice.
  const [w, d, h] = high.map((value, axis) => round4(value - low[axis]));
  return { x, y, z, w, d, h };
}

/// The convex outline, counter-clockwise from the lowest x, its first point not repeated.
export function convexHull(points: XY[]): XY[] {
  // Points are rounded to 0.01 mm first, so nearly equal ones merge and cannot make tiny false
  // turns.
  const places = new Map<string, XY>();
  for (const [x, y] of points) {
    const place: XY = [Math.round(x * 100) / 100, Math.round(y * 100) / 100];
    const key = place.join();
    if (!places.has(key)) places.set(key, place);
  }
  const sorted = [...places.values()].sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  if (sorted.length < 3) return sorted;
  // One pass builds one side of the outline. A point is taken back when the next one makes a right
  // turn or lies straight ahead, so points in the middle of an edge vanish: with (0, 0), (5, 0),
  // (10, 0) and (10, 10), the point (5, 0) goes. The last point is cut off because the other side
  // starts with it.
  const half = (run: XY[]) => {
    const chain: XY[] = [];
    for (const p of run) {
      while (chain.length > 1 && turnAt(chain[chain.length - 2], chain[chain.length - 1], p) <= 0) chain.pop();
      chain.push(p);
    }
    return chain.slice(0, -1);
  };
  // `reverse` changes the list in place; the first half is already finished by then.
  return [...half(sorted), ...half(sorted.reverse())];
}

/**
 * Positive when the way from a over b to c turns left, zero when the three lie on one line.
 */
const turnAt = (a: XY, b: XY, c: XY) => (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);

// Checks

export interface Fault {
  path: string; // "body.positions"
  message: string;
}
export interface Check {
  ok: boolean;
  errors: Fault[];
}

/// What is wrong with a record, the first fault of each field. `partial` is for records that the program
/// builds itself: members may be missing, those that are there must hold.
export function validateItem(item: unknown, { partial = false } = {}): Check {
  const found = new Map<string, Fault>();
  const fault = (path: string, key: string, fills?: Record<string, unknown>) => {
    // Later faults of the same path are ignored, so the checks must run from the general to the
    // particular.
    if (!found.has(path)) found.set(path, { path, message: msg(`libitem.v.${key}`, fills) });
  };
  const number = (value: unknown, path: string, { min = -LIMITS.coord, max = LIMITS.coord, positive = false, whole = false } = {}) => {
    if (typeof value !== 'number' || !Number.isFinite(value)) fault(path, 'number');
    else if (value < min || value > max) fault(path, 'range', { min, max });
    else if (positive && value <= 0) fault(path, 'positive');
    else if (whole && !Number.isInteger(value)) fault(path, 'whole');
  };
  const text = (value: unknown, path: string, required: boolean, limit = LIMITS.text) => {
    // Null and an empty text count as missing, the same as undefined.
    if (value === undefined || value === null || value === '') return required && !partial && fault(path, 'required');
    if (typeof value !== 'string') return fault(path, 'text');
    if (value.length > limit) fault(path, 'long', { n: limit });
  };
  // A fault still gives back an empty record, so the checks of its members go on without a test
  // for null. An empty list passes as an empty record, but null does not.
  const record = (value: unknown, path: string): Record<string, unknown> => {
    if (isRecord(value)) return value;
    if (value !== undefined && !(Array.isArray(value) && !value.length)) fault(path, 'object');
    return {};
  };
  const members = (value: unknown, path: string): unknown[] => {
    if (value !== undefined && !Array.isArray(value)) fault(path, 'list');
    return list(value);
  };

  const checkEntity = (value: unknown, path: string) => {
    const entity = record(value, path);
    const numbers = ENTITY_NUMBERS[String(entity.type)];
    if (!numbers) return fault(path, 'entity');
    for (const name of numbers) number(entity[name], `${path}.${name}`);
    const { color } = entity;
    // Numbers run from 0 to 255. By layer is written as null, or by leaving the colour out.
    const colour = color === undefined || color === null || (typeof color === 'string' ? /^#[0-9a-f]{6}$/i.test(color) : isIndex(color, 256));
    if (!colour) fault(`${path}.color`, 'colour');
    if (entity.type === 'text') text(entity.value, `${path}.value`, false);
    // Points have no path of their own, so a bad coordinate is reported on the entity itself.
    // `flat` opens the points of a polyline, bulge included; the ring of a hatch is already a
    // plain run of numbers.
    const rings = entity.type === 'poly' ? [entity.pts] : entity.type === 'hatch' ? members(entity.loops, `${path}.loops`) : [];
    for (const ring of rings) {
      if (!Array.isArray(ring)) fault(path, 'list');
      for (const value of list(ring).flat()) number(value, path);
    }
  };

  const checkBody = (value: unknown, path: string) => {
    if (value === null || value === undefined) return;
    const body = record(value, path);
    if (body.type === 'box') {
      for (const name of ['x', 'y']) number(body[name], `${path}.${name}`);
      if (body.z !== undefined) number(body.z, `${path}.z`);
      for (const name of ['w', 'd', 'h']) number(body[name], `${path}.${name}`, { positive: true });
    } else if (body.type === 'mesh') {
      checkMesh(body, path);
    } else fault(`${path}.type`, 'body_type');
  };

  const checkMesh = ({ type: _type, positions, indices, ...others }: Record<string, unknown>, path: string) => {
    for (const name of Object.keys(others)) fault(`${path}.${name}`, 'member');
    if (!Array.isArray(positions) || positions.length < 9 || positions.length % 3) return fault(`${path}.positions`, 'positions');
    // Written as "not within the limit" so that NaN fails too. The test for the type catches
    // numbers written as text, which `Math.abs` would convert and let pass.
    const bad = positions.findIndex((value) => !(Math.abs(value) <= LIMITS.coord) || typeof value !== 'number');
    if (bad >= 0) fault(`${path}.positions`, 'bad_coord_at', { i: bad });
    if (!Array.isArray(indices) || !indices.length || indices.length % 3) return fault(`${path}.indices`, 'triangles');
    if (indices.length / 3 > LIMITS.triangles) return fault(`${path}.indices`, 'too_many_triangles', { n: LIMITS.triangles });
    // Indices count vertices: 12 positions make 4 vertices, so 0 to 3 are valid and 4 is not.
    const wrong = indices.findIndex((value) => !isIndex(value, positions.length / 3));
    if (wrong >= 0) fault(`${path}.indices`, 'index_range', { i: wrong });
  };

  if (!isRecord(item)) return { ok: false, errors: [{ path: '', message: msg('libitem.v.object') }] };
  // `partial` excuses a missing format, not a different one.
  if (item.format !== FORMAT && !(partial && item.format === undefined)) fault('format', 'format');
  if (item.format_version !== FORMAT_VERSION && !(partial && item.format_version === undefined)) fault('format_version', 'format');
  text(item.name, 'name', true);
  text(item.kind, 'kind', true);
  text(item.category, 'category', true);
  if (typeof item.category === 'string' && item.category && !/^[a-z0-9_-]+\/[a-z0-9_-]+$/.test(item.category)) fault('category', 'category');
  for (const name of ['uuid', 'description', 'maker', 'model']) text(item[name], name, false);
  const { class: ifcClass } = record(item.ifc, 'ifc');
  if (ifcClass !== undefined && !/^Ifc[A-Za-z0-9]{2,60}$/.test(String(ifcClass))) fault('ifc.class', 'class');

  const plan = record(item.plan, 'plan');
  members(plan.layers, 'plan.layers');
  members(plan.entities, 'plan.entities').forEach((entity, i) => checkEntity(entity, `plan.entities.${i}`));
  checkBody(item.body, 'body');

  const params = record(item.params, 'params');
  for (const name of ['width', 'depth', 'height']) {
    if (params[name] !== undefined && params[name] !== null) number(params[name], `params.${name}`, { positive: true });
  }
  if (params.weight_kg !== undefined && params.weight_kg !== null) number(params.weight_kg, 'params.weight_kg', { min: 0 });
  for (const name of ['elec', 'plumb']) record(params[name], `params.${name}`);
  for (const [key, value] of Object.entries(record(item.source_attrs, 'source_attrs'))) text(value, `source_attrs.${key}`, false);
  members(item.clearances, 'clearances');
  members(item.ports, 'ports');
  members(record(item.variants, 'variants').rows, 'variants.rows').forEach((value, i) => {
    const row = record(value, `variants.rows.${i}`);
    checkBody(row.body, `variants.rows.${i}.body`);
    if (row.footprint !== undefined) {
      const footprint = record(row.footprint, `variants.rows.${i}.footprint`);
      for (const name of ['x', 'y', 'w', 'd']) number(footprint[name], `variants.rows.${i}.footprint.${name}`);
    }
  });
  return { ok: !found.size, errors: [...found.values()] };
}

/**
 * The keys double as the list of known entity types. `poly` and `hatch` need their empty lists:
 * without them they would be reported as unknown, while their coordinates are checked separately.
 */
const ENTITY_NUMBERS: Record<string, string[] | undefined> = {
  line: ['x1', 'y1', 'x2', 'y2'],
  circle: ['x', 'y', 'r'],
  arc: ['x', 'y', 'r', 'a0', 'a1'],
  poly: [],
  ellipse: ['cx', 'cy', 'mx', 'my', 'ratio', 't0', 't1'],
  point: ['x', 'y'],
  text: ['x', 'y', 'h'],
  hatch: [],
};

// Electrical and plumbing codes, typed lengths

export interface ElecConnection {
  amps: string;
  kw: string;
  hp: string;
  volts: string;
  phase: string;
  hz: string;
  conn: '' | 'direct' | 'cord and plug';
  nema: string;
}

/// The connections of a code such as "16~~~230~1~50~~x~": joined by "^", their fields by "~".
export function decodeElec(code: unknown): ElecConnection[] {
  return cleanText(code)
    .split('^')
    .map((part) => part.split('~').map((field) => field.trim()))
    .filter((fields) => fields.some((field) => field))
    .map(([amps = '', kw = '', hp = '', volts = '', phase = '', hz = '', direct, plug, nema = '']) => {
      // Whatever stands in the seventh or eighth field acts as a tick, and a direct connection
      // wins if both are filled. "16~~~230~1~50~~x~" gives 16 A, 230 V, phase 1, 50 Hz and "cord
      // and plug".
      return { amps, kw, hp, volts, phase, hz, conn: direct ? 'direct' : plug ? 'cord and plug' : '', nema };
    });
}

export function elecText({ amps, kw, hp, volts, phase, conn, nema }: ElecConnection): string {
  // The phase is written only along with the voltage, and the frequency is left out of the text.
  const parts = [
    volts && `${volts} V${phase ? ` ${phase} ph` : ''}`,
    amps && `${amps} A`,
    kw && `${kw} kW`,
    hp && `${hp} HP`,
    conn === 'direct' && msg('libitem.elec.direct'),
    conn === 'cord and plug' && (nema ? msg('libitem.elec.plug_nema', { nema }) : msg('libitem.elec.plug')),
  ];
  return parts.filter((part) => part).join(', ');
}

/// The pipe sizes of a plumbing code, equal ones counted: '(2) 1/2", 3/4"'.
export function plumbSize(code: unknown): string {
  // The map keeps the order in which sizes first appear. Sizes are compared as written, so "0.5"
  // and ".5" are counted apart. "0.5^0.75^0.5" gives '(2) 1/2", 3/4"'.
  const counts = new Map<string, number>();
  for (const part of cleanText(code).split('^')) {
    const size = part.split('~', 1)[0].trim();
    if (size) counts.set(size, (counts.get(size) ?? 0) + 1);
  }
  return [...counts].map(([size, count]) => (count > 1 ? `(${count}) ${inches(size)}` : inches(size))).join(', ');
}

const EIGHTHS = ['', '1/8', '1/4', '3/8', '1/2', '5/8', '3/4', '7/8'];

/// A size in inches, written in eighths; anything that is no size comes back as it is.
export function inches<T>(value: T): T | string {
  const size = typeof value === 'string' && value.trim() === '' ? NaN : Number(value);
  if (!(size > 0) || !Number.isFinite(size)) return value;
  // The fraction can round up to 8 eighths, which is carried to the whole: 1.97 gives 7.76,
  // rounded to 8, and so 2". With 1.5 the result is 1 1/2".
  const eighths = Math.round((size % 1) * 8);
  const whole = Math.floor(size) + (eighths === 8 ? 1 : 0);
  if (!whole && !eighths) return value; // less than an eighth says nothing in eighths
  return `${[whole || '', EIGHTHS[eighths % 8]].filter((part) => part).join(' ')}"`;
}

export const UNIT_MM: Record<string, number> = { mm: 1, cm: 10, m: 1000, in: 25.4, ft: 304.8 };

/// A typed length in millimetres, or NaN. A plain number counts in units of `mmPerUnit`.
export function parseLength(text: string, mmPerUnit = 1): number {
  const typed = text.trim().replace(/[′’]/g, "'").replace(/[″”]/g, '"').toLowerCase();
  const metric = /^(-?(?:\d+\.?\d*|\.\d+)) ?(mm|cm|m|in|ft)$/.exec(typed);
  if (metric) return Number(metric[1]) * UNIT_MM[metric[2]];
  // Every part of this pattern is optional, so it also matches a bare number or an empty text; the
  // test for a quote mark below keeps those out. 5' 6 1/2" gives 60 + 6.5 = 66.5 inches, or 1689.1
  // mm.
  const imperial = /^(?:(\d+\.?\d*|\.\d+) ?')?\s*-?\s*(?:(\d+)\s*\/\s*(\d+)|(\d+\.?\d*|\.\d+)(?:\s+(\d+)\s*\/\s*(\d+))?)?\s*("|in)?$/.exec(typed);
  // The pattern reads a dash as the separator between feet and inches, so a leading minus would be
  // lost; such a text ends as NaN instead.
  if (imperial && /['"]/.test(typed) && !typed.startsWith('-')) {
    const [, feet, over, under, whole, over2, under2] = imperial;
    if (feet ?? over ?? whole) {
      const inch = Number(whole ?? 0) + (over ? Number(over) / Number(under) : 0) + (over2 ? Number(over2) / Number(under2) : 0);
      const mm = (Number(feet ?? 0) * 12 + inch) * 25.4;
      // A fraction over zero gives Infinity or NaN, and both come back as NaN.
      return Number.isFinite(mm) ? mm : NaN;
    }
  }
  return /^[-+]?(\d+\.?\d*|\.\d+)(e[-+]?\d+)?$/.test(typed) ? Number(typed) * mmPerUnit : NaN;
}

// Texts

/// The language tags to try: the person's own first, then its more general forms.
export function localeChain(locale: string): string[] {
  const parts = locale.split(/[-_]/);
  // "zh_Hant_TW" gives "zh-Hant-TW", "zh-Hant" and "zh". Underscores become hyphens, but upper and
  // lower case stay as given, so the keys of the translations must match them.
  return parts.map((_, i) => parts.slice(0, parts.length - i).join('-'));
}

export interface Localized {
  locale: string | null;
  name: string;
  description: string;
  type: string | null;
  translated: boolean;
  label(key: string, fallback?: string): string;
}

export function localized(item: LibraryItem, locale: string): Localized {
  const translations: Record<string, unknown> = isRecord(item.i18n) ? item.i18n : {};
  const chain = localeChain(locale).filter((tag) => Object.hasOwn(translations, tag) && isRecord(translations[tag]));
  // Each text looks through the chain for itself: with a name under "de-CH" and a description only
  // under "de", both are found. Blank texts are passed over.
  const first = (read: (translation: Translation) => unknown) => {
    const found = chain.map((tag) => read(translations[tag] as Translation));
    return found.find((text): text is string => typeof text === 'string' && text.trim() !== '') ?? null;
  };
  const [name, description, type] = [first((tr) => tr.name), first((tr) => tr.description), first((tr) => tr.type)];
  return {
    locale: chain[0] ?? null,
    name: name ?? item.name ?? '',
    description: description ?? item.description ?? '',
    type,
    translated: name !== null || description !== null || type !== null,
    // Without a translation the label is the fallback, and without a fallback the key itself.
    label: (key, fallback = key) => first((tr) => (isRecord(tr.params) && Object.hasOwn(tr.params, key) ? tr.params[key] : null)) ?? fallback,
  };
}

export function localizedItem(item: LibraryItem, locale: string): LibraryItem {
  const { name, description } = localized(item, locale);
  return { ...item, name, description };
}

/// A text of this format in the page's language, or in English where there is no catalogue.
export function msg(key: string, fills: Record<string, unknown> = {}): string {
  const catalogue = globalThis.wjI18n;
  if (catalogue?.has(key)) return catalogue.t(key, fills);
  const entry: Text | undefined = Object.hasOwn(MESSAGES, key) ? (MESSAGES as Record<string, Text>)[key] : undefined;
  // For counted texts an exact form such as "=0" comes first, then `one` when `n` is the number 1,
  // then `other`.
  const text = typeof entry === 'object' ? (entry[`=${String(fills.n)}`] ?? (fills.n === 1 ? entry.one : undefined) ?? entry.other) : entry;
  if (text === undefined) return key;
  // Doubled braces stand for single ones, and a placeholder without a value stays visible: "{n} of
  // {{x}}" with n = 3 gives "3 of {x}".
  return text.replace(/\{\{|\}\}|\{(\w+)\}/g, (found, name?: string) => {
    if (name === undefined) return found[0];
    return Object.hasOwn(fills, name) && fills[name] !== null && fills[name] !== undefined ? String(fills[name]) : found;
  });
}

// Small things

const radians = (degrees: number) => (degrees * Math.PI) / 180;
/**
 * The `|| 0` turns minus zero into plain zero, and NaN into zero as well.
 */
const round4 = (value: number) => Math.round(value * 1e4) / 1e4 || 0;
const isIndex = (value: unknown, count: number) => Number.isInteger(value) && Number(value) >= 0 && Number(value) < count;
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
