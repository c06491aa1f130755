/// Event-driven controllers as state machines. States may hold states; one innermost state is active at a time. In a
/// step the transitions of that state are tried first, then those of the states around it, each in list order. The
/// first that fits leads out of its source and into its target; without one the active states do what they do meanwhile.

import { isCName } from '../code/names';
import { records } from '../lists';
import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { parseActions, runActions, type Action } from './actions';
import { evaluate, parseExpression, stored, Unreadable, type Ast, type ExpressionError, type Scope, type Vars, type VarType } from './expression';

export const FORMAT = 'wj-chart';

export interface Variable {
  name: string;
  type: VarType;
  kind?: 'input' | 'output' | 'local'; // an input comes anew with each step and is never assigned
  init?: number | boolean;
}

export interface State {
  name: string;
  parent?: string | null;
  initial?: boolean; // where its parent, or the chart, begins
  entry?: string; // actions
  during?: string;
  exit?: string;
}

export interface Transition {
  from: string;
  to: string;
  event?: string | null; // none: tried in every step
  guard?: string;
  action?: string;
}

export interface Chart {
  format: string;
  name: string;
  vars: Variable[];
  events: string[];
  states: State[];
  transitions: Transition[];
}

export const emptyChart = (name = 'chart'): Chart => ({ format: FORMAT, name, vars: [], events: [], states: [], transitions: [] });

/// A chart from JSON text or a parsed record, checked.
export function fromJSON(raw: unknown): { ok: boolean; chart: Chart | null; problems: Problem[] } {
  const refuse = (code: string) => ({ ok: false, chart: null, problems: [problem(code, 'error', msg(`blockdiagram.m.chart.${code}`))] });
  let record = raw;
  if (typeof raw === 'string') {
    try {
      record = JSON.parse(raw);
    } catch {
      return refuse('json');
    }
  }
  if (typeof record !== 'object' || record === null || (record as Partial<Chart>).format !== FORMAT) return refuse('format');
  const given = record as Partial<Chart>;
  const list = <T>(value: T[] | undefined): T[] => (Array.isArray(value) ? value : []);
  const chart: Chart = {
    ...emptyChart(typeof given.name === 'string' ? given.name : ''), ...given,
    vars: list(given.vars), events: list(given.events), states: list(given.states), transitions: list(given.transitions),
  } as Chart;
  const { ok, problems } = compileChart(chart);
  return { ok, chart, problems };
}

// ------------------------------------------------------------------------------------------------

export interface Way {
  event: string | null;
  guard: Ast | null;
  /// All that happens on the way, in order: leaving, the transition's own, entering.
  actions: Action[];
  to: number; // the innermost state it ends in
}

/// An innermost state with everything that can happen in it.
export interface Place {
  name: string;
  ways: Way[];
  during: Action[];
}

export interface CompiledChart {
  ok: boolean;
  problems: Problem[];
  scope: Scope;
  places: Place[]; // by their number in `start` and `to`
  start: { actions: Action[]; to: number };
}

const KINDS = ['input', 'output', 'local'];
const INNER_WORDS = ['event', 'state']; // the tables of a run use them

