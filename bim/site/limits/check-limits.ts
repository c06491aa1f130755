/// Holds the building against what its site allows, and the pads against the ground they are to shape.

import { inPolygon, type Point } from '../../../base/plane';
import type { GivenProblem } from '../../../shell/problems/problems';
import { apply, pointThrough } from '../../ifc/geometry/math';
import { readLevels } from '../../model/levels';
import type { LoadedModel } from '../../model/types';
import { meshOf, runsOf } from '../../plan/cut/element-mesh';
import { viewerToModel } from '../../plan/scene/storey-plans';
import { loopReader } from '../../walls/loops/storey-loops';
import type { ModelWriter } from '../../write/writer';
import { readOptionSets, solidOf } from '../../building/massing/mass-options';
import { neighbourWalls } from '../context/neighbours';
import { padShape, readPads } from '../terrain/pads';
import { sizesOf } from '../fences/fence-layout';
import { fenceFaults } from '../fences/fences';
import { existingSurface, groundSurface, readTerrain } from '../terrain/terrain';
import { PASSES, reachOut, runsThrough } from './building-line';
import { modelNeeds } from './needs';
import { readBuildingLines, readPlot } from './plot';
import { overlap, readServitudes } from './servitudes';
import { readFloods, readUtilities, shortages } from './supply';

/**
 * Compares the building with the plot, building lines, servitudes, floods, supplies, fences and
 * pads that the file holds, and returns the breaches as one flat list of warnings. Walls are
 * tested storey by storey, then the current massing options, then the meshes of the loaded model
 * for height. Outlines are brought into world coordinates before they meet a limit. Distances are
 * in mm, and a limit counts as passed only beyond PASSES. Each finding goes through add, which
 * forms its id and the elements it points to.
 */
export interface LimitWords {
  t(key: string, values?: Record<string, unknown>): string;
  length(mm: number): string;
}

/**
 * The most elements one problem points to; a number given in its text still counts all of them.
 */
const MOST_ABOUT = 50;
/// What counts towards a building's height; chimneys, aerials and railings do not.
const HIGH = /^Ifc(Wall|Roof|Slab|Column|Beam|Member|Plate|CurtainWall|Covering|Window|Door)/;

