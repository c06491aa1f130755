/// What the properties panel says of sketched floors, roofs, ceilings, hatches and shafts.

import type { PropertyRow, SectionContent } from '../core/state';
import { fmtPitch, parsePitch } from '../core/units';
import type { DrawKit } from '../plan/draw/kit';
import { changeCeilings, type Ceiling } from './ceilings/ceilings';
import { stretchRows, type CeilingSettings } from './ceilings/stretch-ui';
import { bodyOutline } from '../write/elements';
import { rowsOf, type Rows } from '../plan/tools/rows-ui';
import { levelsBeside } from '../model/levels';
import { isGlazed } from '../roofs/glazed-roof';
import { edgesSection } from '../roofs/roof-edges-ui';
import type { RoofShape } from '../roofs/roof-shape';
import { changeRoofs, type Roof, type RoofChanges } from '../roofs/roofs';
import { changeFloors } from './loop-floors';
import { typeRows } from '../assemblies/type-rows-ui';
import { changeFloorArea } from './floor-areas';
import type { DrawnFloor, DrawnFloorChanges } from './drawn-floors';
import { changeDrawnFloor } from './floor-ops';
import type { FallsRecord } from './falls/falls';
import { FALL_RANGE, setFalls } from './falls/falls';
import { framingRows } from './framing-properties-ui';
import { changeHatch, readHatches, type Hatch } from './hatches';
import { changeShaftOp, readShafts, SHAFT_PSET, type Shaft, type ShaftChanges } from './shafts';

/**
 * Tries the kinds one after another (drawn floors, a single fall, floors in the derived data,
 * roofs, ceilings, shafts, hatches) and answers with the sections of the first kind that covers
 * the whole selection. The order counts, because an early return hides the kinds after it. Null
 * means that no kind covers it, as with a floor and a roof selected together.
 */
