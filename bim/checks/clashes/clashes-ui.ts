/// The Clashes panel: rule set and groups on the left, the clashes beside them. A clash is decided once; what is
/// approved doesn't come up again.

import { dispose, type Dispose } from '../../../base/dispose';
import type { RawClash } from '../../../engines/clash';
import { newGuid } from '../../../formats/bcf/bcf';
import { writeBcf } from '../../../formats/bcf/write';
import { menu } from '../../../shell/dialogs/menu';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { askText } from '../../core/ask-ui';
import { classLabel } from '../../core/class-names';
import { lengths } from '../../core/lengths';
import { shortName } from '../../core/names';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { showOnly } from '../../inspect/show-only';
import { CLASH_KEYS, clashItems } from '../issues/issues';
import { makeIssues, person } from '../issues/make-issues';
import { mountClashPanel } from './fix-ui';
import { countsOf, groupBy, type GroupRow, groupRows, groupTopics, handGroup, type Hit, HOWS, removeGroup, renameGroup, setApproved, setGroupStatus, type Status } from './results';
import { rulePick } from './rules-ui';
import { clashSession } from './session';
import './clashes.css';

/**
 * Builds the panel's elements once and refills them in draw(), which loads the session, works out
 * the group rows and passes them to the groups and the list. Its own state is just the group shown
 * and the number of rows drawn; result, links and picks live in session.now. Row n of ST.clashRes
 * belongs to the hit whose id is session.now.links[n], and the two must stay in step. A decision
 * makes a new result from the present one and hands it to session.keep().
 */
const MOST_ROWS = 400; // drawn at a time
const MOST_GROUPS = 300;
const [runIcon, moreIcon, endIcon, groupIcon, okIcon, noneIcon, issuesIcon, fixIcon] = iconNames('player-play', 'dots', 'eye', 'folders', 'check', 'layers-intersect', 'message', 'tool');

export interface ClashPanel {
  element: HTMLElement;
  actions: HTMLElement[];
  dispose: Dispose;
}

