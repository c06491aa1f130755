/// Whose work the placed items are, and whether the library has newer versions of them.

import { busy } from '../../shell/busy/busy';
import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { libraryBase } from '../core/library-service';
import type { HalvynContext } from '../core/state';
import { wordsOf } from '../core/words-of';
import type { DrawKit } from '../plan/draw/kit';
import type { ModelWriter } from '../write/writer';
import type { Placement } from '../write/placer';
import { together } from '../write/together';
import { licenseLabel } from './licenses';
import { currentVersion, loadOnline } from './online';
import { swapItem } from './placed';

/**
 * Lists the credits of the placed items, and finds and installs newer versions of them. For the
 * credits, the records of the model are joined by uuid to the names of the placements; records
 * that agree in uuid, version and attribution make one row, and with none left a status message
 * replaces the dialog. Updating runs in two stages: the service is first asked about each placed
 * uuid, then what stays ticked is loaded and swapped in one commit. Both stages read the model
 * through the writer at the time they are called.
 */
export function showCredits({ t, status }: HalvynContext, { writer }: DrawKit): void {
  const w = writer();
  const names = new Map(w.placements().map(({ uuid, name }) => [uuid, name]));
  const known = new Map(w.libraryCredits().filter(({ license, attribution }) => license || attribution).map((credit) => [`${credit.uuid}@${credit.version} ${credit.attribution}`, credit]));
  if (!known.size) return status(t('lib.credits.none'));
  openDialog({
    title: t('lib.credits'),
    content: h('table', { class: 'library-credits' },
      h('thead', null, h('tr', null, ['lib.credits.item', 'lib.credits.by', 'lib.credits.license', 'lib.version'].map((key) => h('th', null, t(key))))),
      h('tbody', null, [...known.values()].map(({ uuid, version, license, attribution }) => h('tr', null, [names.get(uuid) ?? '–', attribution || '–', licenseLabel(license) || '–', version ? String(version) : ''].map((text) => h('td', null, text)))))),
  });
}

interface Outdated {
  uuid: string;
  name: string;
  from: number;
  to: number;
  guids: string[];
}

/// The placed items of which the service has a newer version. Those that it doesn't know are left alone.
async function outdated(w: ModelWriter, heard: (share: number) => void): Promise<Outdated[]> {
  const placed = new Map<string, Placement[]>();
  // An item without a uuid or with version 0 has nothing to compare and is passed over.
  for (const item of w.placements()) if (item.uuid && item.version) placed.set(item.uuid, [...(placed.get(item.uuid) ?? []), item]);
  const found: Outdated[] = [];
  let done = 0;
  for (const [uuid, all] of placed) {
    // Told before each request: with four uuids 0, 0.25, 0.5 and 0.75, so 1 is not reached here.
    heard(done++ / placed.size);
    // A failed request counts as version 0, so that item yields no update and the search goes on.
    const to = await currentVersion(uuid).catch(() => 0);
    const older = all.filter(({ version }) => version < to);
    // Placed versions 2, 3 and 3 with 3 current give one guid, from 2 to 3. With several old
    // versions, the row shows the lowest.
    if (older.length) found.push({ uuid, name: older[0].name, from: Math.min(...older.map(({ version }) => version)), to, guids: older.map(({ guid }) => guid) });
  }
  return found;
}

export async function checkUpdates(app: HalvynContext, kit: DrawKit): Promise<void> {
  const { t } = app;
  if (!kit.writer().placements().some(({ uuid }) => uuid)) return app.status(t('lib.updates.none'));
  const found = await busy({ title: t('lib.updates') }, ({ progress }) => outdated(kit.writer(), progress));
  if (!found.length) return app.status(t('lib.updates.same'), false, true);
  const boxes = found.map(() => h('input', { type: 'checkbox', checked: true }));
  const error = h('p', { class: 'bad', role: 'alert' });
  openDialog({
    title: t('lib.updates'),
    size: 'small',
    content: h('div', { class: 'stack' },
      found.map(({ name, from, to, guids }, i) => h('label', { class: 'field check' }, boxes[i], h('span', null, t('lib.updates.row', { name, from, to, n: guids.length })))),
      h('p', { class: 'muted' }, t('lib.updates.how')), error),
    buttons: [{ id: 'update', label: t('lib.updates.go') }],
    async accept() {
      const chosen = found.filter((_, i) => boxes[i].checked);
      try {
        // Each item is loaded once, however many of its placements are swapped. One failed
        // download rejects the whole, before anything is committed.
        const steps = await Promise.all(chosen.map(async ({ uuid, name, guids }) => {
          const held = await loadOnline({ uuid, base: libraryBase() }, document.documentElement.lang);
          return guids.map((guid) => swapItem(guid, held, name));
        }));
        const operations = steps.flat();
        if (!operations.length) return true;
        // A single commit carries the swaps of all chosen items under one label.
        const done = kit.commit(together(operations), { label: t('lib.updates.what'), verb: t('model.verb.changed'), onError: (problem) => void (error.textContent = wordsOf(problem)) });
        if (done) app.status(t('lib.updates.done', { n: operations.length }), false, true);
        return !!done;
      } catch (problem) {
        error.textContent = wordsOf(problem);
        return false;
      }
    },
  });
}
