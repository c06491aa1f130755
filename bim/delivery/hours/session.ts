/// The running clock of the open project. It writes at most twice a minute, and takes in what another tab has counted.

import type { HalvynContext, ModelEntry } from '../../core/state';
import { costPlan } from '../../cost/settings';
import { writerOf } from '../../core/writer-of';
import { adoptStages, cleanHours, Clock, type Hours, mergeHours, newHours, type Why } from './hours';

const TICK = 15_000;
const WRITE = 30_000;
const KEY = 'halvyn.hours.';

const projectOf = ({ ifc: { api, mid } }: ModelEntry): string => {
  const file = api.file(mid);
  const [project] = file.ofType('IFCPROJECT');
  return project === undefined ? '' : String(file.attr(project, 'GlobalId') ?? '');
};
const stored = (id: string): Hours | null => {
  try {
    return cleanHours(JSON.parse(localStorage.getItem(KEY + id) ?? 'null'));
  } catch {
    return null;
  }
};

/// Whether somebody counts hours for this project; nothing runs otherwise.
export const isCounted = (entry: ModelEntry): boolean => stored(projectOf(entry)) !== null;

export interface HoursSession {
  record(): Hours | null;
  why(): Why;
  /// Changes the record and keeps it. The first change begins it.
  change(make: (record: Hours) => void): void;
  replace(record: Hours): void;
  blocked(): boolean;
}

let session: HoursSession | null = null;
const listeners = new Set<() => void>();

/// One clock runs for all who ask.
export const hoursSession = (app: HalvynContext): HoursSession => (session ??= begin(app));

export function onHours(changed: () => void): () => void {
  listeners.add(changed);
  return () => listeners.delete(changed);
}

function begin(app: HalvynContext): HoursSession {
  const clock = new Clock();
  let [project, record, why]: [string, Hours | null, Why] = ['', null, 'no-project'];
  let base: Hours | null = null; // as it was stored when this tab last read or wrote it
  let [written, dirty, blocked, lastInput] = [0, false, false, Date.now()];
  for (const type of ['pointerdown', 'pointermove', 'keydown', 'wheel']) addEventListener(type, () => (lastInput = Date.now()), { capture: true, passive: true });

  const write = (force = false) => {
    if (!record || !project || !dirty || (!force && Date.now() - written < WRITE)) return;
    const theirs = stored(project);
    mergeHours(theirs, adoptStages(base, theirs, record));
    try {
      localStorage.setItem(KEY + project, JSON.stringify(record));
      [written, dirty, blocked] = [Date.now(), false, false];
      base = structuredClone(record);
    } catch {
      blocked = true; // it goes on counting in memory
    }
  };
  const follow = () => {
    const entry = app.cur();
    const id = entry ? projectOf(entry) : '';
    if (id === project) return;
    write(true);
    [project, record] = [id, id ? stored(id) : null];
    base = structuredClone(record);
    clock.reset();
  };
  const tick = () => {
    follow();
    why = clock.tick(record, Date.now(), { visible: !document.hidden, focused: document.hasFocus(), lastInput });
    if (!why) dirty = true;
    write();
    for (const each of listeners) each();
  };
  setInterval(tick, TICK);
  addEventListener('pagehide', () => write(true));
  app.on('active', tick);
  tick();
  return {
    record: () => record,
    why: () => why,
    blocked: () => blocked,
    change(make) {
      const entry = app.cur();
      if (!entry) return;
      follow();
      record ??= newHours(entry.name, costPlan(writerOf(entry)).shownIn, []);
      make(record);
      dirty = true;
      write(true);
      tick();
    },
    replace(next) {
      record = next;
      base = stored(project);
      dirty = true;
      write(true);
      tick();
    },
  };
}
