/// The looks that views have of their own: pens, a hand that draws them, phases, structure. The code that draws them is
/// loaded when a model first has such a view; until it is there, views show as they would without.

import { inUse } from '../../write/own-sets';
import type { HalvynContext, ModelEntry } from '../../core/state';
import type { PlanScene } from '../../plan/scene/scene';
import type { ProjectViews } from '../project-views';
import { VIEWPENS_PSET } from '../records/hands';
import { cleanPhase } from '../records/plan-settings';
import type { Asked, DrawnLooks } from './drawn';
import { PHASE_PSET, VIEWSTRUCT_PSET } from './sets';

export interface ViewLooks {
  /// A view's plan as its looks have it.
  scene(scene: PlanScene, key: string): PlanScene;
  /// The looks of the open model, or nothing when no view has any.
  now(): DrawnLooks | null;
  /// The same as soon as the code is there.
  ready(): Promise<DrawnLooks | null>;
  asked(key: string): Asked;
}

/// `again` draws the plan once more.
export function createViewLooks(app: Pick<HalvynContext, 'cur'>, views: ProjectViews, again: () => void): ViewLooks {
  let code: typeof import('./drawn') | null = null;
  let loading: Promise<unknown> | null = null;
  let kept: { entry: ModelEntry; revision: number; used: boolean; looks: DrawnLooks | null } | null = null;

  const load = () => (loading ??= import('./drawn').then((found) => (code = found)));
  const isUsed = (): boolean => {
    const w = views.writer()!;
    const { templates, views: plans, rcps, copies, projected } = views.now;
    const phased = [...plans.values(), ...rcps.values(), ...copies.map(({ range }) => range), ...projected.values(), ...templates];
    return [VIEWPENS_PSET, VIEWSTRUCT_PSET, PHASE_PSET].some((set) => inUse(w, set)) || templates.some(({ hand }) => hand) || phased.some((each) => phaseIn(each));
  };
  /// Asked for once for each state of the model.
  const used = (): boolean => {
    const entry = app.cur();
    if (!entry) {
      kept = null; // nothing stays of a closed model
      return false;
    }
    const { revision } = entry.editor;
    if (kept?.entry !== entry || kept.revision !== revision) kept = { entry, revision, used: isUsed(), looks: null };
    return kept.used;
  };
  const now = (): DrawnLooks | null => (used() && code ? (kept!.looks ??= new code.DrawnLooks(kept!.entry)) : null);
  const asked = (key: string): Asked => {
    const settings = views.planSettings(key) ?? views.projectedSettings(key);
    return { key: views.annotationKey(key), phase: phaseIn(settings), scale: settings.scale };
  };

  return {
    now,
    asked,
    async ready() {
      if (used()) await load();
      return now();
    },
    scene(scene, key) {
      try {
        if (!code && used()) void load().then(again);
        return now()?.scene(scene, asked(key)) ?? scene;
      } catch (error) {
        console.warn('[views]', error); // a model that reads badly still shows a plan
        return scene;
      }
    },
  };
}

/// Which phases the settings of a view show; empty for all.
export function phaseIn(settings: object | null | undefined): string {
  const { phase } = (settings ?? {}) as { phase?: unknown };
  return typeof phase === 'string' && phase !== 'all' ? phase : '';
}

/// What a view template carries of phases.
export const phaseOf = (template: { phase?: unknown }): { phase: string } => ({ phase: cleanPhase(template.phase) });

declare module '../../core/state' {
  interface State {
    viewLooks?: ViewLooks;
  }
}
