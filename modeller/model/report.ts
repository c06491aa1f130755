/// How much of what: areas and volumes of all that is placed, summed by tag or by colour.

import { type Def, type Face, loopPoints } from '../geometry/def';
import { plainPaint } from '../geometry/paint';
import type { Item } from '../geometry/selection';
import { solidInfo } from '../geometry/surface';
import { applyDir, cross, det3, dot, IDENT, length, type Matrix, mmul, type Vec3 } from '../geometry/vec';
import type { Model } from './model';

const ALIKE = 1e-6; // part by which the axes of a placement may differ and still count as one scale
const DEEPEST = 32;

export interface ReportRow {
  key: string; // a tag, a colour, or empty
  area: number; // m²
  volume: number; // m³
  solids: number;
  items: Item[]; // of the model itself, that hold what is counted
}
export interface Report {
  rows: ReportRow[];
  area: number;
  volume: number;
  solids: number;
  loose: number; // faces outside all groups: they count with their area only
}

interface Own {
  areas: Map<string, number>; // by the faces' own colours
  volume: number | null;
}

/// A picture counts with its mean colour.
const colourOf = ({ color }: Face): string => plainPaint(color) ?? '';

/// A face's area after a placement's matrix.
function placedArea(def: Def, { loops }: Face, m: Matrix): number {
  return loops.reduce((sum, loop, at) => {
    const points = loopPoints(def, loop).map((p) => applyDir(m, p));
    const turned = points.reduce<Vec3>((total, p, i) => {
      const c = cross(p, points[(i + 1) % points.length]);
      return [total[0] + c[0], total[1] + c[1], total[2] + c[2]];
    }, [0, 0, 0]);
    return sum + (length(turned) / 2) * (at ? -1 : 1);
  }, 0);
}

/// The one scale of a matrix, or null when it stretches or shears.
function scaleOf(m: Matrix): number | null {
  const axes: Vec3[] = [[m[0], m[1], m[2]], [m[4], m[5], m[6]], [m[8], m[9], m[10]]];
  const sizes = axes.map(length);
  const most = Math.max(...sizes);
  const even = most > 0 && most - Math.min(...sizes) <= ALIKE * most && axes.every((axis, i) => Math.abs(dot(axis, axes[(i + 1) % 3])) <= ALIKE * most * most);
  return even ? sizes[0] : null;
}

const measured = new WeakMap<Def, { rev: number; info: ReturnType<typeof solidInfo> }>();

/// What a definition's own faces are, worked out once for each of its states.
function infoOf(def: Def): ReturnType<typeof solidInfo> {
  const there = measured.get(def);
  if (there?.rev === def.rev) return there.info;
  const info = solidInfo(def);
  measured.set(def, { rev: def.rev, info });
  return info;
}

export interface Figures {
  area: number; // m²
  volume: number | null; // m³, when all parts are solids
  closed: boolean;
  parts: number;
}

/// What a definition measures with all that is placed in it.
export function figuresOf(model: Model, def: Def, m: Matrix, depth = 0): Figures {
  const scale = scaleOf(m);
  const own = { area: 0, volume: 0, closed: true, parts: 0 };
  if (def.faces.size) {
    const info = infoOf(def);
    own.parts++;
    own.area = scale === null ? [...def.faces.values()].reduce((sum, face) => sum + placedArea(def, face, m), 0) : info.area * scale * scale;
    if (info.closed && info.volume !== null) own.volume = Math.abs(info.volume * det3(m));
    else own.closed = false;
  }
  for (const inst of depth < DEEPEST ? def.insts.values() : []) {
    const next = model.def(inst.def);
    if (!next) continue;
    const { area, volume, parts } = figuresOf(model, next, mmul(m, inst.m), depth + 1);
    own.area += area;
    own.parts += parts;
    if (volume === null) own.closed = false;
    else own.volume += volume;
  }
  const closed = own.closed && own.parts > 0;
  return { area: own.area, volume: closed ? own.volume : null, closed, parts: own.parts };
}

/// With `hidden`, what is hidden counts as well.
export function buildReport(model: Model, by: 'tag' | 'colour', hidden = false): Report {
  const rows = new Map<string, ReportRow>();
  const total: Omit<Report, 'rows'> = { area: 0, volume: 0, solids: 0, loose: 0 };
  const row = (key: string): ReportRow => {
    if (!rows.has(key)) rows.set(key, { key, area: 0, volume: 0, solids: 0, items: [] });
    return rows.get(key)!;
  };
  const away = new Set(hidden ? [] : model.tags.filter((tag) => tag.hidden).map(({ name }) => name));
  const areasOf = (def: Def, m: Matrix) => {
    const areas = new Map<string, number>();
    for (const face of def.faces.values()) if (hidden || !face.hidden) areas.set(colourOf(face), (areas.get(colourOf(face)) ?? 0) + placedArea(def, face, m));
    return areas;
  };
  // each definition is measured once for all its placements
  const known = new Map<Def, Own>();
  const own = (def: Def): Own => {
    if (!known.has(def)) known.set(def, { areas: areasOf(def, IDENT), volume: solidInfo(def).volume });
    return known.get(def)!;
  };

  const take = (def: Def, m: Matrix, tag: string, colour: string, depth: number, top: number | null) => {
    const { areas, volume: inside } = own(def);
    const scale = scaleOf(m);
    const placed = scale === null ? areasOf(def, m) : new Map([...areas].map(([key, area]) => [key, area * scale * scale]));
    const volume = depth && inside !== null ? Math.abs(inside * det3(m)) : null;
    if (!depth) total.loose = [...def.faces.values()].filter((face) => hidden || !face.hidden).length;
    let best = { key: '', area: 0 };
    for (const [paint, area] of placed) {
      const key = by === 'tag' ? tag : paint || colour;
      const into = row(key);
      into.area += area;
      if (top === null) for (const [id, face] of def.faces) if (colourOf(face) === paint && (hidden || !face.hidden)) into.items.push({ t: 'f', id });
      if (top !== null && into.items.at(-1)?.id !== top) into.items.push({ t: 'i', id: top });
      total.area += area;
      if (area > best.area + ALIKE * Math.max(1, best.area)) best = { key, area };
    }
    // a solid belongs to the colour that most of it has
    if (volume !== null && placed.size) {
      for (const each of [row(best.key), total]) {
        each.volume += volume;
        each.solids++;
      }
    }
    if (depth >= DEEPEST) return;
    for (const [id, inst] of def.insts) {
      const next = model.def(inst.def);
      if (next && (hidden || !(inst.hidden || away.has(inst.tag ?? '')))) take(next, mmul(m, inst.m), inst.tag ?? tag, inst.color ?? colour, depth + 1, top ?? id);
    }
  };
  take(model.root, IDENT, '', '', 0, null);
  return { ...total, rows: [...rows.values()].sort((a, b) => Number(!a.key) - Number(!b.key) || b.area - a.area) };
}
