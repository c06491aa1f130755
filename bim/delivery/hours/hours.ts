/// The hours that a person works on a project, by day and fee stage. The clock counts while the application is in front
/// of them and in use; what it counts never leaves this browser unless they save it.

import { csvText, parseCsv, readCsvCell } from '../../../base/csv';
import { isRecord, newId, oneLine } from '../document';

const GAP = 90; // seconds between two ticks that still count
/**
 * The day and edit limits are in seconds (24 hours and 1000 hours), while edits and stages are
 * counts of entries.
 */
const LIMIT = { day: 86_400, edit: 1000 * 3600, edits: 2000, stages: 100 };

export interface Stage {
  id: string;
  name: string;
  fee: number | null;
  hours: number | null; // that the fee was worked out for
  rate: number | null; // an hour
}

export interface Edit {
  day: string;
  stage: string;
  seconds: number;
  note: string;
  at: number; // ms
}

/**
 * Counted time and corrections are kept apart: days holds what the clock added, edits holds signed
 * corrections, and a stage's total is the sum of both. Its current stage is an id from stages, or
 * empty when none is chosen.
 */
export interface Hours {
  v: 1;
  project: string;
  currency: string;
  idleMin: number;
  current: string;
  stages: Stage[];
  days: Record<string, Record<string, number>>; // day, stage, seconds
  edits: Edit[];
}

export const newHours = (project: string, currency: string, stages: readonly string[]): Hours => ({
  v: 1, project, currency, idleMin: 5, current: '', stages: stages.map((name, at) => ({ id: `s${at + 1}`, name, fee: null, hours: null, rate: null })), days: {}, edits: [],
});

/**
 * Keeps seconds to the millisecond, so that many small additions don't pile up binary fractions.
 */
const round = (seconds: number) => Math.round(seconds * 1000) / 1000;
const DAY = /^\d{4}-\d\d-\d\d$/;
/**
 * Zero is a valid figure and stays. Negative, infinite and non-numeric values, numeric text among
 * them, become null.
 */
const figure = (value: unknown): number | null => (typeof value === 'number' && value >= 0 && Number.isFinite(value) ? value : null);

/**
 * Stored JSON and imported CSV both come through here. Without a list of stages the whole record
 * is refused; after that, faulty entries are dropped one by one. Stages come first because days,
 * edits and the current stage are kept only when they name a known stage.
 */
export function cleanHours(raw: unknown): Hours | null {
  if (!isRecord(raw) || !Array.isArray(raw.stages)) return null;
  const stages = raw.stages.filter(isRecord).slice(0, LIMIT.stages).flatMap(({ id, name, fee, hours, rate }): Stage[] => (oneLine(id, 40) ? [{ id: oneLine(id, 40), name: oneLine(name, 120), fee: figure(fee), hours: figure(hours), rate: figure(rate) }] : []));
  const known = new Set(stages.map(({ id }) => id));
  const days: Hours['days'] = {};
  for (const [day, own] of Object.entries(isRecord(raw.days) ? raw.days : {})) {
    // The test above zero also drops NaN. Infinity passes it and is brought down to 86,400 on the
    // next line.
    const counted = Object.entries(isRecord(own) ? own : {}).filter((each): each is [string, number] => known.has(each[0]) && typeof each[1] === 'number' && each[1] > 0);
    if (DAY.test(day) && counted.length) days[day] = Object.fromEntries(counted.map(([stage, seconds]) => [stage, round(Math.min(seconds, LIMIT.day))]));
  }
  // Corrections may be negative, so their seconds need only be finite. An unusable time of entry
  // becomes 0.
  const edits = (Array.isArray(raw.edits) ? raw.edits : []).filter(isRecord).slice(0, LIMIT.edits).flatMap(({ day, stage, seconds, note, at }): Edit[] =>
    typeof day === 'string' && DAY.test(day) && known.has(String(stage)) && typeof seconds === 'number' && Number.isFinite(seconds) ? [{ day, stage: String(stage), seconds: round(seconds), note: oneLine(note), at: figure(at) ?? 0 }] : [],
  );
  // A missing limit gives NaN, which fails both comparisons and falls back to 5, as do 0 and 241;
  // 240 is kept.
  const idle = Number(raw.idleMin);
  return { v: 1, project: oneLine(raw.project), currency: oneLine(raw.currency, 12), idleMin: idle > 0 && idle <= 240 ? idle : 5, current: known.has(String(raw.current)) ? String(raw.current) : '', stages, days, edits };
}

