/// What it costs to move a wall of a two-storey house that is framed down to its studs, against the same house without.

import { frameHosts, readFraming } from '../bim/framing/framings';
import { placeOpening } from '../bim/walls/openings/opening-ops';
import { readWalls } from '../bim/walls/wall-model';
import { house, movedWall } from './tools/moved-wall';

export default async function framing(): Promise<Record<string, number>> {
  const [bare, framed] = [await house(), await house()];
  for (const { editor, w } of [bare, framed]) {
    for (const { guid } of readWalls(w())) editor.modelChange(placeOpening({ wall: guid, typeKey: 'door-single', offset: 1500, width: 900, height: 2100, sill: 0 }));
  }
  framed.editor.modelChange(frameHosts({ hosts: readWalls(framed.w()).map(({ guid }) => guid) }));
  const pieces = readFraming(framed.w()).reduce((sum, { parts }) => sum + parts.length, 0);
  return { [`move a wall among ${pieces} pieces, against none`]: movedWall(bare, framed) };
}
