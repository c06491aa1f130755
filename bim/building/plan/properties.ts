/// What the properties panel says of walls, doors, windows, floors and rooms, and how it changes them. Several
/// picked ones are changed together, in one step.

import { loopAt } from '../../../base/loops';
import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../../core/state';
import { changeDerived } from '../../spaces/derived-ops';
import { DOOR_TYPES, openingType, openingTypeName, WINDOW_TYPES } from '../../walls/openings/opening-types';
import { changeOpenings } from '../../walls/openings/opening-ops';
import type { OpeningChanges } from '../../walls/openings/opening-writer';
import type { Opening, Wall } from '../../walls/wall';
import type { WallChanges } from '../../walls/wall-edit';
import { lengthOn, setLength, type MeasureLine } from '../../walls/square';
import { changeWall, changeWalls, changeWallsBy, pinnedLeftOut } from '../../walls/wall-ops';
import { typeName, wallTypes } from '../../walls/wall-types';
import type { Journal } from '../../write/journal';
import type { OpResult, ModelHandle } from '../../write/operation';
import { fmtLen, parseLen, unitMark } from '../../core/units';
import { keepWallChoices } from '../../walls/tools/wall-settings';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { propsKit, rowsElement, type PropsKit } from '../../plan/draw/props-kit';

type Change = (editor: ModelHandle) => OpResult & { journal: Journal };

/**
 * The helpers inside are made again for each pick and close over its ids, keys and units, so a row
 * edits the elements it was built for. Each edit ends in `change`, save for the row that picks the
 * line walls are measured from, which alters a setting and not the model.
 */
