/// Sending an element to another application, and the panel of all that were sent: what came back, and what to do with
/// it. The same question stands in a card over the model when the person comes back.

import { dispose, type Dispose } from '../../../base/dispose';
import { encodeMesh } from '../../../formats/partlink/mesh';
import { PARAMETER } from '../../../formats/partlink/update';
import { icon, iconNames } from '../../../shell/icons/icon';
import { partStore } from '../../../shell/files/part-links';
import { h } from '../../../shell/look/h';
import { momentText } from '../../../shell/texts/dates';
import type { HalvynContext, ModelEntry } from '../../core/state';
import { watchSight } from '../../core/watch-sight';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { linkFor, packPart, sendPart } from './part-book';
import { type LinkRow, partLinks } from './part-links';
import { mayLink, meshesAround } from './part-ops';
import '../../../shell/autosave/offer.css';
import './parts.css';

const [partIcon, panelIcon] = iconNames('cube', 'cube-send');
export const PANEL = 'partlinks';

/// Where elements can be worked on. The first one is asked when nobody says which.
const TARGETS = [{ app: 'Wexlan', page: 'wexlan.html' }];

export interface Parts {
  /**
   * The key is the viewer's: the keyBase of a model plus the id of the element in it. It has to
   * belong to an open model, as the entry isn't checked.
   */
  send(key: number): Promise<void>;
  /**
   * Read through a getter, so a copy taken once stays at the count of that moment.
   */
  readonly changed: number; // elements that wait for an answer
  dispose: Dispose;
}

/**
 * Cards and panel are drawn from the same rows, which look() reads anew. Whatever changes a link
 * has to end in a look, or the page goes on asking about a state that is over.
 */
