/// The button beside the view's scale and detail, behind which stands how the view is drawn. The form and the rows in
/// the properties panel are loaded when they are first needed.

import { dispose, type Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { runner } from '../browser/folders-ui';
import type { OpenViews } from '../open-views-ui';
import type { ProjectViews } from '../project-views';
import { addViewContent } from '../records/content';
import { readRows } from '../../write/rows';
import { normHand, setHandIn, VIEWPENS_PSET } from '../records/hands';
import { legendSource } from './legend-source';
import type { LookForm } from './look-form-ui';
import { VIEWSTRUCT_PSET } from './sets';
import { createViewLooks, phaseIn } from './view-looks';

const [brush] = iconNames('brush');

export interface LooksButton {
  element: HTMLButtonElement;
  /// Another view shows, or its settings changed.
  sync(): void;
  dispose: Dispose;
}

/// `setPhase` keeps which phases a view shows, wherever its settings are. It gives the refusal in words, or nothing.
export function createLooksButton(app: HalvynContext, views: ProjectViews, kit: () => DrawKit | undefined, opened: OpenViews, setPhase: (key: string, phase: string) => string | null): LooksButton {
  const { ST, t } = app;
  const looks = (ST.viewLooks = createViewLooks(app, views, () => kit()?.buildScene()));
  const label = t('looks.title');
  const element = h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': t('looks.tip'), 'aria-expanded': 'false', hidden: true }, icon(brush, 'small'));
  let form: LookForm | null = null;
  let answers: DrawExtension | null = null; // to what others ask the plan editor
  let section: typeof import('./work-section-ui') | null = null;

  const open = async () => {
    const { createLookForm } = await import('./look-form-ui');
    form ??= createLookForm(app, { views, kit: () => kit()!, opened, run: runner(app, kit), setPhase }, element);
    form.toggle();
  };
  element.onclick = () => void open();

  const modes = () => {
    const w = views.writer();
    const [project] = w?.index.ofType('IFCPROJECT') ?? [];
    return (project !== undefined && w!.readPset(project, VIEWSTRUCT_PSET)) || {};
  };
  const isOwn = (key: string): boolean => {
    const own = views.annotationKey(key);
    const w = views.writer();
    const settings = views.planSettings(key) ?? views.projectedSettings(key);
    return !!w && (readRows(w, VIEWPENS_PSET).has(own) || /fade|hide/.test(String(modes()[own])) || !!phaseIn(settings));
  };

  return {
    element,
    sync() {
      const key = opened.shown();
      element.hidden = !key;
      element.setAttribute('aria-pressed', String(!!key && isOwn(key)));
      form?.sync();
    },
    dispose: dispose(
      app.commands.add({ id: 'view.looks', label: 'looks.title', tip: 'looks.tip', icon: 'brush', run: open, why: () => (opened.shown() ? '' : t(app.cur() ? 'looks.why' : 'app.why.nomodel')) }),
      app.properties.section({
        id: 'work',
        order: 42,
        content(picked) {
          if (section) return section.workSection(app, picked);
          void import('./work-section-ui').then((found) => {
            section = found;
            app.properties.refresh();
          });
          return null;
        },
      }),
      // an own copy of a view begins as its source looks
      addViewContent({
        copy(w, from, to) {
          const hand = looks.now()?.handOf(from);
          if (hand && hand.key !== from) setHandIn(w, to, normHand(hand)); // that of the view it lies in
          const [project] = w.index.ofType('IFCPROJECT');
          const mode = w.readPset(project, VIEWSTRUCT_PSET)?.[from];
          if (typeof mode === 'string' && mode) w.upsertPset(project, VIEWSTRUCT_PSET, [[to, 'IFCLABEL', mode]]);
          return 0;
        },
        remove(w, keys) {
          const [project] = w.index.ofType('IFCPROJECT');
          const kept = w.readPset(project, VIEWSTRUCT_PSET) ?? {};
          const gone = [...keys].filter((key) => kept[key]);
          if (gone.length) w.upsertPset(project, VIEWSTRUCT_PSET, gone.map((key) => [key, 'IFCLABEL', '']));
          return 0;
        },
      }),
      app.on('active', (entry) => {
        void looks.ready(); // so that the first plan of a file that has looks shows them
        if (entry && !answers) ST.modelUi?.extend((answers = { tools: [], legendSource: () => (app.cur() ? legendSource(views.writer()!) : []) }));
      }),
    ),
  };
}