/// The day where the person is.
export const dayAt = (ms: number): string => {
  // The local getters make the day turn at local midnight, not at UTC midnight. Months count from
  // zero, hence the 1, and the padding lets these strings sort in order of time.
  const date = new Date(ms);
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0')).join('-');
};

/**
 * The empty string means that time is being counted, so callers can test it as false.
 */
export type Why = '' | 'no-project' | 'no-stage' | 'hidden' | 'no-focus' | 'idle';

export class Clock {
  private last: number | null = null;

  /**
   * The next tick then has nothing to measure from and adds no time. The session calls this when
   * the project changes, so the new one isn't charged for time spent on the old.
   */
  reset(): void {
    this.last = null;
  }

  tick(record: Hours | null, now: number, { visible, focused, lastInput }: { visible: boolean; focused: boolean; lastInput: number }): Why {
    const before = this.last;
    // Set before any of the returns below, so a hidden or idle span is used up tick by tick and
    // isn't added in one piece when the person comes back.
    this.last = now;
    if (!record) return 'no-project';
    if (!record.stages.some(({ id }) => id === record.current)) return 'no-stage';
    if (!visible) return 'hidden';
    if (!focused) return 'no-focus';
    if (now - lastInput >= record.idleMin * 60_000) return 'idle';
    const gap = before === null ? 0 : (now - before) / 1000;
    // A longer gap, as after the computer slept, adds nothing at all rather than 90 seconds. A
    // system clock set back gives a negative gap, which is skipped too.
    if (gap > 0 && gap <= GAP) {
      // The whole gap goes to the day of this tick, even when it began before midnight.
      const day = (record.days[dayAt(now)] ??= {});
      day[record.current] = round(Math.min(LIMIT.day, (day[record.current] ?? 0) + gap));
    }
    return '';
  }
}

const secondsOf = ({ days, edits }: Hours, stage: string): number =>
  Object.values(days).reduce((sum, day) => sum + (day[stage] ?? 0), 0) + edits.reduce((sum, edit) => sum + (edit.stage === stage ? edit.seconds : 0), 0);

export function totals(record: Hours) {
  return record.stages.map((stage) => {
    const hours = Math.max(0, secondsOf(record, stage.id)) / 3600;
    // A budget of null or 0 gives no percentage, which also avoids dividing by zero. With 45 hours
    // used of 40, a rate of 50 and a fee of 2000, part is 112.5, cost 2250 and left -250.
    const part = stage.hours ? (hours / stage.hours) * 100 : null;
    const cost = stage.rate === null ? null : hours * stage.rate;
    const left = stage.fee === null || cost === null ? null : stage.fee - cost;
    // A missing part or remainder counts as 0, so it can't mark a stage as over. Exactly 100
    // percent is not over either.
    return { ...stage, used: hours, part, cost, left, over: (part ?? 0) > 100 || (left ?? 0) < 0 };
  });
}

/// What was counted and corrected on each day, the newest first.
export function byDay({ stages, days, edits }: Hours): { day: string; seconds: number; rows: { stage: string; seconds: number; notes: string[] }[] }[] {
  const all = [...new Set([...Object.keys(days), ...edits.map(({ day }) => day)])].sort().reverse();
  return all.map((day) => {
    const rows = stages.flatMap(({ id, name }) => {
      const own = edits.filter((edit) => edit.day === day && edit.stage === id);
      const seconds = own.reduce((sum, edit) => sum + edit.seconds, days[day]?.[id] ?? 0);
      // A stage whose correction cancels its count, 3600 and -3600, keeps its row so that the note
      // can still be read.
      return seconds || own.length ? [{ stage: name, seconds, notes: own.map(({ note }) => note).filter(Boolean) }] : [];
    });
    return { day, seconds: rows.reduce((sum, row) => sum + row.seconds, 0), rows };
  });
}

