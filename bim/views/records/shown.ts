/// What a view shows in the end: its own settings, those of the template it follows, or those of the view that it
/// was drawn on or copied from.

import type { Level } from '../../model/levels';
import { parseViewKey, splitKey, type PlanKind } from '../keys';
import type { Callout } from './callouts';
import type { ViewCopy } from './copies';
import type { ViewSettings } from './plan-settings';
import { effectiveView, type EffectiveView, type PlanView, UNCHANGED, type ViewSource } from './plan-views';
import { cleanProjected, type ProjectedSettings } from './projected';
import type { Template } from './templates';

export interface ViewRecords {
  levels: readonly Level[];
  views: ReadonlyMap<number, PlanView>; // by the level's line id
  rcps: ReadonlyMap<number, PlanView>;
  cuts?: ReadonlyMap<number, number>; // of plans that look at a roof from above
  templates: readonly Template[];
  callouts: readonly Callout[];
  copies: readonly ViewCopy[];
  projected: ReadonlyMap<string, ProjectedSettings>; // by view key
}

const MOST_STEPS = 60;

/// How a level's plan shows that has no record.
export const unchanged = ({ cuts }: Pick<ViewRecords, 'cuts'>, level: number, kind: PlanKind): ViewSource => ({ ...UNCHANGED, ...(kind === 'plan' && cuts?.has(level) && { cut: cuts.get(level) }) });

/// The settings of a plan, ceiling plan, callout or a copy of one; nothing for other views and broken chains.
export function shownPlan(records: ViewRecords, key: string, step = 0): EffectiveView | null {
  const view = parseViewKey(key);
  if (!view || step > MOST_STEPS) return null;
  const { levels, templates, copies, callouts } = records;
  if (view.kind !== 'callout') {
    const level = levels.find(({ guid }) => guid === view.ref);
    const own = level && (view.kind === 'rcp' ? records.rcps : records.views).get(level.id);
    return level ? effectiveView(own ?? unchanged(records, level.id, view.kind), templates, level.height, view.kind) : null;
  }
  const copy = copies.find(({ id }) => id === view.ref);
  if (copy?.mode === 'own') {
    const base = parseViewKey(copy.base);
    const level = levels.find(({ guid }) => guid === base?.ref);
    return level && base && base.kind !== 'callout' ? effectiveView(copy.range as ViewSettings, templates, level.height, base.kind) : null;
  }
  if (copy) return shownPlan(records, copy.of, step + 1);
  const callout = callouts.find(({ id }) => id === view.ref);
  const parent = callout && shownPlan(records, callout.parent, step + 1);
  // its scale is its own, which no template may take over
  return parent ? { ...parent, crop: callout.crop, scale: callout.scale || parent.scale, template: '' } : null;
}

/// The same for elevations, sections and their copies.
export function shownProjected(records: Pick<ViewRecords, 'copies' | 'projected'>, key: string): ProjectedSettings {
  let at = key;
  for (let step = 0; step <= MOST_STEPS; step++) {
    const copy = records.copies.find(({ id }) => `callout:${id}` === at);
    if (!copy) break;
    if (copy.mode === 'own') return cleanProjected(copy.range);
    at = copy.of;
  }
  return records.projected.get(at) ?? cleanProjected(splitKey(at) && {});
}
