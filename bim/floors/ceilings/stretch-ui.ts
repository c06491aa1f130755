/// Stretch ceilings for the person: their settings and take-off in the properties panel, the seams of the film on
/// ceiling plans, and their schedule.

import { turned, type Point } from '../../../base/plane';
import type { PropertyRow } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import type { PlanScene } from '../../plan/scene/scene';
import type { Schedule } from '../../plan/schedules/schedules';
import { fmtArea, lenMark } from '../../core/units';
import type { Rows } from '../../plan/tools/rows-ui';
import { readLevels } from '../../model/levels';
import type { ModelWriter } from '../../write/writer';
import { ceilingLoop, readCeilings, type Ceiling, type CeilingChanges } from './ceilings';
import { hangingDevices, platformsFor, stretchLayout, stretchSpecOf, stretchTakeoff, type StretchLayout, type StretchSpec } from './stretch-ceilings';

/// What can be set of a ceiling that is there.
export type CeilingSettings = Omit<CeilingChanges, 'mode'>;

/**
 * Gathers the devices of the whole model, on all storeys, so callers filter by storey. While no
 * reader is registered in hangingDevices the list is empty and platform counts are 0.
 */
const devicesIn = (w: ModelWriter) => hangingDevices.flatMap((read) => read(w));

/**
 * Gives null for a ceiling that is not a stretch ceiling, while the scene has no loops, and when
 * the room is gone. Callers then leave out the take-off or the seams.
 */
const layoutOf = (kit: DrawKit, ceiling: Ceiling): { spec: StretchSpec; layout: StretchLayout; loop: NonNullable<ReturnType<typeof ceilingLoop>> } | null => {
  const { loops } = kit.S;
  const spec = stretchSpecOf(ceiling);
  const loop = spec && loops && ceilingLoop(ceiling, loops);
  return loop ? { spec, loop, layout: stretchLayout(loop.poly, loop.holes, spec) } : null;
};

/// What a ceiling is made of, and for a film its strips, bars and corners.
export function stretchRows(kit: DrawKit, ceilings: readonly Ceiling[], rows: Rows<Ceiling, CeilingSettings>): PropertyRow[] {
  const { t, units } = kit;
  const kind = rows.choice('ceiling.kind', ({ ceilingKind }) => ceilingKind, [['', t('ceiling.kind.plain')], ['stretch', t('ceiling.kind.stretch')]], (ceilingKind) => ({ ceilingKind }));
  // One ceiling of another kind in the selection leaves just the choice of kind. Past this line
  // stretchSpecOf cannot give null, which the assertion in the next line relies on.
  if (!ceilings.every(({ ceilingKind }) => ceilingKind === 'stretch')) return [kind];
  const spec = (one: Ceiling) => stretchSpecOf(one)!;
  const [only] = ceilings;
  // Quantities are shown for a single ceiling. For several, or without a layout, the empty object
  // leaves both names undefined and the rows for them are left out.
  const { layout: taken, loop } = (ceilings.length === 1 && layoutOf(kit, only)) || {};
  // A function, so that the devices are read only when the take-off rows are built.
  const platforms = () => (loop ? platformsFor(loop.poly, loop.holes, devicesIn(kit.writer()).filter(({ storey }) => storey === only.storey)).length : 0);
  const said = (label: string, value: string): PropertyRow => ({ label: t(label), value });
  // The settings are read through the spec rather than the ceiling, so a missing value shows its
  // default, such as 3200 mm for the film width.
  return [
    kind,
    rows.length('ceiling.film', (one) => spec(one).filmWidth, (filmWidth) => ({ filmWidth }), 500),
    rows.choice('ceiling.strips', (one) => spec(one).dir ?? '', (['', 'u', 'v'] as const).map((each) => [each, t(`ceiling.strips.${each || 'auto'}`)]), (direction) => ({ direction })),
    rows.number('ceiling.shrink', (one) => spec(one).shrink, (shrink) => ({ shrink }), [0, 20], '%'),
    rows.length('ceiling.bar', (one) => spec(one).barLength, (barLength) => ({ barLength }), 500),
    rows.length('ceiling.drop', (one) => spec(one).drop, (drop) => ({ drop }), 0),
    ...(taken
      ? [
          said('ceiling.filmarea', `${fmtArea(taken.film, units)} (${t('ceiling.stripcount', { n: taken.strips.length })})`),
          said('ceiling.seams', lenMark(taken.seamLength, units)),
          said('ceiling.bars', `${taken.bars} (${lenMark(taken.perimeter, units)})`),
          said('ceiling.corners', t('ceiling.cornercount', { inside: taken.inside, outside: taken.outside })),
          said('ceiling.platforms', String(platforms())),
        ]
      : []),
  ];
}

