/// What the properties panel says of rooms beyond their names, and of areas, boundaries and tags.

import { areaOfRoom } from '../core/names';
import type { HalvynContext, PropertyRow, SectionContent } from '../core/state';
import { op } from '../write/operation';
import type { DrawKit } from '../plan/draw/kit';
import { fmtArea, fmtVolMm3, lenMark } from '../core/units';
import { rowsOf, type Rows } from '../plan/tools/rows-ui';
import { changeArea, type Area } from './areas';
import { ROOM_FORMULA_FIELDS, roomFormulaProblem } from './room-formula';
import { moveTag, nameImported, placeTags } from './room-ops';
import { measureRoom } from './room-tools';
import { roomsHere, type Spaces } from './rooms-here-ui';
import { FORMULA, formulaWords, lineChoices, newTagSettings, tagSpec } from './tag-tools-ui';
import { TAG_PAPER } from './tag-text';
import type { Tag } from './tags';

const changeAreaOp = (guid: string, changes: Parameters<typeof changeArea>[2]) =>
  op((w) => {
    const { id } = changeArea(w, guid, changes);
    return { id, ids: [id] };
  });

/**
 * A tag keeps its formula in the same field as the fixed choices, marked by "f:". So "f:area /
 * 1.5" shows as the formula choice with "area / 1.5" in a row of its own, and choosing formula
 * starts with "f:area".
 */
function lineRows({ t, status }: DrawKit, rows: Rows<Tag, { lines?: string }>, tags: readonly Tag[]): PropertyRow[] {
  const shown = rows.choice('spaces.f.lines', ({ lines }) => (lines.startsWith('f:') ? FORMULA : lines), lineChoices(t), (lines) => ({ lines: lines === FORMULA ? 'f:area' : lines }));
  // The formula row appears only when all the chosen tags hold one, as cutting two characters off
  // a fixed choice would spoil it.
  if (!tags.every(({ lines }) => lines.startsWith('f:'))) return [shown];
  const formula = rows.text('spaces.f.formula', ({ lines }) => lines.slice(2));
  return [shown, {
    ...formula,
    tip: t('tag.formula.fields', { fields: ROOM_FORMULA_FIELDS.join(', ') }),
    // A formula with a problem is only reported in the status and the tags keep their old one. A
    // division that comes to zero passes, since that depends on the room.
    edit(text) {
      const problem = roomFormulaProblem(text);
      if (problem) status(formulaWords(t, problem), true);
      else rows.change({ lines: `f:${text.trim()}` });
    },
  }];
}

/**
 * Tries the selection as tags, then as one area, then as one room, and gives null when none fits.
 * Tags may be edited several at a time, areas and rooms only singly.
 */
export function roomProps(app: Pick<HalvynContext, 'cur'>, kit: DrawKit, spaces: Spaces, ids: ReadonlySet<number>, tagHeight: number): SectionContent[] | null {
  const { t, units, commit, kb } = kit;
  const here = spaces();
  const [id] = ids;
  const tags = here.tags.filter((tag) => ids.has(tag.id));
  // Every chosen id has to be a tag; a mix of tags and other things falls through and ends at the
  // size test below.
  if (tags.length && tags.length === ids.size) {
    // A paper height of 0 counts as unset and shows the default. The choice of lines is offered
    // only if all the tags belong to rooms.
    const rows = rowsOf<Tag, { paper?: number; lines?: string }>(kit, tags, t('spaces.roomtag'), ({ guid }, changes) => moveTag(guid, changes));
    const room = tags.every(({ kind }) => kind === 'room');
    return [{
      id: 'Orvane_RoomTag',
      title: t('spaces.roomtag'),
      rows: [...(room ? lineRows(kit, rows, tags) : []), rows.number('spaces.f.paper', ({ paper }) => paper || TAG_PAPER, (paper) => ({ paper }), [0.5, 50], 'mm')],
    }];
  }
  if (ids.size !== 1) return null;
  const area = here.areas.find((each) => each.id === id);
  // The scheme and the measured area are shown without a change function, unlike the number, name
  // and type.
  if (area) {
    const rows = rowsOf<Area, Parameters<typeof changeArea>[2]>(kit, [area], area.name || t('spaces.area'), ({ guid }, changes) => changeAreaOp(guid, changes));
    return [{
      id: 'Orvane_Area',
      title: t('spaces.area'),
      rows: [
        rows.text('room.number', ({ number }) => number, (number) => ({ number })),
        rows.text('room.name', ({ name }) => name, (name) => ({ name })),
        rows.text('spaces.f.type', ({ type }) => type, (type) => ({ type })),
        rows.text('spaces.f.scheme', ({ scheme }) => t(`spaces.scheme.${scheme}`)),
        rows.text('spaces.f.area', (each) => (each.enclosed ? fmtArea(each.area, units) : t('spaces.area.notenclosed'))),
      ],
    }];
  }
  const room = roomsHere(kit, here).find((each) => each.id === id);
  if (!room) return null;
  const tag = here.tags.find(({ target }) => target === room.guid);
  // Each row changes one field, so the label is whichever of name or number was typed.
  const rename = (changes: { number?: string; name?: string }) => commit(nameImported(room.guid, changes), { label: changes.name ?? changes.number ?? t('room'), verb: t('model.verb.changed'), select: [kb + room.id] });
  // Only imported rooms get number and name rows from here.
  const named: SectionContent[] = room.imported ? [{
    id: 'Orvane_Space',
    title: t('room'),
    rows: [
      { label: t('room.number'), value: room.number, edit: (number) => rename({ number }) },
      { label: t('room.name'), value: room.name, edit: (name) => rename({ name }) },
    ],
  }] : [];
  const words = [t('spaces.tag.has'), t('spaces.tag.without')];
  const { perimeter, volume } = measureRoom(room.loop, room.height);
  // another program may count up to the middle of the walls, or without columns
  const entry = app.cur();
  const measured = fmtArea(room.area, units);
  const stated = room.imported && entry ? areaOfRoom(entry, room.id) : '';
  // Compares the texts as shown, so a difference that rounding hides adds no second row. Rooms
  // that weren't imported have an empty stated area and never differ.
  const differs = stated !== '' && stated !== measured;
  return [...named, {
    id: 'room-size',
    title: t('plan.size'),
    rows: [
      { label: t(differs ? 'spaces.f.area.measured' : 'spaces.f.area'), value: measured },
      ...(differs ? [{ label: t('spaces.f.area.stated'), value: stated }] : []),
      { label: t('spaces.f.perimeter'), value: lenMark(perimeter, units) },
      { label: t('spaces.f.volume'), value: fmtVolMm3(volume, units) },
      tag
        ? { label: t('spaces.f.tag'), value: words[0] }
        : {
            label: t('spaces.f.tag'),
            value: words[1],
            choices: words.map((word) => ({ value: word, label: word })),
            // Uses settings made on the spot from the given height, not the object that the tag
            // tools share. A room that already has a tag gets a plain row without this edit.
            edit: () => commit(placeTags([tagSpec(room, newTagSettings(tagHeight))]), { label: t('spaces.roomtag'), verb: t('model.verb.placed'), select: [kb + room.id] }),
          },
    ],
  }];
}
