/// The size and the type of picked walls, in the properties panel.

import type { HalvynContext, PropertyRow, SectionContent } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { changeAll, rowsFor } from '../../plan/tools/rows-ui';
import { lengthOn, setLength, type MeasureLine } from '../square';
import type { Wall } from '../wall';
import type { WallChanges } from '../wall-edit';
import { changeWall, changeWalls, changeWallsBy, pinnedLeftOut } from '../wall-ops';
import { typeName, wallTypes } from '../wall-types';
import { keepWallChoices } from './wall-settings';

/**
 * The first wall stands for the selection: its storey, type and height decide which choices are
 * offered, while edits go to one wall or to all of them depending on how many are picked.
 */
export function wallSections({ t, status, properties }: HalvynContext, kit: DrawKit, walls: readonly Wall[], name: string): SectionContent[] {
  const { S, writer, wallsOn, buildScene } = kit;
  const [wall, ...others] = walls;
  const guids = walls.map(({ guid }) => guid);
  const rows = rowsFor<Wall, WallChanges>(kit, walls, (changes) => {
    if (!others.length) return void changeAll(kit, walls, name, changeWall(wall.guid, changes));
    // The count of pinned walls left out is read after the change has run, since it describes that
    // run. It is reported only when the change succeeded.
    if (changeAll(kit, walls, name, changeWalls(guids, changes)) && pinnedLeftOut.n) status(t('plan.pinned', { n: pinnedLeftOut.n }));
  });
  // Length has rows of its own because setting it takes the whole set of walls, not just fields of
  // one. The measuring line is read when the edit runs, so a later choice of line counts.
  const stretched = rowsFor<Wall, number>(kit, walls, (mm) => void changeAll(kit, walls, name, changeWallsBy(wall.guid, (all) => setLength(all, wall.guid, mm, S.wallFrom))));
  // Only levels listed after the first wall's own are offered as its top: with the storey at index
  // 1, the list starts at index 2.
  const above = S.levels.slice(S.levels.findIndex(({ id }) => id === wall.storey) + 1);
  const types = wallTypes(writer());
  const foreign = walls.some((each) => each.foreign);
  const known = types.some(({ key }) => key === wall.typeKey);
  // A type key that is missing from the list gets an entry of its own in front, so that the
  // current type can still be shown; a dash stands in for an empty name.
  const kinds = [...(known ? [] : [[wall.typeKey, wall.typeName || '–'] as const]), ...types.map((type) => [type.key, typeName(type)] as const)];
  const from: PropertyRow = {
    label: t('walls.from'),
    value: S.wallFrom,
    choices: (['outside', 'center', 'inside'] as const).map((value) => ({ value, label: t(`wall.line.${value}`) })),
    edit(line) {
      S.wallFrom = line as MeasureLine;
      keepWallChoices({ from: S.wallFrom });
      buildScene();
      // The length row is measured on the chosen line, so its figure has to be read again.
      properties.refresh();
    },
  };
  // A length can be edited only for a single straight wall; a curved one shows its own length
  // whatever the line. Top level and height exclude each other: typing a height clears the level,
  // and choosing the fixed top writes the first wall's present height with an empty level.
  const size = [
    stretched.length('plan.length', (each) => (each.bulge ? each.len : lengthOn(wallsOn(each.storey), each, S.wallFrom)), !others.length && !wall.bulge ? (mm) => mm : undefined),
    from,
    rows.length('plan.thickness', ({ t: thickness }) => thickness),
    rows.choice('wall.height', ({ topLevel }) => topLevel, [...above.map((level) => [level.guid, level.name] as const), ['', t('model.wall.top.fixed')]], (topLevel) =>
      (topLevel ? { topLevel } : { topLevel: '', height: wall.height })),
    rows.length('plan.height', ({ height }) => height, (height) => ({ topLevel: '', height })),
    rows.length('plan.base', ({ baseOffset }) => baseOffset, (baseOffset) => ({ baseOffset }), -Infinity),
  ];
  // The model's exterior and interior share their labels with the outside and inside of the
  // measuring line, hence the small mapping.
  const lines = (['exterior', 'center', 'interior'] as const).map((value) => [value, t(`wall.line.${{ exterior: 'outside', center: 'center', interior: 'inside' }[value]}`)] as const);
  const build = [
    rows.choice('wall.type', ({ typeKey }) => typeKey, kinds, (typeKey) => ({ typeKey })),
    rows.choice('wall.line', ({ justification }) => justification, lines, (justification) => ({ justification: justification as Wall['justification'] })),
    rows.choice('wall.outer', ({ extSide }) => extSide, (['left', 'right'] as const).map((value) => [value, t(`wall.outer.${value}`)] as const), (extSide) => ({ extSide: extSide as Wall['extSide'] })),
  ];
  // One foreign wall among those picked is enough to leave only the type row, without line and
  // outer side.
  return [
    { id: 'Orvane_Wall', title: t('plan.size'), rows: size },
    { id: 'Orvane_WallType', title: t('plan.type'), rows: foreign ? build.slice(0, 1) : build },
  ];
}
