/// The picture by which a door or window is turned in its wall: zones around it, each for one way of standing there.

import type { Point } from '../../../base/plane';
import type { End, Opening, Side, WallPlan } from '../wall';
import type { OpeningType } from './opening-types';
import { openingSymbol, type OpeningSymbol } from './symbols';

export type ZoneKind = 'swing' | 'slide' | 'casement' | 'face';

/// Which choices a type has: the side with the hinges, the way it slides, or only the face.
export function zoneKind(type: OpeningType | null | undefined): ZoneKind | null {
  if (!type) return null;
  if (type.kind === 'window') return type.casement ? 'casement' : 'face';
  if (type.leaves === 1 || type.sidelites) return 'swing';
  if (type.leaves === 2 || type.bifold || type.garage) return 'face';
  return type.slide || type.pocket || type.barn ? 'slide' : 'face';
}

export interface Zone {
  id: string; // "left a"
  box: [x0: number, y0: number, x1: number, y1: number];
  label: string[]; // text keys
  ghost: OpeningSymbol;
  current: boolean;
  face: Side;
  hand: End;
}

export interface Preview {
  wall: WallPlan;
  width: number; // of the picture, mm
  reach: number; // above and below the wall's axis
  now: OpeningSymbol;
  zones: Zone[];
}

const BESIDE = 250; // mm of wall on either side

export function previewOf(opening: Opening, type: OpeningType, t: number): Preview {
  const width = opening.width + 2 * BESIDE;
  // a leaf or a bay stands out far, a plain window does not
  const reach = t / 2 + (opening.kind === 'window' && !opening.project ? 250 : Math.max(500, Math.min(opening.width, 1200)) + 60);
  const wall: WallPlan = { a: [0, 0], b: [width, 0], t };
  const placed = { ...opening, offset: BESIDE };
  const hands: readonly End[] = zoneKind(type) === 'face' ? [opening.hand] : ['a', 'b'];
  const zones = (['left', 'right'] as const).flatMap((face) =>
    hands.map((hand, i): Zone => {
      const [x0, x1] = [(width * i) / hands.length, (width * (i + 1)) / hands.length];
      return {
        id: `${face} ${hand}`,
        box: face === 'left' ? [x0, 0, x1, reach] : [x0, -reach, x1, 0],
        label: [`opening.face.${face}`, ...(hands.length > 1 ? [`opening.hand.${hand}`] : [])],
        ghost: openingSymbol({ ...placed, face, hand }, wall),
        current: face === opening.face && hand === opening.hand,
        face,
        hand,
      };
    }),
  );
  return { wall, width, reach, now: openingSymbol(placed, wall), zones };
}

const STEPS: Record<string, Point> = { left: [-1, 0], right: [1, 0], up: [0, 1], down: [0, -1] };

/// The zone to go to from another one; the same where there is none in that direction.
export function neighbour(zones: readonly Pick<Zone, 'id' | 'box'>[], id: string, way: string): string {
  const from = zones.find((zone) => zone.id === id) ?? zones[0];
  const step = STEPS[way];
  if (!from || !step) return id;
  const middle = ({ box: [x0, y0, x1, y1] }: Pick<Zone, 'box'>): Point => [(x0 + x1) / 2, (y0 + y1) / 2];
  const [x, y] = middle(from);
  let [best, least] = [from.id, Infinity];
  for (const zone of zones) {
    const [dx, dy] = [middle(zone)[0] - x, middle(zone)[1] - y];
    const along = dx * step[0] + dy * step[1];
    const away = along + 2 * Math.abs(dx * step[1] + dy * step[0]);
    if (along > 1e-6 && away < least) [best, least] = [zone.id, away];
  }
  return best;
}
