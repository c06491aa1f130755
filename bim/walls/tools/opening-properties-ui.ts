/// The size and the type of picked doors and windows, in the properties panel.

import type { SectionContent } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { changeAll, rowsFor } from '../../plan/tools/rows-ui';
import { changeOpenings } from '../openings/opening-ops';
import { DOOR_TYPES, openingType, openingTypeName, WINDOW_TYPES } from '../openings/opening-types';
import type { OpeningChanges } from '../openings/opening-writer';
import { otherTypesFor } from '../openings/types-of-others';
import type { Opening } from '../wall';
import { clearEnds } from './face-ends';

/**
 * The least width and height in mm. The sill passes -Infinity in its place, and the offset 0.
 */
const LEAST = 50; // mm

/**
 * `openings` must hold at least one: the first decides the kind, the list of types and the corner
 * that distances count from.
 */
export function openingSections(kit: DrawKit, openings: readonly Opening[]): SectionContent[] {
  const { t } = kit;
  const [first, ...others] = openings;
  // people count from the corner that they see, not from the axis of the wall beside it
  const wall = kit.wallsHere.find((each) => kit.openingsIn(each).some(({ guid }) => guid === first.guid));
  // The corner is taken off for show and added back on entry. With a corner at 100, an offset of
  // 1100 reads 1000, and typing 1200 stores 1300. If no wall here holds the opening, offsets are
  // shown as they are stored.
  const corner = wall ? clearEnds(wall, kit.S.outlines.get(wall.guid))[0] : 0;
  const guids = openings.map(({ guid }) => guid);
  // Each row gives only the property it edits, and `changeOpenings` gets every guid with it, so
  // one entry goes to all the picked openings.
  const rows = rowsFor<Opening, OpeningChanges>(kit, openings, (changes) => void changeAll(kit, openings, first.typeName || first.name, changeOpenings(guids, changes)));
  const types = (first.kind === 'door' ? DOOR_TYPES : WINDOW_TYPES).map((type) => [type.key, openingTypeName(type)] as const);
  const alike = openings.every(({ kind, library }) => kind === first.kind && !library);
  // At most one of `typed` and `imported` is true, so the panel gets no more than one type choice.
  // Mixed kinds, or a library item among the picked, make both false.
  const typed = alike && openings.every(({ typeKey }) => openingType(typeKey));
  // what another program made keeps its shape until it is given a type of ours
  const imported = alike && !typed && openings.every(({ foreign, typeName }) => foreign && typeName === first.typeName);
  const { own, others: theirs } = imported ? otherTypesFor(kit.writer(), first) : { others: [] };
  // The offset row is only there for a single opening, since `corner` belongs to the wall of the
  // first one.
  const size = [
    rows.length('opening.width', ({ width }) => width, (width) => ({ width }), LEAST),
    rows.length('opening.height', ({ height }) => height, (height) => ({ height }), LEAST),
    rows.length('opening.sill', ({ sill }) => sill, (sill) => ({ sill }), -Infinity),
    ...(others.length ? [] : [rows.length('opening.offset', ({ offset }) => offset - corner, (offset) => ({ offset: offset + corner }), 0)]),
  ];
  // For imported openings the choice mixes three sorts of key: an empty one stands for the present
  // shape and changes nothing, a guid from `theirs` becomes `otherType`, and the rest are type
  // keys. The hand is offered only if every picked opening has `turn`.
  const kind = [
    ...(first.library && !others.length ? [{ label: t('opening.type'), value: first.library.name }] : []),
    ...(typed ? [rows.choice('opening.type', ({ typeKey }) => typeKey, types, (typeKey) => ({ typeKey }))] : []),
    ...(imported ? [rows.choice('opening.type', () => '', [['', own?.name || first.typeName || first.name], ...theirs.map(({ guid, name }) => [guid, name] as const), ...types], (key) => (theirs.some(({ guid }) => guid === key) ? { otherType: key } : key ? { typeKey: key } : {}))] : []),
    ...(openings.every(({ turn }) => turn) ? [rows.choice('opening.hand', ({ hand }) => hand, (['a', 'b'] as const).map((value) => [value, t(`opening.hand.${value}`)] as const), (hand) => ({ hand: hand as Opening['hand'] }))] : []),
    rows.choice('opening.face', ({ face }) => face, (['left', 'right'] as const).map((value) => [value, t(`opening.face.${value}`)] as const), (face) => ({ face: face as Opening['face'] })),
  ];
  return [
    { id: 'Orvane_DoorWindow', title: t('plan.size'), rows: size },
    { id: 'Orvane_OpeningType', title: t('plan.type'), rows: kind },
  ];
}
