/// Sending an element to the modeller, and the cards that ask what to do with a shape that came back.

import { dispose, type Dispose } from '../../../base/dispose';
import { Refusal } from '../../../base/refusal';
import { encodeMesh, sizeOf } from '../../../formats/partlink/mesh';
import { PARAMETER } from '../../../formats/partlink/update';
import { icon, iconNames } from '../../../shell/icons/icon';
import { partStore } from '../../../shell/files/part-links';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { type Changed, packPart, sendPart, settle, takeUpdates } from './part-book';
import { builtAsSent, mayLink, meshesAround, replaceBody } from './part-ops';
import '../../../shell/autosave/offer.css';

const [partIcon] = iconNames('cube');
const MODELLER = 'wexlan.html';

export interface Parts {
  send(key: number): Promise<void>;
  dispose: Dispose;
}

export function partLinks(app: HalvynContext): Parts {
  const { t } = app;
  const store = partStore();
  const cards = new Map<string, HTMLElement>(); // by link
  const tray = h('div', { class: 'copies', role: 'status' });

  const send = async (key: number) => {
    const entry = app.entryOf(key)!;
    const id = key - entry.model.keyBase;
    const w = writerOf(entry);
    if (!mayLink(w, id)) return app.status(t('partlink.err.notlinkable'), true);
    const name = app.nameOf(key);
    // opened while the click still counts; the page finds the part a moment later
    const part = packPart(w, id, name, entry.name);
    const tab = globalThis.open(`${MODELLER}?${PARAMETER}=${part.link}`, '_blank');
    if (!tab) return app.status(t('handoff.blocked'), true);
    try {
      const around = meshesAround(w, entry.model, id).map(({ name: each, mesh }) => ({ name: each, mesh: encodeMesh(mesh, { f32: true }) }));
      await sendPart(store, w, id, { ...part, around });
      app.status(t('part.sent', { name }), false, true);
    } catch (error) {
      tab.close();
      app.status(wordsOf(error), true);
    }
  };

  const size = (values: number[]) => values.map((mm) => Math.round(mm).toLocaleString()).join(' × ');
  const about = ({ comparison, stale }: Changed): string => {
    if (!comparison) return t('part.gone');
    if (comparison.same) return t('part.same');
    const { before, after, percent } = comparison;
    const pct = percent === null ? '' : ` (${percent < 0 ? '' : '+'}${percent.toFixed(1)} %)`;
    return [t('part.size', { a: size(sizeOf(before)), b: size(sizeOf(after)), pct }), stale ? t('part.stale') : ''].join(' ').trim();
  };

  const tell = (changed: Changed) => {
    const { record, update } = changed;
    const entry = app.cur()!;
    const answer = async (taken: boolean) => {
      let done = !taken;
      if (taken) {
        await app.edit((editor) => {
          const change = replaceBody(record.guid, update.mesh, { link: record.link, rev: update.rev, app: update.from.app });
          editor.modelChange(change, { label: record.name, verb: t('part.verb') });
          if (!builtAsSent(writerOf(entry), record.guid, update.mesh)) {
            const made = editor.undo();
            if (made) editor.forget(made);
            throw new Refusal('part.err.ruled', { name: record.name });
          }
          done = true;
        });
      }
      if (!done) return; // refused, with the reason told
      close(record.link);
      await settle(store, writerOf(entry), changed, taken);
    };
    const card = h(
      'div',
      { class: 'notice' },
      icon(partIcon),
      h('div', null, h('b', null, t('part.back', { name: record.name, app: update.from.app })), h('span', null, about(changed))),
      changed.comparison && h('button', { type: 'button', class: 'button primary', onclick: () => void answer(true) }, t('part.take')),
      h('button', { type: 'button', class: 'button', onclick: () => void answer(false) }, t('part.keep')),
    );
    close(record.link);
    cards.set(record.link, card);
    tray.append(card);
    document.body.append(tray);
  };
  const close = (link: string) => {
    cards.get(link)?.remove();
    cards.delete(link);
    if (!cards.size) tray.remove();
  };

  let looking = false;
  /// When the person comes back from the other window.
  const look = async () => {
    const entry = app.cur();
    if (!entry || looking || document.hidden || app.ST.busy) return;
    looking = true;
    try {
      const changed = await takeUpdates(store, writerOf(entry), (error) => app.status(wordsOf(error), true));
      for (const link of [...cards.keys()]) if (!changed.some(({ record }) => record.link === link)) close(link);
      if (app.cur() === entry) changed.forEach(tell);
    } catch (error) {
      console.warn('Parts that came back can’t be read.', error);
    } finally {
      looking = false;
    }
  };
  const stop = new AbortController();
  addEventListener('focus', () => void look(), { signal: stop.signal });
  document.addEventListener('visibilitychange', () => void look(), { signal: stop.signal });
  return {
    send,
    dispose: dispose(
      () => stop.abort(),
      app.on('active', () => {
        for (const link of [...cards.keys()]) close(link);
        void look();
      }),
    ),
  };
}
