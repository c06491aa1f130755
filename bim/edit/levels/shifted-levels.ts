/// What elements keep of the storeys that they reach up to or lie on. On another storey, they reach as many storeys
/// up as before; where there is none, they keep their height.

import { refuse } from '../../../base/refusal';
import { levelUp } from '../../building/level-changes';
import { readLevels, type Level } from '../../model/levels';
import { ownSet } from '../../write/own-sets';
import { BEAM_PSET } from '../../structure/beams';
import { COLUMN_PSET } from '../../structure/columns';
import { WALL_PSET } from '../../walls/wall-model';
import type { Row } from '../../write/line-writer';
import type { ModelWriter } from '../../write/writer';

/// The storey that stands to one as another stands to a third, in the order of their heights.
export function sameStepUp(levels: readonly Level[], storey: number, from: number, to: number): Level | null {
  const at = (id: number) => levels.findIndex((level) => level.id === id);
  return at(storey) < 0 || at(from) < 0 ? null : levelUp(levels, to, at(storey) - at(from));
}

const OWN_SETS = /^Orvane_/;
/// The rows that hold a height where no storey sets the top, with what a wall measures its height from.
const HEIGHTS: Record<string, string | undefined> = { [WALL_PSET]: 'FixedHeight', [BEAM_PSET]: 'Height', [COLUMN_PSET]: 'Height' };

/// Binds the copies of elements of one storey to the storeys round the one that they stand on now.
export function shiftLevels(w: ModelWriter, ids: Iterable<number>, from: number, to: number): void {
  if (from === to) return;
  const levels = readLevels(w);
  const byGuid = new Map(levels.map((level) => [level.guid, level]));
  const base = levels.find(({ id }) => id === from) ?? refuse('model.err.nolevel');
  for (const id of ids) {
    for (const { def } of w.defs(id)) {
      const name = w.psetName(def);
      if (!OWN_SETS.test(name) || w.file.type(def) !== 'IFCPROPERTYSET') continue;
      const rows: Row[] = [];
      for (const [row, { value }] of Object.entries(w.propsOf(def))) {
        const level = typeof value === 'string' ? byGuid.get(value) : undefined;
        if (!level) continue;
        const next = sameStepUp(levels, level.id, from, to);
        rows.push([row, 'IFCIDENTIFIER', next?.guid ?? '']);
        const height = HEIGHTS[name];
        if (next || row !== 'TopLevel' || !height) continue;
        const set = ownSet(w, id, name)!;
        const above = level.elevation - base.elevation + set.length('TopOffset', 0);
        const own = name === WALL_PSET ? above - baseOf(w, id, to) : above;
        rows.push([height, 'IFCLENGTHMEASURE', w.round(w.u(own))], ['TopOffset', 'IFCLENGTHMEASURE', 0]);
      }
      if (rows.length) w.upsertPset(id, name, rows);
    }
  }
}

/// How high a wall's foot stands above its storey.
function baseOf(w: ModelWriter, id: number, storey: number): number {
  const [own, ground] = [w.read.r(id, 'ObjectPlacement'), w.read.r(storey, 'ObjectPlacement')];
  return own === undefined || ground === undefined ? 0 : w.relMatrix(ground, own)[14];
}
