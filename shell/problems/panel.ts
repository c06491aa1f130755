/// The panel of the problems list: filter, accept, show the elements that a record is about, and run its
/// fixes. Only the rows in view are on the page, so that ten thousand findings scroll like ten.

import type { Problem, Severity } from '../context';
import { say } from '../dialogs/message';
import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';
import { has, t } from '../texts/i18n';
import type { Problems } from './problems';
import './problems.css';

export interface ProblemsPanel {
  element: HTMLElement;
  filter: HTMLElement; // for the panel's heading
}

/**
 * The icons are looked up once, when the module loads, and the panel's rows, its chips and the
 * title bar's flag share them through SEVERITY_ICONS.
 */
const [bad, warn, note] = iconNames('alert-circle', 'alert-triangle', 'info-circle');
export const SEVERITY_ICONS: Record<Severity, string> = { error: bad, warning: warn, info: note };
const [none, unfound, accept, restore] = iconNames('circle-check', 'filter-off', 'check', 'arrow-back-up');
/**
 * Worst first. `filter` groups the rows in this order and the flag takes the first severity that
 * occurs, so another order here changes both.
 */
const SEVERITIES: Severity[] = ['error', 'warning', 'info'];
const AROUND = 12; // rows kept above and below those in view

/// `show` brings what a record is about before the person.
export function createProblemsPanel({ store }: Problems, show: (about: NonNullable<Problem['about']>) => unknown): ProblemsPanel {
  let severity: Severity | undefined;
  let rows: Problem[] = [];
  // The rows on the page by problem id, each with the very object it was built from. Deleting an
  // entry makes the next `draw` build that row anew.
  const drawn = new Map<string, { problem: Problem; element: HTMLElement }>();

  const chips = [undefined, ...SEVERITIES].map((each) => {
    const count = h('em');
    const press = () => {
      severity = each;
      filter();
    };
    const name = t(`problems.${each ?? 'all'}`);
    const button = h('button', { type: 'button', onclick: press, 'data-tip': each && name }, each && icon(SEVERITY_ICONS[each], 'small'), h('span', null, name), count);
    return { each, button, count };
  });
  const source = h('select', { class: 'select', 'aria-label': t('problems.source'), onchange: () => filter() });
  const search = h('input', { class: 'input', type: 'search', placeholder: t('problems.search'), 'aria-label': t('problems.search'), oninput: () => filter() });
  let withAccepted = false;
  const accepted = h(
    'button',
    {
      type: 'button',
      class: 'icon-button small',
      'aria-pressed': 'false',
      'aria-label': t('problems.accepted'),
      'data-tip': t('problems.accepted'),
      onclick() {
        withAccepted = !withAccepted;
        accepted.setAttribute('aria-pressed', String(withAccepted));
        filter();
      },
    },
    icon('eye-check', 'small'),
  );
  const bar = h(
    'div',
    { class: 'problems-filter' },
    h('div', { class: 'segments', role: 'group', 'aria-label': t('problems.title') }, chips.map(({ button }) => button)),
    source,
    search,
    accepted,
  );
  const list = h('ul', { 'aria-label': t('problems.title') });
  const empty = h('div', { class: 'empty' });
  const element = h('div', { class: 'problems' }, list, empty);

  // Works out `rows` from the store and the controls, then hands over to `draw`. Scrolling calls
  // `draw` alone, since it does not change which problems match.
  const filter = () => {
    const sources = store.sources();
    const names = [['', t('problems.source.all')], ...sources.map(({ id, label }) => [id, label ?? id])];
    // The options are replaced just when an id or a name differs, as replacing them loses the
    // choice. The choice is put back if its source is still there; otherwise the value falls to
    // '', all sources.
    if (source.options.length !== names.length || names.some(([id, name], at) => source.options[at].value !== id || source.options[at].text !== name)) {
      const chosen = source.value;
      source.replaceChildren(...names.map(([value, name]) => h('option', { value }, name)));
      source.value = names.some(([id]) => id === chosen) ? chosen : '';
    }
    // The typed text is matched as one phrase: "wall short" does not find "Wall a is short.",
    // while "is short" does.
    const words = search.value.trim().toLocaleLowerCase();
    const found = store
      .list({ accepted: withAccepted ? undefined : 'show', source: source.value || undefined })
      .filter((problem) => !words || `${wording(problem)} ${aboutText(problem)}`.toLocaleLowerCase().includes(words));
    // The counts come from `found`, before the severity is applied, so the other chips still tell
    // how many they would show.
    for (const { each, button, count } of chips) {
      count.textContent = String(each ? found.filter((problem) => problem.severity === each).length : found.length);
      button.setAttribute('aria-pressed', String(each === severity));
    }
    rows = (severity ? [severity] : SEVERITIES).flatMap((each) => found.filter((problem) => problem.severity === each));
    // Showing accepted problems adds rows instead of hiding some, so it does not count as a
    // filter, and `reset` leaves it as it is.
    const filtered = !!(severity || words || source.value);
    list.hidden = !rows.length;
    empty.hidden = !!rows.length;
    empty.replaceChildren(
      icon(filtered ? unfound : none),
      h('p', null, t(filtered ? 'problems.empty.filter' : 'problems.empty')),
      ...(filtered ? [h('button', { type: 'button', class: 'button small', onclick: reset }, t('problems.empty.reset'))] : []),
    );
    draw();
  };
  const reset = () => {
    severity = undefined;
    search.value = source.value = '';
    filter();
    search.focus();
  };

  const draw = () => {
    const height = list.firstElementChild?.getBoundingClientRect().height || 30;
    // With rows of 30 px, scrollTop 3000 and a view of 600, `from` is 100 - 12 = 88 and `to` is
    // 120 + 12 = 132. The top padding then stands for 88 rows, 2640 px, and the bottom one for
    // those from 132 on, so the scrollbar keeps the length of the whole list.
    const from = Math.max(0, Math.floor(element.scrollTop / height) - AROUND);
    const to = Math.min(rows.length, Math.ceil((element.scrollTop + element.clientHeight) / height) + AROUND);
    const kept = new Set<string>();
    const shown = rows.slice(from, to).map((problem, at) => {
      kept.add(problem.id);
      let row = drawn.get(problem.id);
      // found again while somebody types why it may stay: the row waits with what was typed
      if (row?.problem !== problem && !row?.element.querySelector('input:focus')) drawn.set(problem.id, (row = { problem, element: drawRow(problem) }));
      row.element.classList.toggle('accepted', store.isAccepted(problem.id));
      row.element.setAttribute('aria-setsize', String(rows.length));
      row.element.setAttribute('aria-posinset', String(from + at + 1));
      return row.element;
    });
    for (const id of drawn.keys()) if (!kept.has(id)) drawn.delete(id);
    list.style.paddingTop = `${from * height}px`;
    list.style.paddingBottom = `${(rows.length - to) * height}px`;
    // rows that stay are not moved, so that the focus stays with them
    shown.forEach((row, at) => {
      if (list.children[at] !== row) list.insertBefore(row, list.children[at] ?? null);
    });
    // After the loop the first shown.length children are the wanted ones in order, so whatever is
    // left over sits at the end.
    while (list.children.length > shown.length) list.lastElementChild?.remove();
  };

  const drawRow = (problem: Problem): HTMLElement => {
    const text = wording(problem);
    const about = aboutText(problem);
    // Read once, when the row is built. `toggle` therefore drops the row from `drawn`: with
    // accepted problems on view the same object would otherwise bring the old button back.
    const isAccepted = store.isAccepted(problem.id);
    const reveal = () => problem.about?.length && show(problem.about);
    const toggle = (why = '') => {
      // Taken before the store changes. The store tells its listeners in a microtask queued by
      // `accept` or earlier, so the one below runs after `filter` has redrawn the list. With the
      // focus in no row, `at` is -1 and nothing is focused.
      const at = [...list.children].findIndex((row) => row.contains(document.activeElement));
      drawn.delete(problem.id);
      store.accept([problem.id], !isAccepted, why);
      // the row has gone or is another one now; the focus goes on from its place
      queueMicrotask(() => list.children[Math.min(at, list.children.length - 1)]?.querySelector<HTMLElement>('button:last-child')?.focus());
    };
    const label = t(isAccepted ? 'problems.restore' : 'problems.accept');
    const kind = t(`problems.kind.${problem.severity}`);
    const why = store.whyAccepted(problem.id);
    const button = h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: () => (isAccepted ? toggle() : askWhy()) }, icon(isAccepted ? restore : accept, 'small'));
    /// The reason is typed in the problem's own row. Enter, or the same button again, accepts it, with a reason or without.
    const askWhy = () => {
      const field = h('input', { class: 'input', 'aria-label': t('problems.why'), placeholder: t('problems.why') });
      // Taking a focused field off the page can fire blur; without this, `back` could run in the
      // midst of an accept.
      const end = (act: () => void) => {
        field.onblur = null; // its row goes now
        act();
      };
      // Nothing was accepted, so `draw` is enough: it builds a plain row from the record now in
      // `rows`, even if that was found again during the typing.
      const back = () =>
        end(() => {
          drawn.delete(problem.id);
          draw();
        });
      const accepted = () => end(() => toggle(field.value));
      field.onkeydown = (event) => {
        if (event.key === 'Enter') accepted();
        else if (event.key === 'Escape') back();
        else return;
        event.preventDefault();
        event.stopPropagation();
      };
      field.onblur = back;
      button.onpointerdown = (event) => event.preventDefault(); // the field keeps the focus
      // `detail` counts the clicks: 1 for a single click, 2 for the second of a double click, and
      // 0 when the keyboard presses the button, which therefore accepts too.
      button.onclick = ({ detail }) => void (detail < 2 && accepted()); // a double click leaves no time to type
      // The field goes in before the button, which has to stay the last child: `toggle` finds it
      // by button:last-child.
      button.previousElementSibling?.after(field);
      field.focus();
    };
    return h(
      'li',
      { class: `problem ${problem.severity}`, 'data-problem': problem.id },
      h(
        'button',
        { type: 'button', class: 'problem-text', onclick: reveal, 'data-tip': text },
        icon(SEVERITY_ICONS[problem.severity], 'small'),
        h('span', { class: 'hidden-label' }, `${kind}: `),
        h('span', null, text),
        about && h('em', null, about),
        isAccepted && why && h('em', null, t('problems.why.said', { why })),
      ),
      (problem.fixes ?? []).map((fix) => h('button', { type: 'button', class: 'button small', onclick: () => void mend(problem, fix) }, fix.text)),
      button,
    );
  };
  const mend = async (problem: Problem, fix: NonNullable<Problem['fixes']>[number]) => {
    try {
      await store.fix(problem, fix.id);
      say(t('problems.fixed', { name: fix.text }), 'done');
    } catch (error) {
      say(error instanceof Error ? error.message : String(error), 'bad');
    }
  };

  // out of sight, nothing is listed before the panel shows again
  let seen = false;
  let stale = false;
  store.onChange(() => (seen ? filter() : (stale = true)));
  element.addEventListener('scroll', draw, { passive: true });
  // Height 0 means out of sight. On coming back, changes that were missed need one `filter`,
  // however many there were; a mere resize changes just how many rows fit, so `draw` is enough.
  new ResizeObserver(([{ contentRect }]) => {
    seen = contentRect.height > 0;
    if (!seen) return;
    if (stale) filter();
    else draw();
    stale = false;
  }).observe(element);
  // The element is not on the page yet, so its clientHeight is 0 and at most 12 rows are drawn;
  // the observer draws again once there is a height.
  filter();
  return { element, filter: bar };
}

