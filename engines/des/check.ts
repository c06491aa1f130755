/// What keeps a model from running, found before it runs: nothing here trusts the model's form.

import { distances } from './agv';
import type { FleetSpec, NodeSpec, Routing } from './model';
import { problem, type Problem } from './problem';
import { isDistribution, meanOf, type Distribution } from './random';

type Rule = 'time' | 'amount' | 'count' | 'positive';

/// Per type of node, its fields: what each must be, "?" where it may be missing.
const FIELDS: Record<NodeSpec['type'], Record<string, Rule | `${Rule}?`>> = {
  source: { arrival: 'time', start: 'amount?', stop: 'amount?', max: 'amount?', batch: 'count?' },
  burst: { count: 'amount', at: 'time' },
  junction: {},
  delay: { time: 'time' },
  queue: { capacity: 'count?' },
  server: { units: 'count?', service: 'time', line: 'amount?' },
  resource: { units: 'count' },
  conveyor: { length: 'positive', speed: 'positive', spacing: 'positive' },
  fleet: { vehicles: 'count', speed: 'positive', handling: 'time?' },
  transport: {},
  sink: {},
};

/**
 * The number tests don't convert, so the text "5" is refused where 5 passes. Each text fits into
 * the sentence "needs ... as" of checkModel.
 */
const HOLDS: Record<Rule, { test: (value: unknown) => boolean; text: string }> = {
  time: { test: isDistribution, text: 'a time of 0 or more, or a distribution of such times' },
  amount: { test: (value) => Number.isFinite(value) && (value as number) >= 0, text: 'a number of 0 or more' },
  count: { test: (value) => Number.isInteger(value) && (value as number) >= 1, text: 'a whole number of 1 or more' },
  positive: { test: (value) => Number.isFinite(value) && (value as number) > 0, text: 'a number above 0' },
};

/// Nodes that no entity can be sent to.
const CLOSED = new Set<string>(['source', 'burst', 'resource', 'fleet']);

/**
 * Goes in three stages and stops after the first that finds something, because each relies on what
 * the one before has made sure of. Within a stage all faults are gathered.
 */
export function checkModel(model: unknown): Problem[] {
  const list = isRecord(model) && Array.isArray(model.nodes) ? (model.nodes as unknown[]) : [];
  if (!list.length) return [problem('nodes', 'error', 'The model has no nodes.')];
  const problems: Problem[] = [];
  const nodes = new Map<string, Record<string, unknown>>();
  const report = (code: string, name: string, text: string) =>
    void problems.push(problem(code, 'error', text, [{ id: name, kind: 'node' }]));

  list.forEach((node, i) => {
    // A node without a name is reported by its position, counted from 1. The `hasOwn` test below
    // keeps words such as "toString" from passing as a type.
    if (!isRecord(node) || typeof node.name !== 'string' || !node.name) report('name', `${i + 1}`, `Node ${i + 1} has no name.`);
    else if (nodes.has(node.name)) report('duplicate', node.name, `Two nodes are named "${node.name}".`);
    else if (!Object.hasOwn(FIELDS, String(node.type))) report('type', node.name, `"${node.name}" has the type "${String(node.type)}", which there is not.`);
    else nodes.set(node.name, node);
  });
  // From here on names are unique and types known, so FIELDS can be looked up without a test.
  if (problems.length) return problems;

  for (const [name, node] of nodes) {
    for (const [field, rule] of Object.entries(FIELDS[node.type as NodeSpec['type']])) {
      const { test, text } = HOLDS[rule.replace('?', '') as Rule];
      // null counts as missing. For `count?` that is fine, while a 0 is there and gets refused.
      const missing = node[field] === undefined || node[field] === null;
      if (missing ? !rule.endsWith('?') : !test(node[field])) report('field', name, `"${name}" needs ${text} as \`${field}\`.`);
    }
    for (const text of faultsOf(node, nodes)) report('field', name, text);
  }
  // The checks below take means and follow routes, which needs sound fields.
  if (problems.length) return problems;

  for (const [name, node] of nodes) {
    // With no `max` and a mean of 0 between arrivals the clock would never move on. With a `max`
    // the same source is allowed, as it comes to an end.
    if (node.type === 'source' && (node.max ?? null) === null && meanOf(node.arrival as Distribution) <= 0) {
      report('endless', name, `"${name}" would make entities for ever at one instant. Give it a time between arrivals or a \`max\`.`);
    }
  }
  const circle = junctionCircle(nodes);
  if (circle) report('circle', circle, `Entities that reach "${circle}" can come back to it in no time. Put a delay on the way.`);
  return problems;
}

