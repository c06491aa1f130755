/// The one list of everything that is wrong or worth a look. Features publish into it through named
/// sources; a source either sets its records or is asked for them, soon after it says that they may have
/// changed. What the person has accepted leaves the view and stays accepted for that document.

import type { Dispose } from '../../base/dispose';
import type { Problem, ProblemRun, ProblemSource, ProblemsStore, Severity } from '../context';

/// A problem as features hand it over: the source and the id are added when they are missing.
export type GivenProblem = Omit<Problem, 'id' | 'severity' | 'source'> & {
  id?: string;
  severity: Severity | 'note'; // a note counts as info
  source?: unknown;
};

export interface SourceSpec {
  id: string; // "halvyn.ids"
  kind?: string; // "check", "import", "regulation"
  label?: string; // words that name the source in the list
  debounceMs?: number; // how long after `invalidate` it runs
  budgetMs?: number; // longer runs come less often
  run?(): ReturnType<ProblemRun> | GivenProblem[] | Promise<GivenProblem[] | null | void>;
  summary?: () => string;
  /// Carries out a fix that one of its records offers.
  fix?: (problem: Problem, fix: string) => unknown;
}

export interface Source extends Omit<ProblemSource, 'set' | 'recheck'> {
  set(list: GivenProblem[]): void;
  recheck(): Promise<void>;
}

export interface ProblemFilter {
  accepted?: 'show'; // only those on view
  source?: string;
  severity?: Severity;
}

export interface Problems extends ProblemsStore {
  source(spec: SourceSpec): Source;
  store: {
    list(filter?: ProblemFilter): Problem[];
    sources(): SourceSpec[];
    isAccepted(id: string): boolean;
    /// Takes problems out of view, with the reason why they may stay, or back into it.
    accept(ids: string[], accepted?: boolean, why?: string): void;
    /// Why a problem was accepted; empty when nobody said.
    whyAccepted(id: string): string;
    /// The document whose accepted problems count from now on.
    open(document: string): void;
    fix(problem: Problem, fix: string): Promise<void>;
    onChange(listener: () => void): Dispose;
  };
}

const DEBOUNCE = 300; // ms
const BUDGET = 50; // ms
const REST = 10; // after a run over its budget, so many times its length pass before the next

