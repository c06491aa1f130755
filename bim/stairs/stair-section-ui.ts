/// What the properties panel says of a stair.

import { h } from '../../shell/look/h';
import type { PropertyRow, SectionContent } from '../core/state';
import { lenMark } from '../core/units';
import { topLevelChoices } from '../model/levels';
import type { DrawKit } from '../plan/draw/kit';
import { rowsOf, type Rows } from '../plan/tools/rows-ui';
import { LEAST_HEIGHT } from './railings/railing-parts';
import { isSteel, STAIR_KINDS, type StairLayout } from './stair-layout';
import { builtFor, LANDS, RAILINGS, TURNS } from './stair-tool-ui';
import { profileOf, readSteelStairs, STEEL_PSET, steelOf, type SteelStair } from './steel/steel-model';
import { cutList, cutListCsv, defaults, RULES, TREAD_TYPES, type TreadType } from './steel/steel-stair';
import { changeStair, layoutOf, STAIR_PSET, stairHeight, type Stair, type StairSpec } from './stairs';

/// `save` keeps a text as a file.
export function stairSection(kit: DrawKit, stairs: readonly Stair[], ids: ReadonlySet<number>, save: (text: string, name: string) => void): SectionContent[] | null {
  // Ids may name the stair itself or one of its parts, so a click on a single flight or railing
  // finds the whole stair.
  const { t, S, units } = kit;
  const found = stairs.filter(({ id, parts }) => ids.has(id) || parts.some((part) => ids.has(part)));
  // Anything but one stair gives null, and so does a selection that holds something foreign to it.
  // Two railings of one stair still show its panel, while a stair picked together with a wall does
  // not.
  if (found.length !== 1 || ![...ids].every((id) => id === found[0].id || found[0].parts.includes(id))) return null;
  const [stair] = found;
  const levels = S.data?.levels ?? [];
  // Each row made from this reads its value off the stair and turns an edit into a partial spec,
  // which changeStair applies by guid. A row that has to alter two fields together must return
  // both in one object.
  const rows = rowsOf<Stair, Partial<StairSpec>>(kit, [stair], t('res.stair'), ({ guid }, changes) => changeStair(guid, changes));
  // May come back empty, so the rows for the step count and the split are left out unless there is
  // a layout.
  const layout = layoutOf(stair, levels);
  const tops = topLevelChoices(levels, stair.storey ?? 0).map(({ guid, name }) => [guid, name] as const);
  // Stands among level guids in the choice of where the stair ends, next to the empty value for
  // the next level. It has to differ from both, as the setter tells the cases apart by this value
  // alone.
  const RISE = 'rise';
  // Becomes the fixed rise when the end is switched away from a level, so the stair keeps its
  // height at that moment: one that climbs 2800 to a level starts out with a rise of 2800.
  const height = stairHeight(stair, stair.storey, levels).height;
  // True for both turning forms even when winders take the place of the landing. It brings in the
  // choice between the two and, with a layout, the split row.
  const landing = stair.kind === 'l' || stair.kind === 'u';
  // Null for a stair not built of steel, and also for a steel one that has no steel record under
  // its id. In both cases the ordinary riser row is shown instead of the rule and tread type.
  const steel = isSteel(stair) ? (readSteelStairs(kit.writer()).find(({ id }) => id === stair.id) ?? null) : null;
  // Rows that don't apply are spread in as empty arrays, which keeps the order of the others. The
  // split runs from 1 to risers - 3: of 16 risers 15 are steps, one of them the landing, so a
  // first flight of at most 13 leaves one step for the second.
  return [{
    id: STAIR_PSET,
    title: t('plan.size'),
    rows: [
      rows.choice('stair.kind', ({ kind }) => kind, STAIR_KINDS.map((each) => [each, t(`stair.kind.${each}`)]), (kind) => ({ kind: kind as StairSpec['kind'] })),
      ...(stair.kind === 'straight' || stair.kind === 'curved' ? [] : [rows.choice('stair.turn', ({ turn }) => turn, TURNS.map((each) => [each, t(`stair.turn.${each}`)]), (turn) => ({ turn: turn as StairSpec['turn'] }))]),
      ...(landing ? [rows.choice('stair.land', ({ land }) => land, LANDS.map((each) => [each, t(`stair.land.${each}`)]), (land) => ({ land: land as StairSpec['land'] }))] : []),
      rows.length('struct.width', ({ width }) => width, (width) => ({ width }), 500),
      rows.choice('struct.top', (one) => (one.top === 'rise' ? RISE : one.topLevel), [['', t('stair.next')], ...tops, [RISE, t('stair.rise')]], (to) => (to === RISE ? { top: 'rise', rise: height } : { top: 'level', topLevel: to })),
      ...(stair.top === 'rise' ? [rows.length('stair.rise', ({ rise }) => rise, (rise) => ({ rise }), 50)] : []),
      ...(layout ? [{ label: t('stair.steps'), value: t('stair.steps.value', { n: layout.risers, riser: lenMark(layout.riser, units) }) }] : []),
      ...(steel ? steelRows(rows, steel, t) : [rows.length('stair.riser', ({ riserMax }) => riserMax, (riserMax) => ({ riserMax }), 50)]),
      ...(stair.kind === 'curved' || steel ? [] : [rows.length('stair.tread', ({ tread }) => tread, (tread) => ({ tread }), 100)]),
      ...(landing && layout ? [rows.number('stair.split', () => firstFlight(layout), (split) => ({ split: Math.round(split) }), [1, layout.risers - 3])] : []),
      ...(stair.kind === 'u' ? [rows.length('stair.gap', ({ gap }) => gap, (gap) => ({ gap }), 0)] : []),
      rows.choice('stair.railings', ({ railings }) => railings, RAILINGS.map((each) => [each, t(`stair.railings.${each}`)]), (railings) => ({ railings: railings as StairSpec['railings'] })),
      ...(stair.railings === 'none' ? [] : [rows.length('stair.railheight', ({ railHeight }) => railHeight, (railHeight) => ({ railHeight }), LEAST_HEIGHT)]),
      ...(stair.kind === 'spiral' ? [rows.length('stair.post', ({ post }) => post, (post) => ({ post }), 0)] : [rows.choice('stair.built', ({ built }) => built, builtFor(stair.kind).map((each) => [each, t(`stair.built.${each}`)]), (built) => ({ built: built as StairSpec['built'] }))]),
      ...(stair.kind !== 'spiral' && stair.built !== 'solid' && !steel ? [rows.length('stair.plate', ({ plate }) => plate, (plate) => ({ plate }), 5)] : []),
      ...(stair.kind !== 'spiral' && stair.built === 'plates'
        ? [
            rows.choice('stair.wallside', ({ wallSide }) => wallSide, TURNS.map((each) => [each, t(`stair.railings.${each}`)]), (wallSide) => ({ wallSide: wallSide as StairSpec['wallSide'] })),
            rows.length('stair.embed', ({ embed }) => embed, (embed) => ({ embed }), 0),
          ]
        : []),
      rows.flag('stair.well', ({ well }) => well, (well) => ({ well })),
    ],
  }, ...(steel ? [cutSection(steel, t, save)] : [])];
}

