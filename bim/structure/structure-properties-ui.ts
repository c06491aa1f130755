/// What the properties panel says of columns, beams, foundations and grid lines.

import { arcHeight } from '../../base/arcs';
import type { SectionContent } from '../core/state';
import { sub, unit, left, along } from '../../base/plane';
import { refuse } from '../../base/refusal';
import type { DrawKit } from '../plan/draw/kit';
import { rowsOf, type Rows } from '../plan/tools/rows-ui';
import { topLevelChoices } from '../model/levels';
import { bowed, changeBeam, readBeamCuts, setBeamCuts, type Beam, type BeamFields } from './beams';
import { cutBeams } from './beam-tool-ui';
import { changeColumn } from './column-ops';
import type { Column, ColumnFields } from './columns';
import { changeFooting, changePile, FOOTING_PSET, PILE_COUNTS, PILE_PSET, type Footing, type FootingChanges, type Pile } from './footings';
import { gridSpacing, gridSpacingMove } from '../model/grid-lines';
import { BUBBLES, changeGrid, changeGridAxis, type GridAxisChange, type PlacedAxis } from '../model/grids';
import { familyChoices, firstOf, materialChoices, profileChoices, sizeChoices } from './member-options-ui';
import { findSection, massOf } from './steel/sections';
import { ownGridOf, type Structure } from './structure-here-ui';

/**
 * Tries columns, beams, footings, lone piles and own grid lines in this order, and returns the
 * rows of the first kind that covers the whole selection. Null means that no kind does, so a
 * column selected together with a beam gets nothing from here.
 */
