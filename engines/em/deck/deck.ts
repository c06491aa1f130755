/// Circuits as text decks, the form that circuit simulators share: read, run and written.

import { cards, type Card } from './cards';
import { Circuit, type OperatingPoint, type Response, type Sweep } from '../circuit/circuit';
import { MODEL_KEYS, NODE_COUNT, type Element, type Kind, type ModelKey, type Values } from '../circuit/elements';
import { msg } from '../messages';
import { parseParams, subcircuitOf } from './models';
import { problem, type Problem } from '../problem';
import type { Transient } from '../circuit/transient';
import { parseValue, type Wave } from '../circuit/waves';

/**
 * The order of the fields is not that of the cards: .tran gives its step before its stop. readDot
 * makes these, runDeck carries them out and analysisText writes them.
 */
export type Analysis =
  | { type: 'op' }
  | { type: 'dc'; source: string; start: number; stop: number; step: number }
  | { type: 'ac'; mode: string; points: number; fstart: number; fstop: number } // "lin", "dec", else octaves
  | { type: 'tran'; tstop: number; tstep: number; uic?: boolean };

/**
 * A deck is returned even when cards were refused: the circuit then holds what could be read, and
 * each refusal is in problems.
 */
export interface Deck {
  title: string;
  circuit: Circuit;
  analyses: Analysis[];
  problems: Problem[];
}

/**
 * Keys must be in lower case, since substitute looks them up that way. Values stay text until an
 * element or a model parses them.
 */
export type Params = Readonly<Record<string, string>>;

// --------------------------------------------------------------------------------- parameter values

/// Puts parameter values into a card: into every {…}, and for every word that stands where a value does.
export function substitute(text: string, params: Params, problems: Problem[], line: number): string {
  // Looking only at own keys keeps a word such as "constructor" from finding what every object
  // inherits.
  const valueOf = (name: string) => (Object.hasOwn(params, name.toLowerCase()) ? params[name.toLowerCase()] : undefined);
  // Braces take a parameter's name or a plain number, not arithmetic. Anything else becomes 0, so
  // the card keeps its number of words and the positions counted below still hold.
  const filled = text.replace(/\{([^}]*)\}/g, (_, written: string) => {
    const inside = written.trim();
    const value = valueOf(inside);
    if (value !== undefined) return value;
    if (!Number.isNaN(parseValue(inside))) return inside;
    problems.push(problem('deck.param', msg('wjem.deck.param', { line, inside }), { line }));
    return '0';
  });
  if (!Object.keys(params).length) return filled;
  // The group in the pattern keeps the separators: words have even indices, separators odd ones,
  // and i / 2 is the word's number.
  const pieces = filled.split(/([\s=()]+)/); // words, and what stands between them
  const first = firstValue(pieces[0]);
  return pieces
    .map((piece, i) => {
      if (i % 2 || i === 0) return piece;
      const [before, after] = [pieces[i - 1], pieces[i + 1] ?? ''];
      // The keywords of a source stay even if a parameter is called ac or dc.
      if (/^[ad]c$/i.test(piece)) return piece;
      // In "R1 w rload rload" the first value is word 3, so only the last rload is replaced. A
      // word before "=" is a name and one before "(" a function, while one after "=" is a value
      // wherever it stands.
      const value = before.includes('=') || (i / 2 >= first && !after.includes('=') && !after.includes('('));
      return (value && valueOf(piece)) || piece;
    })
    .join('');
}

/// How many words of a card come before its first value: its name, nodes, models and sources.
function firstValue(card: string): number {
  // A sweep's source and an AC analysis's mode are words, not values. Other cards with a point get
  // Infinity further down, so in them only what follows "=" is replaced.
  const dotted = { '.dc': 2, '.ac': 2, '.tran': 1 }[card.toLowerCase()];
  if (dotted) return dotted;
  const letter = card[0]?.toUpperCase();
  if (letter === 'K') return 3;
  if (!Object.hasOwn(NODE_COUNT, letter)) return Infinity;
  // The name, the nodes and, for kinds that need one, the model: an M card with four nodes has its
  // first value at word 6.
  return 1 + NODE_COUNT[letter as Kind] + ('DQMS'.includes(letter) ? 1 : 0);
}

// --------------------------------------------------------------------------------------- sources

