/// Where a hole or a niche goes when the pointer is somewhere: into the nearest wall, clear of doors, windows and other
/// cuts at its height, and of the corners.

import type { Point } from '../../../base/plane';
import type { DrawKit } from '../../plan/draw/kit';
import { clearEnds } from './face-ends';
import { wallAt } from './opening-place';
import { fitNiche } from '../openings/niches';
import { hasShape } from '../shape';
import type { Niche, Side, Wall, WallOpening } from '../wall';

export interface CutSize {
  width: number;
  height: number;
  sill: number; // above the wall's base
}

export interface CutPlace {
  wall: Wall;
  offset: number;
  face: Side; // the one that the pointer is nearer to
  ok: boolean;
  span: [from: number, to: number]; // the free stretch that it lies in
}

export interface CutsHere {
  holes: readonly WallOpening[];
  niches: readonly Niche[];
}

const REACH = 16; // px
const ALWAYS = { sill: -1e6, height: 2e6 };

/// `moving` is the cut that is dragged: it slides within its own gap.
export function placeCut(kit: DrawKit, { holes, niches }: CutsHere, p: Point, size: CutSize, moving?: WallOpening | Niche): CutPlace | null {
  const { pv, wallsHere, openingsIn, round, S } = kit;
  const found = moving
    ? wallAt(p, wallsHere.filter(({ guid }) => guid === moving.wallGuid), Infinity)
    : wallAt(p, wallsHere, pv.pxToMm(REACH));
  if (!found) return null;
  const { wall, s, off } = found;
  const { width, height } = size;
  const sill = wall.baseOffset + size.sill;
  const [start, end] = clearEnds(wall, S.outlines.get(wall.guid));
  const others = [
    ...openingsIn(wall),
    ...[...holes, ...niches].filter((each) => each.wallGuid === wall.guid && each.guid !== moving?.guid),
    { offset: 0, width: start, ...ALWAYS },
    { offset: end, width: wall.len - end, ...ALWAYS },
  ];
  const wanted = Math.round((s - width / 2) / round) * round;
  const offset = fitNiche(wall, width, height, sill, wanted, others, { from: moving?.offset });
  const at = offset ?? Math.max(0, Math.min(wanted, wall.len - width));
  const beside = others.filter((other) => other.sill < sill + height && other.sill + other.height > sill);
  const before = beside.map((other) => other.offset + other.width).filter((edge) => edge <= at + 0.5);
  const after = beside.map((other) => other.offset).filter((edge) => edge >= at + width - 0.5);
  const ok = offset !== null && (hasShape(wall.shape) || size.sill + height <= wall.height + 1);
  return { wall, offset: at, face: off >= 0 ? 'left' : 'right', ok, span: [Math.max(0, ...before), Math.min(wall.len, ...after)] };
}