export function compileChart(chart: Chart): CompiledChart {
  const problems: Problem[] = [];
  const report = (code: string, kind: string, id: unknown, fills: Record<string, unknown> = {}) => {
    const name = String(id ?? '').slice(0, 60);
    problems.push(problem(code, 'error', msg(`blockdiagram.m.chart.${code}`, { name, ...fills }), [{ kind, id: name }]));
  };
  const unreadable = (kind: string, id: string, { code, vars }: ExpressionError) =>
    void problems.push(problem(`text.${code}`, 'error', msg('blockdiagram.m.chart.text', { name: id, why: wordsOf({ code, vars }) }), [{ kind, id }], { vars }));
  const named = (list: readonly { name: string }[], kind: string) => {
    const seen = new Set<string>();
    return list.filter(({ name }) => {
      const fault = !isCName(name) || (kind === 'variable' && INNER_WORDS.includes(name)) ? 'name' : seen.has(name) ? 'twice' : null;
      if (fault) report(fault, kind, name);
      else seen.add(name);
      return !fault;
    });
  };

  const vars = named(records(chart.vars), 'variable') as Variable[];
  const types: readonly string[] = ['int', 'real', 'bool'];
  for (const { name, type, kind = 'local', init = 0 } of vars) {
    const begins = typeof init === 'boolean' || (typeof init === 'number' && Number.isFinite(init));
    if (!types.includes(type) || !KINDS.includes(kind) || !begins) report('variable', 'variable', name);
  }
  const scope: Scope = new Map(vars.map(({ name, type }) => [name, type]));
  const assignable = new Set(vars.filter(({ kind }) => kind !== 'input').map(({ name }) => name));
  const events = new Set(named(chart.events.map((name) => ({ name })), 'event').map(({ name }) => name));
  const actions = (text: unknown, kind: string, id: string): Action[] => {
    const read = parseActions(typeof text === 'string' ? text : '', scope, assignable);
    if (!read.ok) unreadable(kind, id, read.error);
    return read.ok ? read.list : [];
  };

  const states = (named(records(chart.states), 'state') as State[]).map((state) => ({
    ...state, parent: state.parent ?? null,
    entry: actions(state.entry, 'state', state.name), during: actions(state.during, 'state', state.name), exit: actions(state.exit, 'state', state.name),
  }));
  type Known = (typeof states)[number];
  const byName = new Map(states.map((state) => [state.name, state]));
  /// The state and those around it, the outermost first; null when they go round or one is missing.
  const lineage = (state: Known): Known[] | null => {
    const line = [state];
    while (line[0].parent !== null) {
      const above = byName.get(line[0].parent);
      if (!above || line.includes(above)) return null;
      line.unshift(above);
    }
    return line;
  };
  const lines = new Map<string, Known[]>();
  for (const state of states) {
    const line = lineage(state);
    if (line) lines.set(state.name, line);
    else report('parent', 'state', state.name);
  }
  const inside = (parent: string | null) => states.filter((state) => state.parent === parent);
  for (const parent of [null, ...byName.keys()]) {
    const starts = inside(parent).filter(({ initial }) => initial).length;
    if (starts !== 1 && (parent === null || inside(parent).length)) report('initial', 'state', parent ?? chart.name, { n: starts });
  }

  const transitions = records(chart.transitions).map((way, i) => {
    const id = `${way.from} → ${way.to}`;
    const [from, to] = [byName.get(way.from), byName.get(way.to)];
    if (!from || !to) report('ends', 'transition', id, { n: i + 1 });
    if (way.event && !events.has(way.event)) report('event', 'transition', id, { event: way.event });
    let guard: Ast | null = null;
    try {
      if (typeof way.guard === 'string' && way.guard.trim()) guard = parseExpression(way.guard, scope);
    } catch (error) {
      if (!(error instanceof Unreadable)) throw error;
      unreadable('transition', id, error.error);
    }
    return { from, to, event: way.event || null, guard, own: actions(way.action, 'transition', id) };
  });
  const none: CompiledChart = { ok: false, problems, scope, places: [], start: { actions: [], to: -1 } };
  if (problems.length) return none;

  const leaves = states.filter((state) => !inside(state.name).length);
  /// What entering a state does from `depth` levels down, and where it ends.
  const enter = (target: Known, depth: number) => {
    const line = [...lines.get(target.name)!];
    for (let next = inside(target.name); next.length; next = inside(line.at(-1)!.name)) line.push(next.find(({ initial }) => initial)!);
    return { actions: line.slice(depth).flatMap(({ entry }) => entry), to: leaves.indexOf(line.at(-1)!) };
  };
  const places = leaves.map((leaf): Place => {
    const line = lines.get(leaf.name)!;
    const ways = line.toReversed().flatMap((source) => transitions.filter(({ from }) => from === source));
    return {
      name: leaf.name,
      during: line.flatMap(({ during }) => during),
      ways: ways.map(({ from, to, event, guard, own }) => {
        // both ends are left and entered, also when one holds the other
        const [a, b] = [lines.get(from!.name)!, lines.get(to!.name)!];
        let common = 0;
        while (common < Math.min(a.length, b.length) - 1 && a[common] === b[common]) common++;
        const entered = enter(to!, common);
        return { event, guard, to: entered.to, actions: [...line.slice(common).toReversed().flatMap(({ exit }) => exit), ...own, ...entered.actions] };
      }),
    };
  });
  return { ok: true, problems, scope, places, start: enter(inside(null).find(({ initial }) => initial)!, 0) };
}

const wordsOf = ({ code, vars }: ExpressionError) => msg(`blockdiagram.m.chart.text.${code}`, vars);

// ------------------------------------------------------------------------------------------------

export interface ChartStep {
  event?: string | null;
  [input: string]: number | boolean | string | null | undefined;
}

export interface ChartRun {
  ok: boolean;
  steps: { state: string; vars: Vars }[]; // after each step
  rows: number[][]; // the same as figures: the state's number and the outputs, as generated code prints them
  problems: Problem[];
}

export function runChart(chart: Chart, steps: readonly ChartStep[]): ChartRun {
  const { ok, problems, scope, places, start } = compileChart(chart);
  const run: ChartRun = { ok, steps: [], rows: [], problems };
  if (!ok) return run;
  const vars: Vars = Object.fromEntries(chart.vars.map(({ name, type, init = 0 }) => [name, stored(type, init)]));
  const inputs = chart.vars.filter(({ kind }) => kind === 'input');
  const outputs = chart.vars.filter(({ kind }) => kind === 'output');
  runActions(start.actions, vars, scope);
  let at = start.to;
  for (const step of steps) {
    for (const { name, type } of inputs) vars[name] = stored(type, Number(step[name] ?? 0));
    const { ways, during } = places[at];
    const way = ways.find(({ event, guard }) => (event === null || event === step.event) && (!guard || stored('bool', evaluate(guard, vars, scope))));
    runActions(way?.actions ?? during, vars, scope);
    at = way?.to ?? at;
    run.steps.push({ state: places[at].name, vars: { ...vars } });
    run.rows.push([at, ...outputs.map(({ name }) => Number(vars[name]))]);
  }
  return run;
}
