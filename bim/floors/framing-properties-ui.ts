/// What a floor without a layered type is made of, as rows of the properties panel: a plain slab, joists under a
/// sheathing, or beams and blocks under a topping.

import type { Polygon } from '../../base/plane';
import type { PropertyRow } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import { isMetric } from '../core/units';
import type { Operation } from '../write/operation';
import { rowsOf } from '../plan/tools/rows-ui';
import { MIN_SPACING, startFloor, type FloorFrame } from './framing';

/**
 * The little these rows need of a floor, so that drawn floors and those in the derived data can
 * both be passed in.
 */
interface Framed {
  id: number;
  guid: string;
  frame: FloorFrame | null;
}

/**
 * Thickness and kind come along only when the construction is switched. The other rows send the
 * frame alone.
 */
type Changes = { frame: FloorFrame | null; thickness?: number; kind?: 'wood' | 'concrete' };
type SizeKey = 'beamWidth' | 'beamDepth' | 'blockLength' | 'topping';

/// `outline` tells along which side a floor spans the short way; `write` changes one of the floors.
export function framingRows<T extends Framed>(kit: DrawKit, floors: readonly T[], outline: (floor: T) => Polygon | null, write: (floor: T, changes: Changes) => Operation): PropertyRow[] {
  const { t, units } = kit;
  // A floor without a frame counts as plain concrete.
  const kindOf = ({ frame }: Framed) => frame?.construction ?? 'concrete';
  // Another construction starts afresh from startFloor, with its own frame and thickness, and
  // nothing of the former frame is carried over. The outline is asked for each floor, so several
  // floors may get different directions.
  const build = rowsOf<T, string>(kit, floors, t('floor.kind'), (floor, construction) => {
    const { frame, thickness, kind = 'concrete' } = startFloor(construction, isMetric(units), outline(floor));
    return write(floor, { frame, thickness, kind });
  });
  const choices = (['concrete', 'framed', 'beamblock'] as const).map((kind) => [kind, t(`floor.frame.${kind}`)] as const);
  const construction = build.choice('floor.kind', kindOf, choices, (kind) => kind);
  // Constructions have different fields, so a mixed selection gets the choice alone, as does a
  // plain slab. Past this line all floors share the first one's construction. The list must not be
  // empty.
  if (new Set(floors.map(kindOf)).size > 1 || !floors[0].frame) return [construction];

  // The change is laid over each floor's own frame, so floors edited together keep the values in
  // which they differ.
  const rows = rowsOf<T, Partial<FloorFrame>>(kit, floors, t('floor.kind'), (floor, changes) => write(floor, { frame: { ...floor.frame, ...changes } as FloorFrame }));
  const direction = rows.number('floor.frame.direction', ({ frame }) => frame!.direction, (value) => ({ direction: value }), [-360, 360], '°');
  // The field is read by name past the type check, so a key must belong to the construction being
  // shown; otherwise the row would get NaN.
  const sized = <K extends string>(label: string, key: K, least = 1) =>
    rows.length(label, ({ frame }) => Number((frame as unknown as Record<K, number>)[key]), (mm) => ({ [key]: mm }) as Partial<FloorFrame>, least);
  if (floors[0].frame.construction === 'framed') {
    return [
      construction,
      sized('floor.frame.spacing', 'spacing', MIN_SPACING),
      direction,
      sized('floor.frame.width', 'width'),
      sized('floor.frame.sheathing', 'sheathing'),
      rows.flag('floor.frame.joists3d', ({ frame }) => frame?.construction === 'framed' && frame.joists3d, (joists3d) => ({ joists3d })),
    ];
  }
  // These keys are also the ends of the text keys, so renaming one needs its label renamed too.
  const sizes: readonly SizeKey[] = ['beamWidth', 'beamDepth', 'blockLength', 'topping'];
  // `start` may be 0, unlike the sizes, which are at least 1.
  return [
    construction,
    direction,
    sized('floor.frame.start', 'start', 0),
    ...sizes.map((key) => sized(`floor.frame.${key}`, key)),
    rows.flag('floor.frame.beams3d', ({ frame }) => frame?.construction === 'beamblock' && frame.beams3d, (beams3d) => ({ beams3d })),
  ];
}