export function createClashPanel(app: HalvynContext): ClashPanel {
  const { ST, t } = app;
  /// "open", "all", or the id of a group.
  let shown = 'open';
  let most = MOST_ROWS;
  // Wrapped in a function because draw is a const declared further down; naming it directly here
  // would throw.
  const session = clashSession(app, () => draw());
  const rules = rulePick(app, session);
  // Called anew for each decision, so that the time is that of the click and not of the panel's
  // making.
  const who = () => ({ at: new Date().toISOString(), by: person.name });

  // The button has only an icon, so the label serves as its name for screen readers and as its
  // tip. It passes itself to run, which lets a menu open beside it.
  const tool = (drawing: string, label: string, run: (from: HTMLElement) => unknown) => {
    const button = h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label }, icon(drawing, 'small'));
    button.onclick = () => void run(button);
    return button;
  };

  // ---- groups

  const setStatus = (id: string, status: Status) => session.keep(setGroupStatus(session.now.result!, id, status, who()), `clash.verb.${status}`);
  // Actions read session.now.result when they are chosen and not when the menu opens, so they
  // build on whatever has been kept in between.
  const groupMenu = (from: HTMLElement, { id, name, status }: GroupRow) => {
    const rename = () =>
      askText({
        title: t('clash.group.rename'),
        label: t('clash.group.name'),
        value: name,
        longest: 160,
        cancel: t('shell.cancel'),
        yes: t('clash.group.rename'),
        // A returned text is the reason for refusing the name, and null means that it was taken.
        // An empty name stores nothing.
        take: (text) => {
          if (!text) return t('clash.group.noname');
          void session.keep(renameGroup(session.now.result!, id, text), 'clash.verb.group');
          return null;
        },
      });
    menu(from, name, [
      { label: t('clash.group.show'), action: () => session.showGroup(id) },
      ...(['approved', 'resolved', 'open'] as const).filter((each) => each !== status).map((each, at) => ({ label: t(`clash.group.${each}`), line: !at, action: () => void setStatus(id, each) })),
      { label: t('clash.group.rename'), line: true, action: rename },
      { label: t('clash.group.remove'), action: () => void session.keep(removeGroup(session.now.result!, id), 'clash.verb.group') },
    ]);
  };
  // The number of rows goes back to 400, or a group opened after a long list would draw as many
  // rows as that list had grown to.
  const choose = (value: string) => {
    shown = value;
    most = MOST_ROWS;
    draw();
  };
  const groupItem = (id: string, name: string, count: string, ...rest: (HTMLElement | false)[]) =>
    h(
      'li',
      { class: 'clash-group' },
      h('button', { type: 'button', class: 'item', 'aria-current': String(shown === id), title: name, onclick: () => choose(id) }, h('span', null, name), h('em', null, count)),
      rest,
    );
  const groups = h('ul', { class: 'clash-groups', 'aria-label': t('clash.groups') });
  const drawGroups = (rows: readonly GroupRow[]) => {
    const { result } = session.now;
    const { total, open } = countsOf(result);
    groups.hidden = !result;
    if (!result) return;
    // Groups that have lost all their clashes are hidden, except those made by hand, which would
    // otherwise vanish while somebody still means to use them. filter() gives a new array, so the
    // sort leaves the caller's rows in order.
    const shownRows = rows.filter(({ count, how }) => count || how === 'hand').sort((a, b) => b.open - a.open);
    groups.replaceChildren(
      groupItem('open', t('clash.open'), String(open)),
      groupItem('all', t('clash.all'), String(total)),
      ...shownRows.slice(0, MOST_GROUPS).map((row) =>
        groupItem(
          row.id,
          row.name,
          row.open === row.count ? String(row.count) : t('clash.group.left', { open: row.open, n: row.count }),
          row.status !== 'open' && h('span', { class: `badge${row.status === 'approved' ? ' good' : ''}` }, t(`clash.status.${row.status}`)),
          tool(moreIcon, t('clash.group.more', { name: row.name }), (from) => groupMenu(from, row)),
        ),
      ),
      ...(shownRows.length > MOST_GROUPS ? [h('li', { class: 'muted more' }, t('clash.groups.more', { n: shownRows.length - MOST_GROUPS }))] : []),
    );
  };
  const byMenu = (from: HTMLElement) =>
    menu(
      from,
      t('clash.by'),
      HOWS.filter((how) => how !== 'hand').map((how) => ({
        label: t(`clash.by.${how}`),
        action: () => {
          // The result is looked at again on the click, as it may have gone since the menu opened.
          // "hand" isn't offered because such groups are picked by a person and can't be worked
          // out.
          if (session.now.result) void session.keep(groupBy(session.now.result, how, (cls) => classLabel(cls, 2)), 'clash.verb.group');
        },
      })),
    );

  // ---- rows

  const rowExtras = (hit: Hit, groupName: string | undefined) => {
    const { picked } = session.now;
    const box = h('input', { type: 'checkbox', 'aria-label': t('clash.pick'), checked: picked.has(hit.id) });
    // Changes the session's own set and redraws only the line about the picks. A full draw would
    // replace every row, this checkbox included.
    box.onchange = () => {
      if (box.checked) picked.add(hit.id);
      else picked.delete(hit.id);
      drawPicked();
    };
    const chips = [
      h('span', { class: `badge${hit.state === 'new' ? ' warn' : ''}` }, t(`clash.state.${hit.state}`)),
      ...(hit.kind === 'soft' ? [h('span', { class: 'badge' }, t('clash.kind.soft'))] : []),
      ...(hit.approved ? [h('span', { class: 'badge good', title: [hit.by, hit.note].filter(Boolean).join(': ') }, t('clash.state.approved'))] : []),
      ...(groupName ? [h('span', { class: 'badge name' }, groupName)] : []),
    ];
    return { box, chips };
  };
  // Works for one row and for all picks alike; the verb that goes with the change depends only on
  // the direction.
  const approve = (ids: readonly string[], on: boolean) => session.keep(setApproved(session.now.result!, ids, on, who()), on ? 'clash.verb.approved' : 'clash.verb.open');
  const approveButton = (hit: Hit) =>
    h('button', { type: 'button', class: 'button quiet small', onclick: () => void approve([hit.id], !hit.approved) }, t(hit.approved ? 'clash.unapprove' : 'clash.approve'));

  const list = h('ul', { class: 'clash-list', 'aria-label': t('clash.title') });
  list.onkeydown = (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const rows = [...list.querySelectorAll<HTMLElement>('button.item')];
    // Only arrows pressed on a row's main button count. On a checkbox or the approve button the
    // index is -1 and the key keeps its usual effect.
    const at = rows.indexOf(event.target as HTMLElement);
    if (!step || at < 0) return;
    event.preventDefault();
    const next = rows[at + step];
    if (!next) return;
    // Showing a clash can redraw the list and replace its buttons, so the one to focus is looked
    // up again by its row number instead of using next.
    session.showClash(Number(next.dataset.row));
    list.querySelector<HTMLElement>(`[data-row="${next.dataset.row}"]`)?.focus();
  };
  const message = h('p', { class: 'clash-message muted', role: 'status' });
  const picks = h('div', { class: 'line clash-picked', hidden: true });
  const empty = h('div', { class: 'empty' });

  const drawPicked = () => {
    const { picked, result } = session.now;
    picks.hidden = !picked.size || !result;
    if (picks.hidden || !result) return;
    // A copy, because done() empties the picked set, while the buttons still need the ids that
    // were picked when they were drawn.
    const ids = [...picked];
    // By the time this runs its argument has been worked out, so the change already holds the ids
    // and the picks can be cleared at once, without waiting for it to be stored.
    const done = (next: Promise<unknown>) => {
      picked.clear();
      void next;
      draw();
    };
    const group = () =>
      askText({
        title: t('clash.group.new'),
        label: t('clash.group.name'),
        longest: 160,
        cancel: t('shell.cancel'),
        yes: t('clash.group.new'),
        take: (name) => {
          const next = handGroup(session.now.result!, ids, name);
          // handGroup() gives back the very same object if it added nothing, so comparing identity
          // is enough to tell. The picks are kept in that case.
          if (next === session.now.result) return t('clash.group.full');
          done(session.keep(next, 'clash.verb.group'));
          return null;
        },
      });
    picks.replaceChildren(
      h('span', null, t('clash.picked', { n: ids.length })),
      h('button', { type: 'button', class: 'button small', onclick: group }, icon(groupIcon, 'small'), t('clash.group.new')),
      h('button', { type: 'button', class: 'button small', onclick: () => done(approve(ids, true)) }, icon(okIcon, 'small'), t('clash.approve')),
      h('button', { type: 'button', class: 'button quiet small', onclick: () => done(Promise.resolve()) }, t('clash.unpick')),
    );
  };
  /// The element of the rule's first kind stands first.
  const names = ({ a }: RawClash, { ga, na, nb }: Hit) => {
    // A hit keeps its two names in an order of its own. If the GUID of the clash's first element
    // isn't the hit's first, the names are swapped; if the model of that element isn't there to
    // ask, the stored order stands. Taking keyBase off the key gives the line number in its own
    // model.
    const entry = app.entryOf(a);
    return entry && writerOf(entry).guidOf(a - entry.model.keyBase) !== ga ? [nb, na] : [na, nb];
  };
  // Joins the rows of the last run with the stored hits, keeps those that belong to the view and
  // draws the first of them. A row whose link leads to no hit is left out.
  const drawRows = (all: readonly GroupRow[]) => {
    const rows = ST.clashRes ?? [];
    const hits = new Map(session.now.result?.hits.map((hit) => [hit.id, hit]));
    // If a clash is in more than one group, the last group in the list gives the name on its chip.
    const groupOf = new Map(all.flatMap(({ ids, name }) => ids.map((id) => [id, name] as const)));
    // Empty for "open" and "all", which aren't ids of groups; the size therefore also tells
    // whether a group is being shown.
    const own = new Set(all.find(({ id }) => id === shown)?.ids);
    // The index in ST.clashRes is carried along, since showClash() and data-row go by it and not
    // by the place in the filtered list.
    const wanted = rows.flatMap((clash, row) => {
      const hit = hits.get(session.now.links[row]);
      const fits = hit && (shown === 'all' || (shown === 'open' ? !hit.approved : own.has(hit.id)));
      return fits ? [{ clash, row, hit }] : [];
    });
    // Replacing the rows loses the keyboard focus, so the row number is noted first and its new
    // button is focused afterwards, without scrolling.
    const focused = document.activeElement instanceof HTMLElement && list.contains(document.activeElement) ? document.activeElement.dataset.row : undefined;
    list.hidden = !wanted.length;
    list.replaceChildren(
      ...wanted.slice(0, most).map(({ clash, row, hit }) => {
        // Inside a group the chip with its name is left out, as it would be the same on every row.
        const { box, chips } = rowExtras(hit, own.size ? undefined : groupOf.get(hit.id));
        // Depths are in metres and the text is made from whole mm: 0.0123 becomes 12.
        const deep = t(hit.kind === 'soft' ? 'clash.apart' : 'clash.deep', { d: lengths.text(Math.round(hit.depth * 1000)) });
        return h(
          'li',
          null,
          box,
          h(
            'button',
            { type: 'button', class: 'item', 'data-row': row, 'aria-current': String(ST.clashAt === row), onclick: () => session.showClash(row) },
            ...names(clash, hit).map((name) => h('span', { title: name }, shortName(name))),
            h('em', null, hit.level),
            h('em', null, deep),
          ),
          h('span', { class: 'chips' }, chips),
          approveButton(hit),
        );
      }),
      ...(wanted.length > most
        ? [h('li', { class: 'more' }, h('button', { type: 'button', class: 'button quiet small', onclick: () => ((most += MOST_ROWS), draw()) }, t('clash.more', { n: wanted.length - most })))]
        : []),
    );
    if (focused !== undefined) list.querySelector<HTMLElement>(`[data-row="${focused}"]`)?.focus({ preventScroll: true });
    empty.hidden = !!wanted.length;
    const { result } = session.now;
    // Stored hits for which there is no row in this session. With 8 hits in the result and no
    // rows, the panel says that they are absent and not that there are none.
    const absent = (result?.hits.length ?? 0) - rows.length;
    // The order matters, from the broadest reason to the narrowest: no result, a result without
    // hits, hits without rows, and only then a view that happens to be empty.
    const why = !result ? 'clash.empty' : !result.hits.length ? 'clash.none' : absent && !rows.length ? 'clash.absent' : shown === 'open' ? 'clash.decided' : 'clash.empty.group';
    empty.replaceChildren(icon(noneIcon), h('p', null, t(why)));
  };
  // Everything visible is derived again from the session and ST, so any change may simply call
  // this. The session is loaded first because all that follows reads session.now.
  const draw = () => {
    session.load();
    const rows = groupRows(session.now.result);
    // The group on view may have been removed or replaced by a new grouping; the panel then falls
    // back to the open clashes.
    if (shown !== 'all' && !rows.some(({ id }) => id === shown)) shown = 'open';
    rules.draw();
    drawGroups(rows);
    drawRows(rows);
    drawPicked();
    message.textContent = ST.clashMsg ?? '';
    message.hidden = !message.textContent;
    run.disabled = session.running || !app.cur();
    by.hidden = issues.hidden = !session.now.result?.hits.length;
    fix.hidden = !ST.clashRes?.length;
    fix.disabled = fixes.shown || session.running;
    // Has to come after the drawing above, which sets hidden on these same three elements and
    // would bring them back beside the fixes.
    if (fixes.shown) for (const each of [picks, list, empty]) each.hidden = true;
    const isolated = !ST.viewer.vis.plain;
    // The way out is offered only while something is hidden in the viewer and there are clashes to
    // which that can belong.
    end.hidden = !isolated || !ST.clashRes?.length;
  };

  const run = h('button', { type: 'button', class: 'button small primary', onclick: () => void session.run() }, icon(runIcon, 'small'), t('clash.run'));
  const by = tool(groupIcon, t('clash.by'), byMenu);
  const handOver = async () => {
    const entry = app.cur();
    const { result } = session.now;
    if (!entry || !result) return;
    // Groups may yield no topics at all; that is told as a failure before any file is written.
    const topics = groupTopics(result, { guid: newGuid, say: ({ na, nb }) => t('clash.bcf.line', { a: shortName(na), b: shortName(nb) }) });
    if (!topics.length) return app.status(t('clash.bcf.none'), true);
    try {
      const w = writerOf(entry);
      const bytes = await writeBcf(topics, { name: entry.name, ifcProject: w.guidOf(w.index.ofType('IFCPROJECT')[0]) ?? '' });
      // The ending is taken off whatever its case, so "House.IFC" is saved as "House clashes.bcf".
      // If nothing was saved, no message follows.
      const saved = await app.host.download(bytes, `${entry.name.replace(/\.ifc$/i, '')} clashes.bcf`, 'application/octet-stream');
      if (saved) app.status(t('clash.bcf.saved', { n: topics.length, file: saved }), false, true);
    } catch (error) {
      app.status(t('clash.bcf.failed', { why: wordsOf(error) }), true);
    }
  };
  const intoList = () => {
    const items = clashItems(session.now.result!, ({ na, nb }) => t('clash.bcf.line', { a: shortName(na), b: shortName(nb) }));
    // The issues panel is opened only if issues were really made; otherwise the person stays with
    // the clashes.
    if (makeIssues(app, items.map((item) => ({ ...item, title: shortName(item.title) })), { whole: CLASH_KEYS })) ST.workspace?.reveal('issues');
  };
  const issues = tool(issuesIcon, t('clash.issues'), (from) =>
    menu(from, t('clash.issues'), [
      { label: t('clash.issues.list'), action: intoList },
      { label: t('clash.bcf'), action: () => void handOver() },
    ]),
  );
  const fixes = mountClashPanel({
    app,
    rows: () => {
      const { picked, result } = session.now;
      const approved = new Set(result?.hits.flatMap(({ id, approved: done }) => (done ? [id] : [])));
      // Picks win, even over approval: with any clash picked just those are offered for fixing,
      // and with none picked all that aren't approved.
      return (ST.clashRes ?? []).filter((_, row) => (picked.size ? picked.has(session.now.links[row]) : !approved.has(session.now.links[row])));
    },
    changed: () => draw(),
    again: (told) => session.run(told),
  });
  const fix = h('button', { type: 'button', class: 'button small', onclick: () => void fixes.open() }, icon(fixIcon, 'small'), t('clashfix.open'));
  const end = tool(endIcon, t('clash.end'), () => {
    showOnly(app, null);
    // With -1 no row is marked as current. The row has to be given up together with the isolation,
    // or it would still look chosen after everything is visible again.
    ST.clashAt = -1;
    draw();
  });
  const element = h('div', { class: 'clashes' }, h('div', { class: 'clash-side' }, rules.element, groups), h('div', { class: 'clash-main' }, message, picks, fixes.element, list, empty));
  // The first draw waits until here because it sets the state of run, by, issues, fix, fixes and
  // end, all of them consts declared after it.
  draw();
  return {
    element,
    actions: [run, fix, by, issues, end],
    dispose: dispose(
      fixes.dispose,
      app.on('active', () => draw()),
      app.on('models', () => draw()),
      app.on('edit', ({ how }) => {
        if (how !== 'done') draw();
      }),
      app.on('visibility', () => (end.hidden = ST.viewer.vis.plain || !ST.clashRes?.length)),
    ),
  };
}
