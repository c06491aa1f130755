/// The ground in the plan: contour lines with their heights, spot heights, pads, paving and regions. It shows on the
/// level that stands on the ground, and wherever a tool of the ground is in hand.

import { KeptContours, type Contour, type Surface } from '../../../engines/terrain';
import { boxOf, centroidOf, clipSegment, distance, inPolygon, mix, segmentDistance, sub, type Point } from '../../../base/plane';
import { apply, I4, invert, pointThrough, type Matrix } from '../../ifc/geometry/math';
import { readLevels } from '../../model/levels';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { Overlay } from '../../plan/canvas/plan-view';
import { reading } from '../../plan/tools/reading-ui';
import { loopsOf } from '../../walls/loops/kept-loops';
import type { ModelWriter } from '../../write/writer';
import { isMetric, type DisplayUnit } from '../../core/units';
import { readHardscape, type Hardscape } from './hardscape';
import { padShape, readPads, type PadRecord } from './pads';
import { readRegions, type Region } from './regions';
import { finishedSurface, readTerrain, type Terrain } from './terrain';

export interface GroundHere {
  terrain: Terrain | null;
  surface: Surface | null; // the finished one
  toPlan: Matrix; // from the world
  shown: boolean; // on this level
  lines: GroundLine[]; // in the plan, off the buildings
  spots: { p: Point; z: number; off?: Point }[]; // `off` is the side on which a pad's height stands
  pads: (PadRecord & { poly: Point[]; z: number })[];
  paving: Hardscape[]; // outlines in the plan
  regions: Region[];
}

interface GroundLine {
  z: number;
  main: boolean;
  pts: Point[];
  segs: number[]; // the same, four numbers each
}

export type Ground = () => GroundHere;

const NONE: GroundHere = { terrain: null, surface: null, toPlan: I4, shown: false, lines: [], spots: [], pads: [], paving: [], regions: [] };
const MAIN = 5; // every fifth contour is a heavy one with its height
const SPOTS = 400;
const GOLDEN = (Math.sqrt(5) - 1) / 2;

let known: KeptContours | null = null;
function contoursOf(surface: Surface, interval: number): Contour[] {
  if (known?.interval !== interval || !known.follow(surface)) known = new KeptContours(surface, interval);
  return known.lines();
}

/// What the plan shows of each contour, as long as it shows the same buildings from the same place.
const outdoors = { of: '', lines: new WeakMap<Contour, GroundLine[]>() };

export const groundHere = (kit: () => DrawKit): Ground => reading(kit, readGround, NONE);

function readGround(w: ModelWriter, level: number): GroundHere {
  const terrain = readTerrain(w);
  if (!terrain) return NONE;
  const levels = readLevels(w);
  const surface = finishedSurface(w, terrain);
  const world = w.storeyWorld(level);
  const toPlan = invert(world) ?? I4;
  const there = pointThrough(toPlan);
  const pads = readPads(w).flatMap((pad) => {
    const shape = padShape(w, pad, levels);
    return shape ? [{ ...pad, poly: shape.poly.map(there), z: shape.z }] : [];
  });
  // the ground counts where the building stands, however far the site goes up or down
  const [stands] = levels.flatMap(({ id }) => loopsOf(w, id).outlines.slice(0, 1).map(({ centroid: [x, y] }) => apply(w.storeyWorld(id), x, y, 0)));
  const height = surface.elevationAt(stands?.[0] ?? 0, stands?.[1] ?? 0) ?? surface.stats().meanZ;
  const nearest = levels.toSorted((a, b) => Math.abs(a.elevation - height) - Math.abs(b.elevation - height))[0];
  const guid = w.guidOf(level);
  const shown = pads.length ? pads.some((pad) => pad.level === guid) : nearest?.id === level;

  const buildings = loopsOf(w, level).outlines.map(({ poly }) => poly);
  const indoors = (p: Point) => buildings.some((poly) => inPolygon(poly, p));
  const from = JSON.stringify([toPlan, buildings, terrain.interval]);
  if (outdoors.of !== from) Object.assign(outdoors, { of: from, lines: new WeakMap() });
  const lines = contoursOf(surface, terrain.interval).flatMap((contour) => {
    const shown = outdoors.lines.get(contour);
    if (shown) return shown;
    const { z } = contour;
    const main = Math.round(z / terrain.interval) % MAIN === 0;
    const found = outside(buildings, contour.pts.map(there)).map((pts) => ({ z, main, pts, segs: flat(pts, false) }));
    outdoors.lines.set(contour, found);
    return found;
  });
  const padSpots = pads.flatMap(({ poly, z }) => {
    const middle = centroidOf(poly);
    return poly.map((p) => ({ p, z, off: sub(p, middle) }));
  });
  const count = terrain.pts.length / 3;
  // of many, some that lie spread over the ground, in whatever order they were surveyed
  const some = count <= SPOTS ? Array.from({ length: count }, (_, i) => i) : Array.from({ length: SPOTS }, (_, i) => Math.floor(((i * GOLDEN) % 1) * count));
  const spots = some.flatMap((each) => {
    const at = 3 * each;
    const [x, y] = [terrain.pts[at], terrain.pts[at + 1]];
    const z = surface.elevationAt(x, y);
    const p = there([x, y]);
    return z === null || indoors(p) || pads.some(({ poly }) => inPolygon(poly, p)) ? [] : [{ p, z }];
  });
  return {
    terrain,
    surface,
    toPlan,
    shown,
    lines,
    spots: [...padSpots, ...spots],
    pads,
    paving: readHardscape(w).map((each) => ({ ...each, points: each.points.map(there) })),
    regions: readRegions(w).map((each) => ({ ...each, points: each.points.map(there) })),
  };
}

