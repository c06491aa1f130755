/// Opens the project's views: plans, ceiling plans and callouts in the plan editor, elevations and sections in the window
/// over it. Every way to a view, a tab, a row, a folder or a sheet, ends here.

import { draftingKey } from './records/draft-records';
import type { HalvynContext } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import type { ViewRecord } from '../../shell/workspace/types';
import type { DrawingWindow } from './drawings/drawing-ui';
import { parseViewKey, splitKey } from './keys';
import type { ProjectViews } from './project-views';
import { placedViewTarget, type PlacedTarget, type Sheet } from './records/sheets';

export interface OpenViews {
  openByKey(key: string): boolean;
  /// The key of the view on the plan's side of the stage: as it was opened, whatever it is drawn from.
  shown(): string | null;
  /// The key under which its annotations live.
  viewKey(): string | null;
  openPlaced(sheet: Sheet, indexes?: readonly number[]): number;
  openKeysTogether(keys: readonly string[]): number;
  backToParent(): void;
  /// Falls back to the level's own view when the one shown is gone.
  settle(): void;
  list(): ViewRecord[];
  /// The callouts and copies, which stand after the plans.
  further(): ViewRecord[];
}

export function openViews(app: HalvynContext, views: ProjectViews, kit: () => DrawKit | undefined, drawing: DrawingWindow): OpenViews {
  const { t } = app;

  const openByKey = (key: string): boolean => {
    if (key && !key.includes(':')) return app.ST.schedules?.open(key) ?? false;
    const draft = views.draftingOf(key);
    if (draft) return app.ST.drafting?.open(draft.id) ?? false;
    const root = views.rootOf(key);
    const editor = kit();
    if (!root || !editor) return false;
    if (root.kind === 'elevation' || root.kind === 'section') return drawing.open(key, `${root.kind}:${root.ref}`);
    const level = views.levelOf(root.ref)!;
    const callout = parseViewKey(key)?.kind === 'callout' ? splitKey(key)!.ref : '';
    drawing.close();
    editor.showKind(level.id, root.kind, callout);
    return true;
  };

  const shown = (): string | null => {
    if (drawing.key) return drawing.key;
    const S = kit()?.S;
    if (!S?.on || !S.level) return null;
    return views.keyOf(S.level, S.kind, S.callout) || null;
  };

  const together = (targets: readonly Extract<PlacedTarget, { key: string }>[]): number => {
    const tabs = app.ST.workspace?.context.tabs !== 'all';
    const opened = (tabs ? targets : targets.slice(0, 1)).filter(({ key }) => {
      const done = openByKey(key);
      app.ST.workspace?.refresh(); // so that each gets its tab
      return done;
    });
    const names = (list: typeof targets) => list.map(({ key }) => views.anyName(key) || key).join(', ');
    if (!opened.length) app.status(t('model.sh.open.gone'), true);
    else if (!tabs && targets.length > 1) app.status(t('model.sh.open.first', { name: names(targets.slice(0, 1)), others: names(targets.slice(1)) }));
    else app.status(t('model.sh.open.done', { n: opened.length, names: names(opened) }), false, true);
    return opened.length;
  };

  return {
    openByKey,
    shown,
    viewKey() {
      const key = shown();
      return key && views.annotationKey(key);
    },
    openPlaced(sheet, indexes = sheet.views.map((_, i) => i)) {
      const found = indexes.flatMap((i) => (sheet.views[i] ? [placedViewTarget(sheet.views[i])] : []));
      const targets = found.filter((target) => 'key' in target);
      if (targets.length) return together(targets);
      const [only] = found;
      app.status(t(found.length === 1 && 'reason' in only && only.reason === 'copy' ? 'model.sh.open.copy' : 'model.sh.open.none'), true);
      return 0;
    },
    openKeysTogether: (keys) => together(keys.map((key) => ({ key, kind: splitKey(key)?.kind ?? 'schedule' }))),
    backToParent() {
      const id = parseViewKey(shown() ?? '')?.ref;
      const parent = views.now.copies.find((copy) => copy.id === id)?.of ?? views.now.callouts.find((callout) => callout.id === id)?.parent;
      const S = kit()?.S;
      const level = S && views.now.levels.find((each) => each.id === S.level);
      if (parent) openByKey(parent);
      else if (level) openByKey(`${S!.kind}:${level.guid}`);
    },
    settle() {
      const S = kit()?.S;
      const key = S?.callout ? views.keyOf(S.level, S.kind, S.callout) : '';
      if (S && key && !views.rootOf(key) && !views.draftingOf(key)) kit()!.showKind(S.level, S.kind);
    },
    /// The plans are listed by the plan editor itself.
    list() {
      if (!app.cur() || !views.now.levels.length) return [];
      const ceilings = views.now.levels.map(({ guid }): ViewRecord => ({ key: `rcp:${guid}`, name: views.anyName(`rcp:${guid}`), kind: 'rcp' }));
      return [...views.elevationViews(), ...ceilings];
    },
    further: () => [
      ...[...views.now.callouts, ...views.now.copies].flatMap(({ id, name }): ViewRecord[] => {
        const key = `callout:${id}`;
        const root = views.rootOf(key);
        return root ? [{ key, name, kind: root.kind }] : [];
      }),
      ...views.now.dviews.map(({ id, name }): ViewRecord => ({ key: draftingKey(id), name, kind: 'drafting' })),
    ],
  };
}
