/// What happened to the open files, told to the assistants that watch: each report of a window becomes one
/// notice with a rising number, so that an assistant can ask for all that came after the last it knows.

import { CHANGE_KINDS, type ChangeKind, type ChangeReport, plainLine } from '../base/control-channel';
import { type Fields, isRecord } from '../base/tool-dispatcher';

export interface Notice extends Omit<ChangeReport, 'final'> {
  seq: number;
  app: string;
  window: string; // its stable id
  by?: 'step'; // only the undo list told of it
  final?: true;
}

export interface Watcher {
  kinds: readonly string[]; // none means all
  apps: readonly string[];
}

interface Source {
  app: string;
  window: string; // id of the host
  stable: string;
}

const KEPT = 1000; // notices
const DRAG_PAUSE = 250; // ms between two reports of one drag
const QUIET = 200; // ms after which a step done by hand is told

export type Notices = ReturnType<typeof createNotices>;

export function createNotices(send: (notice: Notice, session: string) => void) {
  const ring: Notice[] = [];
  const watchers = new Map<string, Watcher>();
  const dragged = new Map<string, number>(); // window to the time of its last drag that was passed on
  const steps = new Map<string, NodeJS.Timeout>(); // window to the step that waits to be told
  let last = 0;
  let pruned = 0; // highest number that is gone

  const sees = (watcher: Watcher | undefined, { kind, app }: Notice) =>
    !watcher || ((!watcher.kinds.length || watcher.kinds.includes(kind)) && (!watcher.apps.length || watcher.apps.includes(app)));

  function add({ app, stable }: Source, report: Omit<Notice, 'seq' | 'app' | 'window'>): void {
    const notice: Notice = { seq: ++last, app, window: stable, ...report };
    ring.push(notice);
    if (ring.length > KEPT) pruned = ring.shift()!.seq;
    for (const [session, watcher] of watchers) if (sees(watcher, notice)) send(notice, session);
  }

  function forgetStep(window: string): void {
    clearTimeout(steps.get(window));
    steps.delete(window);
  }

  return {
    get last() {
      return last;
    },

    /// A window's own report of a change.
    changed(source: Source, data: unknown): void {
      if (!isRecord(data) || !CHANGE_KINDS.includes(data.kind as ChangeKind)) return;
      const kind = data.kind as ChangeKind;
      const final = data.final === true;
      if (kind === 'drag' && !final) {
        const now = Date.now();
        if (now - (dragged.get(source.window) ?? -Infinity) < DRAG_PAUSE) return;
        dragged.set(source.window, now);
      }
      forgetStep(source.window); // the window's own words count
      const ids = Array.isArray(data.ids) ? data.ids.filter((id) => typeof id === 'string' || typeof id === 'number').slice(0, 50) : [];
      const step = plainLine(data.step, 40);
      add(source, { kind, file: plainLine(data.file, 200) || null, ...(ids.length && { ids }), ...(step && { step }), ...(final && { final }) });
    },

    /// A step of the undo list, done by hand. Told once the window is quiet, the last one only.
    stepped(source: Source, file: string | null, data: unknown): void {
      if (!isRecord(data)) return;
      const { kind = 'do' } = data;
      if (kind !== 'do' && kind !== 'undo' && kind !== 'redo') return;
      const step = plainLine(data.step, 40);
      forgetStep(source.window);
      const tell = () => {
        steps.delete(source.window);
        add(source, { kind: kind === 'do' ? 'changed' : kind, file, ...(step && { step }), by: 'step' });
      };
      steps.set(source.window, setTimeout(tell, QUIET));
    },

    watch(session: string, { kinds, apps }: Watcher): Fields {
      const watcher = { kinds: [...new Set(kinds)], apps: [...new Set(apps)] };
      watchers.set(session, watcher);
      return { kinds: watcher.kinds.length ? watcher.kinds : 'all', apps: watcher.apps.length ? watcher.apps : 'all', last };
    },

    /// The notices after a number, oldest first. When some are left out, `last` is where to go on.
    after(session: string, seq: number, limit: number): Fields {
      const found = ring.filter((notice) => notice.seq > seq && sees(watchers.get(session), notice));
      const notices = found.slice(0, limit);
      const more = found.length - notices.length;
      return { notices, last: more ? (notices.at(-1)?.seq ?? seq) : last, missed: seq < pruned, ...(more && { more }) };
    },

    ended(session: string): void {
      watchers.delete(session);
    },
    left(window: string): void {
      forgetStep(window);
      dragged.delete(window);
    },
    close(): void {
      for (const window of [...steps.keys()]) forgetStep(window);
    },
  };
}