export function floorSections(kit: DrawKit, { floors, falls }: { floors: readonly DrawnFloor[]; falls: readonly FallsRecord[] }, ids: ReadonlySet<number>): SectionContent[] | null {
  const { t, S, units } = kit;
  // All or nothing: with ids 4 and 9 selected and only 4 in the list, the answer is empty and the
  // branch for that kind is skipped. This compares counts, so an id may stand only once in a list.
  // An empty selection gives an empty list too, which is why callers test the length.
  const all = <T extends { id: number }>(list: readonly T[]) => {
    const found = list.filter(({ id }) => ids.has(id));
    return found.length === ids.size ? found : [];
  };
  // One element with a type is enough to make this false, so a mixed selection shows its thickness
  // without a way to change it.
  const free = (list: readonly { typeKey: string }[]) => list.every(({ typeKey }) => !typeKey);
  /// The thickness, which a type's layers give where there is one.
  const thick = <T extends { id: number; thickness: number; typeKey: string }, C>(rows: Rows<T, C>, list: readonly T[], make: (mm: number) => C): PropertyRow =>
    free(list) ? rows.length('floor.thickness', (one) => one.thickness, make) : { ...rows.length('floor.thickness', (one) => one.thickness), tip: t('eltype.fromtype') };

  const drawn = all(floors);
  if (drawn.length) {
    const rows = rowsOf<DrawnFloor, DrawnFloorChanges>(kit, drawn, t('model.fl.floor'), ({ guid }, changes) => changeDrawnFloor(guid, changes));
    // The same floors get a second set of rows because step and edge are written by
    // changeFloorArea, while thickness goes through changeDrawnFloor for both sorts of floor.
    const area = rowsOf<DrawnFloor, { step?: number; edge?: number }>(kit, drawn, t('model.fl.floor'), ({ guid }, changes) => changeFloorArea(guid, changes));
    const thickness = thick(rows, drawn, (mm) => ({ thickness: mm }));
    const type = typeRows(kit, 'floor', drawn);
    // Only when every selected floor has `fa` do the step and edge rows appear, which is what
    // makes `fa!` in them hold. Areas mixed with plain floors get the plain rows.
    const isArea = drawn.every(({ fa }) => fa);
    const uses = (['floor', 'landing', 'roof'] as const).map((use) => [use, t(`model.fl.${use}`)] as const);
    // Step and offset have -Infinity as their least value because both may go below zero: a step
    // of -100 puts an area lower than its floor. An edge must be at least 3. Framing rows are
    // added only while no floor has a type, since a type's layers settle the build-up instead.
    return [{
      id: 'Orvane_Floor',
      title: t('plan.size'),
      element: isArea ? undefined : type.element,
      rows: isArea
        ? [area.length('floor.step', ({ fa }) => fa!.step, (step) => ({ step }), -Infinity), area.length('floor.edge', ({ fa }) => fa!.edge, (edge) => ({ edge }), 3), thickness]
        : [type.row, thickness, rows.length('floor.offset', ({ offset }) => offset, (offset) => ({ offset }), -Infinity), rows.choice('floor.use', ({ use }) => use, uses, (use) => ({ use: use as DrawnFloor['use'] })), ...(free(drawn) ? framingRows(kit, drawn, ({ points }) => points, ({ guid }, changes) => changeDrawnFloor(guid, changes)) : [])],
    }];
  }
  // Falls are edited one at a time. Two or more selected match no branch here and go on to the
  // kinds below.
  const slopes = all(falls);
  if (slopes.length === 1) {
    // A row changes one field, but setFalls is handed the full set, so the change is laid over the
    // current values to keep the other two.
    const rows = rowsOf<FallsRecord, { fall?: number; least?: number; limit?: number }>(kit, slopes, t('model.falls'), (one, changes) => setFalls(one.host, { ...one.falls, ...changes }));
    // The fall is kept as a ratio and shown in percent: 0.02 reads as 2, and 1.5 typed in is
    // written as 0.015. The limits are scaled by the same 100, so all three factors must change
    // together.
    return [{
      id: 'Orvane_FloorFalls',
      title: t('model.falls'),
      rows: [
        rows.number('falls.fall', (one) => one.falls.fall * 100, (fall) => ({ fall: fall / 100 }), [FALL_RANGE[0] * 100, FALL_RANGE[1] * 100], '%'),
        rows.length('falls.least', (one) => one.falls.least, (least) => ({ least })),
        rows.length('falls.limit', (one) => one.falls.limit, (limit) => ({ limit })),
      ],
    }];
  }

  // From here on the loaded model data is needed. The two kinds above work from the lists handed
  // in and never touch it.
  const { derived } = S.data!;
  const laid = all(derived.floors);
  if (laid.length) {
    const w = kit.writer();
    // For these floors the outline is taken from the element's body through the writer, where a
    // drawn floor hands over its own points. With a type present the section shrinks to the type
    // row.
    const build = free(laid) ? framingRows(kit, laid, ({ id }) => bodyOutline(w, id), ({ guid }, changes) => changeFloors(guid, changes)) : [];
    const type = typeRows(kit, 'floor', laid);
    return [{ id: 'Orvane_FloorFrame', title: t('floor.kind'), element: type.element, rows: [type.row, ...build] }];
  }
  const roofs = all(derived.roofs);
  if (roofs.length) {
    const rows = rowsOf<Roof, RoofChanges>(kit, roofs, t('model.roof'), ({ guid }, changes) => changeRoofs(guid, changes));
    // Text that gives no usable pitch is passed on as 0, so the change holds a number whatever was
    // typed.
    const pitch = { ...rows.text('roof.pitch', (one) => fmtPitch(one.pitch, units), (text) => ({ pitch: parsePitch(text) || 0 })) };
    const type = typeRows(kit, 'roof', roofs);
    // The plain pitch row stands only when none of the roofs has a shape. As soon as one has,
    // shapeRows decides, and it gives nothing for several roofs. Edges are shown for a single roof
    // only, and the flatMap lets a null from edgesSection vanish from the list.
    return [{
      id: 'Orvane_Roof',
      title: t('plan.size'),
      element: type.element,
      rows: [
        ...(roofs.every(({ shape }) => !shape) ? [pitch] : shapeRows(rows, roofs)),
        rows.length('roof.overhang', ({ overhang }) => overhang, (overhang) => ({ overhang }), 0),
        type.row,
        thick(rows, roofs, (thickness) => ({ thickness })),
        rows.length('roof.plate', ({ plate }) => plate, (plate) => ({ plate }), 0),
      ],
    }, ...[roofs.length === 1 ? edgesSection(kit, roofs[0]) : null].flatMap((edges) => edges ?? [])];
  }
  const ceilings = all(derived.ceilings);
  if (ceilings.length) {
    // The same rows object goes on to stretchRows, so whatever it adds is written through
    // changeCeilings as well.
    const rows = rowsOf<Ceiling, CeilingSettings>(kit, ceilings, t('model.ceiling'), ({ guid }, changes) => changeCeilings(guid, changes));
    const type = typeRows(kit, 'ceiling', ceilings);
    return [{
      id: 'Orvane_Ceiling',
      title: t('plan.size'),
      element: type.element,
      rows: [rows.length('ceiling.height', ({ height }) => height, (height) => ({ height }), 500), type.row, thick(rows, ceilings, (thickness) => ({ thickness })), ...stretchRows(kit, ceilings, rows)],
    }];
  }
  const shafts = all(readShafts(kit.writer()));
  // One shaft with an owner in the selection is enough to leave this branch, so owned shafts get
  // no rows here.
  if (shafts.length && shafts.every(({ owner }) => !owner)) {
    const rows = rowsOf<Shaft, ShaftChanges>(kit, shafts, t('spaces.shaft'), ({ guid }, changes) => changeShaftOp(guid, changes));
    // The choices pair a level's guid with its name because `base` and `top` of a shaft hold
    // guids.
    const levels = levelsBeside(S.data!.levels, S.level).map(({ guid, name }) => [guid, name] as const);
    const name = rows.text('room.name', (one) => one.name, (text) => ({ name: text }));
    // an opening in one element goes through it, wherever it lies
    if (shafts.some(({ kind }) => kind === 'vertical')) return [{ id: SHAFT_PSET, title: t('spaces.vopening'), rows: [name] }];
    // Both offsets carry the same label, so their place right after the from and to rows is what
    // tells them apart. Either may be negative: a top offset of -3000 ends the shaft 3 m below its
    // top level.
    return [{
      id: SHAFT_PSET,
      title: t('spaces.shaft'),
      rows: [
        name,
        rows.choice('shaft.from', ({ base }) => base, levels, (base) => ({ base })),
        rows.length('struct.offset', ({ baseOffset }) => baseOffset, (baseOffset) => ({ baseOffset }), -Infinity),
        rows.choice('shaft.to', ({ top }) => top, levels, (top) => ({ top })),
        rows.length('struct.offset', ({ topOffset }) => topOffset, (topOffset) => ({ topOffset }), -Infinity),
      ],
    }];
  }
  const hatches = all(readHatches(kit.writer()));
  if (hatches.length) {
    // The type of the changes is taken from changeHatch itself, so the rows stop compiling if its
    // second parameter no longer fits them.
    const rows = rowsOf<Hatch, Parameters<typeof changeHatch>[1]>(kit, hatches, t('model.hatch'), ({ guid }, changes) => changeHatch(guid, changes));
    return [{
      id: 'Orvane_Hatch',
      title: t('plan.size'),
      rows: [rows.length('struct.width', ({ width }) => width, (width) => ({ width })), rows.length('struct.length', (one) => one.length, (length) => ({ length })), rows.flag('hatch.ladder', ({ ladder }) => ladder, (ladder) => ({ ladder }))],
    }];
  }
  return null;
}

