/// The lists for scale and detail beside the view tabs. They belong to the view that shows: a level's plan, an elevation
/// or a section; where a view takes its settings from elsewhere they say so.

import { onUnitsChange } from '../../../shell/units/preferences';
import type { HalvynContext } from '../../core/state';
import { displayUnit } from '../../core/lengths';
import { wordsOf } from '../../core/words-of';
import type { DrawKit } from '../../plan/draw/kit';
import { parseViewKey, splitKey } from '../keys';
import { createLooksButton } from '../looks/looks-ui';
import type { ProjectViews } from '../project-views';
import type { OpenViews } from '../open-views-ui';
import { saveCallout } from '../records/callouts';
import { saveCopy } from '../records/copies';
import { MOST_SCALE, PLAN_DETAILS, type Detail } from '../records/plan-settings';
import { setPlanView, UNCHANGED } from '../records/plan-views';
import { setProjected } from '../records/projected';
import { scalesFor, scaleText } from '../records/scales';
import type { Operation } from '../../write/operation';

/**
 * A field that is left out is not meant to change. Scale 0 stands for fitting, as the list labels
 * it.
 */
export interface ViewSetting {
  detail?: Detail;
  scale?: number;
  phase?: string; // which phases show
}

export interface ViewBar {
  sync(): void;
  /// Sets them on the floor plan shown. The refusal in words, or nothing when it is done.
  setWorkspaceSettings(settings: ViewSetting): string | null;
}

export function createViewBar(app: HalvynContext, views: ProjectViews, kit: () => DrawKit | undefined, opened: OpenViews): ViewBar {
  const { t } = app;

  // The refusal is read as soon as `commit` returns, so this relies on `onError` being called
  // before that; a later call would be lost.
  const commit = (operation: Operation<object>, label: string): string | null => {
    let refused: string | null = null;
    kit()!.commit(operation as Operation, { label, verb: t('model.verb.changed'), onError: (error) => (refused = wordsOf(error)) });
    return refused;
  };
  const valid = ({ detail, scale }: ViewSetting) => (detail === undefined || PLAN_DETAILS.includes(detail)) && (scale === undefined || (scale >= 0 && scale <= MOST_SCALE));

  // Works on the plan that is open in the editor and refuses when there is none, or when a callout
  // shows. `S.level` is the level's id, while settings are filed under its GlobalId, so the level
  // is looked up first.
  const setWorkspaceSettings: ViewBar['setWorkspaceSettings'] = (settings) => {
    const S = kit()?.S;
    const level = S?.on && S.kind === 'plan' && !S.callout ? views.now.levels.find(({ id }) => id === S.level) : undefined;
    if (!level) return t('model.needs.ifc');
    // A plan that follows a template is refused with a note naming it, before anything is written.
    const template = views.planSettings(`plan:${level.guid}`)?.template;
    if (template) return t('model.pv.tpl.note', { name: template });
    if (!valid(settings)) return t('model.err.vr.order');
    return commit(setPlanView(level.guid, settings, 'plan', UNCHANGED), t('model.pv.what', { level: level.name }));
  };

  /// The same for whatever view shows.
  const set = (key: string, settings: ViewSetting): string | null => {
    const { kind, ref } = splitKey(key)!;
    const name = views.anyName(key);
    if (kind === 'plan') return setWorkspaceSettings(settings);
    if (kind === 'rcp') return commit(setPlanView(ref, settings, 'rcp', UNCHANGED), t('model.pv.rcpwhat', { level: views.levelOf(ref)?.name }));
    // Drafting views take the scale alone; detail and phase are dropped here.
    if (kind === 'drafting') return app.ST.drafting?.change(ref, { scale: settings.scale }) ?? null;
    if (kind !== 'callout') return commit(setProjected(key, settings), name);
    // A callout stores just its scale, while a copy has a whole range of its own and takes every
    // setting given.
    return commit(views.now.callouts.some(({ id }) => id === ref) ? saveCallout({ id: ref, scale: settings.scale }) : saveCopy(ref, { range: settings }), name);
  };
  // `read` is called at the event, when the select has its new value. The closing `sync` also puts
  // the old value back after a refusal.
  const changed = (read: () => ViewSetting) => () => {
    const key = opened.shown();
    const refusal = key && set(key, read());
    if (refusal) app.status(refusal, true);
    sync();
  };

  const looks = createLooksButton(app, views, kit, opened, (key, phase) => set(key, { phase }));
  // `sync` runs many times, but the button and the listeners may be added only once, and not
  // before the workspace has its places.
  let wired = false;
  const sync = () => {
    const places = app.ST.workspace?.context.places;
    if (!places) return;
    const { scale, detail } = places;
    if (!wired) {
      wired = true;
      places.viewBar.append(looks.element);
      scale.addEventListener('change', changed(() => ({ scale: Number(scale.value) })));
      detail.addEventListener('change', changed(() => ({ detail: detail.value as Detail })));
    }
    looks.sync();
    const key = opened.shown();
    const draft = key ? views.draftingOf(key) : undefined;
    // Drafting views are asked first, then plans, then projected views. Null means that no view
    // with settings shows, and both lists are emptied.
    const settings = draft ? { scale: draft.scale, detail: undefined } : key ? (views.planSettings(key) ?? views.projectedSettings(key)) : null;
    // True for callouts but not for copies, which share the key's prefix: a callout offers no
    // detail, a copy does.
    const isCallout = !!key && views.now.callouts.some(({ id }) => id === parseViewKey(key)?.ref);
    // The options are replaced only when their text differs from what was last put in, kept as
    // JSON on the element. The value is set each time, as it can change while the options stay.
    const fill = (select: HTMLSelectElement, options: [string, string][], value: string) => {
      const now = JSON.stringify(options);
      if (select.dataset.options !== now) {
        select.dataset.options = now;
        select.replaceChildren(...options.map(([each, label]) => new Option(label, each)));
      }
      select.value = value;
    };
    const unit = displayUnit();
    const offered = scalesFor(unit, !!draft);
    // A stored scale that is not offered is sorted in, so that the select can show it: 75 would
    // stand between 50 and 100.
    const scales = settings && !offered.includes(settings.scale) ? [...offered, settings.scale].sort((a, b) => a - b) : offered;
    fill(scale, settings ? scales.map((each) => [String(each), each ? scaleText(each, unit) : t('model.pv.scale.fit')]) : [], String(settings?.scale));
    fill(detail, settings && !isCallout && !draft ? PLAN_DETAILS.map((each) => [each, t(`model.pv.detail.${each}`)]) : [], settings?.detail ?? '');
  };

  // The scale labels depend on the unit of display.
  onUnitsChange(sync);
  return { sync, setWorkspaceSettings };
}