export function addEdit(record: Hours, { day, stage, hours, note = '', at }: { day: string; stage: string; hours: string | number; note?: string; at: number }): '' | 'day' | 'stage' | 'hours' | 'full' | 'negative' {
  // The pattern checks the form alone; Date.parse also turns away a month 13.
  if (!DAY.test(day) || Number.isNaN(Date.parse(day))) return 'day';
  if (!record.stages.some(({ id }) => id === stage)) return 'stage';
  // Accepts a decimal comma and a typographic minus: "−1,5" becomes -1.5, or -5400 seconds. Blank
  // text becomes NaN here because Number('') would give 0.
  const value = typeof hours === 'number' ? hours : hours.trim() ? Number(hours.trim().replace(',', '.').replace('−', '-')) : NaN;
  const seconds = round(value * 3600);
  // The first test catches NaN as well as zero and amounts that round to zero.
  if (!seconds || !(Math.abs(seconds) <= LIMIT.edit)) return 'hours';
  if (record.edits.length >= LIMIT.edits) return 'full';
  // Measured against the stage's total over all days, not the day named. With one hour on the
  // stage, -1 passes and -1.5 is refused; half a millisecond is left for rounding.
  if (secondsOf(record, stage) + seconds < -0.0005) return 'negative';
  record.edits.push({ day, stage, seconds, note: oneLine(note), at });
  return '';
}

/// Two tabs may have counted the same project: the larger count of a day holds, and corrections of both.
export function mergeHours(stored: Hours | null, mine: Hours): Hours {
  // Stages known to this record decide what is taken in, so adoptStages has to run first, or time
  // on a stage added in the other tab would be passed over. The record is changed in place.
  const known = new Set(mine.stages.map(({ id }) => id));
  for (const [day, own] of Object.entries(stored?.days ?? {})) {
    for (const [stage, seconds] of Object.entries(own)) {
      // Both tabs go on from the same stored count, so adding them would count that part twice.
      // Stored 600 against 480 here gives 600.
      if (known.has(stage) && seconds > (mine.days[day]?.[stage] ?? 0)) (mine.days[day] ??= {})[stage] = seconds;
    }
  }
  // Edits carry no id, so all five fields together tell whether two are the same one.
  const same = (a: Edit) => JSON.stringify([a.day, a.stage, a.seconds, a.at, a.note]);
  const has = new Set(mine.edits.map(same));
  for (const edit of stored?.edits ?? []) if (known.has(edit.stage) && !has.has(same(edit)) && mine.edits.length < LIMIT.edits) mine.edits.push(edit);
  return mine;
}

/// What another tab changed since this one last read or wrote the record (`base`): its stages and settings hold where
/// this tab has left its own as they were.
export function adoptStages(base: Hours | null, stored: Hours | null, mine: Hours): Hours {
  if (!stored) return mine;
  const stageOf = (record: Hours | null, id: string) => record?.stages.find((stage) => stage.id === id);
  for (const stage of mine.stages) {
    // A stage missing from base but stored under another name was created separately in both tabs.
    // This tab's stage takes a new id before anything is merged, so the two stay apart and the
    // loop below can add the other one.
    const theirs = stageOf(stored, stage.id);
    // both tabs gave one number to a new stage
    if (theirs && !stageOf(base, stage.id) && theirs.name !== stage.name) renumber(mine, stage, newId([...mine.stages, ...stored.stages], 's'));
  }
  // A stage in base but no longer stored was removed by the other tab. It stays here all the same
  // while it is current or has time on it.
  mine.stages = mine.stages.filter(({ id }) => stageOf(stored, id) || !stageOf(base, id) || id === mine.current || secondsOf(mine, id));
  for (const theirs of stored.stages) {
    const [own, before] = [stageOf(mine, theirs.id), stageOf(base, theirs.id)];
    // Found neither here nor in base, the stage is new from the other tab. If base has it, this
    // tab removed it, and it isn't brought back.
    if (!own && !before) mine.stages.push({ ...theirs });
    // Each field is settled alone: with a rate of 80 in base, an untouched 80 here takes the
    // stored 90, while an own 85 holds. Object.assign passes over the false values.
    if (own && before) Object.assign(own, ...STAGE_FIELDS.map((field) => own[field] === before[field] && { [field]: theirs[field] }));
  }
  if (base) Object.assign(mine, ...(['currency', 'idleMin'] as const).map((field) => mine[field] === base[field] && { [field]: stored[field] }));
  return mine;
}
const STAGE_FIELDS = ['name', 'fee', 'hours', 'rate'] as const;