/// What a barrel or mansard is shaped by, and its glass.
function shapeRows(rows: Rows<Roof, RoofChanges>, roofs: readonly Roof[]): PropertyRow[] {
  const [{ shape }] = roofs;
  // The rows below read the shape of this one roof through the closure, not from the roof a row is
  // asked about. With several roofs they would show the first one's values and write its whole
  // shape to the others.
  if (!shape || roofs.length > 1) return [];
  // A shape is replaced as a whole, so the changed field is laid over the current ones. Passing
  // the change alone would lose the kind and the other sizes.
  const change = (changes: Partial<RoofShape>): RoofChanges => ({ shape: { ...shape, ...changes } });
  const length = (label: string, name: 'rise' | 'brk' | 'barsAlong' | 'barsAcross', least = 1) => rows.length(label, () => shape[name], (value) => change({ [name]: value }), least);
  // A barrel has just its rise; the other kind has two slopes and the height of its break.
  // Switching the glass on starts with bars 600 apart both ways, and switching it off sets both to
  // 0. The two bar rows follow only while the roof is glazed, with 100 as the least distance.
  return [
    ...(shape.kind === 'barrel'
      ? [length('roof.rise', 'rise')]
      : [rows.number('roof.lower', () => shape.lower, (lower) => change({ lower }), [20, 85], '°'), rows.number('roof.upper', () => shape.upper, (upper) => change({ upper }), [1, 60], '°'), length('roof.break', 'brk')]),
    rows.flag('res.rp.glazed', () => isGlazed(shape), (on) => change(on ? { barsAlong: 600, barsAcross: 600 } : { barsAlong: 0, barsAcross: 0 })),
    ...(isGlazed(shape) ? [length('res.rp.along', 'barsAlong', 100), length('res.rp.across', 'barsAcross', 100)] : []),
  ];
}