export function stretchSeams(kit: DrawKit, scene: PlanScene): void {
  const { S, kb } = kit;
  for (const ceiling of S.data?.derived.ceilings ?? []) {
    // The storey is compared first, so no layout is worked out for ceilings on other levels.
    const found = ceiling.storey === S.level ? layoutOf(kit, ceiling) : null;
    if (!found) continue;
    // stretchLayout turns the outline by minus the angle and gives its seams in that frame, so
    // they are turned by plus the angle to lie in plan. At 90 degrees, strips in direction u have
    // seams along x in the frame and along y in the plan.
    const turn = (found.spec.angle * Math.PI) / 180;
    const back = (x: number, y: number): Point => turned([x, y], turn);
    // A ceiling that one strip covers has no seams and still gets a symbol, with an empty list.
    scene.symbols.push({ key: kb + ceiling.id, thin: found.layout.seams.map(([ax, ay, bx, by]) => [...back(ax, ay), ...back(bx, by)]) });
  }
}

export function stretchSchedule({ t, units, writer, loopsOf }: DrawKit): Schedule {
  const w = writer();
  const levels = readLevels(w);
  // Read without a storey, so the schedule takes in the stretch ceilings of all levels.
  const rows = stretchTakeoff(readCeilings(w), (storey) => loopsOf(storey)!, devicesIn(w));
  // A row without a room has no layout. It is dropped here and adds nothing to the film, seams and
  // bars, but still counts in the number of rows.
  const layouts = rows.flatMap(({ lay }) => lay ?? []);
  // Adds up the areas before formatting, so the total is not a sum of rounded figures.
  const film = (all: readonly StretchLayout[]) => fmtArea(all.reduce((sum, one) => sum + one.film, 0), units);
  // Each row and the total need as many cells as the head, hence the empty strings. Bars are
  // rounded up for each ceiling before they are added: two perimeters of 11000 mm with bars of
  // 2500 mm take 5 each, 10 in all, where the joint length would give 9.
  return {
    title: t('ceiling.stretch'),
    head: ['plan.sched.level', 'ceiling.height', 'ceiling.filmarea', 'ceiling.seams', 'ceiling.bars', 'ceiling.corners', 'ceiling.platforms'].map((key) => t(key)),
    rows: rows.map(({ c, lay, finished, platforms }) => [
      levels.find(({ id }) => id === c.storey)?.name ?? '',
      lenMark(finished, units),
      ...(lay ? [film([lay]), lenMark(lay.seamLength, units), String(lay.bars), t('ceiling.cornercount', { inside: lay.inside, outside: lay.outside })] : ['', '', '', '']),
      String(platforms),
    ]),
    ids: rows.map(({ c }) => [c.id]),
    total: [t('plan.sched.total', { n: rows.length }), '', film(layouts), lenMark(layouts.reduce((sum, { seamLength }) => sum + seamLength, 0), units), String(layouts.reduce((sum, { bars }) => sum + bars, 0)), '', String(rows.reduce((sum, { platforms }) => sum + platforms, 0))],
  };
}
