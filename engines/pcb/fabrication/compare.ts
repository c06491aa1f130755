/// Reads a set of fabrication files back and holds it against the board: whether every pad, hole and track reached the
/// files at its place and in its size.

import { boxOf, distance, type Point } from '../geometry/plane';
import type { Board } from '../board/board';
import { msg } from '../messages';
import { artwork, type ArtLayer, type Feature } from './artwork';
import { readDrill } from './drill';
import { functionOf, type FileSet } from './gerber';
import { readGerber, type GerberObject } from './gerber-read';
import { millionths, placeKey } from './numbers';

/// What is compared of an object: its place, its outline in a comparable form, and its names.
export interface Found {
  k: string; // the place key
  sizes: number[]; // mm
  form: string;
  net?: string;
  pin?: string;
}

export interface LayerRow {
  file: string;
  kind: 'pads' | 'tracks' | 'areas' | 'lines' | 'holes';
  expected: number;
  found: number;
  missing: Found[]; // the first 20, like the next two
  extra: Found[];
  wrong: { want: Found; got: Found }[]; // at the right place, but not alike
  differences: number;
  notes: string[];
}

export interface FabComparison {
  ok: boolean;
  layers: LayerRow[];
  problems: { code: string; file: string; message: string; [fact: string]: unknown }[];
  totals: { files: number; objects: number; differences: number };
}

const SHOWN = 20;
const ALIKE = 2e-4; // mm

export function compareFab(board: Board, files: FileSet): FabComparison {
  const layers: LayerRow[] = [];
  const problems: FabComparison['problems'] = [];
  const report = (code: string, file: string, facts: Record<string, unknown> = {}) => problems.push({ code, file, message: msg(`vadizavir.m.compare.${code.slice(4)}`, { file, ...facts }), ...facts });
  const read = new Set<string>();
  const row = (file: string, kind: LayerRow['kind'], expected: readonly Found[], found: readonly Found[]) => {
    if (expected.length || found.length) layers.push(compareRow(file, kind, expected, found));
  };

  const gerbers = new Map(Object.entries(files).filter(([, text]) => text.includes('%FS')).map(([name, text]) => [fileFunction(text), { name, text }]));
  for (const layer of artwork(board)) {
    const file = gerbers.get(functionOf(layer, board));
    if (!file) {
      report('fab.missing', layer.name);
      continue;
    }
    read.add(file.name);
    const { objects, unknown } = readGerber(file.text);
    if (unknown.length) report('fab.unread', file.name, { found: unknown[0], n: unknown.length });
    const expected = layer.features.flatMap((feature) => expectedOf(feature, layer));
    for (const kind of ['pads', 'tracks', 'areas', 'lines'] as const) {
      const of = (list: readonly { kind: LayerRow['kind']; object: Found }[]) => list.filter((each) => each.kind === kind).map(({ object }) => object);
      row(file.name, kind, of(expected), of(objects.map((object) => foundOf(object, layer))));
    }
  }

  for (const plated of [true, false]) {
    const expected = board.drills().filter((drill) => drill.plated === plated).map(({ x, y, drill }): Found => ({ k: placeKey([x, y]), sizes: [drill], form: 'hole' }));
    const file = Object.entries(files).find(([, text]) => text.startsWith('M48') && /FileFunction,(\w+)/.exec(text)?.[1] === (plated ? 'Plated' : 'NonPlated'));
    if (!file) {
      if (expected.length) report('fab.missing', plated ? 'PTH.drl' : 'NPTH.drl');
      continue;
    }
    read.add(file[0]);
    const { holes, problems: unsound } = readDrill(file[1]);
    for (const each of unsound) problems.push({ code: each.id.replace('pcb:', ''), file: file[0], message: each.message });
    row(file[0], 'holes', expected, holes.map(({ x, y, dia }) => ({ k: placeKey([x, y]), sizes: [dia ?? 0], form: 'hole' })));
  }

  const differences = layers.reduce((sum, layer) => sum + layer.differences, 0);
  return {
    ok: !differences && !problems.length, layers, problems,
    totals: { files: read.size, objects: layers.reduce((sum, layer) => sum + layer.expected, 0), differences },
  };
}

const fileFunction = (text: string): string => /%TF\.FileFunction,([^*]*)\*/.exec(text)?.[1] ?? '';

/// Matches expected objects with found ones by place, in order; one that is alike goes before one that is not.
export function match(expected: readonly Found[], found: readonly Found[]): Pick<LayerRow, 'missing' | 'extra' | 'wrong'> {
  const pool = new Map<string, Found[]>();
  for (const got of found) {
    const here = pool.get(got.k);
    if (here) here.push(got);
    else pool.set(got.k, [got]);
  }
  const [missing, wrong]: [Found[], LayerRow['wrong']] = [[], []];
  for (const want of expected) {
    const here = pool.get(want.k);
    if (!here?.length) {
      missing.push(want);
      continue;
    }
    const i = here.findIndex((got) => alike(want, got));
    const [got] = here.splice(Math.max(0, i), 1);
    if (i < 0) wrong.push({ want, got });
  }
  return { missing, extra: [...pool.values()].flat(), wrong };
}

