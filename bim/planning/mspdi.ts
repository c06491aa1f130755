/// Schedules in the XML form that project planning programs exchange (MSPDI): outline levels make stages and packages.

import { type Day, dayText, parseDay } from './days';
import { type LinkType, newTask, type Predecessor, type Task, type TaskError } from './tasks';

/// By their number in the file.
const LINKS: LinkType[] = ['FF', 'FS', 'SF', 'SS'];
/**
 * Lags are whole days in tasks but tenths of a minute in the file: 8 × 60 × 10. Reading rounds, so
 * 7200, a day and a half, becomes 2 days.
 */
const TENTHS_A_DAY = 4800; // of a minute, in eight hours of work

interface XmlTask {
  uid: string;
  name: string;
  level: number;
  summary: boolean;
  start: Day | undefined;
  finish: Day | undefined;
  preds: Predecessor[];
}

/**
 * One pass over the text, so that `&amp;lt;` becomes `&lt;` and is not decoded a second time.
 * Numbers outside the range of Unicode stay as they were written.
 */
const unescape = (text: string): string =>
  text.replace(/&(#x[\da-f]+|#\d+|amp|lt|gt|quot|apos);/gi, (whole, code: string) => {
    const known = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }[code.toLowerCase()];
    const point = code[0] === '#' ? Number(code[1].toLowerCase() === 'x' ? `0${code.slice(1)}` : code.slice(1)) : NaN;
    return known ?? (point > 0 && point < 0x110000 ? String.fromCodePoint(point) : whole);
  });
/**
 * XML 1.0 forbids most control characters even as references, so they become spaces, line breaks
 * and tabs included.
 */
const escape = (text: string): string => text.replace(/[\p{Cc}\ufffe\uffff]/gu, ' ').replace(/[&<>"]/g, (c) => `&#${c.charCodeAt(0)};`);

/// Tasks without a name are placeholders of the planning program and are left out.
export function readMspdi(text: string): { tasks: Task[]; errors: TaskError[] } {
  const all: XmlTask[] = [];
  for (const { 1: body } of text.matchAll(/<Task>([^]*?)<\/Task>/g)) {
    // what a task holds of others has the same names inside
    const preds = [...body.matchAll(/<PredecessorLink>([^]*?)<\/PredecessorLink>/g)].flatMap(([, link]): Predecessor[] => {
      const uid = fieldOf(link, 'PredecessorUID');
      // A missing type counts as 1, FS, and so does an unknown one. The text "0" is not empty, so
      // FF survives the `||`.
      return uid ? [{ uid, type: LINKS[Number(fieldOf(link, 'Type') || 1)] ?? 'FS', lag: Math.round(Number(fieldOf(link, 'LinkLag') || 0) / TENTHS_A_DAY) }] : [];
    });
    // Without this, `fieldOf` could take the `Start` of a baseline for the task's own, as it
    // returns the first match.
    const own = body.replace(/<(PredecessorLink|ExtendedAttribute|Baseline|TimephasedData|OutlineCode)>[^]*?<\/\1>/g, '');
    const day = (name: string) => parseDay(fieldOf(own, name).slice(0, 10));
    all.push({ uid: fieldOf(own, 'UID'), name: fieldOf(own, 'Name'), level: Number(fieldOf(own, 'OutlineLevel') || 1), summary: fieldOf(own, 'Summary') === '1', start: day('Start'), finish: day('Finish'), preds });
  }
  const heads: string[] = [];
  const tasks: Task[] = [];
  all.forEach(({ uid, name, level, summary, start, finish, preds }, at) => {
    // A task at level n keeps at most n - 1 headings. After headings A and B at levels 1 and 2, a
    // task at level 2 cuts the list back to A.
    heads.length = Math.min(heads.length, Math.max(0, level - 1));
    // A task followed by a deeper one is a heading too, even when the file doesn't mark it as a
    // summary.
    const head = summary || (all[at + 1]?.level ?? 0) > level;
    if (head) {
      // the project itself stands at level 0
      if (level > 0) heads[level - 1] = name;
      return;
    }
    if (!name || start === undefined) return;
    // The outermost heading is the stage and the innermost the package; those between are dropped.
    // Under A, B and C that gives A and C, under A alone no package. The filter skips unnamed
    // headings and gaps from skipped levels.
    const [stage = '', ...packages] = heads.filter(Boolean);
    tasks.push(newTask({ uid, name, start, finish: Math.max(start, finish ?? start), stage, package: packages.at(-1) ?? '', preds }));
  });
  return { tasks, errors: [] };
}

/**
 * Finds only tags without attributes that hold plain text, and gives '' when there is none. The
 * name goes into the pattern as it is, so it must hold no special characters.
 */
const fieldOf = (xml: string, name: string): string => unescape(new RegExp(`<${name}>([^<]*)</${name}>`).exec(xml)?.[1] ?? '').trim();

/**
 * Tasks get new numbers from 1, all before the first line is written, because a predecessor may
 * come later in the list. Headings go on counting from there, so no number is used twice.
 */
export function writeMspdi(tasks: readonly Task[], { title = '' } = {}): string {
  const lines: string[] = [];
  const uids = new Map<Task, number>();
  const given = new Map<string, number>();
  let next = 1;
  for (const task of tasks) {
    uids.set(task, next);
    if (task.uid) given.set(task.uid, next);
    next++;
  }
  const put = (uid: number, name: string, level: number, { start, finish }: Pick<Task, 'start' | 'finish'>, summary: boolean, preds: readonly Predecessor[] = []) => {
    // Links to tasks outside this list are left out, as the file would have no number for them.
    const links = preds.flatMap(({ uid: before, type, lag }) => (given.has(before) ? [`<PredecessorLink><PredecessorUID>${given.get(before)}</PredecessorUID><Type>${LINKS.indexOf(type)}</Type><LinkLag>${lag * TENTHS_A_DAY}</LinkLag><LagFormat>7</LagFormat></PredecessorLink>`] : []));
    lines.push(
      `<Task><UID>${uid}</UID><ID>${lines.length + 1}</ID><Name>${escape(name)}</Name><OutlineLevel>${level}</OutlineLevel><Start>${dayText(start)}T08:00:00</Start><Finish>${dayText(finish)}T17:00:00</Finish><Summary>${Number(summary)}</Summary>${links.join('')}</Task>`,
    );
  };
  const span = (of: readonly Task[]) => ({ start: Math.min(...of.map(({ start }) => start)), finish: Math.max(...of.map(({ finish }) => finish)) });
  // Groups by stage, then by package, in order of first appearance. A heading is written before
  // its members, since the outline rests on order and level. Tasks with an empty name for a group
  // get no heading and stay at the same level.
  const nested = (of: readonly Task[], level: number, keys: readonly ('stage' | 'package')[]) => {
    const [key, ...rest] = keys;
    if (!key) return of.forEach((task) => put(uids.get(task)!, task.name, level, task, false, task.preds));
    const groups = new Map<string, Task[]>();
    for (const task of of) groups.set(task[key], [...(groups.get(task[key]) ?? []), task]);
    for (const [name, members] of groups) {
      if (name) put(next++, name, level, span(members), true);
      nested(members, name ? level + 1 : level, rest);
    }
  };
  nested(tasks, 1, ['stage', 'package']);
  return `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<Project xmlns="http://schemas.microsoft.com/project"><Title>${escape(title)}</Title>\n<Tasks>\n${lines.join('\n')}\n</Tasks></Project>\n`;
}
