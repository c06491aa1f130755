/// The Construction panel: the tasks as bars over the days, and the model as it stands on the day that is picked.

import { dispose, type Dispose } from '../../base/dispose';
import { menu } from '../../shell/dialogs/menu';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { colourSpace, onSpaceChange } from '../../shell/look/space';
import { soon } from '../../shell/workspace/soon';
import { commit } from '../core/commit';
import type { HalvynContext, ModelEntry } from '../core/state';
import { watchSight } from '../core/watch-sight';
import { writerOf } from '../core/writer-of';
import { readyIndex } from '../inspect/index/entry-index';
import { showOnly } from '../inspect/show-only';
import { CATEGORICAL, OTHER_COLOR } from '../inspect/colors/palette';
import { boundsMapOf } from '../model/bounds';
import { planDates } from './dates';
import { type Day, dayText, parseDay, today } from './days';
import { groupsOf, inGroup, type MatchedTask, type Status, statusAt } from './matching';
import { writeMspdi } from './mspdi';
import { openSchedule, startSchedule } from './open-ui';
import { matchedTasks, onSchedule, type Schedule, scheduleOf, setSchedule } from './session';
import { demandOf, readResources, shortages, type Shortage } from './resources';
import { openResources, openResourceTable } from './resources-ui';
import { keepBaseline, markBuilt, progressAt, readSite, siteCsv, type SiteRecord } from './site';
import { needsText, newTask, parseNeeds, sameName, type Task, templateCsv, writeTasks } from './tasks';
import { keepSchedule } from './write-plan';
import './construction.css';

/**
 * The names are matched by position, so a new icon has to go in at the same place in both lists.
 */
const [playIcon, pauseIcon, openIcon, saveIcon, clearIcon, keepIcon, moreIcon, filmIcon, linkIcon, emptyIcon] = iconNames('player-play', 'player-pause', 'folder-open', 'download', 'x', 'device-floppy', 'dots', 'video', 'link', 'timeline');
/**
 * A month of 30 days plays in about 4.5 seconds.
 */
const DAY_MS = 150; // while it plays
/**
 * Only the table is cut to this number, after the group is chosen. The colours, the span, the
 * saved files and the counts still take in the tasks beyond it.
 */
const MOST = 500; // bars drawn
const MOST_SHORT = 5;
const STATUSES: readonly Status[] = ['waiting', 'progress', 'built'];

/**
 * One reading of the model in front, made whole by read() and never patched. `first` and `last`
 * span all tasks, whatever group is chosen. The order of `tasks` has to be that of
 * `schedule.tasks`, since put() finds a task in the one list and changes the other at the same
 * index.
 */
interface Now {
  entry: ModelEntry;
  schedule: Schedule;
  tasks: MatchedTask[];
  site: SiteRecord;
  short: Shortage[];
  first: Day;
  last: Day;
}

/**
 * Changes don't touch `now`: they go out through setSchedule() or commit(), and come back as an
 * event that runs refresh(), read() and draw(). The picked day takes a shorter way, through go(),
 * which repaints the model and marks the rows without building the table again.
 */
