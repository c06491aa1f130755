/// The codes that an assistant proposed, for the person to accept, to change or to decline.

import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { classLabel } from '../../core/class-names';
import { commit } from '../../core/commit';
import type { HalvynContext } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { cleanCode, systemById } from './classify';
import { acceptProposals, openProposals, proposalKey, readProposals, setDeclined, type Proposal } from './proposals';
import { codeTables } from './tables';

/**
 * Builds the pane that lists proposed classification codes and lets a person accept, change,
 * decline or bring back each one. `draw` reads the proposals from the current model and rebuilds
 * the whole element, so the pane keeps no list of its own that could grow stale. Accepting goes
 * through `commit` and declining through the writer, and both end in `draw`, which also tells the
 * caller how many are open.
 */
const [yesIcon, noIcon, againIcon, noneIcon] = iconNames('check', 'x', 'arrow-back-up', 'hierarchy-2');
/**
 * Caps each of the two lists, not the counts or the button for all: with 450 open proposals, 300
 * rows are drawn and the button hands over 450.
 */
const MOST = 300; // drawn

/// `drawn` hears how many wait.
export function proposedPane(app: HalvynContext, drawn: (n: number) => void): HTMLElement {
  const { t } = app;
  const element = h('div', { class: 'classify-proposed' });
  const tool = (symbol: string, label: string, run: () => unknown) => h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: () => void run() }, icon(symbol, 'small'));

  const accept = async (items: readonly Proposal[]) => {
    const { problem } = await commit(app, acceptProposals(items), { label: t('classify.label'), verb: 'model.verb.changed' });
    if (problem) app.status(problem, true);
    else app.status(t('classify.accepted', { n: items.length }), false, true);
    // Runs after a problem too, so the rows show what the model holds then.
    draw();
  };
  const decline = (item: Proposal, declined: boolean) => {
    const entry = app.cur();
    if (!entry) return;
    // One path serves both buttons: `declined` false takes an earlier decline back.
    writerOf(entry).run((w) => setDeclined(w, new Set([proposalKey(item)]), declined));
    draw();
  };
  const row = (item: Proposal) => {
    // `draw` makes rows only from proposals it read out of an open model, which the `!` relies on.
    const entry = app.cur()!;
    const id = writerOf(entry).productByGuid(item.guid);
    // A proposal can name a product that this model doesn't have; its guid then stands in for the
    // name, and the class is left out below.
    const name = id === null ? item.guid : app.nameOf(entry.model.keyBase + id);
    const about = h('div', { class: 'grow' }, h('b', null, name), h('small', { class: 'muted' }, [id !== null && classLabel(entry.ifc.className(id)), systemById(item.system)?.name, item.by].filter(Boolean).join(' · ')), item.reason && h('small', null, item.reason));
    if (item.state === 'declined') return h('li', { class: 'muted' }, about, h('span', null, item.code), tool(againIcon, t('classify.proposed.again', { name }), () => decline(item, false)));
    const title = h('small', { class: 'muted' }, item.title);
    const code = h('input', { class: 'input', value: item.code, 'aria-label': t('classify.proposed.code', { name }), autocomplete: 'off', spellcheck: false });
    const chosen = (): Proposal => {
      // An emptied or unchanged field gives the proposal as it was. Another code takes its title
      // from the tables, or none where they don't know it, so the old title never stands beside a
      // new code.
      const own = cleanCode(code.value);
      return own === item.code || !own ? item : { ...item, code: own, title: codeTables().find(item.system, own)?.title ?? '' };
    };
    code.oninput = () => (title.textContent = chosen().title);
    // `chosen` is called at the click and not while the row is built, so the code typed by then is
    // what gets accepted.
    return h('li', null, about, h('div', { class: 'code-field' }, code, title), tool(yesIcon, t('classify.proposed.accept', { name }), () => accept([chosen()])), tool(noIcon, t('classify.proposed.decline', { name }), () => decline(item, true)));
  };
  const draw = () => {
    const entry = app.cur();
    const w = entry && writerOf(entry);
    const items = w ? readProposals(w) : [];
    const open = w ? openProposals(w, undefined, items) : [];
    // Declined proposals whose product is gone from the model are left out.
    const declined = items.filter(({ state, guid }) => state === 'declined' && w?.productByGuid(guid) !== null);
    // The first call comes before `proposedPane` returns, so whatever the callback touches must
    // exist by then.
    drawn(open.length);
    element.replaceChildren(
      ...(open.length ? [h('div', { class: 'line' }, h('span', { class: 'grow' }, t('classify.proposed.count', { n: open.length })), h('button', { type: 'button', class: 'button small', onclick: () => void accept(open) }, t('classify.proposed.all')))] : [h('div', { class: 'empty' }, icon(noneIcon), h('p', null, t('classify.proposed.none')))]),
      h('ul', { 'aria-label': t('classify.proposed') }, open.slice(0, MOST).map(row)),
      ...(declined.length ? [h('details', { class: 'section' }, h('summary', null, t('classify.proposed.declined', { n: declined.length })), h('ul', null, declined.slice(0, MOST).map(row)))] : []),
    );
  };
  draw();
  return element;
}