/// The fields that are more than a number: routes, and what names other nodes.
function faultsOf(node: Record<string, unknown>, nodes: ReadonlyMap<string, Record<string, unknown>>): string[] {
  const name = String(node.name);
  const faults: string[] = [];
  const is = (target: unknown, type: string) => typeof target === 'string' && nodes.get(target)?.type === type;

  // These three have no route onward; every other type must have one.
  if (!['sink', 'resource', 'fleet'].includes(String(node.type))) {
    const targets = targetsOf(node.to);
    // An unknown form (null) and an empty route give the same fault, and the loop below then has
    // nothing to do.
    if (!targets?.length) faults.push(`"${name}" needs a route as \`to\`.`);
    for (const target of targets ?? []) {
      const type = nodes.get(target)?.type;
      if (type === undefined) faults.push(`"${name}" leads to "${target}", which there is not.`);
      else if (CLOSED.has(String(type))) faults.push(`"${name}" leads to "${target}", a ${type}, which takes nothing in.`);
    }
  }
  if (node.type === 'server') {
    if (node.leaves !== undefined && !is(node.leaves, 'junction')) faults.push(`"${name}" needs the name of a junction as \`leaves\`.`);
    for (const [resource, units] of Object.entries(node.needs ?? {})) {
      // A name that is no resource counts as one with 0 units, so any need for it is reported. A
      // resource of 2 fails a need of 3.
      const there = is(resource, 'resource') ? Number(nodes.get(resource)!.units) : 0;
      if (!HOLDS.count.test(units) || units > there) faults.push(`"${name}" needs ${units} of "${resource}", and there are ${there}.`);
    }
  }
  // Looked at on nodes of any type, as neither field stands in FIELDS.
  const { shifts, breakdowns } = node;
  if (shifts !== undefined && !goodShifts(shifts)) {
    faults.push(`"${name}" needs shifts with a \`period\` above 0 and times \`on\` that lie inside it.`);
  }
  if (breakdowns !== undefined) {
    const { every, repair } = isRecord(breakdowns) ? breakdowns : {};
    // The mean is taken only after both are known to be distributions. Repair may take no time,
    // but breakdowns that follow each other at once are refused.
    if (!isDistribution(every) || !isDistribution(repair) || meanOf(every) <= 0) {
      faults.push(`"${name}" needs breakdowns with times \`every\` (above 0) and \`repair\`.`);
    }
  }
  if (node.type === 'fleet' && !goodTrack(node.track, node.start)) {
    faults.push(`"${name}" needs a \`track\` of pieces with \`from\`, \`to\` and a \`length\`, and a place on it as \`start\`.`);
  }
  if (node.type === 'transport') {
    if (!is(node.fleet, 'fleet')) faults.push(`"${name}" needs the name of a fleet as \`fleet\`.`);
    else {
      const { track, start } = nodes.get(node.fleet as string)!;
      // A bad track is reported at the fleet itself. Here it becomes an empty map, so that
      // distances never sees it and the test of `ways.size` keeps the transport from being blamed
      // too.
      const ways = goodTrack(track, start) ? distances(track as FleetSpec['track']) : new Map<string, Map<string, number>>();
      const targets = targetsOf(node.to) ?? [];
      // a vehicle has to come here from wherever it stands, and that may be any of the targets
      const cut = [...targets, String(start)].find((place) => !ways.get(place)?.has(name)) ?? targets.find((place) => !ways.get(name)?.has(place));
      // The way back is tested as well as the way out, so a one-way piece from the transport to
      // its target needs a loop that returns. The start only has to lead here.
      if (ways.size && cut !== undefined) faults.push(`The track has no way between "${name}" and "${cut}" and back.`);
    }
  }
  return faults;
}