export function createConstructionPanel(app: HalvynContext): { element: HTMLElement; actions: HTMLElement[]; dispose: Dispose } {
  const { t, ST } = app;
  let now: Now | null = null;
  // Null until read() picks a day. Setting it back to null makes the next read() pick one anew.
  let day: Day | null = null;
  let on = false; // the model is painted
  let group = '';
  let standing = false; // what is not there yet is hidden
  let playing: ReturnType<typeof setInterval> | null = null;

  // Worked out at each call, because the colour space can change while the panel is open.
  const colors = (): Record<Status, string> => {
    const theme = colourSpace() === 'model' ? 'dark' : 'light';
    return { waiting: OTHER_COLOR[theme], progress: CATEGORICAL[theme][2], built: CATEGORICAL[theme][1] };
  };

  // ---- the model on a day

  const paint = () => {
    if (!now || day === null) return;
    const shown = statusAt(inGroup(now.tasks, group), day);
    const palette = colors();
    ST.colorOff?.(true);
    ST.viewer.setColors(new Map([...shown].map(([key, status]) => [key, palette[status]])));
    // What belongs to no task stays visible, and so do the tasks of other groups while one group
    // is chosen, because only waiting elements of `shown` are taken away. This step only hides;
    // bringing everything back is left to unpaint() and the switch.
    if (standing) {
      const waiting = new Set([...shown].flatMap(([key, status]) => (status === 'waiting' ? [key] : [])));
      showOnly(app, [...now.entry.model.classOf.keys()].map((id) => now!.entry.model.keyBase + id).filter((key) => !waiting.has(key)));
    }
    // Counts elements, not tasks. A status that no element has is missing from the map and shows
    // as 0 in the legend.
    const counts = new Map<Status, number>();
    for (const status of shown.values()) counts.set(status, (counts.get(status) ?? 0) + 1);
    legend.replaceChildren(...STATUSES.map((status) => h('span', null, h('i', { style: `background: ${palette[status]}` }), t(`fd.status.${status}`, { n: counts.get(status) ?? 0 }))));
    on = true;
  };
  const unpaint = () => {
    // Without this, colours and hiding that came from elsewhere would be reset by a panel that had
    // painted nothing.
    if (!on) return;
    on = false;
    ST.viewer.setColors(null);
    if (standing) showOnly(app, null);
    legend.replaceChildren();
  };
  // Every choice of a day by the slider, the date field, the player, a shortage or the film comes
  // through here. Setting the two fields from code fires no input or change event, so it doesn't
  // loop. A date outside the slider's range leaves the slider at its end, while `day` keeps the
  // date itself.
  const go = (next: Day) => {
    if (!now) return;
    day = next;
    slider.value = String(next);
    date.value = dayText(next);
    paint();
    mark();
  };
  // The days of the chosen group only, unlike `first` and `last` of `now`. Tasks on days 10 to 14
  // and 12 to 20 give [10, 20].
  const span = (): [Day, Day] => {
    const tasks = inGroup(now?.tasks ?? [], group);
    return tasks.reduce(([least, most], { start, finish }) => [Math.min(least, start), Math.max(most, finish)], [Infinity, -Infinity]);
  };
  const stop = () => {
    if (playing !== null) clearInterval(playing);
    playing = null;
    play.replaceChildren(icon(playIcon, 'small'));
    play.setAttribute('aria-label', t('fd.play'));
  };
  const toggle = () => {
    // The same button stops, so a second interval can't start beside the first.
    if (playing !== null || !now) return stop();
    // Taken once at the start, so choosing another group while it plays doesn't move the end.
    const [first, last] = span();
    // From past the end it starts over one day before the first task, when nothing has begun. From
    // any other day it goes on from there.
    if (day === null || day > last) go(first - 1);
    play.replaceChildren(icon(pauseIcon, 'small'));
    play.setAttribute('aria-label', t('fd.pause'));
    playing = setInterval(() => {
      // The last step shown is the day after the last finish, when every bar counts as built. With
      // the last finish on day 20, the tick at day 20 still goes on to 21, and the next one stops.
      // It also stops once the model is no longer painted.
      if (!on || day === null || day > last) return stop();
      // Clearing the interval doesn't call back a frame already asked for, so the frame checks
      // again that it is still playing.
      requestAnimationFrame(() => playing !== null && day !== null && go(day + 1));
    }, DAY_MS);
  };

  // ---- changing the schedule

  const change = (tasks: Task[]) => now && setSchedule(now.entry, { ...now.schedule, tasks, own: undefined });
  // `task` has to be an object from the present `now.tasks`, since it is looked up by identity.
  const put = (task: MatchedTask, changes: Partial<Task>) => change(now!.schedule.tasks.map((each, at) => (at === now!.tasks.indexOf(task) ? { ...each, ...changes } : each)));
  // A key is the model's key base plus the line id, so the base comes off before the file is
  // asked. An element without a GlobalId gives an empty string.
  const guidOf = (key: number) => String(now!.entry.ifc.api.file(now!.entry.ifc.mid).attr(key - now!.entry.model.keyBase, 'GlobalId') ?? '');
  // The selection can span several models; only elements of this one count, and those without a
  // GlobalId are dropped.
  const picked = () => [...ST.viewer.selection].filter((key) => app.entryOf(key) === now?.entry).map(guidOf).filter(Boolean);
  const link = (task: MatchedTask) => {
    const guids = picked();
    if (!guids.length) return app.status(t('fd.link.pick'), true);
    // Replaces all the rows the task had, so earlier links are gone, not added to.
    put(task, { rows: guids.map((value) => ({ field: 'GlobalId', value })) });
    app.status(t('fd.link.done', { task: task.name, n: guids.length }), false, true);
  };
  const keep = async () => {
    if (!now) return;
    // Taken before the wait, because read() can replace `now` while the commit runs.
    const { entry, tasks } = now;
    // The keys hold for this session's model only, so GlobalIds are written in their place. They
    // are gathered before the commit is awaited, as guidOf() reads `now`.
    const { problem } = await commit(app, keepSchedule(tasks.map(({ keys, unmatched: _, ...task }) => ({ ...task, guids: keys.map(guidOf) }))), { label: t('fd.undo.keep'), verb: 'model.verb.changed' });
    if (problem) return app.status(problem, true);
    // Reached only when the commit went through, so after a failed one the session's schedule is
    // still there.
    setSchedule(entry, null);
    app.status(t('fd.kept', { n: tasks.length }), false, true);
  };
  // Without a schedule, or where planDates() gives no plan, the tasks stay as they are and the
  // status line says so.
  const replan = () => {
    const planned = now && planDates(now.schedule.tasks);
    if (!planned) return app.status(t('fd.replan.cannot'), true);
    change(planned.tasks);
    app.status(t('fd.replan.done', { n: planned.critical.size }), false, true);
  };
  // Shows a problem itself and answers whether the commit went through, so callers add only their
  // message of success. `label` is a text key.
  const site = async (operation: Parameters<typeof commit>[1], label: string) => {
    const { problem } = await commit(app, operation, { label: t(label), verb: 'model.verb.changed' });
    if (problem) app.status(problem, true);
    return !problem;
  };
  // Null takes the mark off again. It works on the picked elements, whether or not a task holds
  // them.
  const built = (at: Day | null) => {
    const guids = picked();
    if (!guids.length) return app.status(t('fd.link.pick'), true);
    void site(markBuilt(guids, at), 'fd.undo.site').then((done) => done && app.status(t(at === null ? 'fd.site.unmarked' : 'fd.site.marked', { n: guids.length }), false, true));
  };
  const baseline = async () => {
    if (!now || !(await site(keepBaseline(now.tasks, today()), 'fd.undo.baseline'))) return;
    app.status(t('fd.baseline.done', { date: dayText(today()), n: now.tasks.length }), false, true);
  };

  // ---- files

  const base = () => (now?.schedule.file ?? now?.entry.name ?? 'schedule').replace(/\.[^.]+$/, '');
  const download = (text: string, name: string, type = 'text/csv;charset=utf-8') =>
    app.guard(async () => {
      // The byte order mark lets spreadsheet programs read the CSV as UTF-8. Other types go out as
      // they are.
      const saved = await app.host.download(type.startsWith('text/csv') ? `\ufeff${text}` : text, name, type);
      if (saved) app.status(t('fd.template.done', { name: saved }), false, true);
    });
  const progress = (at: Day) => {
    const { entry, tasks, site: record } = now!;
    const boxes = boundsMapOf(entry.model.batches, tasks.flatMap(({ keys }) => keys));
    // The volume of the box along the axes, not of the body, so a slanting element weighs more
    // than it fills. A box of 4 by 0.2 by 3 gives 2.4, and an element without a box gives 0.
    const volume = (key: number) => {
      const box = boxes.get(key);
      return box ? box.max.reduce((product, most, axis) => product * Math.max(0, most - box.min[axis]), 1) : 0;
    };
    // An element with no record counts as done on day Infinity, so never. One done on day 12 is
    // built at day 15 and not yet at day 10.
    return progressAt(tasks, at, (key) => (record.done.get(guidOf(key)) ?? Infinity) <= at, volume);
  };
  // Empty while there is a schedule. Menu actions that use `now!` lean on this reason being set
  // otherwise.
  const why = () => (now ? '' : t('fd.empty.why'));
  const saveMenu = (from: HTMLElement) => {
    // From the model in front rather than from `now`, so the template can be saved before there is
    // any schedule.
    const storeys = app.cur()?.model.storeys.map(({ name }) => name) ?? [];
    const tasks = now?.schedule.tasks ?? [];
    void menu(from, t('fd.save'), [
      { label: t('fd.save.csv'), why: why(), action: () => void download(writeTasks(tasks), `${base()} links.csv`) },
      { label: t('fd.save.xml'), why: why(), action: () => void download(writeMspdi(tasks, { title: base() }), `${base()}.xml`, 'application/xml') },
      { label: t('fd.save.site'), why: why(), action: () => void download(siteCsv(tasks, now!.site.baseline?.tasks ?? null, progress(day ?? today())), `${base()} progress.csv`) },
      { label: t('fd.save.template'), why: storeys.length ? '' : t('fd.none.storeys'), action: () => void download(templateCsv(storeys), `${(app.cur()?.name ?? '').replace(/\.ifc$/i, '')} tasks.csv`) },
    ]);
  };

  // ---- the panel

  const tool = (symbol: string, label: string, run: (from: HTMLButtonElement) => unknown) => {
    const button = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t(label), 'data-tip': t(label) }, icon(symbol, 'small'));
    button.onclick = () => void run(button);
    return button;
  };
  const play = tool(playIcon, 'fd.play', toggle);
  const slider = h('input', { type: 'range', step: '1', 'aria-label': t('fd.day') });
  // The input event fires while the slider is dragged, so the model follows before it is let go.
  slider.oninput = () => go(Number(slider.value));
  const date = h('input', { type: 'date', class: 'input small', 'aria-label': t('fd.day') });
  date.onchange = () => {
    const next = parseDay(date.value);
    // An emptied or unreadable date changes nothing; the model stays on the day it had.
    if (next !== undefined) go(next);
  };
  const legend = h('div', { class: 'fd-legend', role: 'status' });
  const choice = h('select', { class: 'select small', 'aria-label': t('fd.group') });
  choice.onchange = () => {
    group = choice.value;
    // Only the rows change with the group. The slider and the bars keep the span of all tasks, so
    // bars don't shift between groups.
    draw();
    if (on) paint();
  };
  const only = h('input', { type: 'checkbox', role: 'switch', class: 'switch' });
  only.onchange = () => {
    standing = only.checked;
    // paint() only ever hides, so what was hidden has to be brought back here.
    if (!standing) showOnly(app, null);
    if (on) paint();
  };
  const bar = h('div', { class: 'fd-bar' }, play, slider, date, choice, h('label', { class: 'line' }, only, t('fd.standing')), legend);
  const body = h('div', { class: 'fd-tasks' });
  const note = h('p', { class: 'muted fd-note' });
  const element = h('div', { class: 'construction' }, bar, body, note);

  const keeping = tool(keepIcon, 'fd.keep', keep);
  const clear = tool(clearIcon, 'fd.clear', () => {
    if (!now) return;
    // Stopped and unpainted while `now` and `standing` still tell what was shown. With the day at
    // null, a schedule that comes up next starts on a day of its own.
    stop();
    unpaint();
    group = '';
    day = null;
    setSchedule(now.entry, null);
    app.status(t('fd.cleared'));
  });
  // The two entries for resources need only `app`, so unlike the others they give no reason
  // against running.
  const more = tool(moreIcon, 'fd.more', (from) =>
    void menu(from, t('fd.more'), [
      { label: t('fd.replan'), why: why(), action: replan },
      { label: t('fd.baseline'), why: why(), action: () => void baseline() },
      { label: t('fd.res.open'), line: true, action: () => void openResources(app) },
      { label: t('fd.res.file'), action: () => void openResourceTable(app) },
      { label: t('fd.site.mark'), line: true, why: why(), action: () => built(day ?? today()) },
      { label: t('fd.site.unmark'), why: why(), action: () => built(null) },
    ]),
  );
  const film = tool(filmIcon, 'fd.video.button', async () => {
    if (!now) return;
    const [first, last] = span();
    // The film moves the day through go() itself, and the player would move it at the same time.
    stop();
    // Loaded at the first recording, not with the panel. A task counts on both its start and its
    // finish day, and the group is looked up anew for each day.
    await (await import('./film-ui')).recordFilm(app, { first, last, name: base(), show: go, tasksOn: (at) => inGroup(now!.tasks, group).filter(({ start, finish }) => start <= at && at <= finish).map(({ name }) => name) });
  });
  film.disabled = typeof MediaRecorder === 'undefined';
  if (film.disabled) film.dataset.tip = t('fd.video.cannot');

  /// The line of the picked day, and how far each task is.
  const mark = () => {
    if (!now || day === null) return;
    const { first, last } = now;
    for (const [status, color] of Object.entries(colors())) body.style.setProperty(`--${status}`, color);
    // A share of the span, with both ends counted as whole days. For days 100 to 109, day 104
    // gives 4 / 10 = 0.4 and day 110 gives 1.
    body.style.setProperty('--day', String((day - first) / (last - first + 1)));
    body.querySelectorAll<HTMLElement>('[data-task]').forEach((row) => {
      const task = now!.tasks[Number(row.dataset.task)];
      // The finish day is still a day of work. A task from 12 to 14 waits on 11, is in progress on
      // 12 to 14 and is built from 15.
      row.dataset.status = day! > task.finish ? 'built' : day! >= task.start ? 'progress' : 'waiting';
    });
  };

  // `at` is the place among all tasks, not among the rows shown, because mark() looks the task up
  // by it.
  const row = (task: MatchedTask, at: number, current: Now, state: ReturnType<typeof progress>[number] | null) => {
    const { first, last } = current;
    // The last day counts, too. With days 100 to 109 the length is 10, and a task from 102 to 104
    // has its bar from 0.2 to 0.5.
    const length = last - first + 1;
    // Moving the start of a task from 10–14 to 12 gives 12–16. A finish set before the start is
    // held at the start, so a task lasts at least one day.
    const input = (name: 'start' | 'finish') => {
      const field = h('input', { type: 'date', class: 'input small', value: dayText(task[name]), 'aria-label': t(`fd.col.${name}.of`, { task: task.name }) });
      field.onchange = () => {
        const next = parseDay(field.value);
        if (next === undefined) return;
        // a task that is moved keeps its length
        put(task, name === 'start' ? { start: next, finish: next + task.finish - task.start } : { finish: Math.max(next, task.start) });
      };
      return field;
    };
    const needs = ({ name: called, needs: own }: MatchedTask) => {
      const before = needsText(own).replaceAll('|', '; ');
      // Marked as invalid when one of the task's needs is among the shortages and that shortage
      // names this task.
      const field = h('input', { class: 'input small', 'aria-invalid': own.some(({ name }) => current.short.some((each) => sameName(each.name) === sameName(name) && each.tasks.includes(called))) || null, value: before, placeholder: t('fd.needs.how'), 'aria-label': t('fd.needs.of', { task: called }) });
      field.onchange = () => {
        const { needs: next, bad } = parseNeeds(field.value);
        // One unreadable part refuses the whole text: nothing is stored and the field goes back to
        // what it said before.
        if (!bad.length) return put(task, { needs: next });
        app.status(t('fd.needs.bad', { value: bad.join(', ') }), true);
        field.value = before;
      };
      return field;
    };
    const flag = state?.flag ? h('em', { class: `fd-${state.flag}` }, t(`fd.site.${state.flag}`, { n: state.days })) : null;
    return h(
      'tr',
      { 'data-task': String(at) },
      h('td', null, h('button', { type: 'button', 'data-tip': t('fd.row.tip'), onclick: () => app.select(task.keys) }, task.name, flag)),
      h('td', null, input('start')),
      h('td', null, input('finish')),
      h('td', { class: 'number' }, String(task.keys.length)),
      h('td', null, needs(task)),
      h('td', null, h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('fd.link.of', { task: task.name }), 'data-tip': t('fd.link'), onclick: () => link(task) }, icon(linkIcon, 'small'))),
      h('td', { class: 'fd-span' }, h('i', { style: `--from: ${(task.start - first) / length}; --to: ${(task.finish + 1 - first) / length}` })),
    );
  };

  // Builds the whole table anew from `now`. It runs after each read() and when another group is
  // chosen.
  const draw = () => {
    const current = now;
    bar.hidden = !current;
    keeping.hidden = !current || !!current.schedule.own;
    clear.hidden = !current || !!current.schedule.own;
    if (!current) {
      note.textContent = '';
      return body.replaceChildren(
        h('div', { class: 'empty' }, icon(emptyIcon), h('p', null, t('fd.empty')), h('div', { class: 'line' },
          h('button', { type: 'button', class: 'button', onclick: () => void openSchedule(app) }, t('fd.open')),
          h('button', { type: 'button', class: 'button', disabled: !app.cur()?.model.storeys.length, onclick: () => startSchedule(app) }, t('fd.start')))),
      );
    }
    const { tasks, schedule, first, last, site: record } = current;
    // One day more at each end, so the slider reaches a day when nothing has begun and one when
    // all is built.
    slider.min = String(first - 1);
    slider.max = String(last + 1);
    const groups = groupsOf(tasks);
    choice.hidden = !groups.length;
    choice.replaceChildren(h('option', { value: '' }, t('fd.group.all')), ...groups.map((each) => h('option', { value: each.key, selected: each.key === group }, `${each.kind === 'package' && each.stage ? '\u2003' : ''}${each.name}`)));
    const shown = inGroup(tasks, group).slice(0, MOST);
    // Without site records there is nothing to compare, and the boxes of all elements needn't be
    // worked out.
    const states = record.done.size ? progress(day ?? today()) : null;
    // Replacing the rows can lose the scroll position, so it is kept here and set again once they
    // are in.
    const top = body.scrollTop;
    const name = h('input', { class: 'input small', placeholder: t('fd.new'), 'aria-label': t('fd.new'), maxLength: 200 });
    name.onkeydown = (event) => {
      if (event.key !== 'Enter' || !name.value.trim()) return;
      // A new task lasts five days, as both ends count: from 20 it runs to 24. It is linked to
      // what is picked, and to nothing if nothing is.
      const start = day ?? last + 1;
      change([...schedule.tasks, newTask({ name: name.value.trim(), start, finish: start + 4, rows: picked().map((value) => ({ field: 'GlobalId', value })) })]);
    };
    const missing = (each: Shortage) => {
      const said = t('fd.res.short', { name: each.name, need: each.need, count: each.count, from: dayText(each.from), to: dayText(each.to), tasks: each.tasks.join(', ') });
      return h('li', null, h('button', { type: 'button', 'data-tip': t('fd.res.short.tip'), onclick: () => go(each.from) }, said));
    };
    body.replaceChildren(
      ...(current.short.length ? [h('ul', { class: 'fd-short', 'aria-label': t('fd.res.shortages') }, current.short.slice(0, MOST_SHORT).map(missing), current.short.length > MOST_SHORT && h('li', { class: 'muted' }, t('fd.res.more', { n: current.short.length - MOST_SHORT })))] : []),
      h('table', { class: 'table' },
        h('thead', null, h('tr', null, h('th', null, t('fd.col.task')), h('th', null, t('fd.col.start')), h('th', null, t('fd.col.finish')), h('th', { class: 'number' }, t('fd.col.elements')), h('th', null, t('fd.col.needs')), h('th'), h('th', { class: 'fd-span' }, h('span', null, dayText(first)), h('span', null, dayText(last))))),
        h('tbody', null, shown.map((task) => row(task, tasks.indexOf(task), current, states?.[tasks.indexOf(task)] ?? null))),
        h('tfoot', null, h('tr', null, h('td', { colSpan: 7 }, name)))),
    );
    body.scrollTop = top;
    const lost = tasks.flatMap((task) => task.unmatched.map((each) => t(each.unknownField ? 'fd.err.nofield' : 'fd.err.nomatch', { line: each.line ?? '–', field: each.field, value: each.value })));
    const problems = [...schedule.errors.map((error) => t(`fd.err.${error.message}`, { ...error })), ...lost];
    // The number covers all problems, but only the first three are spelled out, those of reading
    // the schedule before rows that matched nothing.
    note.textContent = [!schedule.own && t('fd.notkept'), problems.length > 0 && t('fd.problems', { n: problems.length }), ...problems.slice(0, 3)].filter(Boolean).join(' ');
    mark();
  };

  const read = async () => {
    const entry = app.cur();
    // Kept so that an edit of the same model can be told from a change of model after `now` is
    // emptied.
    const before = now?.entry;
    now = null;
    if (!entry) return;
    await readyIndex(entry);
    // Another model may have come to the front during the wait, and this reading would then be of
    // the wrong one.
    if (entry !== app.cur()) return;
    const schedule = scheduleOf(entry);
    if (!schedule) return;
    const tasks = matchedTasks(entry);
    const [first, last] = tasks.reduce(([least, most], { start, finish }) => [Math.min(least, start), Math.max(most, finish)], [Infinity, -Infinity]);
    now = { entry, schedule, tasks, site: readSite(writerOf(entry)), short: shortages(demandOf(tasks, readResources(writerOf(entry))), tasks), first, last };
    // After an edit of the same model the picked day stays. A first reading, another model or a
    // cleared day picks a new one.
    if (before !== entry || day === null) {
      // what the file brings is built; the person moves the day
      day = schedule.own ? last + 1 : first;
      // The range goes before the value, because a slider clamps its value to the limits it has at
      // that moment. draw() would set them too late.
      slider.min = String(first - 1);
      slider.max = String(last + 1);
      slider.value = String(day);
      date.value = dayText(day);
      // A schedule from the model itself leaves the colours alone until a day is chosen; one that
      // isn't kept yet is painted at once.
      if (!schedule.own) paint();
    } else if (on) paint();
  };
  const refresh = soon(() => {
    // A panel out of sight reads nothing; watchSight() below calls for a refresh. draw() also runs
    // when read() found no schedule, and then shows the empty panel.
    if (element.checkVisibility()) void read().then(draw);
  });
  return {
    element,
    actions: [tool(openIcon, 'fd.open', () => openSchedule(app)), keeping, tool(saveIcon, 'fd.save', saveMenu), film, more, clear],
    dispose: dispose(
      stop,
      app.on('active', () => {
        stop();
        // Before the reset below, so that colours and hiding don't outlast the change of model.
        unpaint();
        [day, group] = [null, ''];
        refresh();
      }),
      app.on('edit', refresh),
      onSchedule(refresh),
      onSpaceChange(() => {
        // The model is repainted only if this panel had painted it, but the bars take their
        // colours from mark() in any case.
        if (on) paint();
        mark();
      }),
      watchSight(element, refresh),
    ),
  };
}