/// What of a line lies outside some polygons.
export function outside(polygons: readonly Point[][], line: Point[]): Point[][] {
  if (!polygons.length) return [line];
  const boxes = polygons.map(boxOf);
  const parts: Point[][] = [[line[0]]];
  for (let i = 1; i < line.length; i++) {
    const [a, b] = [line[i - 1], line[i]];
    const long = distance(a, b);
    const within = polygons
      .filter((_, k) => Math.max(a[0], b[0]) >= boxes[k].x0 && Math.min(a[0], b[0]) <= boxes[k].x1 && Math.max(a[1], b[1]) >= boxes[k].y0 && Math.min(a[1], b[1]) <= boxes[k].y1)
      .flatMap((polygon) => clipSegment(polygon, a, b))
      .sort((p, q) => distance(a, p[0]) - distance(a, q[0]));
    let at = 0; // along the segment, up to where it is done
    for (const [from, to] of within) {
      if (distance(a, from) > at) parts.at(-1)!.push(from);
      if (distance(a, to) > at) {
        at = distance(a, to);
        parts.push([to]);
      }
    }
    if (!within.length || at < long - 1e-6) parts.at(-1)!.push(b);
    else parts.splice(-1, 1, [b]);
  }
  return parts.filter((part) => part.length > 1);
}

/// A height above the project's zero, as drawings of sites write it: metres or feet with their sign.
export function heightMark(mm: number, units: DisplayUnit): string {
  const value = mm / (isMetric(units) ? 1000 : 304.8);
  const text = Math.abs(value).toFixed(2);
  return `${Number(text) === 0 ? '±' : value < 0 ? '−' : '+'}${text}`;
}

const flat = (line: readonly Point[], closed: boolean): number[] => line.slice(closed ? 0 : 1).flatMap((p, i) => (closed ? [...p, ...line[(i + 1) % line.length]] : [...line[i], ...p]));

export function groundPicture(kit: () => DrawKit, ground: Ground, working: () => boolean): DrawExtension {
  const visible = () => {
    const here = ground();
    return here.terrain && (here.shown || working()) && kit().S.kind === 'plan' ? here : null;
  };
  kit().pv.underlays.push(tints(kit, visible));
  kit().pv.layers.push(heights(kit, visible));
  return {
    tools: [],
    ownKeys(keys, keyBase) {
      const { terrain, paving, regions } = ground();
      for (const each of [terrain, ...paving, ...regions]) if (each) keys.add(keyBase + each.id);
    },
    scene(scene) {
      const here = visible();
      if (!here?.terrain) return;
      const { kb } = kit();
      const segs = (main: boolean) => here.lines.filter((line) => line.main === main).map((line) => line.segs);
      const key = kb + here.terrain.id;
      scene.symbols.push(
        { key, ground: true, thin: segs(false), pickLines: segs(false), pen: { w: 0.6, dash: 'solid', color: 'ink-3' } },
        { key, ground: true, thin: segs(true), pickLines: segs(true), pen: { w: 1.2, dash: 'solid', color: 'ink-3' } },
      );
      for (const { id, poly } of here.pads) scene.symbols.push({ key: kb + id, ground: true, dashed: [flat(poly, true)], pickLines: [flat(poly, true)] });
      for (const { id, points } of here.regions) scene.symbols.push({ key: kb + id, ground: true, thin: [flat(points, true)], pickLines: [flat(points, true)], poly: points });
      for (const { id, points } of here.paving) scene.symbols.push({ key: kb + id, ground: true, lines: [flat(points, true)], pickLines: [flat(points, true)], poly: points });
    },
  };
}