function goodShifts(shifts: unknown): boolean {
  // `on` must have at least one span; a node that never works is refused.
  if (!isRecord(shifts) || !HOLDS.positive.test(shifts.period) || !Array.isArray(shifts.on) || !shifts.on.length) return false;
  const period = shifts.period as number;
  // With a period of 24, [8, 16] and [16, 24] pass. [20, 28] runs past the end and [8, 8] has no
  // length.
  return shifts.on.every((on: unknown) => Array.isArray(on) && HOLDS.amount.test(on[0]) && on[1] > on[0] && on[1] <= period);
}

function goodTrack(track: unknown, start: unknown): boolean {
  const piece = (value: unknown) =>
    isRecord(value) && typeof value.from === 'string' && typeof value.to === 'string' && HOLDS.amount.test(value.length);
  // The start must be an end of some piece, which also rules out an empty track. The pieces are
  // tested first, as `some` takes them apart.
  return Array.isArray(track) && track.every(piece) && track.some(({ from, to }) => from === start || to === start);
}

/// Every node that a route may lead to, or null when it has none of the known forms.
export function targetsOf(route: unknown): string[] | null {
  // One name that isn't text spoils the whole route, so callers get either a complete list or
  // null.
  const names = (list: unknown[]) => (list.every((name) => typeof name === 'string') ? (list as string[]) : null);
  if (typeof route === 'string') return [route];
  if (Array.isArray(route)) {
    // The weights need only be numbers of 0 or more; their sum isn't tested. An empty array passes
    // as a list of no targets.
    const weighted = route.every((each) => isRecord(each) && HOLDS.amount.test(each.p));
    return weighted ? names(route.map(({ to }) => to)) : null;
  }
  if (!isRecord(route)) return null;
  const { by, key, map, least, default: rest } = route as Partial<Record<keyof Extract<Routing, { by: 'attr' }> | 'least', unknown>>;
  if (Array.isArray(least)) {
    // `extra` may be missing or negative, but not NaN or infinite.
    const costed = least.every((each) => isRecord(each) && (each.extra === undefined || Number.isFinite(each.extra)));
    return costed ? names(least.map(({ to }) => to)) : null;
  }
  if (by !== 'attr' || typeof key !== 'string') return null;
  // Entries of the map that are null or undefined are passed over, while a default of null makes
  // the route invalid. Names may occur twice.
  return names([...Object.values(isRecord(map) ? map : {}).filter((to) => to !== null && to !== undefined), ...(rest === undefined ? [] : [rest])]);
}

/// A junction from which entities can come back to it through junctions alone, or null.
function junctionCircle(nodes: ReadonlyMap<string, Record<string, unknown>>): string | null {
  const next = new Map<string, string[]>();
  for (const [name, node] of nodes) {
    // Only steps from junction to junction are kept, since any other type of node on the way ends
    // the search there.
    if (node.type === 'junction') next.set(name, (targetsOf(node.to) ?? []).filter((to) => nodes.get(to)?.type === 'junction'));
  }
  // take away the ends until only circles are left
  for (let size = -1; size !== next.size; ) {
    size = next.size;
    // A junction goes when none of its targets is left. With j1 leading to j2 and j2 to a sink,
    // the first pass takes j2, the second j1, and a third finds the size unchanged and ends the
    // loop.
    for (const [name, targets] of next) if (!targets.some((to) => next.has(to))) next.delete(name);
  }
  return next.keys().next().value ?? null;
}

/**
 * Arrays are kept out because `typeof` calls them objects too, and a route tells its forms apart
 * by that.
 */
const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);
