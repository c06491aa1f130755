/// The review of fixes: each clash with the ways to settle it, best first. One is accepted for each clash, or none, and
/// all accepted ones are one step of the undo list of each model that they change.

import type { RawClash } from '../../../engines/clash';
import type { Item, Judged } from '../../../engines/clashfix';
import type { Dispose } from '../../../base/dispose';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { AssistantControl } from '../../core/assistant/control';
import { commit } from '../../core/commit';
import { lengths } from '../../core/lengths';
import { shortName } from '../../core/names';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { nextTurn } from '../../ifc/api';
import { fixTools } from './fix-tools';
import { collide, mountClashFix, type Review } from './fix';

const MOST_CLASHES = 200; // looked at in one go
const MOST_PROPOSALS = 4; // listed for each
const [backIcon, okIcon] = iconNames('arrow-left', 'check');

export interface ClashFixPanel {
  element: HTMLElement;
  dispose: Dispose;
  readonly shown: boolean;
  open(): Promise<void>;
}

/**
 * `rows` gives the clashes of the list as it is now, `changed` tells the owner to update itself,
 * and `again` repeats the clash run after fixes were applied, with the message to show.
 */
export function mountClashPanel({ app, rows, changed, again }: { app: HalvynContext; rows(): RawClash[]; changed(): void; again(told: string): Promise<void> }): ClashFixPanel {
  const { t, ST } = app;
  const host = mountClashFix(app);
  const element = h('div', { class: 'clash-fixes', hidden: true });
  const accepted = new Map<string, Judged>(); // by clash
  let review: Review | null = null;
  let busy = false;
  // Clashes beyond the limit: with 250 hard ones, 200 are looked at and 50 are told as left.
  let left = 0;

  const len = (mm: number) => lengths.text(Math.round(mm));
  // Numbers in a title are millimetres and become lengths in the user's unit, texts are shortened
  // as names, and anything else becomes empty.
  const titleOf = ({ title: { key, vars } }: Judged) =>
    t(key, Object.fromEntries(Object.entries(vars).map(([name, value]) => [name, typeof value === 'number' ? len(value) : typeof value === 'string' ? shortName(value) : ''])));
  // Parts that do not apply are false and are filtered out. Added length and movement are told
  // only above 0.5 mm, since `len` rounds to whole millimetres and would show less as zero.
  const tradeOffs = (one: Judged) =>
    [
      t(one.resolved ? 'clashfix.t.resolves' : 'clashfix.t.not'),
      one.newClashes ? t('clashfix.t.new', { n: one.newClashes }) : t('clashfix.t.nonew'),
      one.breaks ? t('clashfix.t.breaks', { n: one.breaks }) : t('clashfix.t.nobreaks'),
      one.added > 0.5 && t('clashfix.t.added', { len: len(one.added) }),
      one.moved > 0.5 && t('clashfix.t.moved', { len: len(one.moved) }),
      one.fittings > 0 && t('clashfix.t.fittings', { n: one.fittings }),
      t('clashfix.t.cost', { n: one.cost }),
      one.alsoResolved.length > 0 && t('clashfix.t.also', { n: one.alsoResolved.length }),
    ].filter(Boolean).join(' · ');
  const clean = ({ resolved, newClashes, breaks }: Judged) => resolved && !newClashes && !breaks;

  // The choices go with the review, because they belong to its clashes. With `review` null, `draw`
  // hides and empties the panel.
  const close = () => {
    review = null;
    accepted.clear();
    draw();
    changed();
  };

  const apply = async () => {
    const now = review;
    if (busy || !now || !accepted.size) return;
    // The fixes were worked out on the model as it was, so a stale review is closed without
    // applying anything.
    if (host.isStale(now)) {
      app.status(t('clashfix.stale'), true);
      return close();
    }
    busy = true;
    draw();
    // Choices without a model to change are only advice: they are counted and told, but not
    // carried out.
    const possible = [...accepted.values()].filter(host.modelOf);
    const advice = accepted.size - possible.length;
    const active = app.cur()!;
    // The length of the undo list before anything is applied, needed at the end to join the steps.
    const mark = active.editor.changes.length;
    // The active model goes first, and the set keeps it from coming twice when some fixes are its
    // own.
    const entries = new Set([active, ...possible.map((one) => host.modelOf(one)!)]);
    const said: string[] = [];
    let made = 0;
    let why = '';
    for (const entry of entries) {
      const own = possible.filter((one) => host.modelOf(one) === entry);
      // After the first failure the remaining models are left alone; what was committed before it
      // stays.
      if (!own.length || why) continue;
      // `commit` gets the app and not a model, so the entry has to be made the active one first.
      app.activate?.(entry);
      ({ problem: why } = await commit(app, host.operation(now, entry, possible), { label: t('clash.title'), verb: 'clashfix.verb' }));
      if (why) continue;
      made += own.length;
      // Only other files are named one by one; fixes in the active model are just part of the
      // total.
      if (entry !== active) said.push(t('clashfix.applied.in', { n: own.length, file: entry.name }));
    }
    // Back to the model the person was in, also after a failure.
    app.activate?.(active);
    busy = false;
    // The review closes once something was applied, even if a later model failed, and also when
    // all choices were advice. Only a failure with nothing applied keeps it open, with the choices
    // still in place.
    if (made || !why) {
      said.unshift(t('clashfix.applied', { n: made }));
      if (advice) said.push(t('clashfix.applied.advice', { n: advice }));
      close();
    } else draw();
    if (why) said.push(t('clashfix.failed', { why }));
    ST.clashMsg = said.join(' ');
    changed();
    app.status(ST.clashMsg, !!why, true);
    if (!made || why) return;
    // what is left is found at once, and one undo takes both back
    await again(ST.clashMsg);
    // Exactly two new steps, the fixes and what the new run saved, are joined into one. If the
    // active model had no fix of its own, the count differs and nothing is grouped.
    const { editor } = active;
    if (editor.changes.length === mark + 2) editor.group(mark, t('clashfix.title'));
    ST.workspace?.refresh();
  };

  // An element's id is one character followed by its number in the model, so 'e12' gives 12.
  const keysOf = ({ clash }: Item) => [clash.a, clash.b].map((id) => Number(id.slice(1)));
  // A null proposal is the row for leaving the clash as it is. It is checked as long as nothing is
  // accepted for this clash.
  const proposalRow = (item: Item, one: Judged | null) => {
    const { id } = item.clash;
    const box = h('input', { type: 'radio', name: `fix ${id}`, checked: (accepted.get(id) ?? null) === one });
    box.onchange = () => {
      const before = accepted.size;
      // The earlier choice for this clash goes first, so that it is not compared with its own
      // replacement below.
      accepted.delete(id);
      // Accepted fixes of other clashes that collide with the new one are given up: the latest
      // choice wins. A Map allows deleting while it is walked.
      for (const [clash, each] of accepted) if (one && collide(each, one)) accepted.delete(clash);
      if (one) accepted.set(id, one);
      if (accepted.size < before) draw();
      else drawHead();
    };
    const entry = one && host.modelOf(one);
    // The badge appears only when the fix is not for the current model: it names the other file,
    // or says that this is advice.
    const where = !one || entry === app.cur() ? '' : entry ? t('clashfix.in', { file: entry.name }) : t('clashfix.advice');
    return h('li', null, h('label', { class: 'field check' }, box, h('span', null, one ? [titleOf(one), one.why].filter(Boolean).join(': ') : t('clashfix.leave'), where && h('span', { class: 'badge' }, where), one && h('small', { class: 'muted' }, tradeOffs(one)))));
  };
  const itemRow = (item: Item) => {
    const keys = keysOf(item);
    const names = [item.clash.a, item.clash.b].map((id) => review!.model.elements.find((each) => each.id === id)?.name ?? '');
    // Proposals that do not settle the clash are not listed, even where the limit leaves room for
    // them.
    const best = item.proposals.filter(({ resolved }) => resolved).slice(0, MOST_PROPOSALS);
    return h(
      'li',
      null,
      h('button', { type: 'button', class: 'item', onclick: () => app.select(keys, { frame: true }) }, names.map((name) => h('span', { title: name }, name)), h('em', null, t('clash.deep', { d: len(item.clash.depth) }))),
      best.length ? h('ul', { 'aria-label': t('clashfix.ways', { a: names[0], b: names[1] }) }, [null, ...best].map((one) => proposalRow(item, one))) : h('p', { class: 'muted' }, t('clashfix.none')),
    );
  };
  const head = h('div', { class: 'line clash-picked' });
  const drawHead = () => {
    const best = () => {
      accepted.clear();
      // Starts from nothing and goes through the clashes in order, taking the first clean proposal
      // that has a model and does not collide with those already taken. An earlier clash can
      // therefore block a later one, which then stays without a choice.
      for (const { clash, proposals } of review?.result.items ?? []) {
        const one = proposals.find((each) => clean(each) && host.modelOf(each) && ![...accepted.values()].some((other) => collide(each, other)));
        if (one) accepted.set(clash.id, one);
      }
      draw();
    };
    // `head` stays the same element and only its content is replaced, so the count on the button
    // can change without building the list again.
    head.replaceChildren(
      h('button', { type: 'button', class: 'button quiet small', onclick: close }, icon(backIcon, 'small'), t('clashfix.back')),
      h('button', { type: 'button', class: 'button small', onclick: best, disabled: busy }, t('clashfix.best')),
      h('button', { type: 'button', class: 'button small primary', onclick: () => void apply(), disabled: busy || !accepted.size }, icon(okIcon, 'small'), t('clashfix.apply', { n: accepted.size })),
    );
  };
  const draw = () => {
    element.hidden = !review;
    if (!review) return element.replaceChildren();
    drawHead();
    element.replaceChildren(head, h('ul', { class: 'clash-fix-list', 'aria-label': t('clashfix.title') }, review.result.items.map(itemRow)), ...(left ? [h('p', { class: 'muted' }, t('clashfix.left', { n: left }))] : []));
  };

  const control = app.host.control as Partial<AssistantControl> | undefined;
  // Assistants see no review once it is stale, as if it were closed. Without an assistant control
  // nothing is registered, and `withdraw` is undefined.
  const withdraw = control?.add?.(...fixTools(() => (review && !host.isStale(review) ? review : null), () => draw()));
  return {
    element,
    dispose: () => withdraw?.(),
    get shown() {
      return !!review;
    },
    async open() {
      const all = rows().filter(({ kind }) => kind === 'hard');
      if (!app.cur() || !all.length) return app.status(t('clashfix.nothing'), true);
      left = Math.max(0, all.length - MOST_CLASHES);
      app.status(t('clashfix.looking'));
      // Lets the message above appear before the review, which runs without a pause and would hold
      // up the screen.
      await nextTurn();
      try {
        accepted.clear();
        review = host.review(all.slice(0, MOST_CLASHES));
        const ways = review.result.items.filter(({ proposals }) => proposals.some(({ resolved }) => resolved)).length;
        app.status(t('clashfix.found', { n: ways, all: review.result.items.length }), false, true);
      } catch (error) {
        // A failed review leaves none behind, so the `draw` below hides the panel.
        review = null;
        app.status(t('clashfix.failed', { why: wordsOf(error) }), true);
      }
      draw();
      changed();
    },
  };
}
