/// Notices when somebody else writes the file of an open model: another window, another program, a colleague on a
/// shared disk. The model stays as it is until the person has it loaded anew.

import { dispose, type Dispose } from '../../base/dispose';
import { ask } from '../../shell/dialogs/dialog';
import { hostFile, pathFile } from '../../shell/files/host-file';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import type { Core } from './context';
import type { Federation } from './federation';
import type { ModelEntry } from '../core/state';
import { unsaved } from './saving';
import '../../shell/autosave/offer.css';

const LOOK = 10_000; // ms between two looks, while the window is in sight
const [changedIcon, closeIcon] = iconNames('refresh-alert', 'x');

/**
 * Each open model that has a file and isn't a link is checked against the host for a newer stamp.
 * A new stamp puts up one card for that model, and while the stamp stays the same no second card
 * follows. Disposing ends the listeners, the timer and the event subscriptions.
 */
export function watchFiles(core: Core, federation: Federation): Dispose {
  const { app } = core;
  const { host, models } = app;
  // An entry stays here after its card has been put away, so that the same stamp isn't told again
  // at the next look.
  const told = new Map<ModelEntry, { stamp: string; card: HTMLElement }>();
  core.loadAnew = async (entry) => {
    const { file } = entry;
    if (!file) return;
    const now = file.path && host.desktop ? pathFile(file.path, host.desktop) : hostFile({ name: file.name, handle: file.handle, writable: file.writable });
    const alone = models.length === 1;
    // With other models open, the new one is opened beside the old, made active, and then the old
    // one is removed. If openIfc gives nothing back, the old entry is left as it is.
    const next = await app.openIfc(await now.bytes(), { name: file.name, file: now, instead: alone ? federation.clear : undefined });
    if (!next) return;
    if (!alone) {
      federation.setActive(next);
      await federation.removeModel(entry, true);
    }
    app.status(t('save.anew.done', { file: next.name }), false, true);
  };

  const look = async () => {
    // A look that is skipped here isn't queued: the next tick, or the return to the window, tries
    // again.
    if (document.hidden || app.ST.busy) return;
    // Walks a copy, because models can open and close during the awaits.
    for (const entry of [...models]) {
      if (!entry.file || entry.link) continue;
      const stamp = await host.newerStamp(entry.file, entry.stamp ?? '');
      const known = told.get(entry);
      // An empty stamp means no news. Known 'A' and again 'A' changes nothing, 'A' then 'B' swaps
      // the card, and 'A' then '' only takes the card away.
      if (stamp === (known?.stamp ?? '')) continue;
      known?.card.remove();
      told.delete(entry);
      // The model may have been closed while the host was answering, so it is looked up again
      // before a card is made.
      if (stamp && models.includes(entry)) told.set(entry, { stamp, card: tell(entry) });
    }
  };
  const tell = (entry: ModelEntry): HTMLElement => {
    const anew = () =>
      void app.guard(async () => {
        // Unsaved work is checked at the click, since the person may have edited after the card
        // appeared. Without any, no question is asked.
        const sure = !unsaved(entry) || (await ask(t('save.anew'), t('save.anew.text'), [{ id: 'cancel', label: t('shell.cancel') }, { id: 'anew', label: t('save.anew'), kind: 'danger' }])) === 'anew';
        if (!sure) return;
        card.remove();
        await core.loadAnew!(entry);
      });
    const later = h('button', { type: 'button', class: 'icon-button small later', 'aria-label': t('save.later'), 'data-tip': t('save.later'), onclick: () => card.remove() }, icon(closeIcon, 'small'));
    // This wording is chosen once, when the card is made, and doesn't follow later edits.
    const about = h('div', null, h('b', null, t('save.changed.notice', { file: entry.name })), h('span', null, t(unsaved(entry) ? 'save.changed.own' : 'save.changed.shown')));
    const button = h('button', { type: 'button', class: 'button', onclick: anew }, t('save.anew'));
    const card: HTMLElement = h('div', { class: 'copies', role: 'status' }, h('div', { class: 'notice warn' }, icon(changedIcon), about, button), later);
    document.body.append(card);
    return card;
  };
  const forget = () => {
    for (const [entry, { card }] of told) {
      // Deleting from a Map while walking it is allowed, and the other entries are still visited.
      if (models.includes(entry)) continue;
      card.remove();
      told.delete(entry);
    }
  };

  const stop = new AbortController();
  addEventListener('focus', () => void look(), { signal: stop.signal });
  document.addEventListener('visibilitychange', () => void look(), { signal: stop.signal });
  const timer = setInterval(() => void look(), LOOK);
  return dispose(() => stop.abort(), () => clearInterval(timer), app.on('models', forget), app.on('saved', () => void look()));
}

/// What opening a file means that is open already: it may be another one by now.
export async function openAgain(core: Core, entry: ModelEntry): Promise<void> {
  const { app } = core;
  // Without a file or a newer stamp there is nothing to decide, and the status line says that the
  // model is open already.
  if (!entry.file || !(await app.host.newerStamp(entry.file, entry.stamp ?? ''))) return app.status(t('open.already', { file: entry.name }));
  const answer = await ask(t('save.changed.title', { file: entry.name }), t(unsaved(entry) ? 'save.changed.own' : 'save.changed.shown'), [
    { id: 'keep', label: t('save.later') },
    { id: 'anew', label: t('save.anew'), kind: unsaved(entry) ? 'danger' : 'primary' },
  ]);
  if (answer === 'anew') await core.loadAnew?.(entry);
}