export function createParts(app: HalvynContext): Parts {
  const { t } = app;
  const store = partStore();
  const links = partLinks(app, store);
  let changed = 0;

  // The id is the one within the model, without keyBase. What can be refused is refused before a
  // window opens; what fails later closes that window again.
  const sendElement = async (entry: ModelEntry, id: number, target = TARGETS[0]) => {
    if (entry.link) return app.status(t('partlink.err.linked', { file: entry.name }), true);
    const w = writerOf(entry);
    const cls = entry.model.classOf.get(id) ?? '';
    if (!mayLink(w, id)) return app.status(t('partlink.err.notlinkable', { cls }), true);
    const name = app.nameOf(entry.model.keyBase + id);
    // The link stays blank until the window is open. Packing comes first because it tells whether
    // there is a shape at all.
    const part = packPart(w, id, { link: '', name, ifcClass: cls, file: entry.name });
    // a stair or a curtain wall of another program may be made of parts that have all the shape
    if (!part.mesh.nt) return app.status(t('partlink.err.noshape', { name }), true);
    // opened while the click still counts; it goes to its page once the part is there
    const tab = globalThis.open('', '_blank');
    // The browser gives null when it blocks the window. There is no await up to here, as waiting
    // could use up the click that permits it.
    if (!tab) return app.status(t('handoff.blocked'), true);
    try {
      // Has to be filled in before the part is stored and the address is made, since both carry
      // it.
      part.source.link = await linkFor(store, w, part.source.globalId);
      const { meshes, omitted } = meshesAround(w, entry.model, id);
      await sendPart(store, w, { ...part, context: meshes.map((each) => ({ ...each, mesh: encodeMesh(each.mesh, { f32: true }) })) });
      // Resolved against the address of this page, so the target page has to lie beside it. The
      // link alone goes along; the part itself is fetched from the store, which is why sendPart is
      // awaited first.
      tab.location.href = new URL(`${target.page}?${PARAMETER}=${part.source.link}`, location.href).href;
      app.status([t(meshes.length ? 'partlink.sent_to' : 'partlink.sent', { name, n: meshes.length, app: target.app }), omitted ? t('partlink.sent_omitted', { n: omitted }) : ''].join(' ').trim(), false, true);
    } catch (error) {
      // Otherwise a blank window would stay behind.
      tab.close();
      app.status(t('partlink.send_failed', { error: wordsOf(error) }), true);
    }
    // Runs after a failure, too. If the new tab has hidden this page by now, this look does
    // nothing and the one on coming back makes up for it.
    await look();
  };
  // Sends a listed element again, to the application that had it last. It is found by its guid,
  // and may have been deleted since.
  const sendLink = async ({ entry, record: { guid, app: last } }: LinkRow) => {
    const [id] = writerOf(entry).index.withGuid(guid);
    if (id === undefined) return app.status(t('partlink.err.gone'), true);
    // An application that TARGETS doesn't name gives undefined here, and then the default of
    // sendElement takes the first target.
    await sendElement(entry, id, TARGETS.find(({ app: name }) => name === last));
  };

  // ---- the questions

  const button = (label: string, act: () => unknown, kind = '') => h('button', { type: 'button', class: `button ${kind}`, onclick: () => void act() }, label);
  // Taking is offered where a comparison could be made. Without one the single button discards
  // what came.
  const answers = (row: LinkRow, size = '') => [
    row.changed?.comparison && button(t('partlink.take'), () => answer(row, true), `primary ${size}`),
    button(t(row.changed?.comparison ? 'partlink.keep' : 'partlink.discard'), () => answer(row, false), size),
  ];
  const answered = new Set<string>(); // links whose question is still on the page
  const answer = async (row: LinkRow, taken: boolean) => {
    const { link } = row.record;
    if (answered.has(link)) return; // a double click
    // While a link is in here, edits start no look, so a change made during the answer can't set
    // one off halfway.
    answered.add(link);
    // A card put aside counts for this answer alone: the next thing that comes back on the link
    // shows its card again.
    later.delete(link);
    try {
      await links.answer(row, taken);
    } catch (error) {
      app.status(wordsOf(error), true);
    }
    await look();
    // Let go after the look, not before: until then the old buttons may still be there to be
    // clicked.
    answered.delete(link);
  };

  const tray = h('div', { class: 'copies', role: 'status' });
  // Putting a card aside answers nothing. The row keeps its buttons in the panel, and a new page
  // starts with an empty set.
  const later = new Set<string>(); // links whose card was put aside
  let inSight = false; // the panel, which asks the same
  const card = (row: LinkRow) => {
    const { record: { name, link }, changed: came, change } = row;
    // drawCards passes in just those rows that have something back, so this is never null.
    const { app: from } = came!.update.from;
    const aside = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('partlink.later'), 'data-tip': t('partlink.later'), onclick: () => (later.add(link), drawCards()) }, icon('x', 'small'));
    return h('div', { class: 'notice part-came' }, icon(partIcon), h('div', null, h('b', null, t('partlink.back', { name, app: from })), h('span', null, change)), answers(row), aside);
  };
  let rows: LinkRow[] = [];
  const drawCards = () => {
    // Cards are for the current model; rows of other open models are found in the panel.
    const cards = inSight ? [] : rows.filter(({ entry, changed: came, record }) => came && entry === app.cur() && !later.has(record.link)).map(card);
    tray.replaceChildren(...cards);
    if (cards.length) document.body.append(tray);
    else tray.remove();
  };

  // ---- the panel

  const list = h('ul', { class: 'part-links', 'aria-label': t('partlink.title') });
  const picked = h('div', { class: 'part-picked line' });
  const panel = h('div', { class: 'part-panel' }, h('p', { class: 'muted' }, t('partlink.lede')), picked, list);
  const rowElement = (row: LinkRow) => {
    const { entry, record: { name, cls, guid, rev, app: from, state }, label, changed: came, change } = row;
    const [id] = writerOf(entry).index.withGuid(guid);
    // Empty facts drop out: a.ifc at revision 0 from Wexlan reads "a.ifc · Wexlan".
    const facts = [entry.name, rev ? t('partlink.rev', { n: rev }) : '', from].filter(Boolean).join(' · ');
    // The defaults let rows without an answer through; their values show up nowhere, as the line
    // that uses them asks for came first.
    const { note = '', savedAt = '', rev: next = 0 } = came?.update ?? {};
    return h(
      'li',
      null,
      h(
        'button',
        { type: 'button', class: 'line', disabled: id === undefined, 'data-tip': t('partlink.show'), onclick: () => app.select([entry.model.keyBase + id], { frame: true }) },
        h('b', { class: 'grow' }, name || cls),
        h('span', { class: `badge${state === 'changed' ? ' warn' : state === 'taken' ? ' good' : ''}` }, label),
      ),
      h('small', { class: 'muted' }, facts),
      change && h('p', null, change),
      came && h('small', { class: 'muted' }, [t('partlink.rev', { n: next }), momentText(savedAt), note].filter(Boolean).join(' · ')),
      id === undefined && !change && h('p', null, t('partlink.err.gone')),
      h('div', { class: 'line' }, came && answers(row, 'small'), id !== undefined && button(t('partlink.again'), () => sendLink(row), 'small quiet')),
    );
  };
  const drawPicked = () => {
    // Exactly one selected element counts. With two, more holds the second and the hint stands
    // there instead of a name.
    const [key, ...more] = app.ST.viewer.selection;
    const entry = key === undefined || more.length ? null : app.entryOf(key);
    // An element of a linked file gets its name but no button, since sendElement would turn it
    // down.
    picked.replaceChildren(h('span', { class: 'grow' }, entry ? app.nameOf(key) : t('part.why')), ...(entry && !entry.link ? [button(t('part.send'), () => sendElement(entry, key - entry.model.keyBase), 'small primary')] : []));
  };
  const draw = () => {
    drawPicked();
    drawCards();
    list.replaceChildren(...rows.map(rowElement));
  };

  let looking: Promise<void> | null = null;
  let outdated = false; // something has changed since the look began
  /// When the person comes back from the other window, and after each answer and edit.
  const look = (): Promise<void> => {
    // Calls during a running look share its promise and make it go round once more: three of them
    // cost one further round, not three.
    outdated = true;
    return (looking ??= lookUntilDone().finally(() => (looking = null)));
  };
  const lookUntilDone = async () => {
    while (outdated) {
      // Cleared before reading. Cleared afterwards, it would swallow a call that came in
      // meanwhile.
      outdated = false;
      await lookNow();
    }
  };
  const lookNow = async () => {
    // The last rows and count stay as they are; becoming visible or getting a model starts a new
    // look.
    if (document.hidden || !app.cur()) return;
    try {
      // Compared below, so that the workspace is refreshed when the number differs and not on each
      // return to the window.
      const before = changed;
      changed = await links.refresh();
      rows = await links.list();
      if (before !== changed) app.ST.workspace?.refresh();
      draw();
    } catch (error) {
      // Looks start by themselves, so a failure doesn't take over the status line. The rows keep
      // what was read last.
      console.warn('Parts that came back can’t be read.', error);
    }
  };
  const stop = new AbortController();
  // Coming back can fire both this and visibilitychange; look() merges them.
  addEventListener('focus', () => void look(), { signal: stop.signal });
  document.addEventListener('visibilitychange', () => void look(), { signal: stop.signal });
  return {
    send: (key) => {
      const entry = app.entryOf(key)!;
      return sendElement(entry, key - entry.model.keyBase);
    },
    get changed() {
      return changed;
    },
    dispose: dispose(
      () => stop.abort(),
      () => tray.remove(),
      watchSight(
        panel,
        () => {
          // Set before the look, whose drawing then leaves out the cards.
          inSight = true;
          void look();
        },
        () => {
          // The cards return from the rows at hand, without another look.
          inSight = false;
          drawCards();
        },
      ),
      app.palettes.add({ id: PANEL, label: 'partlink.title', icon: panelIcon, side: 'right', with: 'panel', guest: true, element: panel }),
      app.on('selection', drawPicked),
      app.on('edit', () => void (changed && !answered.size && look())),
      app.on('models', () => void look()),
      app.on('active', () => void look()),
    ),
  };
}