export function structureSections(kit: DrawKit, structure: Structure, ids: ReadonlySet<number>): SectionContent[] | null {
  const { t } = kit;
  const here = structure();
  // All or nothing: with three ids selected and two of them columns, the list comes back empty, so
  // that an edit never reaches just a part of the selection.
  const all = <T extends { id: number }>(list: readonly T[]) => {
    const found = list.filter(({ id }) => ids.has(id));
    return found.length === ids.size ? found : [];
  };
  const columns = all(here.columns);
  if (columns.length) {
    const rows = rowsOf<Column, Partial<ColumnFields>>(kit, columns, t('model.col'), ({ guid }, changes) => changeColumn(guid, changes));
    return [
      { id: 'Orvane_Column', title: t('plan.size'), rows: [...section(kit, columns, rows), ...height(kit, columns, rows), rows.length('struct.base', ({ baseOffset }) => baseOffset, (baseOffset) => ({ baseOffset }), -Infinity), rows.number('grid.angle', ({ angle }) => angle, (angle) => ({ angle }), [-360, 360], '°')] },
    ];
  }
  const beams = all(here.beams);
  if (beams.length) {
    const rows = rowsOf<Beam, Partial<BeamFields>>(kit, beams, t('model.beam'), ({ guid }, changes) => changeBeam(guid, changes));
    const { cut, gap } = readBeamCuts(kit.writer());
    // The gap is one setting for all beams, as setBeamCuts takes no guid. A single beam is
    // therefore enough to carry the row, however many are selected.
    const gapRow = rowsOf<Beam, number>(kit, beams.slice(0, 1), t('struct.cuts'), (_, mm) => setBeamCuts({ gap: mm })).length('struct.gap', () => gap, (mm) => mm, 0);
    const words = (on: boolean) => t(on ? 'prop.yes' : 'prop.no');
    // The choices use the translated words as their values, so the edit has to compare with the
    // translated yes to get back to a boolean.
    const cuts = { label: t('struct.cuts'), value: words(cut), tip: t('struct.cuts.tip'), choices: [true, false].map((on) => ({ value: words(on), label: words(on) })), edit: (text: string) => cutBeams(kit, text === words(true)) };
    // The panel shows the height of the arc in mm, while the beam stores a bulge. The bulge is
    // worked out from each beam's own ends, so one height typed for beams of different lengths
    // gives each its own bulge. That needs rows whose change is a plain number, separate from
    // those above.
    const bow = rowsOf<Beam, number>(kit, beams, t('model.beam'), ({ guid, a, b }, mm) => changeBeam(guid, { bulge: bowed(a, b, mm) })).length('struct.bow', ({ a, b, bulge }) => arcHeight(a, b, bulge), (mm) => mm, -Infinity);
    return [{ id: 'Orvane_Beam', title: t('plan.size'), rows: [...section(kit, beams, rows), ...height(kit, beams, rows), bow, cuts, ...(cut ? [{ ...gapRow, tip: t('struct.cuts.tip') }] : [])] }];
  }
  const footings = all(here.footings);
  // Caps and other footings have different rows, so a mixed selection is passed over here. The
  // later kinds don't hold these ids either, and the result is null.
  if (footings.length && new Set(footings.map(({ kind }) => kind)).size === 1) {
    const rows = rowsOf<Footing, FootingChanges>(kit, footings, t('model.footing'), ({ guid }, changes) => changeFooting(guid, changes));
    const counts = PILE_COUNTS.map((n) => [String(n), String(n)] as const);
    const cap = () => [
      rows.choice('struct.piles', ({ piles }) => String(piles), counts, (n) => ({ piles: Number(n) })),
      rows.length('struct.pilespacing', ({ pileSpacing }) => pileSpacing, (pileSpacing) => ({ pileSpacing })),
      rows.length('struct.diameter', ({ pileDia }) => pileDia, (pileDia) => ({ pileDia })),
      rows.length('struct.pilelength', ({ pileLength }) => pileLength, (pileLength) => ({ pileLength })),
    ];
    const pad = () => [rows.length('struct.width', ({ width }) => width, (width) => ({ width })), rows.length('struct.length', (one) => one.length, (length) => ({ length }))];
    return [{
      id: FOOTING_PSET,
      title: t('plan.size'),
      rows: [
        ...(footings[0].kind === 'pilecap' ? cap() : pad()),
        rows.length('struct.thickness', ({ thickness }) => thickness, (thickness) => ({ thickness })),
        rows.length('struct.offset', ({ top }) => top, (top) => ({ top }), -Infinity),
      ],
    }];
  }
  // Piles under a cap are left out because their number, spacing, diameter and length are set on
  // the cap. A selection that includes one of them gets no pile rows.
  const piles = all(here.piles.filter(({ cap }) => !cap));
  if (piles.length) {
    const rows = rowsOf<Pile, Parameters<typeof changePile>[1]>(kit, piles, t('model.pile'), ({ guid }, changes) => changePile(guid, changes));
    return [{
      id: PILE_PSET,
      title: t('plan.size'),
      rows: [
        rows.length('struct.diameter', ({ diameter }) => diameter, (diameter) => ({ diameter })),
        rows.length('struct.length', (one) => one.length, (length) => ({ length })),
        rows.length('struct.offset', ({ top }) => top, (top) => ({ top }), -Infinity),
      ],
    }];
  }
  const axes = all(ownGridOf(here)?.axes ?? []);
  // Name, gap and move make sense for one line at a time, so two or more selected lines give null.
  return axes.length === 1 ? [gridLine(kit, here, axes[0])] : null;
}

type Member = Column | Beam;