export function limitProblems(w: ModelWriter, model: LoadedModel | null, { t, length }: LimitWords): GivenProblem[] {
  const found: GivenProblem[] = [];
  // The id joins the code with the guids a caller passes, so a breach keeps its id from one run to
  // the next. Only the first guids are kept: a caller for whom some matter more must sort them
  // beforehand.
  const add = (code: string, id: string, text: string, guids: readonly string[]) =>
    found.push({ id: `${code}:${id}`, code: `site.${code}`, severity: 'warning', text, about: guids.slice(0, MOST_ABOUT).map((guid) => ({ kind: 'element', id: guid, label: w.read.str(w.read.a(w.productByGuid(guid) ?? 0, 'Name')) || undefined })) });

  const plot = readPlot(w);
  const lines = readBuildingLines(w);
  const servitudes = readServitudes(w);
  const limited = plot || lines.length || servitudes.length;
  const levels = readLevels(w);
  if (limited) {
    const loops = loopReader(w, levels);
    const others = neighbourWalls(w);
    for (const level of levels) {
      const m = w.storeyWorld(level.id);
      const { walls, wallPolys } = loops(level.id);
      // A wall that the loops give for this level but that belongs to another storey is left to
      // that storey, or it could be reported twice. Neighbouring walls are not held to this plot,
      // and a wall without an outline is passed over.
      const own = walls.filter(({ id, storey }) => storey === level.id && !others.has(id)).flatMap(({ guid }) => {
        const outline = wallPolys.get(guid);
        return outline ? [{ guid, poly: outline.map(pointThrough(m)) }] : [];
      });
      // The function far gives the mm by which an outline passes the limit; a plain yes comes as
      // Infinity, which is above any threshold, and a no as 0. The walls of one level that pass
      // one limit make a single problem with the largest distance. The result tells whether
      // anything was reported.
      const over = (code: string, id: string, key: string, far: (poly: Point[]) => number, more = {}) => {
        const passing = own.map(({ guid, poly }) => ({ guid, by: far(poly) })).filter(({ by }) => by > PASSES);
        if (!passing.length) return false;
        add(code, `${id}:${level.guid}`, t(key, { ...more, level: level.name, n: passing.length, by: length(Math.max(...passing.map(({ by }) => by))) }), passing.map(({ guid }) => guid));
        return true;
      };
      // who stands beyond the plot passes its building line too, which need not be said twice
      const outside = plot && over('boundary', plot.guid, 'plot.p.boundary', (poly) => reachOut(poly, plot.points));
      for (const { guid, points, closed, derived } of lines) {
        if (derived && outside) continue;
        if (closed) over('line', guid, 'plot.p.line', (poly) => reachOut(poly, points));
        else over('line', guid, 'plot.p.open', (poly) => (runsThrough(poly, points) ? Infinity : 0));
      }
      for (const { guid, poly: kept, name } of servitudes) over('servitude', guid, 'plot.p.servitude', (poly) => (overlap(poly, kept) ? Infinity : 0), { name });
    }
  }

  // Read whether or not there are limits in plan, because the pads at the end need the terrain
  // too. Without terrain, the heights below are counted from 0.
  const terrain = readTerrain(w);
  const ground = terrain && existingSurface(terrain);
  if (limited) {
    // a study is held against the same limits as what will be built from it
    for (const mass of readOptionSets(w).flatMap(({ options }) => options.filter(({ current }) => current))) {
      const bodies = solidOf(mass);
      const over = (code: string, id: string, key: string, far: (poly: Point[]) => number) => {
        // For a study without bodies Math.max gives -Infinity, so nothing is reported.
        const by = Math.max(...bodies.map(({ pts }) => far(pts)));
        if (by > PASSES) add(code, `${id}:${mass.guid}`, t(key, { name: mass.option, by: length(by) }), [mass.guid]);
        return by > PASSES;
      };
      const outside = plot && over('boundary', plot.guid, 'plot.p.mass.boundary', (poly) => reachOut(poly, plot.points));
      for (const { guid, points, closed, derived } of lines) {
        if (derived && outside) continue;
        if (closed) over('line', guid, 'plot.p.mass.line', (poly) => reachOut(poly, points));
        else over('line', guid, 'plot.p.mass.open', (poly) => (runsThrough(poly, points) ? Infinity : 0));
      }
      for (const { guid, poly: kept, name } of servitudes) {
        if (bodies.some(({ pts }) => overlap(pts, kept))) add('servitude', `${guid}:${mass.guid}`, t('plot.p.mass.servitude', { name: mass.option, servitude: name }), [mass.guid]);
      }
      if (plot?.height) {
        // The top of a body is measured at each corner from the ground under it, or from 0 where
        // the surface has no height there. With z0 0, h 12500, ground at 400 and a limit of 12000,
        // that corner is 100 mm too high.
        const by = Math.max(...bodies.flatMap(({ pts, z0, h }) => pts.map(([x, y]) => z0 + h - (ground?.elevationAt(x, y) ?? 0) - plot.height)));
        if (by > PASSES) add('height', `${plot.guid}:${mass.guid}`, t('plot.p.mass.height', { name: mass.option, by: length(by), limit: length(plot.height) }), [mass.guid]);
      }
    }
  }

  if (plot?.height && model) {
    // The lowest ground gives the greatest height a vertex can have above the surface, which lets
    // the loop below drop most vertices early.
    const floor = ground ? ground.stats().minZ : 0;
    const keys = new Set([...model.classOf].flatMap(([id, name]) => (HIGH.test(name) ? [model.keyBase + id] : [])));
    const toWorld = viewerToModel(w);
    let most = 0;
    const high: { guid: string; by: number }[] = [];
    for (const [key, runs] of runsOf(model, keys)) {
      const { X, Y, Z } = meshOf(runs, toWorld);
      let by = 0;
      for (let i = 0; i < Z.length; i++) {
        // The subtraction comes first as it is far cheaper than the polygon test and the ground
        // lookup. A vertex that cannot beat the largest excess so far is skipped, and so is one
        // outside the plot.
        if (Z[i] - floor - plot.height <= by || !inPolygon(plot.points, [X[i], Y[i]])) continue;
        by = Math.max(by, Z[i] - (ground?.elevationAt(X[i], Y[i]) ?? 0) - plot.height);
      }
      if (by > PASSES) high.push({ guid: w.guidOf(key - model.keyBase) ?? '', by });
      most = Math.max(most, by);
    }
    // One problem covers the whole model. The worst come first, so that the cut in add drops the
    // least of them.
    if (high.length) add('height', plot.guid, t('plot.p.height', { limit: length(plot.height), by: length(most) }), high.sort((a, b) => b.by - a.by).map(({ guid }) => guid));
  }

  for (const flood of readFloods(w)) {
    for (const level of levels) {
      // Water at 1200 with a freeboard of 300 over a level at 1000 gives 500 mm.
      const by = flood.level + flood.freeboard - level.elevation;
      // Outlines are read only for a level that lies too low. With a flood area, those whose
      // centroid falls inside it count; without one, all do. A level with no such outline is not
      // reported.
      const low = by > PASSES ? loopReader(w, levels)(level.id).outlines.filter(({ centroid }) => !flood.area || inPolygon(flood.area, apply(w.storeyWorld(level.id), ...centroid, 0).slice(0, 2) as Point)) : [];
      if (low.length) add('flood', `${flood.guid}:${level.guid}`, t('flood.problem', { level: level.name, by: length(by) }), [level.guid]);
    }
  }
  const utilities = readUtilities(w);
  const rounded = (value: number, unit: string) => `${Math.round(value * 1e4) / 1e4} ${unit}`;
  // The needs of the model are worked out only once some supply states a capacity above zero.
  for (const { kind, guids, capacity, demand, unit } of utilities.some((each) => each.capacity > 0) ? shortages(utilities, modelNeeds(w)) : []) {
    add('utility', kind, t('utility.problem', { kind: t(`utility.${kind}`), capacity: rounded(capacity, unit), demand: rounded(demand, unit) }), guids);
  }

  for (const { fence, problems } of fenceFaults(w)) {
    const name = w.read.str(w.read.a(fence.id, 'Name')) || t('fence.name');
    // The measured value goes in both as a bare number and as a length, so each text can take the
    // form that suits its fault.
    for (const { code, is } of problems) add(`fence.${code}`, fence.guid, t(`fence.p.${code}`, { name, n: is, is: length(Math.round(is)), lo: length(sizesOf(fence).maxGap) }), [fence.guid]);
  }

  if (terrain) {
    const ground = groundSurface(terrain);
    for (const pad of readPads(w)) {
      const shape = padShape(w, pad, levels);
      // A pad whose shape cannot be found is reported as such; otherwise one corner without ground
      // under it is enough.
      if (!shape) add('pad', pad.guid, t('plot.p.padalone'), [pad.guid]);
      else if (shape.poly.some(([x, y]) => ground.elevationAt(x, y) === null)) add('pad', pad.guid, t('plot.p.padoff'), [pad.guid]);
    }
  }
  return found;
}