/// `app` names the application whose accepted problems are kept.
export function createProblems(app = ''): Problems {
  const sources = new Map<string, { spec: SourceSpec; list: Problem[] }>();
  const listeners = new Set<() => void>();
  const acceptance = keptAcceptance(`wj-problems:${app}`);
  let announced = false;

  // sources often change together; listeners hear of it once
  const changed = () => {
    if (announced) return;
    announced = true;
    queueMicrotask(() => {
      announced = false;
      for (const listener of [...listeners]) listener();
    });
  };

  return {
    source(spec) {
      if (sources.has(spec.id)) throw new Error(`There is already a problem source "${spec.id}".`);
      const own = { spec, list: [] as Problem[] };
      sources.set(spec.id, own);
      changed();

      let timer: ReturnType<typeof setTimeout> | undefined;
      let turn = 0; // raised whenever an answer under way has become stale
      let running: Promise<void> | null = null;
      let waiting: Promise<void> | null = null;
      let restUntil = 0;
      const live = () => sources.get(spec.id) === own;
      const put = (list: GivenProblem[]) => {
        if (!live()) return;
        own.list = numbered(spec.id, list);
        changed();
      };
      const once = async () => {
        const mine = ++turn;
        const began = performance.now();
        try {
          const answer = spec.run?.();
          const took = performance.now() - began;
          if (took > (spec.budgetMs ?? BUDGET)) restUntil = performance.now() + took * REST;
          const list = await answer;
          if (mine === turn && list) put(list);
        } catch (error) {
          console.error(`The problem source "${spec.id}" failed; its last list stays.`, error);
        }
      };
      // one run at a time: a long check still shows its findings while the person goes on editing
      const recheck = (): Promise<void> => {
        clearTimeout(timer);
        if (!running) return (running = once().finally(() => (running = null)));
        return (waiting ??= running.then(() => {
          waiting = null;
          return recheck();
        }));
      };
      return {
        set(list) {
          turn++;
          put(list);
        },
        invalidate() {
          if (!spec.run || !live()) return;
          clearTimeout(timer);
          timer = setTimeout(recheck, Math.max(spec.debounceMs ?? DEBOUNCE, restUntil - performance.now()));
        },
        clear() {
          turn++;
          put([]);
        },
        recheck,
        dispose() {
          clearTimeout(timer);
          turn++;
          if (live() && sources.delete(spec.id)) changed();
        },
      };
    },

    store: {
      list: ({ accepted, source, severity } = {}) =>
        [...sources.values()]
          .flatMap(({ spec, list }) => (source === undefined || source === spec.id ? list : []))
          .filter((problem) => severity === undefined || problem.severity === severity)
          .filter((problem) => accepted !== 'show' || !acceptance.has(problem.id)),
      sources: () => [...sources.values()].map(({ spec }) => spec),
      isAccepted: (id) => acceptance.has(id),
      accept(ids, accepted = true, why = '') {
        acceptance.change(ids, accepted, why.trim());
        changed();
      },
      whyAccepted: (id) => acceptance.why(id),
      open(document) {
        if (acceptance.open(document)) changed();
      },
      async fix(problem, fix) {
        await sources.get(problem.source ?? '')?.spec.fix?.(problem, fix);
      },
      onChange(listener) {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
    },
  };
}

/// Puts the list where every feature finds it and tells those that have been waiting for it.
export function publishProblems(problems: Problems): void {
  globalThis.wjProblems = problems;
  if (typeof document !== 'undefined') document.dispatchEvent(new CustomEvent('wj-problems-ready', { bubbles: true }));
}

declare global {
  var wjProblems: Problems | undefined;
}

/// Every record gets an id below its source's that stays the same from run to run, since what the person
/// accepts is kept by it. Of records that share an id the later ones are counted on.
function numbered(source: string, list: GivenProblem[]): Problem[] {
  const seen = new Map<string, number>();
  return list.map((given) => {
    const bare = given.id ?? [given.code, ...(given.about ?? []).map(({ id }) => id)].join(':');
    const id = bare.startsWith(`${source}:`) ? bare : `${source}:${bare}`;
    const times = (seen.get(id) ?? 0) + 1;
    seen.set(id, times);
    const severity = given.severity === 'note' ? 'info' : given.severity;
    return { ...given, severity, source, id: times > 1 ? `${id}#${times}` : id };
  });
}

/// What was accepted, by document. Only the latest documents are kept.
function keptAcceptance(key: string) {
  const DOCUMENTS = 50;
  const kept = new Map<string, Map<string, string>>(); // document to ids to reasons
  try {
    const pairs: unknown = JSON.parse(localStorage.getItem(key) ?? '[]');
    for (const pair of Array.isArray(pairs) ? pairs : []) {
      if (!Array.isArray(pair) || !Array.isArray(pair[1])) continue;
      const reasons = Array.isArray(pair[2]) ? pair[2] : [];
      kept.set(String(pair[0]), new Map(pair[1].map((id, at) => [String(id), typeof reasons[at] === 'string' ? reasons[at] : ''])));
    }
  } catch {
    // nothing kept, or no storage: the list begins with everything on view
  }
  let current = '';
  let ids = new Map(kept.get(current));
  return {
    has: (id: string) => ids.has(id),
    why: (id: string) => ids.get(id) ?? '',
    open(document: string): boolean {
      if (document === current) return false;
      current = document;
      ids = new Map(kept.get(current));
      return true;
    },
    change(some: string[], accepted: boolean, why: string): void {
      for (const id of some) {
        if (accepted) ids.set(id, why);
        else ids.delete(id);
      }
      kept.delete(current);
      if (ids.size) kept.set(current, ids);
      try {
        localStorage.setItem(key, JSON.stringify([...kept].slice(-DOCUMENTS).map(([document, own]) => [document, [...own.keys()], [...own.values()]])));
      } catch {
        // without storage it holds until the page closes
      }
    },
  };
}
