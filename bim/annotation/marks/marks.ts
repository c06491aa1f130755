/// Tags of walls, doors, windows, ducts, pipes and equipment: what they say, and where they stand. A tag's place is kept along and across its
/// element, so that it moves, turns and flips with it.

import { add, along, direction, distance, left, mix, mul, sub, turned, unit, type Point } from '../../../base/plane';
import { textWidth } from '../../../formats/pdf/text';
import type { DisplayUnit } from '../../../shell/units/display';
import { t } from '../../../shell/texts/i18n';
import type { ProjectMaterial } from '../../model/project/material';
import type { Opening, Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { wallType } from '../../walls/wall-types';
import type { AnnoRef, AnnoSpec } from '../notes/plan-annos';
import type { PlanContext, ServiceHere } from '../notes/plan-context';
import { framePoints, secondText, SHAPES, type Shape, type TagStyles } from './tag-styles';

export const MARKED = ['door', 'window', 'duct', 'pipe', 'equipment', 'wall'] as const;
export type Marked = (typeof MARKED)[number];
/// What a tag can say. Materials are those of walls.
export const SOURCES: Readonly<Record<Marked, readonly string[]>> = {
  door: ['mark', 'type'], window: ['mark', 'type'], equipment: ['mark', 'type', 'flow', 'typeflow'],
  duct: ['all', 'size', 'sys'], pipe: ['all', 'size', 'sys'],
  wall: ['type', 'mark', 'core', 'layers'],
};
export const sourceFor = (of: Marked, src: unknown): string => SOURCES[of].find((each) => each === src) ?? SOURCES[of][0];

/// A tag that has no place yet.
export interface BareMark {
  kind: 'mark';
  view: string;
  level: string;
  of: Marked;
  ref: AnnoRef;
  src: string;
  shape: Shape;
  leader: boolean;
  text?: string; // shown when the element says nothing
}
export interface MarkSpec extends BareMark {
  offset: Point; // along and across the element
  [more: string]: unknown;
}

/// A mark as it can be drawn, or null for a record that isn't one.
export function markOf(anno: AnnoSpec): MarkSpec | null {
  const { of, offset, ref, shape, src, leader } = anno as Record<string, unknown>;
  const kind = MARKED.find((each) => each === of);
  if (anno.kind !== 'mark' || !kind || !ref || !Array.isArray(offset) || !offset.slice(0, 2).every(Number.isFinite) || offset.length < 2) return null;
  const { view, level, text } = anno;
  return {
    kind: 'mark', view, level, of: kind, ref: ref as AnnoRef, src: sourceFor(kind, src), shape: SHAPES.find((each) => each === shape) ?? 'none', leader: leader === true,
    offset: [offset[0], offset[1]], ...(typeof text === 'string' && { text }),
  };
}

// The element's own axes

export interface MarkFrame {
  C: Point; // in the middle of the element, of a wall on its centre line
  u: Point;
  n: Point;
  of: Marked;
  wall: Wall | null;
  opening: Opening | null;
  service: ServiceHere | null;
  thick: number; // across the element
  long: number; // along it
}

export function markFrame(ref: AnnoRef | undefined, context: PlanContext): MarkFrame | null {
  const service = ref?.k === 'm' ? context.services.get(String(ref.el)) : undefined;
  if (service) return serviceFrame(service);
  const opening = ref?.k === 'o' ? (context.openings.get(String(ref.open)) ?? null) : null;
  const wall = context.walls.get(ref?.k === 'w' ? String(ref.wall) : (opening?.wallGuid ?? ''));
  if (!wall || wall.referenceIssue || (ref?.k !== 'w' && !opening)) return null;
  const g = wallGeom(wall);
  const s = opening ? opening.offset + opening.width / 2 : g.L / 2;
  const [C, u, n] = [g.at(s), g.tan(s), g.normal(s)];
  if (![...C, ...u, ...n].every(Number.isFinite)) return null;
  const over = (opening ? opening.face : wall.extSide) === 'right';
  return { C, u: opening?.kind === 'door' && opening.hand === 'b' ? mul(u, -1) : u, n: over ? mul(n, -1) : n, of: opening?.kind ?? 'wall', wall, opening, service: null, thick: wall.t, long: opening?.width ?? g.L };
}

/// A run has its tag at the middle of its longest piece, and equipment where it stands.
function serviceFrame(service: ServiceHere): MarkFrame {
  const { line, turn, of, thick } = service;
  const pieces = line.slice(1).map((b, i) => ({ a: line[i], b, length: distance(line[i], b) }));
  const longest = pieces.reduce<(typeof pieces)[number] | null>((best, piece) => (piece.length > (best?.length ?? 1) ? piece : best), null);
  const on = longest ? unit(sub(longest.b, longest.a))! : direction((turn * Math.PI) / 180);
  // whichever way it was drawn, its tags stand on the same side
  const u = on[0] < -1e-6 || (on[0] < 1e-6 && on[1] < 0) ? mul(on, -1) : on;
  return { C: longest ? mix(longest.a, longest.b, 0.5) : line[0], u, n: left(u), of, wall: null, opening: null, service, thick, long: longest?.length ?? 0 };
}

// Words

const typeOf = ({ assembly, typeKey }: Wall) => assembly ?? wallType(typeKey);

export function wallMaterialText(wall: Wall, materials: readonly ProjectMaterial[], which: 'core' | 'layers'): string {
  const layers = typeOf(wall)?.layers ?? [];
  const core = layers.filter((layer) => layer.core && layer.kind !== 'cavity');
  const solid = layers.filter(({ kind }) => kind !== 'cavity');
  const shown = which === 'layers' ? layers : core.length ? core : solid.slice(0, 1);
  const names = shown.map((layer) => (materials.find(({ id }) => id === layer.materialId)?.name ?? (layer.kind === 'cavity' ? t('assembly.cavity') : (materials.find(({ legacyName }) => legacyName === layer.mat)?.name ?? layer.mat ?? ''))).trim());
  return names.filter((name, i) => name && name !== names[i - 1]).join(' / ');
}

export interface MarkLook {
  styles: TagStyles;
  units: DisplayUnit;
  height: number; // of capitals, mm in the plan
  turn: number; // of the view, degrees
}

export function markText({ src, text }: Pick<MarkSpec, 'src' | 'text'>, { wall, opening, service }: MarkFrame, { materials }: Pick<PlanContext, 'materials'>, units: DisplayUnit): string {
  if (service) return service.says(src, units).trim() || (text ?? '');
  if (!wall) return text ?? '';
  const { typeName, name, mark } = opening ?? wall;
  const type = typeName || (opening ? '' : (typeOf(wall)?.name ?? '')) || name;
  const words = !opening && (src === 'core' || src === 'layers') ? wallMaterialText(wall, materials, src) : src === 'type' ? type || mark : mark || type;
  return words.replace(/\s+/g, ' ').trim() || (text ?? '');
}

// Its picture

export interface MarkPicture {
  lines: string[];
  at: Point; // its middle
  width: number; // of its text
  frame: Point[] | null; // closed
  box: Point[]; // the place that it takes
  leader: [Point, Point] | null;
}

const CAPITAL = 0.72; // of a font's size
const LEADING = 1.9; // of capitals
const PAD = 0.75; // round the text, of capitals

/// Turns a place on the page into one of the plan.
export const onPage = (turn: number) => (p: Point): Point => (turn ? turned(p, (-turn * Math.PI) / 180) : p);

export function linesOfMark(mark: MarkSpec, frame: MarkFrame, context: PlanContext, { styles, units }: Pick<MarkLook, 'styles' | 'units'>): string[] {
  const { opening } = frame;
  const second = opening && mark.src === 'mark' ? secondText(opening, styles[opening.kind], (path) => context.propOf(opening.id, path), units) : '';
  return [markText(mark, frame, context, units), second].filter(Boolean);
}

export function markPicture(mark: MarkSpec, context: PlanContext, look: MarkLook): MarkPicture | null {
  const frame = markFrame(mark.ref, context);
  const lines = frame ? linesOfMark(mark, frame, context, look) : [];
  if (!frame || !lines.length) return null;
  const { C, u, n } = frame;
  const { height, turn } = look;
  const at = along(along(C, u, mark.offset[0]), n, mark.offset[1]);
  const width = Math.max(...lines.map((line) => textWidth(line, height / CAPITAL)));
  const [w, h] = [width / 2 + (mark.shape === 'box' || mark.shape === 'none' ? PAD : 0.3) * height, ((lines.length - 1) * LEADING * height + height) / 2 + (mark.shape === 'circle' ? 0.4 : PAD) * height];
  const place = onPage(turn);
  const around = (points: readonly Point[]) => points.map((p) => add(at, place(p)));
  const outline = framePoints(mark.shape, [0, 0], w, h);
  const xs = (outline ?? [[w, h]]).map(([x]) => Math.abs(x));
  const ys = (outline ?? [[w, h]]).map(([, y]) => Math.abs(y));
  const [x, y] = [Math.max(...xs), Math.max(...ys)];
  return {
    lines, at, width,
    frame: outline && around(outline),
    box: around([[-x, -y], [x, -y], [x, y], [-x, y]]),
    leader: mark.leader ? leaderTo(frame, at, place, [x, y]) : null,
  };
}

/// From the edge of the tag to the side of the element.
function leaderTo({ C, n, thick }: MarkFrame, at: Point, place: (p: Point) => Point, [x, y]: Point): [Point, Point] | null {
  const side = (at[0] - C[0]) * n[0] + (at[1] - C[1]) * n[1] < 0 ? -1 : 1;
  const tip = along(C, n, (side * thick) / 2);
  const [ex, ey] = [place([1, 0]), place([0, 1])];
  const d: Point = [tip[0] - at[0], tip[1] - at[1]];
  const k = Math.max(Math.abs(d[0] * ex[0] + d[1] * ex[1]) / x, Math.abs(d[0] * ey[0] + d[1] * ey[1]) / y);
  return k > 1 ? [along(at, d, 1 / k), tip] : null;
}

const GAP = 1.2; // mm on paper between a tag and its element

/// Where a new tag stands: beside the door's leaf that it doesn't sweep over, outside a window, along all else.
export function defaultOffset(mark: BareMark, context: PlanContext, look: MarkLook, scale: number): Point {
  const frame = markFrame(mark.ref, context);
  const picture = markPicture({ ...mark, offset: [0, 0] }, context, look);
  if (!frame || !picture) return [0, 0];
  const { n, wall, opening, thick } = frame;
  // how far the box reaches across the wall
  const reach = Math.max(...picture.box.map((p) => (p[0] - picture.at[0]) * n[0] + (p[1] - picture.at[1]) * n[1]));
  const out = thick / 2 + reach + GAP * scale;
  const outwards = (opening?.face === 'right') === (wall?.extSide === 'right') ? 1 : -1;
  return [0, Math.round((!opening ? out : opening.kind === 'door' ? -out : outwards * out) * 100) / 100];
}