/**
 * Days, edits and the current stage refer to a stage by id and must move with it, or its time
 * would be lost to the totals. The stage's own id changes last, since the steps above still look
 * for the old one.
 */
function renumber(record: Hours, stage: Stage, id: string): void {
  for (const own of Object.values(record.days)) {
    if (stage.id in own) own[id] = own[stage.id];
    delete own[stage.id];
  }
  for (const edit of record.edits) if (edit.stage === stage.id) edit.stage = id;
  if (record.current === stage.id) record.current = id;
  stage.id = id;
}

const HEAD = ['Stage', 'Name', 'Fee', 'Hours budget', 'Rate'];
/**
 * Nine decimals of an hour are finer than a millisecond, so reading the file back and rounding
 * restores the same seconds.
 */
const hoursOf = (seconds: number) => Number((seconds / 3600).toFixed(9));

/**
 * Writes settings, stages and time as three blocks that readHoursCsv tells apart by their heading
 * rows. The last column is empty for counted time and filled for a correction, which is why an
 * edit time of 0 is written as 1.
 */
export function hoursCsv({ project, currency, idleMin, current, stages, days, edits }: Hours): string {
  return csvText([
    ['Project', project], ['Currency', currency], ['Idle limit (minutes)', idleMin], ['Current stage', current],
    HEAD, ...stages.map(({ id, name, fee, hours, rate }) => [id, name, fee, hours, rate]),
    [],
    ['Day', 'Stage', 'Hours', 'Note', 'Edited'],
    ...Object.keys(days).sort().flatMap((day) => Object.entries(days[day]).map(([stage, seconds]) => [day, stage, hoursOf(seconds), '', ''])),
    ...edits.map(({ day, stage, seconds, note, at }) => [day, stage, hoursOf(seconds), note, at || 1]),
  ]);
}

/// Null for a text that holds no hours.
export function readHoursCsv(text: string): Hours | null {
  const said = new Map<string, string>();
  const [stages, days, edits]: [object[], Hours['days'], object[]] = [[], {}, []];
  let block = '';
  for (const row of parseCsv(text).map((cells) => cells.map(readCsvCell))) {
    const [one = '', two = '', three = '', four = '', five = ''] = row;
    const number = (cell: string) => (cell.trim() ? Number(cell) : null);
    // Heading rows switch the block. The day heading takes effect only after the stage heading, so
    // a text without stages ends as null.
    if (one === 'Stage' && two === 'Name') block = 'stages';
    else if (one === 'Day' && two === 'Stage') block = block && 'days';
    else if (!block) said.set(one, two);
    else if (block === 'stages') stages.push({ id: one, name: two, fee: number(three), hours: number(four), rate: number(five) });
    else {
      // An empty or unreadable hours cell gives NaN, and the row is skipped.
      const seconds = (number(three) ?? NaN) * 3600;
      if (Number.isNaN(seconds)) continue;
      // A filled last cell marks a correction, and "1" is turned back into the unknown time 0.
      if (five) edits.push({ day: one, stage: two, seconds, note: four, at: five === '1' ? 0 : Number(five) });
      else (days[one] ??= {})[two] = seconds;
    }
  }
  // Limits, day format and unknown stages are left to cleanHours, so the rows above are gathered
  // unchecked.
  return block ? cleanHours({ project: said.get('Project'), currency: said.get('Currency'), idleMin: Number(said.get('Idle limit (minutes)')), current: said.get('Current stage'), stages, days, edits }) : null;
}