function section<T extends Member>(kit: DrawKit, all: readonly T[], rows: Rows<T, Partial<ColumnFields & BeamFields>>) {
  const { t } = kit;
  const [{ shape }] = all;
  // The first member's shape decides which rows follow, so members of different shapes get none of
  // them.
  if (all.some((each) => each.shape !== shape)) return [];
  if (shape === 'steel') {
    const known = ({ section }: T) => findSection(section);
    const family = (one: T) => known(one)?.family ?? '';
    const own = known(all[0]);
    // Sizes are offered only when every member is of the first one's family. If the first section
    // isn't found, its family is '' while own?.family is undefined; the two differ and the list
    // stays empty.
    const sizes = all.every((one) => family(one) === own?.family) ? sizeChoices(own?.family ?? 'HEA') : [];
    return [
      rows.choice('struct.family', family, familyChoices(), (to) => ({ section: firstOf(to, all[0].section) })),
      ...(sizes.length ? [rows.choice('struct.section', (one) => known(one)?.name ?? one.section, sizes, (name) => ({ section: name }))] : []),
      ...(own ? [rows.number('struct.mass', (one) => (known(one) ? massOf(known(one)!) : 0), () => ({}), [0, 0], 'kg/m')].map(({ edit: _, ...row }) => row) : []),
    ];
  }
  if (shape === 'profile') return [rows.choice('sweep.profile', (one) => one.profileId, profileChoices(kit), (profileId) => ({ profileId })), rows.choice('struct.material', ({ material }) => material, materialChoices(t), (material) => ({ material }))];
  // A round section keeps its diameter in width. Depth is written with it so that the two can't
  // drift apart.
  const size = shape === 'round' ? [rows.length('struct.diameter', ({ width }) => width, (width) => ({ width, depth: width }))] : [rows.length('struct.width', ({ width }) => width, (width) => ({ width })), rows.length('struct.depth', ({ depth }) => depth, (depth) => ({ depth }))];
  return [...size, rows.choice('struct.material', ({ material }) => material, materialChoices(t), (material) => ({ material }))];
}

function height<T extends Member>({ t, S }: DrawKit, all: readonly T[], rows: Rows<T, Partial<ColumnFields & BeamFields>>) {
  const above = topLevelChoices(S.data?.levels ?? [], all[0].storey ?? 0).map(({ guid, name }) => [guid, name] as const);
  // The empty guid is the choice for a fixed height; the others bind the top to a level above the
  // first member's storey.
  const topLevel = rows.choice('struct.top', (one) => one.topLevel, [...above, ['', t('model.wall.top.fixed')]], (guid) => ({ topLevel: guid }));
  const fixed = all.every((one) => !one.topLevel);
  // The height can be edited only if no member is bound to a level. As soon as one is, the row
  // turns into the offset from the top level, which may be negative.
  return [topLevel, fixed ? rows.length('struct.height', (one) => one.height, (mm) => ({ height: mm })) : rows.length('struct.offset', ({ topOffset }) => topOffset, (topOffset) => ({ topOffset }), -Infinity)];
}

/// A grid line's name, its gap to the line before it, and how far to move it.
function gridLine(kit: DrawKit, here: ReturnType<Structure>, axis: PlacedAxis): SectionContent {
  const { t, level } = kit;
  const grid = ownGridOf(here)!;
  const storey = level?.guid;
  // The storey goes along because the axis comes from toPlan: the points written by the move row
  // below are in the plan of this storey and not in the world.
  const rows = rowsOf<PlacedAxis, GridAxisChange>(kit, [axis], t('grid.line', { tag: axis.tag }), ({ tag }, changes) => changeGridAxis(tag, { storey, ...changes }));
  const all = rowsOf<PlacedAxis, Parameters<typeof changeGrid>[0]>(kit, [axis], t('model.grid'), (_, changes) => changeGrid(changes));
  const gap = gridSpacing(grid.axes, axis.tag);
  // The direction across the line, which the move row uses. Where unit gives no direction, the x
  // axis stands in for it.
  const n = left(unit(sub(axis.b, axis.a)) ?? [1, 0]);
  return {
    id: 'Orvane_Grid',
    title: t('model.grid'),
    rows: [
      rows.text('room.name', ({ tag }) => tag, (tag) => ({ tag })),
      ...(gap ? [{ ...rows.length('grid.gap', () => gap.gap, (mm) => gridSpacingMove(grid.axes, axis.tag, mm) ?? {}), label: t('grid.gap', { tag: gap.from }) }] : []),
      { ...rows.length('grid.move', () => 0, (mm) => (mm ? { a: along(axis.a, n, mm), b: along(axis.b, n, mm) } : refuse('model.err.length')), -Infinity), value: '' },
      all.choice('grid.bubbles', () => grid.bubbles, BUBBLES.map((each) => [each, t(`grid.bubbles.${each}`)]), (bubbles) => ({ bubbles })),
      all.flag('grid.dims', () => grid.dims, (dims) => ({ dims })),
    ],
  };
}