/// The button in the title bar that counts what is on view.
export function createProblemsFlag({ store }: Problems, press: () => void): HTMLButtonElement {
  const flag = h('button', { type: 'button', class: 'problems-flag', onclick: press });
  const count = () => {
    const list = store.list({ accepted: 'show' });
    // The order of SEVERITIES decides, not the numbers: one warning among nine infos gives the
    // warning's icon.
    const worst = SEVERITIES.find((severity) => list.some((problem) => problem.severity === severity));
    flag.dataset.worst = worst ?? '';
    flag.replaceChildren(icon(worst ? SEVERITY_ICONS[worst] : none, 'small'), h('span', null, t('problems.flag', { n: list.length })));
  };
  store.onChange(count);
  count();
  return flag;
}

function wording({ msg, text }: Problem): string {
  // The record's own text steps in when there is no message key or the texts lack it. Rows and
  // search both go through here, so the search finds the words that are shown.
  return msg && has(msg.key) ? t(msg.key, msg.vars) : text;
}

function aboutText({ about = [] }: Problem): string {
  const name = about[0]?.label ?? '';
  // With three elements, the first labelled "Door", `name` is "Door" and `n` is 2. If the first
  // has no label the result is empty, whatever the others have.
  return name && about.length > 1 ? t('problems.more', { name, n: about.length - 1 }) : name;
}