/// What a steel stair is laid out by, and what its rule doesn't allow.
const steelRows = (rows: Rows<Stair, Partial<StairSpec>>, { unverified }: SteelStair, t: DrawKit['t']): PropertyRow[] => [
  rows.choice('stair.rule', ({ rule }) => rule, Object.keys(RULES).map((each) => [each, t(`stair.rule.${each}`)]), (rule) => ({ rule, railHeight: defaults(rule).railTop })),
  rows.choice('stair.treads', ({ treadType }) => treadType, TREAD_TYPES.map((each) => [each, t(`stair.treads.${each}`)]), (treadType) => ({ treadType: treadType as TreadType })),
  ...(unverified ? [{ label: t('steel.against'), value: unverified.split(', ').map((each) => t(`steel.p.${each}`)).join(', ') }] : []),
];

/// The cut list of one stair, as a file for the workshop.
function cutSection({ rec }: SteelStair, t: DrawKit['t'], save: (text: string, name: string) => void): SectionContent {
  // Worked out when the section is built, so the count and mass shown and the saved file all come
  // from the same list. The CSV text itself is made at the click.
  const list = cutList(steelOf(rec), { profileOf });
  const button = h('div', { class: 'note-buttons' }, h('button', { type: 'button', class: 'button small', onclick: () => save(cutListCsv(list), t('steel.cut')) }, t('steel.cut.save')));
  return { id: STEEL_PSET, title: t('steel.cut'), element: button, rows: [{ label: t('plan.sched.count'), value: String(list.count) }, { label: t('steel.mass'), value: `${list.totalKg} kg` }] };
}

/**
 * Counts the steps as laid out and not as asked for, so the split row shows what the stair really
 * has. It gives 0 if the stair begins with a landing, and it needs at least one piece.
 */
const firstFlight = ({ pieces }: StairLayout): number => (pieces[0].kind === 'flight' ? pieces[0].treads.length : 0);