export function planSections(app: HalvynContext, kit: () => DrawKit, extensions: readonly DrawExtension[]): (picked: Picked) => SectionContent[] | null {
  const { t } = app;
  const refused = () => app.status(t('model.err.length'), true);

  return ({ entry, ids, keys }) => {
    const { S, units, commit, openingsIn, writer } = kit();
    if (!S.data || entry !== app.cur() || ids.length > 200) return null;
    const wanted = new Set(ids);
    // Every edit of the model goes through here as one commit, with the picked keys passed along
    // as the selection. The result is handed back because the edit of several walls looks at it
    // before it reports.
    const change = (label: string, operation: Change) => commit(operation, { label, verb: t('model.verb.changed'), select: keys });

    /// One value of several elements: empty and marked when they differ.
    const same = <T>(all: readonly T[], value: (one: T) => string): Pick<PropertyRow, 'value' | 'mixed'> => {
      // What is compared is the text to be shown, not the number behind it, so two lengths that
      // are formatted alike count as equal. Thicknesses of 200, 200 and 300 leave two texts in the
      // set and give an empty, mixed row.
      const values = new Set(all.map(value));
      return values.size === 1 ? { value: [...values][0] } : { value: '', mixed: true };
    };
    // Without `edit` the row gets no edit function at all and only shows its value. `least` is the
    // smallest length accepted, in millimetres; the default of 1 keeps out zero and anything
    // negative.
    const length = <T>(label: string, all: readonly T[], value: (one: T) => number, edit?: (mm: number) => unknown, least = 1): PropertyRow => ({
      label: t(label),
      ...same(all, (one) => fmtLen(value(one), units)),
      unit: units === 'ftin' ? '' : unitMark(units),
      ...(edit && {
        edit(text: string) {
          const mm = parseLen(text, units);
          // With a least of 50, 50 passes and 49 is refused; with -Infinity, -200 passes too. The
          // test is written this way round so that NaN, which compares false with everything, ends
          // in the refusal and never reaches the model.
          if (mm >= least) edit(mm);
          else refused();
        },
      }),
    });
    const choice = <T>(label: string, all: readonly T[], value: (one: T) => string, choices: { value: string; label: string }[], edit: (value: string) => unknown): PropertyRow => ({
      label: t(label),
      ...same(all, value),
      choices,
      edit,
    });

    const wallRows = (walls: Wall[]): SectionContent[] => {
      const guids = walls.map(({ guid }) => guid);
      const label = walls.length === 1 ? app.nameOf(keys[0]) : t('model.elements', { n: walls.length });
      const set = (changes: WallChanges) => {
        if (walls.length === 1) return change(label, changeWall(guids[0], changes));
        const done = change(label, changeWalls(guids, changes));
        // `pinnedLeftOut` is shared state of the wall operations, so it is read only after the
        // change has gone through. Read earlier, it could not speak of this change.
        if (done && pinnedLeftOut.n) app.status(t('plan.pinned', { n: pinnedLeftOut.n }));
        return done;
      };
      const [wall] = walls;
      // Levels run from the lowest up, so what follows the wall's own storey lies above it: for
      // index 1 of 4 levels, `slice(2)` leaves the upper two. The first wall decides for all. A
      // storey that isn't found gives -1, and then every level is offered.
      const above = S.data!.levels.slice(S.data!.levels.findIndex(({ id }) => id === wall.storey) + 1);
      const types = wallTypes(writer());
      const foreign = walls.some((each) => each.foreign);
      const known = types.some(({ key }) => key === wall.typeKey);
      // A type that `wallTypes` doesn't list is put in front as a choice of its own. Otherwise the
      // row would hold a value that none of its choices has.
      const kinds = [...(known ? [] : [{ value: wall.typeKey, label: wall.typeName || '–' }]), ...types.map((type) => ({ value: type.key, label: typeName(type) }))];
      // Given to the length row only for a single straight wall; with a bulge, or with several
      // walls, that row can't be edited. It measures by `S.wallFrom`, as the row does when it
      // shows the length, so the number typed means the same as the number read.
      const stretch = (mm: number) => change(label, changeWallsBy(wall.guid, (all) => setLength(all, wall.guid, mm, S.wallFrom)));
      // A wall's top either follows a level or is fixed by a height. So typing a height also
      // clears `topLevel`, and choosing the fixed top sends the first wall's height along: walls
      // of 2700 and 3000 both become 2700. The base may lie below zero, hence its least of
      // -Infinity.
      const size: PropertyRow[] = [
        length('plan.length', walls, (each) => (each.bulge ? each.len : lengthOn(kit().wallsOn(each.storey), each, S.wallFrom)), walls.length === 1 && !wall.bulge ? stretch : undefined),
        {
          label: t('walls.from'),
          value: S.wallFrom,
          choices: (['outside', 'center', 'inside'] as const).map((value) => ({ value, label: t(`wall.line.${value}`) })),
          edit(from) {
            // Set before the refresh, because the length row is worked out from this value.
            S.wallFrom = from as MeasureLine;
            keepWallChoices({ from: S.wallFrom });
            kit().buildScene();
            app.properties.refresh();
          },
        },
        length('plan.thickness', walls, ({ t: thickness }) => thickness),
        choice('wall.height', walls, ({ topLevel }) => topLevel, [...above.map(({ guid, name }) => ({ value: guid, label: name })), { value: '', label: t('model.wall.top.fixed') }], (topLevel) =>
          set(topLevel ? { topLevel } : { topLevel: '', height: wall.height })),
        length('plan.height', walls, ({ height }) => height, (height) => set({ topLevel: '', height })),
        length('plan.base', walls, ({ baseOffset }) => baseOffset, (baseOffset) => set({ baseOffset }), -Infinity),
      ];
      // The labels are shared with the row for measuring, which says outside and inside where a
      // wall's justification says exterior and interior. Only center is the same in both.
      const lines = (['exterior', 'center', 'interior'] as const).map((value) => ({ value, label: t(`wall.line.${value === 'center' ? value : value === 'exterior' ? 'outside' : 'inside'}`) }));
      const build: PropertyRow[] = [
        choice('wall.type', walls, ({ typeKey }) => typeKey, kinds, (typeKey) => set({ typeKey })),
        choice('wall.line', walls, ({ justification }) => justification, lines, (justification) => set({ justification: justification as Wall['justification'] })),
        choice('wall.outer', walls, ({ extSide }) => extSide, (['left', 'right'] as const).map((value) => ({ value, label: t(`wall.outer.${value}`) })), (extSide) => set({ extSide: extSide as Wall['extSide'] })),
      ];
      // One foreign wall among those picked is enough to leave just the type row, which therefore
      // has to stay first in `build`.
      return [
        { id: 'Orvane_Wall', title: t('plan.size'), rows: size },
        { id: 'Orvane_WallType', title: t('plan.type'), rows: foreign ? build.slice(0, 1) : build },
      ];
    };

    const openingRows = (openings: Opening[]): SectionContent[] => {
      const guids = openings.map(({ guid }) => guid);
      const [first] = openings;
      const label = openings.length === 1 ? first.typeName || first.name : t('model.elements', { n: openings.length });
      const set = (changes: OpeningChanges) => change(label, changeOpenings(guids, changes));
      const oneKind = openings.every(({ kind }) => kind === first.kind);
      // The first opening decides which list is taken, and whatever is not a door gets the window
      // types. With mixed kinds the list would be wrong for some, so the type row below also asks
      // for `oneKind`.
      const types = (first.kind === 'door' ? DOOR_TYPES : WINDOW_TYPES).map((type) => ({ value: type.key, label: openingTypeName(type) }));
      // Width and height stop at 50 mm, while a sill may be negative. The offset is offered for
      // one opening only, since a single value would put several at the same distance.
      const size = [
        length('opening.width', openings, ({ width }) => width, (width) => set({ width }), 50),
        length('opening.height', openings, ({ height }) => height, (height) => set({ height }), 50),
        length('opening.sill', openings, ({ sill }) => sill, (sill) => set({ sill }), -Infinity),
        ...(openings.length === 1 ? [length('plan.offset', openings, ({ offset }) => offset, (offset) => set({ offset }), 0)] : []),
      ];
      // A library opening shows its type without an edit, and only when picked alone. The choice
      // of types needs every opening to have a known type and no library; the hand needs every one
      // to have a `turn`. The face is there in any case.
      const kind = [
        ...(first.library && openings.length === 1 ? [{ label: t('opening.type'), value: first.library.name }] : []),
        ...(oneKind && openings.every(({ typeKey, library }) => !library && openingType(typeKey)) ? [choice('opening.type', openings, ({ typeKey }) => typeKey, types, (typeKey) => set({ typeKey }))] : []),
        ...(openings.every(({ turn }) => turn) ? [choice('opening.hand', openings, ({ hand }) => hand, (['a', 'b'] as const).map((value) => ({ value, label: t(`opening.hand.${value}`) })), (hand) => set({ hand: hand as Opening['hand'] }))] : []),
        choice('opening.face', openings, ({ face }) => face, (['left', 'right'] as const).map((value) => ({ value, label: t(`opening.face.${value}`) })), (face) => set({ face: face as Opening['face'] })),
      ];
      return [
        { id: 'Orvane_DoorWindow', title: t('plan.size'), rows: size },
        { id: 'Orvane_OpeningType', title: t('plan.type'), rows: kind },
      ];
    };

    /// What tools add to the one element that is picked.
    const added = (build: (each: DrawExtension, rows: PropsKit) => void, more?: Pick<PropsKit, 'run' | 'loop'>): SectionContent[] => {
      if (ids.length !== 1) return [];
      const rows = propsKit(kit(), keys, app.nameOf(keys[0]), more);
      for (const each of extensions) build(each, rows);
      // The extensions have all written into the same `rows` by now. When none had anything to
      // add, the section is left out rather than shown empty.
      return rows.rows.length ? [{ id: 'plan-added', title: t('plan.added'), element: rowsElement(rows.rows) }] : [];
    };

    const walls = S.data.walls.filter(({ id }) => wanted.has(id));
    if (walls.length === ids.length) return [...wallRows(walls), ...added((each, rows) => each.wallProps?.(walls[0], rows))];
    const openings = S.data.walls.flatMap((wall) => openingsIn(wall).filter(({ id }) => wanted.has(id)));
    if (openings.length === ids.length) {
      const run = (changes: OpeningChanges) => void change(app.nameOf(keys[0]), changeOpenings([openings[0].guid], changes));
      return [...openingRows(openings), ...added((each, rows) => each.openingProps?.(openings[0], rows), { run })];
    }
    const { spaces, floors } = S.data.derived;
    const rooms = spaces.filter(({ id }) => wanted.has(id));
    if (rooms.length === 1 && ids.length === 1) {
      const [room] = rooms;
      // An emptied name is falsy, so the step is then labelled with the old name; an emptied
      // number is kept as it is, because `??` falls back only when no number was given.
      const set = (changes: { number?: string; name?: string }) => change(changes.name || room.name || `${t('room')} ${changes.number ?? room.number}`, changeDerived(room.guid, changes));
      const loops = room.storey !== null && extensions.some(({ roomProps }) => roomProps) ? kit().loopsOf(room.storey) : null;
      const loop = loops ? loopAt(loops.rooms, room.seed) : undefined;
      const more = added((each, rows) => each.roomProps?.(room, rows), { loop });
      return [{ id: 'Orvane_Space', title: t('room'), rows: [{ label: t('room.number'), value: room.number, edit: (number) => set({ number }) }, { label: t('room.name'), value: room.name, edit: (name) => set({ name }) }] }, ...more];
    }
    const slabs = floors.filter(({ id }) => wanted.has(id));
    if (slabs.length && slabs.length === ids.length) {
      const guids = slabs.map(({ guid }) => guid);
      // All the floors go into one operation, so three picked floors are changed by a single
      // commit.
      const set = (changes: { thickness?: number; offset?: number }) => change(t('floor'), changeDerived(guids, changes));
      const rows = [length('floor.thickness', slabs, ({ thickness }) => thickness, (thickness) => set({ thickness })), length('floor.offset', slabs, ({ offset }) => offset, (offset) => set({ offset }), -Infinity)];
      return [{ id: 'Orvane_RoomFloor', title: t('plan.size'), rows }];
    }
    const { ext, count } = kit().pickedElements();
    const [owner] = ext;
    if (!owner?.x.props || ext.length !== count || ext.some(({ x }) => x !== owner.x)) return null;
    const rows = propsKit(kit(), keys, owner.it.label);
    // `props` writes into `rows` and returns the title, so it has to run before `rowsElement`
    // reads them.
    const filled = owner.x.props(ext.map(({ it }) => it), rows);
    return filled ? [{ id: 'plan-added', title: filled.title, element: rowsElement(rows.rows) }] : null;
  };
}

