/// How a project tags its doors and windows: the frame, and what stands under the mark. Also the outlines of frames, and
/// the words that a note takes from the element that it points at.

import { direction, type Point } from '../../../base/plane';
import { compileFormula, FormulaError, type FormulaProblem, type FormulaValue } from '../../../base/formula';
import { fmtLen, isMetric, lenMark, type DisplayUnit } from '../../../shell/units/display';
import { formulaText } from '../../spaces/room-formula';
import type { Opening } from '../../walls/wall';
import { parsed, recordOf, rowTexts } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';
import type { ElementWords } from '../notes/references';

export const SHAPES = ['none', 'box', 'circle', 'hex', 'pill'] as const;
export type Shape = (typeof SHAPES)[number];
export const SECOND = ['', 'size', 'type'] as const;

export interface TagStyle {
  shape: Shape;
  second: string; // one of SECOND, "p:" with "Set.Property", or "f:" with a formula
}
export type TagStyles = Record<'door' | 'window', TagStyle>;

export const DEFAULT_STYLES: TagStyles = { door: { shape: 'circle', second: '' }, window: { shape: 'hex', second: '' } };
export const TAG_STYLES = 'Orvane_TagStyles';
const LONGEST = 200; // characters of a property's name

export function readTagStyles(w: ModelWriter): TagStyles {
  const texts = rowTexts(w, TAG_STYLES);
  const one = (kind: 'door' | 'window') => cleanStyle(parsed(texts.get(kind) ?? ''), DEFAULT_STYLES[kind]);
  return { door: one('door'), window: one('window') };
}

export function cleanStyle(value: unknown, usual: TagStyle): TagStyle {
  const { shape, second } = recordOf(value);
  return {
    shape: SHAPES.find((each) => each === shape) ?? usual.shape,
    second: typeof second === 'string' && isSecond(second) ? second : usual.second,
  };
}

const isSecond = (second: string) =>
  SECOND.some((each) => each === second) || (/^p:.+\../.test(second) && second.length <= LONGEST) || (second.startsWith('f:') && !openingFormulaProblem(second.slice(2)));

// The second line

type Tagged = Pick<Opening, 'width' | 'height' | 'sill' | 'mark' | 'typeName'>;
const tidy = (text: string) => text.replace(/\s+/g, ' ').trim();

/// What stands under the mark of a door or window.
export function secondText(opening: Tagged, { second }: Pick<TagStyle, 'second'>, propOf: (path: string) => string, units: DisplayUnit = 'mm'): string {
  const { width, height, typeName } = opening;
  if (second === 'size') return width > 0 && height > 0 ? `${fmtLen(width, units)} × ${fmtLen(height, units)}` : '';
  if (second === 'type') return tidy(typeName);
  if (second.startsWith('p:')) return tidy(propOf(second.slice(2)));
  return second.startsWith('f:') ? formulaText(second.slice(2), scopeOf(opening, propOf), isMetric(units), units) : '';
}

export const OPENING_FIELDS = ['width', 'height', 'sill', 'area', 'mark', 'type'] as const;

const scopeOf = ({ width, height, sill, mark, typeName }: Tagged, propOf: (path: string) => string) => (name: string): FormulaValue => {
  const sizes: Record<string, FormulaValue> = {
    width: { number: width, power: 1 }, height: { number: height, power: 1 }, sill: { number: sill, power: 1 }, area: { number: width * height, power: 2 },
    mark: { text: mark }, type: { text: tidy(typeName) },
  };
  const own = sizes[name.toLowerCase()];
  if (own) return own;
  const value = propOf(name);
  return value && Number.isFinite(Number(value)) ? { number: Number(value), power: 0 } : { text: value };
};

/// What keeps a formula from being used, or null.
export function openingFormulaProblem(formula: string): FormulaProblem | null {
  try {
    compileFormula(formula, 1)(scopeOf({ width: 1, height: 1, sill: 1, mark: '1', typeName: '1' }, () => '1'));
    return null;
  } catch (error) {
    if (!(error instanceof FormulaError)) throw error;
    return error.problem.code === 'zero' || error.problem.code === 'value' ? null : error.problem;
  }
}

// Frames

/// The closed outline round a text of a half width and a half height, or null for no frame.
export function framePoints(shape: Shape, [x, y]: Point, w: number, h: number): Point[] | null {
  if (!(w > 0) || !(h > 0)) return null;
  const at = (all: readonly Point[]): Point[] => [...all, all[0]].map(([dx, dy]): Point => [x + dx, y + dy]);
  const round = (from: number, steps: number, step: number, r: number, cx = 0): Point[] =>
    Array.from({ length: steps }, (_, i) => {
      const [c, s] = direction(((from + i * step) * Math.PI) / 180);
      return [cx + r * c, r * s];
    });
  if (shape === 'box') return at([[-w, -h], [w, -h], [w, h], [-w, h]]);
  if (shape === 'circle') return at(round(0, 36, 10, Math.hypot(w, h)));
  if (shape === 'pill') return at([...round(-90, 13, 15, h, w), ...round(90, 13, 15, h, -w)]);
  if (shape !== 'hex') return null;
  const k = Math.min(h, w / 2);
  return at([[-w - k, 0], [-w, -h], [w, -h], [w + k, 0], [w, h], [-w, h]]);
}

// Words from an element

export const NOTE_FIELDS = ['name', 'type', 'mark', 'width', 'height', 'thickness', 'level'] as const;
const CODE = new RegExp(String.raw`\{(?:p:([^{}]+)|(${NOTE_FIELDS.join('|')}))\}`, 'g');
export const MISSING = '–';

/// A note's text with its codes filled: "{mark}", "{width}", "{p:Pset_DoorCommon.FireRating}".
export const fillFields = (text: string, element: ElementWords | null, units: DisplayUnit): string =>
  text.replace(CODE, (_, path: string | undefined, field: (typeof NOTE_FIELDS)[number]) => {
    const value = !element ? '' : path === undefined ? element[field] : element.props(path.trim());
    const words = typeof value === 'number' ? (value > 0 ? lenMark(value, units) : '') : (value ?? '');
    return tidy(words) || MISSING;
  });
