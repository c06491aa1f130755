/// The side areas that walls state: the face along the wall's middle, and what is left of it without the openings
/// that the project's measuring method takes off. Doors and windows come and go without the wall's body being made
/// again, so the net areas follow after every change.

import { outlineArea, type MethodRule } from '../model/measuring/methods';
import { readMethodSetting, ruleOf } from '../model/measuring/setting';
import { quantity } from '../write/quantities';
import { perFile, readingOf, Readings } from '../write/readings';
import type { ModelWriter, QuantityRow } from '../write/writer';
import { headArea } from './openings/heads';
import { readWallOpenings } from './openings/holes';
import { readOpenings } from './openings/opening-records';
import { coveredLength } from './junctions';
import { hasShape } from './shape';
import { heightsFor } from './shapes/heights';
import type { SurfaceCache } from './shapes/surfaces';
import type { Wall } from './wall';
import { wallGeom } from './wall-geometry';
import { readWalls } from './wall-model';

/// The sets in which walls state their sides; the first is the standard's, the second what older files have.
export const WALL_SETS = ['Qto_WallBaseQuantities', 'BaseQuantities'] as const;
const PLAIN_METHOD = 'BaseQuantities';
const ARC_STEP = 250; // mm, between the heights that are looked at along a curved wall

/// One side of a wall with its openings, in mm².
export function sideArea(w: ModelWriter, wall: Wall, cache: SurfaceCache = {}): number {
  if (!hasShape(wall.shape)) return wall.len * wall.height;
  const { topAt, baseAt, breaks, sh } = heightsFor(w, wall, cache);
  const { at, L } = wallGeom(wall);
  const even = wall.bulge ? Array.from({ length: Math.ceil(L / ARC_STEP) }, (_, i) => i * ARC_STEP) : [];
  const stations = [...new Set([0, L, ...even, ...breaks.filter((s) => s > 0 && s < L)])].sort((a, b) => a - b);
  // just inside each stretch, where a step of the top has happened or not yet
  const height = (s: number) => Math.max(0, topAt(at(s, 0), s) - baseAt(at(s, 0), s));
  const flat = stations.slice(1).reduce((sum, to, i) => {
    const from = stations[i];
    const inside = Math.min(0.01, (to - from) / 4);
    return sum + ((height(from + inside) + height(to - inside)) / 2) * (to - from);
  }, 0);
  const lean = sh.slant ? sh.slant.reduce((sum, angle) => sum + angle, 0) / sh.slant.length : 0;
  return flat / Math.cos((lean * Math.PI) / 180);
}

/// The true areas of what is cut through a wall, in mm²; null when another program's cuts can't be measured.
export function openingAreas(w: ModelWriter, wall: Wall): number[] | null {
  const found = [...readOpenings(w, null, [wall]), ...readWallOpenings(w, [wall])];
  const openings = new Map(found.map((each) => ['openingId' in each ? each.openingId : each.id, headArea(each.head, each.width, each.height)]));
  const cuts = new Set(w.hostIndex().voids.get(wall.id) ?? []);
  return wall.foreign && openings.size < cuts.size ? null : [...openings.values()];
}

interface Measured {
  wall: Wall;
  sets: string; // of what is cut out of it
  method: string;
  covered: number; // mm of its length
}
const measured = perFile((file) => new Readings<Measured>(file));