/// A source's value as its card says it after the nodes.
export function waveFrom(tokens: readonly string[]): Wave {
  // The functions are searched for in the whole text, since the split at spaces may have cut them
  // apart.
  const text = tokens.join(' ').trim();
  const wave: Wave = {};
  const number = (word: string | undefined) => (word === undefined ? NaN : parseValue(word));
  const args = (name: string) => {
    // The name must follow the start, a space or a closing bracket, so it isn't found inside a
    // longer word. The closing bracket may be missing.
    const found = new RegExp(`(?:^|[\\s)])${name}\\s*\\(([^)]*)`, 'i').exec(text);
    return found && found[1].split(/[\s,]+/).filter(Boolean).map(parseValue);
  };
  // Functions are taken out first, or the 0 and 325 of "AC 1 SIN(0, 325, 50)" would be read as the
  // phase and more words of the AC part.
  const plain = text.replace(/[a-z]+\s*\([^)]*\)?/gi, ' ');
  const words = plain.split(/[\s=]+/).filter(Boolean);
  const dc = words.findIndex((word) => word.toLowerCase() === 'dc');
  // A number at the very start is a DC value without the keyword, as in "3 PWL(…)". Otherwise dc
  // stays undefined, which waveText tells apart from 0. Unreadable numbers count as 0.
  if (dc >= 0) wave.dc = number(words[dc + 1]) || 0;
  else if (/^[^a-z(][^(\s]*(\s|$)/i.test(text)) wave.dc = number(words[0]) || 0;
  const ac = words.findIndex((word) => word.toLowerCase() === 'ac');
  if (ac >= 0) wave.ac = { mag: number(words[ac + 1]) || 0, phase: number(words[ac + 2]) || 0 };

  const sin = args('sin');
  if (sin) {
    const [off, amp, freq, delay, damp, phase] = Array.from({ length: 6 }, (_, i) => sin[i] || 0);
    wave.sin = { off, amp, freq, delay, damp, phase };
  }
  const pulse = args('pulse');
  if (pulse) {
    const [v1, v2, td, tr, tf] = Array.from({ length: 5 }, (_, i) => pulse[i] || 0);
    // Width and period are left out rather than set to 0 when missing, because a pulse without a
    // width is not one of width 0.
    const [pw, per] = [pulse[5], pulse[6]].map((value) => (Number.isFinite(value) ? value : undefined));
    wave.pulse = { v1, v2, td, tr, tf, ...(pw !== undefined && { pw }), ...(per !== undefined && { per }) };
  }
  const pwl = args('pwl');
  // A last time without a value is dropped: five numbers give two points.
  if (pwl) wave.pwl = Array.from({ length: pwl.length >> 1 }, (_, i): [number, number] => [pwl[2 * i] || 0, pwl[2 * i + 1] || 0]);
  return wave;
}

/**
 * The counterpart of waveFrom. A DC part is written when it is set, and also when no function of
 * time is there, so an empty wave still gives "DC 0". A phase of 0 is left out because reading
 * assumes it.
 */
export function waveText({ dc, ac, sin, pulse, pwl }: Wave): string {
  const list = (values: readonly (number | undefined)[]) => values.map((value) => String(value ?? 0)).join(' ');
  const parts: string[] = [];
  if (dc !== undefined || !(sin || pulse || pwl)) parts.push(`DC ${dc ?? 0}`);
  if (ac) parts.push(`AC ${list(ac.phase ? [ac.mag, ac.phase] : [ac.mag])}`);
  if (sin) parts.push(`SIN(${list([sin.off, sin.amp, sin.freq, sin.delay, sin.damp, sin.phase])})`);
  if (pulse) {
    const { v1, v2, td, tr, tf, pw, per } = pulse;
    const periodic = per !== undefined && Number.isFinite(per);
    // a period can only follow a width; one as long as the period means the same as none
    const rest = pw !== undefined ? (periodic ? [pw, per] : [pw]) : periodic ? [per, per] : [];
    parts.push(`PULSE(${list([v1, v2, td, tr, tf, ...rest])})`);
  }
  if (pwl) parts.push(`PWL(${list(pwl.flat())})`);
  return parts.join(' ');
}

// --------------------------------------------------------------------------------------- reading

interface Model {
  /**
   * In capitals, to be compared with MODEL_TYPES; a leading P later sets the polarity.
   */
  type: string;
  values: Values;
}

/**
 * The cards are kept as text and read anew for every X card that uses them, since each use may
 * bring other parameters and nodes.
 */
interface Subcircuit {
  nodes: string[];
  /**
   * Defaults from the .subckt card, which the X card's own values override.
   */
  params: Params;
  list: Card[];
}

/// What names mean while a deck or one of its subcircuits is read.
interface Scope {
  prefix: string; // before the names of elements and inner nodes
  /**
   * Turns a node as written into the circuit's name for it: at the top only ground and spelling
   * matter, inside a subcircuit pins and inner nodes do too.
   */
  node: (name: string) => string;
  spell: (name: string) => string; // nodes that differ only in capitals are one, written as it was first
  params: Params;
  models: ReadonlyMap<string, Model>;
  subcircuits: ReadonlyMap<string, Subcircuit>;
  /**
   * The number of subcircuits around these cards, 0 at the top.
   */
  depth: number;
}

/**
 * A subcircuit that uses itself would otherwise be put in without end; an X card at this depth is
 * refused.
 */
const MOST_DEPTH = 20;
/// Cards that only say what another program prints.
const QUIET = new Set(['.print', '.plot', '.probe', '.save', '.width', '.title', '.end', '.ends', '.four', '.backanno']);

export function readDeck(text: string): Deck {
  const { title, list } = cards(text);
  const deck: Deck = { title, circuit: new Circuit(), analyses: [], problems: [] };
  // One map serves the whole deck, subcircuits included, so IN and in are the same node wherever
  // they stand.
  const spelled = new Map<string, string>();
  const spell = (name: string) => {
    const known = spelled.get(name.toLowerCase()) ?? name;
    spelled.set(name.toLowerCase(), known);
    return known;
  };
  const scope: Scope = { prefix: '', node: (name) => spell(groundOf(name)), spell, params: {}, models: new Map(), subcircuits: new Map(), depth: 0 };
  readCards(withoutControl(list), scope, deck);
  // Sources are looked up after all cards are read, as a .dc card may stand before its source.
  for (const analysis of deck.analyses) if (analysis.type === 'dc') analysis.source = elementNamed(deck.circuit, analysis.source);
  return deck;
}

/// The name as the circuit has it; capitals don't matter in decks.
function elementNamed({ elements }: Circuit, name: string): string {
  // A name that isn't found comes back unchanged, leaving it to the circuit to deal with it.
  return elements.find((element) => element.name.toLowerCase() === name.toLowerCase())?.name ?? name;
}

const groundOf = (name: string) => (name === '0' || name.toLowerCase() === 'gnd' ? '0' : name);

/// Commands for another program's prompt are none of the deck's.
function withoutControl(list: readonly Card[]): Card[] {
  let inside = false;
  return list.filter(({ text }) => {
    const word = text.split(/\s/, 1)[0].toLowerCase();
    if (word === '.control') inside = true;
    // Taken between the two checks, so that .control and .endc are themselves dropped. Without an
    // .endc everything to the end is left out.
    const skip = inside;
    if (word === '.endc') inside = false;
    return !skip;
  });
}

/**
 * Works in passes: subcircuits, parameters, models, then the other cards, so a definition may
 * stand after its use. readSubcircuit calls this again for the cards inside. Maps and parameters
 * are copied, which keeps inner definitions from reaching the outer scope.
 */
function readCards(list: readonly Card[], outer: Scope, deck: Deck): void {
  const { problems } = deck;
  const subcircuits = new Map(outer.subcircuits);
  const own: Card[] = [];
  for (let i = 0; i < list.length; i++) {
    if (!/^\.subckt\b/i.test(list[i].text)) {
      own.push(list[i]);
      continue;
    }
    let end = i + 1;
    // Nested definitions are counted, so an inner .ends doesn't close the outer one. They stay in
    // its list and are collected when it is used. If .ends is missing, the subcircuit runs to the
    // end of the list.
    for (let depth = 1; end < list.length; end++) {
      if (/^\.subckt\b/i.test(list[end].text)) depth++;
      else if (/^\.ends\b/i.test(list[end].text) && --depth === 0) break;
    }
    const { words, params } = wordsOf(list[i].text);
    // For "half a b params: r=1k" the nodes are a and b; the pair was already taken out by
    // wordsOf.
    subcircuits.set(words[1]?.toLowerCase(), { nodes: words.slice(2).filter((word) => !/^params:$/i.test(word)), params, list: list.slice(i + 1, end) });
    i = end;
  }

  const params = { ...outer.params };
  for (const { text, line } of own) {
    if (!/^\.param\b/i.test(text)) continue;
    // a parameter may be given by one defined before
    for (const [name, value] of Object.entries(wordsOf(substitute(text, params, problems, line)).params)) params[name] ??= value;
  }
  // The .param cards were filled above; filling them again would report their problems twice.
  const filled = own.map(({ text, line }) => ({ line, text: /^\.param\b/i.test(text) ? text : substitute(text, params, problems, line) }));
  const models = new Map(outer.models);
  // Models are read from the filled cards, so their values may use parameters. Of two with one
  // name the later counts.
  for (const { text } of filled) {
    const [, name, type, body] = /^\.model\s+([^\s(]+)\s+([a-z]+)(.*)$/is.exec(text) ?? [];
    if (name) models.set(name.toLowerCase(), { type: type.toUpperCase(), values: parseParams(body).params });
  }

  const scope: Scope = { ...outer, params, models, subcircuits };
  // Elements are added in the order of their cards.
  for (const card of filled) {
    if (card.text.startsWith('.')) readDot(card, deck);
    else readElement(card, scope, deck);
  }
}

/// The plain words of a card, and its name=value pairs with the names in lower case.
function wordsOf(text: string): { words: string[]; params: Record<string, string> } {
  const params: Record<string, string> = {};
  // A value in braces is taken whole, spaces included, and there may be spaces around "=". If a
  // name is given twice, the last value counts.
  const plain = text.replace(/([^\s=]+)\s*=\s*(\{[^}]*\}|[^\s=]+)/g, (_, name: string, value: string) => {
    params[name.toLowerCase()] = value;
    return ' ';
  });
  return { words: plain.split(/\s+/).filter(Boolean), params };
}

function readDot({ text, line }: Card, { analyses, problems, circuit }: Deck): void {
  const [card, ...words] = text.split(/\s+/);
  const name = card.toLowerCase();
  const numbers = words.map(parseValue);
  // A card that is too short gives a shorter slice and fails as well. A .dc, .ac or .tran that
  // fails falls through to the last branch and is reported like an unknown card.
  const good = (from: number, to: number) => numbers.slice(from, to).filter(Number.isFinite).length === to - from;
  if (name === '.op') analyses.push({ type: 'op' });
  else if (name === '.dc' && good(1, 4)) {
    const [, start, stop, step] = numbers;
    analyses.push({ type: 'dc', source: words[0], start, stop, step });
    // Words after the step would be a second source to sweep; the first sweep is kept and a
    // warning given.
    if (words.length > 4) problems.push(problem('deck.dc', msg('wjem.deck.one_source', { line }), { severity: 'warning', line }));
  } else if (name === '.ac' && good(1, 4)) {
    const [, points, fstart, fstop] = numbers;
    analyses.push({ type: 'ac', mode: words[0].toLowerCase(), points, fstart, fstop });
  } else if (name === '.tran' && good(0, 2)) {
    analyses.push({ type: 'tran', tstep: numbers[0], tstop: numbers[1], uic: words.some((word) => word.toLowerCase() === 'uic') });
  } else if (name === '.options' || name === '.option') {
    for (const [option, value] of Object.entries(wordsOf(text).params)) {
      const number = parseValue(value);
      // Options the circuit doesn't have, and values that aren't above 0, are passed over without
      // a problem.
      if (Object.hasOwn(circuit.opts, option) && number > 0) circuit.opts[option as keyof Circuit['opts']] = number;
    }
  } else if (!QUIET.has(name) && name !== '.model' && name !== '.param') {
    problems.push(problem('deck.card', msg('wjem.deck.card', { line, card }), { severity: 'warning', line }));
  }
}

/**
 * The kinds that need a model. The P type must come second, as valueWords picks it by index from
 * the polarity.
 */
const MODEL_TYPES: Partial<Record<Kind, readonly string[]>> = { D: ['D'], Q: ['NPN', 'PNP'], M: ['NMOS', 'PMOS'], S: ['SW'] };

function readElement({ text, line }: Card, scope: Scope, deck: Deck): void {
  const { circuit, problems } = deck;
  // The name is set two lines further down; this works because refuse is only called after that.
  const refuse = (why: string) => void problems.push(problem('deck.element', msg('wjem.deck.element', { line, why }), { line, element: name }));
  const { words, params } = wordsOf(text);
  const name = scope.prefix + words[0];
  // Taken from the card's own word, since with a prefix the name begins with the outer X.
  const letter = words[0][0].toUpperCase();
  if (letter === 'X') {
    readSubcircuit(words, params, scope, deck, refuse);
    return;
  }
  if (letter === 'K') {
    try {
      // Coils are looked up under the same prefix, and only those whose cards came before can be
      // found.
      const [first, second] = [words[1], words[2]].map((inductor) => elementNamed(circuit, scope.prefix + inductor));
      circuit.K(first, second, parseValue(words[3] ?? ''));
    } catch (error) {
      refuse((error as Error).message);
    }
    return;
  }
  if (!Object.hasOwn(NODE_COUNT, letter)) {
    refuse(msg('wjem.deck.kind', { name }));
    return;
  }
  const kind = letter as Kind;
  const count = NODE_COUNT[kind];
  const rest = words.slice(1 + count);
  // The value may also be given by the letter of the kind, as in "R1 a b r=1k".
  const value = rest.length ? parseValue(rest[0]) : parseValue(params[kind.toLowerCase()] ?? '');
  let p: Values;
  // Uses the raw text, because wordsOf would have taken pairs such as "dc=5" out of the words.
  if (kind === 'V' || kind === 'I') p = { wave: waveFrom(text.split(/\s+/).slice(1 + count)) };
  else if (MODEL_TYPES[kind]) {
    // a bipolar transistor may name a substrate before its model
    const model = scope.models.get((kind === 'Q' && scope.models.has(rest[1]?.toLowerCase()) ? rest[1] : rest[0])?.toLowerCase() ?? '');
    if (!model || !MODEL_TYPES[kind].includes(model.type)) {
      refuse(msg('wjem.deck.model', { name, model: rest[0] ?? '' }));
      return;
    }
    // Only P types carry a polarity; without one the device counts as N type.
    p = { ...model.values, ...(model.type.startsWith('P') && { polarity: -1 as const }) };
    // Sizes on the card win over those of the model.
    if (kind === 'M') for (const size of ['w', 'l'] as const) if (params[size]) p[size] = parseValue(params[size]);
  } else {
    if (!Number.isFinite(value)) {
      refuse(msg('wjem.deck.value', { name }));
      return;
    }
    p = kind === 'E' ? { gain: value } : kind === 'G' ? { gm: value } : { value };
    if (params.ic) p.ic = parseValue(params.ic);
  }
  try {
    // What the circuit rejects, such as a name used twice, becomes a problem of this card, and
    // reading goes on.
    circuit.add(name, kind, words.slice(1, 1 + count).map(scope.node), p);
  } catch (error) {
    refuse((error as Error).message);
  }
}

/// Puts a subcircuit's elements into the circuit under names that begin with the card's.
function readSubcircuit(words: readonly string[], given: Params, scope: Scope, deck: Deck, refuse: (why: string) => void): void {
  const name = subcircuitOf(words)?.toLowerCase() ?? '';
  const subcircuit = scope.subcircuits.get(name);
  // The last word that matches is the subcircuit, so in "X1 half mid half" the first one is still
  // a node.
  const nodes = words.slice(1, words.findLastIndex((word) => word.toLowerCase() === name)).map(scope.node);
  if (!subcircuit) return refuse(msg('wjem.deck.no_subcircuit', { name }));
  // The pins are paired by position, so a different count would leave some without a node.
  if (nodes.length !== subcircuit.nodes.length) return refuse(msg('wjem.deck.nodes', { name, found: nodes.length, req: subcircuit.nodes.length }));
  if (scope.depth >= MOST_DEPTH) return refuse(msg('wjem.deck.endless', { name }));
  const prefix = `${scope.prefix}${words[0]}.`;
  const outside = new Map(subcircuit.nodes.map((node, i) => [node.toLowerCase(), nodes[i]]));
  // Pins come first, then ground, which is shared by all levels. Any other node belongs to this
  // use alone: x inside X1 becomes "X1.x".
  const node = (inner: string) => outside.get(inner.toLowerCase()) ?? (groundOf(inner) === '0' ? '0' : scope.spell(prefix + inner));
  // Later spreads win: the X card's values over the defaults, those over the surrounding ones.
  // Models and subcircuits are those known where the X card stands.
  readCards(subcircuit.list, { ...scope, prefix, node, params: { ...scope.params, ...subcircuit.params, ...given }, depth: scope.depth + 1 }, deck);
}

// --------------------------------------------------------------------------------------- running

export type Ran =
  | { type: 'op'; result: OperatingPoint }
  | { type: 'dc'; result: Sweep }
  | { type: 'ac'; result: Response }
  | { type: 'tran'; result: Transient };

/**
 * Results come in the order of the analyses. Errors thrown by the circuit are not caught here.
 */
export function runDeck({ circuit, analyses }: Pick<Deck, 'circuit' | 'analyses'>): Ran[] {
  return analyses.flatMap((analysis): Ran[] => {
    switch (analysis.type) {
      case 'op':
        return [{ type: 'op', result: circuit.op() }];
      case 'dc':
        return [{ type: 'dc', result: circuit.dc(analysis.source, sweepOf(analysis)) }];
      case 'ac':
        return [{ type: 'ac', result: circuit.ac(frequenciesOf(analysis)) }];
      case 'tran':
        return [{ type: 'tran', result: circuit.tran(analysis) }];
      default:
        return [];
    }
  });
}

/**
 * Bounds the arrays that a tiny step or a huge number of points would ask for.
 */
const MOST_POINTS = 1_000_000;

function sweepOf({ start, stop, step }: Extract<Analysis, { type: 'dc' }>): number[] {
  if (!step || !Number.isFinite((stop - start) / step)) return [];
  // 0.3 / 0.1 comes out just below 3, and without the small addition the sweep would lose its last
  // point; with it there are 4.
  const count = Math.floor((stop - start) / step + 1e-9) + 1;
  // Each point is computed from the start, so rounding errors don't add up. A step away from the
  // stop gives a count below 1 and no points.
  return Array.from({ length: Math.min(Math.max(count, 0), MOST_POINTS) }, (_, i) => start + i * step);
}

function frequenciesOf({ mode, points, fstart, fstop }: Extract<Analysis, { type: 'ac' }>): number[] {
  if (mode === 'lin') {
    const count = Math.min(Math.max(Math.round(points), 1), MOST_POINTS);
    // Here points is the total; a single one is fstart, which avoids dividing by 0.
    return Array.from({ length: count }, (_, i) => (count === 1 ? fstart : fstart + ((fstop - fstart) * i) / (count - 1)));
  }
  const spans = (mode === 'dec' ? Math.log10 : Math.log2)(fstop / fstart);
  // Here points counts per decade or octave. The number of steps is rounded and then spread
  // evenly, so the last point falls on fstop: 1 to 1000 with one per octave takes 10 steps of
  // slightly less than an octave.
  const n = Math.min(Math.max(1, Math.round(spans * points) || 1), MOST_POINTS);
  return Array.from({ length: n + 1 }, (_, k) => fstart * (fstop / fstart) ** (k / n));
}

// --------------------------------------------------------------------------------------- writing

/// Under what name each device value is written.
export const MODEL_OUT: Readonly<Record<string, string>> = {
  Is: 'is',
  ...Object.fromEntries(['n', 'bf', 'br', 'kp', 'vto', 'lambda', 'w', 'l', ...MODEL_KEYS].map((key) => [key, key])),
};

/**
 * Elements come first, because writing them fixes the names and collects the models that the later
 * lines refer to.
 */
export function writeDeck(circuit: Circuit, analyses: readonly Analysis[] = [], title = ''): string {
  // Ground is entered beforehand, so it keeps its 0 and no other node can get that word.
  const node = namer(new Map([['0', '0']]));
  const names = namer();
  const models = new Map<string, string>(); // card without its name → name
  // The first letter of a card tells its kind, so a voltage source "supply" is written as Vsupply
  // and a Q named T1 as QT1.
  const nameOf = ({ name, kind }: Element) => names(name, name[0].toUpperCase() === kind ? name : kind + name);
  const lines = circuit.elements.map((element) => {
    const { kind, nodes, p } = element;
    return [nameOf(element), ...nodes.map((each) => node(each, each)), ...valueWords(kind, p, models)].join(' ');
  });
  for (const { name, kind, p } of circuit.elements) {
    for (const { with: other, m } of (kind === 'L' && p.mutual) || []) {
      const second = circuit.elements.find((element) => element.name === other);
      // When both coils list the pair, comparing the names lets it be written once. A deck wants
      // the factor: −1 mH between 1 mH and 4 mH is −0.001 / 0.002 = −0.5. The growing number of
      // lines keeps the K names apart.
      if (second && name < other) lines.push(`K${lines.length} ${names(name, name)} ${names(other, other)} ${m / Math.sqrt(p.value! * second.p.value!)}`);
    }
  }
  for (const [card, name] of models) lines.push(`.model ${name} ${card}`);
  // Written as a note, which readers skip.
  for (const { name, kind } of circuit.blocks) lines.push(`* not in this deck: what ${oneLine(name)} (${kind}) does`);
  // A leading point would make the title a card, and an empty title would not do as a first line,
  // so "Circuit" stands in.
  const heading = oneLine(title).replace(/^[\s.]+/, '') || 'Circuit';
  const analysisLines = analyses.map((analysis) => {
    return analysisText(analysis.type === 'dc' ? { ...analysis, source: names(analysis.source, analysis.source) } : analysis);
  });
  return [heading, ...lines, ...analysisLines, '.end', ''].join('\n');
}

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim();

/// Words for names: what would end a word or a card is replaced, and no two names become one word.
function namer(words = new Map<string, string>()): (name: string, wanted: string) => string {
  // Compared in lower case, because decks don't tell capitals apart: nodes a and A become a and
  // A_2.
  const taken = new Set(Array.from(words.values(), (word) => word.toLowerCase()));
  return (name, wanted) => {
    const known = words.get(name);
    if (known !== undefined) return known;
    const plain = wanted.replace(/[\s=(){},;$"'+*]+/g, '_');
    let word = plain;
    // "net one" becomes net_one, and a node really called net_one then becomes net_one_2.
    for (let n = 2; taken.has(word.toLowerCase()); n++) word = `${plain}_${n}`;
    taken.add(word.toLowerCase());
    words.set(name, word);
    return word;
  };
}

function valueWords(kind: Kind, p: Values, models: Map<string, string>): string[] {
  if (kind === 'V' || kind === 'I') return [waveText(p.wave ?? {})];
  if (kind === 'E') return [String(p.gain)];
  if (kind === 'G') return [String(p.gm)];
  if (!MODEL_TYPES[kind]) return [String(p.value), ...(p.ic === undefined ? [] : [`ic=${p.ic}`])];
  const type = MODEL_TYPES[kind][p.polarity === -1 ? 1 : 0];
  const written = (key: string) => {
    const value = p[key as ModelKey];
    return value === undefined ? [] : [`${MODEL_OUT[key] ?? key}=${value}`];
  };
  const sizes = kind === 'M' ? ['w', 'l'] : []; // on the element's own card
  // A switch writes only its four values; the others write every known key that is set, except
  // sizes that stand on the element's card.
  const keys = kind === 'S' ? ['ron', 'roff', 'vt', 'vh'] : Object.keys(MODEL_OUT).filter((key) => !sizes.includes(key));
  const card = `${type}(${keys.flatMap(written).join(' ')})`;
  // Devices with the same values share one model. The count makes names unique, such as D_1 and
  // then PNP_2.
  if (!models.has(card)) models.set(card, `${type}_${models.size + 1}`);
  return [models.get(card)!, ...sizes.flatMap(written)];
}

function analysisText(analysis: Analysis): string {
  switch (analysis.type) {
    case 'op':
      return '.op';
    case 'dc':
      return `.dc ${analysis.source} ${analysis.start} ${analysis.stop} ${analysis.step}`;
    case 'ac':
      return `.ac ${analysis.mode} ${analysis.points} ${analysis.fstart} ${analysis.fstop}`;
    case 'tran':
      return `.tran ${analysis.tstep} ${analysis.tstop}${analysis.uic ? ' uic' : ''}`;
  }
}