function compareRow(file: string, kind: LayerRow['kind'], expected: readonly Found[], found: readonly Found[]): LayerRow {
  const { missing, extra, wrong } = match(expected, found);
  const cut = <T>(list: readonly T[]): T[] => list.slice(0, SHOWN);
  const notes = [missing, extra, wrong].some((list) => list.length > SHOWN) ? [msg('vadizavir.m.compare.cut', { n: SHOWN })] : [];
  return { file, kind, expected: expected.length, found: found.length, missing: cut(missing), extra: cut(extra), wrong: cut(wrong), differences: missing.length + extra.length + wrong.length, notes };
}

function alike(want: Found, got: Found): boolean {
  return (
    want.form === got.form && (want.net ?? '') === (got.net ?? '') && (want.pin ?? '') === (got.pin ?? '') &&
    want.sizes.length === got.sizes.length && want.sizes.every((size, i) => Math.abs(size - got.sizes[i]) <= ALIKE + 1e-9)
  );
}

type Sorted = { kind: LayerRow['kind']; object: Found };

/// What a feature of the board must look like in its file.
function expectedOf(feature: Feature, { kind }: ArtLayer): Sorted[] {
  const copper = kind === 'copper';
  const net = copper ? feature.net : '';
  if (feature.k === 'line') {
    return feature.pts.slice(1).map((b, i) => strokeOf(copper ? 'tracks' : 'lines', [feature.pts[i], b], feature.width, net));
  }
  if (feature.k === 'area') {
    return [feature.area.outer, ...feature.area.holes].map((loop, i) => ({ kind: 'areas', object: { ...loopOf(loop, i ? 'hole' : 'area'), net } }));
  }
  const { pad, grow, ref, num } = feature;
  const [w, h] = [pad.w + 2 * grow, pad.h + 2 * grow];
  const names = { net, pin: copper && ref ? `${ref}.${num}` : '' };
  const k = placeKey([pad.x, pad.y]);
  const slant = pad.rot % 90;
  if (pad.shape === 'circle') return [{ kind: 'pads', object: { k, sizes: [w], form: 'C', ...names } }];
  if (Math.min(slant, 90 - slant) <= 1e-9) {
    const sizes = Math.round(pad.rot / 90) % 2 ? [h, w] : [w, h];
    return [{ kind: 'pads', object: { k, sizes, form: pad.shape === 'oval' ? 'O' : 'R', ...names } }];
  }
  // drawn as a region: the two diagonals of a rectangle, or the two straight sides of an oval, tell its size and turn
  const [c, s] = [Math.cos((pad.rot * Math.PI) / 180), Math.sin((pad.rot * Math.PI) / 180)];
  const at = (x: number, y: number): Point => [pad.x + x * c - y * s, pad.y + x * s + y * c];
  const r = Math.min(w, h) / 2;
  const [a, b] = pad.shape === 'oval' ? (w >= h ? [w / 2 - r, r] : [r, h / 2 - r]) : [w / 2, h / 2];
  return [{ kind: 'pads', object: { ...loopOf([at(-a, -b), at(a, -b), at(a, b), at(-a, b)], pad.shape === 'oval' ? 'slanted oval' : 'slanted'), ...names } }];
}

/// The same of an object in a file.
function foundOf({ k, at, shape, sizes, pts, arcs, dark, net, pin }: GerberObject, { kind }: ArtLayer): Sorted {
  if (k === 'flash') return { kind: 'pads', object: { k: placeKey(at), sizes, form: dark ? shape : 'cleared', net, pin } };
  if (k === 'stroke') return strokeOf(kind === 'copper' ? 'tracks' : 'lines', pts as [Point, Point], sizes[0], net);
  const isPad = pin !== '' || kind !== 'copper';
  if (isPad) return { kind: 'pads', object: { ...loopOf(pts, arcs ? 'slanted oval' : 'slanted'), net, pin } };
  return { kind: 'areas', object: { ...loopOf(pts, dark ? 'area' : 'hole'), net } };
}

function strokeOf(kind: LayerRow['kind'], [a, b]: readonly Point[], width: number, net: string): Sorted {
  const ends = [placeKey(a), placeKey(b)].sort();
  return { kind, object: { k: ends[0], sizes: [width], form: ends[1], net } };
}

/// A loop by the middle of its box. Its sizes are the box and how far all corners are from two corners of the box,
/// which tells of any corner that has moved. Coordinates are taken as the file has them.
function loopOf(loop: readonly Point[], form: string): Found {
  const points = loop.map(([x, y]): Point => [millionths(x), millionths(y)]);
  const [x0, y0, x1, y1] = boxOf(points);
  const middle = [x0 + x1, y0 + y1].map((sum) => Math.floor(sum / 2) / 1e6) as Point;
  const from = (corner: Point) => points.reduce((sum, p) => sum + distance(p, corner), 0);
  return { k: placeKey(middle), sizes: [x1 - x0, y1 - y0, from([x0, y0]), from([x1, y0])].map((size) => size / 1e6), form: `${form} ${loop.length}` };
}