/// Writes the net side area and volume of every wall that states its gross one, where it differs, and names the method. Walls of
/// other programs keep their own figure until the project chooses a method. It gives how many were written.
export function syncWallSides(w: ModelWriter): number {
  const { id: method } = readMethodSetting(w);
  const rule = ruleOf(w, 'wall.side');
  const known = measured(w.file);
  const { voids } = w.hostIndex();
  let written = 0;
  const all = readWalls(w);
  const storeys = new Map<number, Wall[]>();
  if (rule?.junction === 'clear') for (const wall of all) (storeys.get(wall.storey) ?? storeys.set(wall.storey, []).get(wall.storey)!).push(wall);
  const anyOthers = !!rule || methodsStated(w);
  for (const wall of all) {
    if (wall.foreign && (!anyOthers || (!rule && !readMethodName(w, wall)))) continue;
    const cuts = voids.get(wall.id) ?? [];
    const sets = cuts.map((id) => w.defs(id).map(({ def }) => def));
    const covered = coveredLength(wall, storeys.get(wall.storey) ?? []);
    const now = { wall, sets: sets.join(';'), method, covered };
    const before = known.get(wall.id);
    if (before && before.wall === wall && before.sets === now.sets && before.method === method && before.covered === covered) continue;
    const set = statingSet(w, wall.id);
    if (!set) continue;
    const { gross } = set;
    if (writeNet(w, wall, { ...set, gross: gross * (1 - (wall.len ? covered / wall.len : 0)) }, rule, method)) written++;
    known.set(wall.id, now, readingOf(w, [...sets.flat(), ...w.defsNamed(wall.id, set.name)], 1, cuts));
  }
  return written;
}

interface Stating {
  def: number;
  name: string;
  gross: number; // mm²
}

/// The set in which a wall states its gross side area.
function statingSet(w: ModelWriter, wall: number): Stating | null {
  for (const name of WALL_SETS) {
    const gross = quantity(w, wall, name, 'GrossSideArea', 'area');
    if (gross !== undefined) return { name, gross, def: w.defsNamed(wall, name, 'IFCELEMENTQUANTITY').at(-1)! };
  }
  return null;
}

/// Whether any quantities say how they were measured. Mostly none do, and then no wall needs to be asked.
const methodsStated = (w: ModelWriter): boolean =>
  w.index.derive('quantities with a method', ['IFCELEMENTQUANTITY'], () => w.index.ofType('IFCELEMENTQUANTITY').some((id) => w.read.str(w.read.a(id, 'MethodOfMeasurement'))));

/// The method by which this application has measured a wall of another program.
function readMethodName(w: ModelWriter, wall: Wall): string {
  const set = WALL_SETS.flatMap((name) => w.defsNamed(wall.id, name, 'IFCELEMENTQUANTITY')).at(-1);
  return w.read.str(w.read.a(set, 'MethodOfMeasurement')) ?? '';
}

function writeNet(w: ModelWriter, wall: Wall, { def, name, gross }: Stating, rule: MethodRule | null, method: string): boolean {
  const openings = openingAreas(w, wall);
  if (!openings) return false;
  const { net } = outlineArea(gross, openings, rule);
  const stated = quantity(w, wall.id, name, 'NetSideArea', 'area');
  const rows: QuantityRow[] = stated === undefined || Math.abs(stated - net) > 1 ? [['NetSideArea', 'area', net]] : [];
  // what is built is less by every opening, however the face is measured
  const [whole, left] = wall.foreign ? [] : ['GrossVolume', 'NetVolume'].map((each) => quantity(w, wall.id, name, each, 'volume'));
  const volume = whole === undefined ? undefined : Math.max(0, whole - openings.reduce((sum, area) => sum + area, 0) * wall.t);
  if (volume !== undefined && left !== undefined && Math.abs(left - volume) > 1000) rows.push(['NetVolume', 'volume', volume]);
  const differs = rows.length > 0;
  const own = differs ? w.upsertQto(wall.id, name, rows) : def;
  return nameMethod(w, wall.id, own, rule ? method : PLAIN_METHOD) || differs;
}

/// Says in a quantity set by which method it was measured.
function nameMethod(w: ModelWriter, wall: number, set: number, name: string): boolean {
  if (w.read.str(w.read.a(set, 'MethodOfMeasurement')) === name) return false;
  const { def } = w.ownSet(wall, set);
  w.write({ ...w.touch(def), MethodOfMeasurement: w.L(name) });
  return true;
}
