/// What stands on a level, in the words of the tools that place it: with them, a script draws the same again.

import type { Point } from '../../../base/plane';
import type { Fields } from '../../../base/tool-dispatcher';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { levelHigher, readLevels, type Level } from '../../model/levels';
import { formatEdges, presetEdges, type RoofPreset } from '../../roofs/roof-edges';
import { readRoofPlanes } from '../../roofs/roof-planes';
import { readRoofs } from '../../roofs/roofs';
import { readEquipment } from '../../services/equipment/equipment';
import { readRailings } from '../../stairs/railings/railings';
import { readRamps } from '../../stairs/ramps/ramps';
import { readStairs } from '../../stairs/stairs';
import { readBeams } from '../../structure/beams';
import { readColumns } from '../../structure/columns';
import { readFootings, readPiles } from '../../structure/footings';
import type { Topped } from '../../structure/members';
import { loopAt } from '../../../base/loops';
import { storeyLoops } from '../../walls/loops/storey-loops';
import type { ModelWriter } from '../../write/writer';
import { at, round } from './tool-parts';

/**
 * One element and the tool call that would place it again. The id and guid name the element
 * already in the model and stay outside args, so a repeated call is not tied to it.
 */
export interface Placed {
  id: number;
  guid: string;
  tool: string;
  args: Fields; // without the level
}

/**
 * The search for a roof's style takes the first preset that fits, so the order decides when two
 * presets give the same edges on an outline.
 */
const PRESETS: readonly RoofPreset[] = ['hip', 'gable-short', 'gable-long', 'shed'];
/**
 * Drops only undefined and empty text. Zero and false stay, so a base of 0 or a fascia of false
 * still reaches the arguments.
 */
const said = (args: Fields): Fields => Object.fromEntries(Object.entries(args).filter(([, value]) => value !== undefined && value !== ''));
/// Turns and offsets are named only where there are some.
const some = (value: number): number | undefined => round(value) || undefined;

/**
 * Gathers the elements kind by kind, in the order of the loops below. Those whose form the
 * arguments cannot carry are left out, so the list may be shorter than what stands on the level.
 */
export function placedOn(w: ModelWriter, on: Level): Placed[] {
  const above = levelHigher(readLevels(w), on.id);
  // A top tied to the next level up is given by its offset, any other as a plain height. With an
  // offset of 0 neither field remains: some() turns the 0 into undefined and said() drops it. A
  // top tied two levels up therefore becomes a fixed height.
  const top = ({ topLevel, topOffset }: Topped, high: number): Fields => (above && topLevel === above.guid ? { top_offset: some(topOffset) } : { height: round(high) });
  const all: Placed[] = [];
  const put = (tool: string, { id, guid }: { id: number; guid: string }, args: Fields) => all.push({ id, guid, tool, args: said(args) });

  for (const column of readColumns(w, on.id)) {
    if (column.shape === 'profile') continue;
    const steel = column.shape === 'steel';
    put('columns_add', column, { points: [at(column.at)], shape: column.shape, ...(steel ? { section: column.section } : { width: round(column.width), depth: round(column.depth), material: column.material }), angle: some(column.angle), ...top(column, column.h), base_offset: some(column.baseOffset) });
  }
  for (const beam of readBeams(w, on.id)) {
    // A segment holds just its two ends, so a bent beam would come back straight.
    if (beam.shape === 'profile' || beam.bulge) continue;
    put('beams_add', beam, { segments: [{ a: at(beam.a), b: at(beam.b) }], material: beam.material, ...(beam.shape === 'steel' ? { section: beam.section } : { width: round(beam.width), depth: round(beam.depth) }), ...top(beam, beam.top) });
  }
  for (const footing of readFootings(w, on.id)) {
    // The arguments have no angle, so a turned footing would lose its turn.
    if (footing.angle) continue;
    const { kind, width, length, thickness, piles, pileDia, pileLength } = footing;
    put('footings_add', footing, { points: [at(footing.at)], kind, width: round(width), length: round(length), thickness: round(thickness), top: round(footing.top), ...(kind === 'pilecap' && { piles, pile_diameter: round(pileDia), pile_length: round(pileLength) }) });
  }
  // Piles under a cap are passed over, as the pilecap entry above already gives their count,
  // diameter and length.
  for (const pile of readPiles(w, on.id)) if (!pile.cap) put('piles_add', pile, { points: [at(pile.at)], diameter: round(pile.diameter), length: round(pile.length), top: round(pile.top), kind: pile.kind });
  for (const floor of readDrawnFloors(w, on.id)) put('floor_add', floor, { points: floor.points.map(at), kind: floor.kind, use: floor.use, thickness: round(floor.thickness), offset: some(floor.offset) });
  for (const stair of readStairs(w, on.id)) {
    const { kind, turn, angle, width, railings, rise, through, end } = stair;
    // The height is named only for a stair whose top is set by its rise. For a curved stair, a
    // missing through or end point stays undefined and is dropped by said().
    put('stair_add', stair, { start: at(stair.start), kind, turn, angle: some(angle), width: some(width), railings, ...(stair.top === 'rise' && { height: round(rise) }), ...(kind === 'curved' && { through: through && at(through), end: end && at(end) }) });
  }
  for (const ramp of readRamps(w, on.id)) if (ramp.shape === 'straight' && ramp.mode === 'slope') put('ramp_add', ramp, { start: at(ramp.start), angle: some(ramp.angle), width: round(ramp.width), slope: ramp.slope, ...(ramp.topLevel !== above?.guid && { rise: round(ramp.riseUsed) }) });
  for (const railing of readRailings(w, on.id)) put('railing_add', railing, { points: railing.points.map(at), kind: railing.kind, height: round(railing.height), base: round(railing.base) });
  // Roof planes are read for the whole model and matched to the level by guid, unlike the readers
  // above, which take the level's id.
  for (const plane of readRoofPlanes(w)) if (plane.level === on.guid && !plane.glazed) put('roof_plane_add', plane, { points: plane.points.map(at), pitch: plane.pitch, base: round(plane.base), thickness: round(plane.thickness) });
  const roofs = readRoofs(w).filter((roof) => roof.walls === on.guid && !roof.shape);
  if (roofs.length) {
    // Worked out once for all roofs of the level, and not at all when there are none.
    const { outlines, walls } = storeyLoops(w, on.id);
    for (const roof of roofs) {
      const outline = loopAt(outlines, roof.seed);
      // The style is found by trial: each preset's edges are built on the outline around the
      // roof's seed and compared, as text, with the edges the roof has. No outline at the seed, or
      // edges that match no preset, leaves style undefined.
      const style = outline && PRESETS.find((preset) => {
        const edges = presetEdges(outline.poly, walls, preset, roof.seed as Point);
        return edges && formatEdges(edges) === roof.edges;
      });
      // without a style of its own it would come out as another roof
      if (style) put('roof_add', roof, { at: at(roof.seed), style, pitch: round(roof.pitch), overhang: round(roof.overhang), ...(!roof.fascia && { fascia: false }) });
    }
  }
  for (const piece of readEquipment(w)) if (piece.storey === on.id && piece.kind !== 'oem') put('equipment_add', piece, { kind: piece.kind, at: at([piece.x, piece.y]), z: some(piece.z), rotation: some(piece.rot), values: piece.values, tag: piece.tag });
  return all;
}