/// Regions in their colours and paving as a light face, under everything else.
const tints = (kit: () => DrawKit, visible: () => GroundHere | null): Overlay => (ctx, view, colours) => {
  const here = visible();
  if (!here || kit().viewRange.drafting) return;
  const fill = (points: readonly Point[], style: string, alpha: number) => {
    ctx.beginPath();
    for (const p of points) ctx.lineTo(...view.toScreen(p));
    ctx.closePath();
    ctx.globalAlpha = alpha;
    ctx.fillStyle = style;
    ctx.fill();
  };
  for (const { points, colour } of here.regions) fill(points, colour, 0.28);
  for (const { points } of here.paving) {
    fill(points, colours.sheet, 1);
    fill(points, colours.ink3, 0.14);
  }
};

const CROSS = 3; // px
const APART = 70; // px between two heights
const AT_PAD = 12; // px

/// Heights beside their spots and on the heavy contours, as many as can be read.
const heights = (kit: () => DrawKit, visible: () => GroundHere | null): Overlay => (ctx, view, colours) => {
  const here = visible();
  if (!here || kit().viewRange.drafting) return;
  const { units } = kit();
  const taken: Point[] = [];
  const free = (p: Point) => p[0] > -20 && p[1] > -20 && p[0] < view.w + 20 && p[1] < view.h2 + 20 && taken.every((q) => Math.abs(p[0] - q[0]) > APART || Math.abs(p[1] - q[1]) > 24);
  const write = (text: string, x: number, y: number) => {
    ctx.lineWidth = 3;
    ctx.lineJoin = 'round';
    ctx.strokeStyle = colours.sheet;
    ctx.strokeText(text, x, y);
    ctx.fillText(text, x, y);
  };
  ctx.textBaseline = 'middle';
  ctx.font = `500 10px ${colours.font}`;
  // where a pad ends in a steep edge, contours lie on each other
  const atPad = (p: Point) => here.pads.some(({ poly }) => poly.some((q, i) => segmentDistance(p, q, poly[(i + 1) % poly.length]) < view.pxToMm(AT_PAD)));
  const spot = ({ p, z, off }: GroundHere['spots'][number]) => {
    const [x, y] = view.toScreen(p);
    if (!free([x, y])) return;
    taken.push([x, y]);
    const [ox, oy] = off ? view.toPage(off) : [1, 1];
    ctx.textAlign = ox < 0 ? 'right' : 'left';
    ctx.strokeStyle = off ? colours.ink : colours.ink3;
    ctx.lineWidth = 1;
    ctx.beginPath();
    ctx.moveTo(x - CROSS, y - CROSS);
    ctx.lineTo(x + CROSS, y + CROSS);
    ctx.moveTo(x - CROSS, y + CROSS);
    ctx.lineTo(x + CROSS, y - CROSS);
    ctx.stroke();
    ctx.fillStyle = off ? colours.ink : colours.ink2;
    write(heightMark(z, units), x + (ox < 0 ? -6 : 6), y + (oy < 0 ? 7 : -6));
  };
  for (const each of here.spots) if (each.off) spot(each);
  for (const { pts, z, main } of here.lines) {
    if (!main) continue;
    ctx.textAlign = 'center';
    ctx.fillStyle = colours.ink2;
    const line = pts.map(view.toScreen);
    let run = 200; // px since the last height; the first one comes early
    for (let i = 1; i < line.length; i++) {
      const [a, b] = [line[i - 1], line[i]];
      run += Math.hypot(b[0] - a[0], b[1] - a[1]);
      const p = mix(a, b, 0.5);
      if (run < 320 || !free(p) || atPad(mix(pts[i - 1], pts[i], 0.5))) continue;
      // along a few pieces, so that a short one doesn't turn it
      const [from, to] = [line[Math.max(0, i - 3)], line[Math.min(line.length - 1, i + 2)]];
      let angle = Math.atan2(to[1] - from[1], to[0] - from[0]);
      if (Math.abs(angle) > Math.PI / 2) angle += Math.PI;
      ctx.save();
      ctx.translate(...p);
      ctx.rotate(angle);
      write(heightMark(z, units), 0, 0);
      ctx.restore();
      taken.push(p);
      run = 0;
    }
  }
  // the tool shows its own
  if (kit().S.tool !== 'terrain') for (const each of here.spots) if (!each.off) spot(each);
};
