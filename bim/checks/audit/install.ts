/// The model audit joins the application; the panel is built when it is first seen.

import { dispose, type Dispose } from '../../../base/dispose';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { watchSight } from '../../core/watch-sight';

/**
 * Registers an empty place for the audit together with its command and ribbon entry, and loads the
 * panel into it on first sight. The promise in made is shared, so further sightings don't build a
 * second panel, and the disposer handed back also ends the panel if there is one.
 */
const [auditIcon] = iconNames('clipboard-check');

export function installAudit(app: HalvynContext): Dispose {
  const element = h('div', { class: 'audit-place' });
  const actions = h('div', { class: 'line' });
  let made: Promise<void> | null = null;
  let end: Dispose | undefined;
  const panel = () =>
    (made ??= import('./audit-ui').then(({ createAuditPanel }) => {
      const created = createAuditPanel(app);
      element.replaceChildren(created.element);
      actions.replaceChildren(...created.actions);
      // Set only once the panel stands; until then the disposer finds nothing to end and skips it.
      end = created.dispose;
    }).catch(() => {
      made = null; // what did not load is asked for again the next time
    }));
  return dispose(
    () => end?.(),
    watchSight(element, () => void panel()),
    app.palettes.add({ id: 'audit', label: 'audit.title', icon: auditIcon, side: 'bottom', with: 'problems', guest: true, element, actions: [actions] }),
    app.commands.add({
      id: 'check.audit',
      label: 'audit.title',
      tip: 'audit.tip',
      icon: auditIcon,
      // An empty text means that nothing stands in the way; otherwise it is the reason shown.
      why: () => (app.cur() ? '' : app.t('app.why.nomodel')),
      run: () => app.ST.workspace?.reveal('audit'),
    }),
    app.ribbon.add({ id: 'check.audit', group: 'check' }),
  );
}
