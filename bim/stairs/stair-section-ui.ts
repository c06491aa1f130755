/// What the properties panel says of a stair.

import type { SectionContent } from '../core/state';
import { lenMark } from '../core/units';
import { topLevelChoices } from '../model/levels';
import type { DrawKit } from '../plan/draw/kit';
import { rowsOf } from '../plan/tools/rows-ui';
import { LEAST_HEIGHT } from './railings/railing-parts';
import { STAIR_KINDS, type StairLayout } from './stair-layout';
import { BUILT, RAILINGS, TURNS } from './stair-tool-ui';
import { changeStair, layoutOf, STAIR_PSET, stairHeight, type Stair, type StairSpec } from './stairs';

export function stairSection(kit: DrawKit, stairs: readonly Stair[], ids: ReadonlySet<number>): SectionContent[] | null {
  const { t, S, units } = kit;
  const found = stairs.filter(({ id, parts }) => ids.has(id) || parts.some((part) => ids.has(part)));
  if (found.length !== 1 || ![...ids].every((id) => id === found[0].id || found[0].parts.includes(id))) return null;
  const [stair] = found;
  const levels = S.data?.levels ?? [];
  const rows = rowsOf<Stair, Partial<StairSpec>>(kit, [stair], t('res.stair'), ({ guid }, changes) => changeStair(guid, changes));
  const layout = layoutOf(stair, levels);
  const tops = topLevelChoices(levels, stair.storey ?? 0).map(({ guid, name }) => [guid, name] as const);
  const RISE = 'rise';
  const height = stairHeight(stair, stair.storey, levels).height;
  const landing = stair.kind === 'l' || stair.kind === 'u';
  return [{
    id: STAIR_PSET,
    title: t('plan.size'),
    rows: [
      rows.choice('stair.kind', ({ kind }) => kind, STAIR_KINDS.map((each) => [each, t(`stair.kind.${each}`)]), (kind) => ({ kind: kind as StairSpec['kind'] })),
      ...(stair.kind === 'straight' || stair.kind === 'curved' ? [] : [rows.choice('stair.turn', ({ turn }) => turn, TURNS.map((each) => [each, t(`stair.turn.${each}`)]), (turn) => ({ turn: turn as StairSpec['turn'] }))]),
      rows.length('struct.width', ({ width }) => width, (width) => ({ width }), 500),
      rows.choice('struct.top', (one) => (one.top === 'rise' ? RISE : one.topLevel), [['', t('stair.next')], ...tops, [RISE, t('stair.rise')]], (to) => (to === RISE ? { top: 'rise', rise: height } : { top: 'level', topLevel: to })),
      ...(stair.top === 'rise' ? [rows.length('stair.rise', ({ rise }) => rise, (rise) => ({ rise }), 50)] : []),
      ...(layout ? [{ label: t('stair.steps'), value: t('stair.steps.value', { n: layout.risers, riser: lenMark(layout.riser, units) }) }] : []),
      rows.length('stair.riser', ({ riserMax }) => riserMax, (riserMax) => ({ riserMax }), 50),
      ...(stair.kind === 'curved' ? [] : [rows.length('stair.tread', ({ tread }) => tread, (tread) => ({ tread }), 100)]),
      ...(landing && layout ? [rows.number('stair.split', () => firstFlight(layout), (split) => ({ split: Math.round(split) }), [1, layout.risers - 3])] : []),
      ...(stair.kind === 'u' ? [rows.length('stair.gap', ({ gap }) => gap, (gap) => ({ gap }), 0)] : []),
      rows.choice('stair.railings', ({ railings }) => railings, RAILINGS.map((each) => [each, t(`stair.railings.${each}`)]), (railings) => ({ railings: railings as StairSpec['railings'] })),
      ...(stair.railings === 'none' ? [] : [rows.length('stair.railheight', ({ railHeight }) => railHeight, (railHeight) => ({ railHeight }), LEAST_HEIGHT)]),
      ...(stair.kind === 'spiral' ? [rows.length('stair.post', ({ post }) => post, (post) => ({ post }), 0)] : [rows.choice('stair.built', ({ built }) => built, BUILT.map((each) => [each, t(`stair.built.${each}`)]), (built) => ({ built: built as StairSpec['built'] }))]),
      ...(stair.kind !== 'spiral' && stair.built !== 'solid' ? [rows.length('stair.plate', ({ plate }) => plate, (plate) => ({ plate }), 5)] : []),
      ...(stair.kind !== 'spiral' && stair.built === 'plates'
        ? [
            rows.choice('stair.wallside', ({ wallSide }) => wallSide, TURNS.map((each) => [each, t(`stair.railings.${each}`)]), (wallSide) => ({ wallSide: wallSide as StairSpec['wallSide'] })),
            rows.length('stair.embed', ({ embed }) => embed, (embed) => ({ embed }), 0),
          ]
        : []),
      rows.flag('stair.well', ({ well }) => well, (well) => ({ well })),
    ],
  }];
}

const firstFlight = ({ pieces }: StairLayout): number => (pieces[0].kind === 'flight' ? pieces[0].treads.length : 0);
