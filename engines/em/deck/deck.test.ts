/*
 * Follows decks through the module: text becomes cards, parameters are put in, and readDeck builds
 * a circuit that runDeck solves and writeDeck turns back into text. Later tests take models and
 * subcircuits from libraries for a deck that names them, then scatter part values by tolerance
 * rules. Problems are mostly compared as pairs of code and line, so a wrong line number fails as
 * surely as a wrong code.
 */
import { expect, test } from 'vitest';
import {
  cards, Circuit, deckRefs, paramsFromCircuit, parseParams, parseRules, readDeck, resolveDeck, runDeck, spread, substitute, waveFrom, waveText, writeDeck,
  type Analysis, type Problem, type Wave,
} from '../index';

test('lines become cards', () => {
  const { title, list } = cards('R0 is the title\n+ more\nR1 a b 1k ; load\n* note\nR2 a b$x 1k $ load\n+ tc=1\r\n\n.op');
  expect(title).toBe('R0 is the title');
  expect(list).toEqual([
    { text: '+ more', line: 2 }, { text: 'R1 a b 1k', line: 3 }, { text: 'R2 a b$x 1k tc=1', line: 5 }, { text: '.op', line: 8 },
  ]);
  expect(cards(' .op')).toEqual({ title: '', list: [{ text: '.op', line: 1 }] });
});

// The same word may be a node, a model and a parameter. In the M1 card the node w, the model w and
// the name before "=" stay, and only the w after "=" becomes 10u.
test.each([
  ['R1 a b {RLoad}', 'R1 a b 2k'],
  ['R1 a b { 1k }', 'R1 a b 1k'],
  ['R1 a b {2*rload}', 'R1 a b 0'],
  ['R1 w rload rload', 'R1 w rload 2k'],
  ['M1 w g s b w w=w l=1u', 'M1 w g s b w w=10u l=1u'],
  ['V1 w 0 PULSE(0 w 0)', 'V1 w 0 PULSE(0 10u 0)'],
  ['X1 w rload opa w=rload', 'X1 w rload opa w=2k'],
])('parameters in "%s" go where values stand', (card, expected) => {
  const problems: Problem[] = [];
  expect(substitute(card, { rload: '2k', w: '10u' }, problems, 7)).toBe(expected);
  // The card with "*" is the one whose braces hold neither a parameter nor a number: it gets 0 and
  // one problem carrying the line passed in.
  expect(problems.map(({ code, line }) => [code, line])).toEqual(card.includes('*') ? [['deck.param', 7]] : []);
});

test.each<[string, Wave, string]>([
  ['5', { dc: 5 }, 'DC 5'],
  ['dc 1m AC 2 45', { dc: 0.001, ac: { mag: 2, phase: 45 } }, 'DC 0.001 AC 2 45'],
  ['AC 1 SIN(0, 325, 50)', { ac: { mag: 1, phase: 0 }, sin: { off: 0, amp: 325, freq: 50, delay: 0, damp: 0, phase: 0 } }, 'AC 1 SIN(0 325 50 0 0 0)'],
  ['3 PWL(0 0 1n 5 9)', { dc: 3, pwl: [[0, 0], [1e-9, 5]] }, 'DC 3 PWL(0 0 1e-9 5)'],
  ['pulse (0 5 0 1n 1n 4u 10u)', { pulse: { v1: 0, v2: 5, td: 0, tr: 1e-9, tf: 1e-9, pw: 4e-6, per: 1e-5 } }, 'PULSE(0 5 0 1e-9 1e-9 0.000004 0.00001)'],
])('the source "%s" is read and written', (text, wave, written) => {
  // Splitting at spaces tears brackets apart, as readElement does, so waveFrom has to join the
  // words again.
  expect(waveFrom(text.split(/\s+/))).toEqual(wave);
  expect(waveText(wave)).toBe(written);
});

test('a pulse keeps its period without a width', () => {
  // A bare period is written as width 2 and period 2, since the sixth number is read as the width.
  expect(waveFrom(waveText({ pulse: { v2: 1, per: 2 } }).split(' ')).pulse).toMatchObject({ pw: 2, per: 2 });
});

test('analyses take their points from start to end', () => {
  const circuit = new Circuit().V('V1', 'a', '0', { ac: { mag: 1, phase: 0 } }).R('R1', 'a', '0', 1);
  const points = (analysis: Analysis) => {
    const [{ result }] = runDeck({ circuit, analyses: [analysis] });
    return 'sweep' in result ? result.sweep : 'freqs' in result ? result.freqs : [];
  };
  const dc = (start: number, stop: number, step: number) => points({ type: 'dc', source: 'V1', start, stop, step });
  // Ten steps of 0.1 must still reach 1. A step that points away from the end, or a step of 0,
  // gives no points rather than an error.
  expect([dc(0, 1, 0.1).length, dc(0, 1, 0.1)[10], dc(1, 0, 0.1), dc(1, 0, -0.5), dc(0, 1, 0)]).toEqual([11, 1, [], [1, 0.5, 0], []]);
  const ac = (mode: string, count: number) => points({ type: 'ac', mode, points: count, fstart: 1, fstop: 1000 });
  // Three decades of ten steps make 31 points. 1 to 1000 is 9.97 octaves, rounded to ten steps and
  // so 11 points.
  expect([ac('dec', 10).length, ac('lin', 1), ac('lin', 4), ac('oct', 1).length]).toEqual([31, [1], [1, 334, 667, 1000], 11]);
});

test('subcircuits nest, with their own nodes, models and parameters', () => {
  // Definitions stand after their uses, and "in" must meet "IN". X1 passes r=2k while X2 keeps the
  // default 1k.
  const { circuit, problems } = readDeck(`Nested
.param top=8
V1 IN gnd top
X1 in mid half r=2k
X2 mid 0 half
.subckt half a b params: r=1k
X1 a x part value=r
R2 x b {r}
.ends
.subckt part p q value=5
R1 p q value
.ends
.end`);
  expect(problems).toEqual([]);
  expect(circuit.elements.map(({ name, nodes, p }) => [name, ...nodes, p.value])).toEqual([
    ['V1', 'IN', '0', undefined], ['X1.X1.R1', 'IN', 'X1.x', 2000], ['X1.R2', 'X1.x', 'mid', 2000],
    ['X2.X1.R1', 'mid', 'X2.x', 1000], ['X2.R2', 'X2.x', '0', 1000],
  ]);
  // X1 is 4k from the 8 V input to mid and X2 is 2k from mid to ground, so mid sits at 8 · 2/6.
  expect(circuit.op().v.mid).toBeCloseTo(8 / 3, 9);
});

test('what a deck asks for in vain is named with its line', () => {
  const { problems } = readDeck('t\nR1 a 0 big\nJ1 a b c jm\nD1 a 0 none\nX1 a b gone\nR2 a 0 1\nR2 a 0 1\n.subckt loop a\nX1 a loop\n.ends\nX2 a loop\n.temp 85');
  expect(problems.map(({ code, line }) => [code, line])).toEqual([
    ['deck.element', 2], ['deck.element', 3], ['deck.element', 4], ['deck.element', 5], ['deck.element', 7], ['deck.element', 9], ['deck.card', 12],
  ]);
});

test('a written deck reads back as the same circuit, whatever its names hold', () => {
  // "net one" and "net_one" would be the same word once the space is replaced, and "supply" and
  // "T1" don't begin with the letter of their kind.
  const c = new Circuit()
    .V('supply', 'net one', '0', { dc: 12 })
    .R('R1', 'net one', 'net_one', 4700)
    .D('D1', 'net_one', 'x', { Is: 1e-9, rs: 0.1 })
    .add('T1', 'Q', ['x', 'b', '0'], { Is: 1e-15, bf: 50, polarity: -1 })
    .add('M1', 'M', ['x', 'b', '0', '0'], { vto: 1, w: 1e-5 })
    .L('L1', 'x', 'b', 1e-3).L('L2', 'b', '0', 4e-3).K('L1', 'L2', -0.5)
    .add('C1', 'C', ['b', '0'], { value: 1e-9, ic: 2 });
  const text = writeDeck(c, [{ type: 'tran', tstop: 1, tstep: 0.1, uic: true }], '.title\nline');
  const { title, circuit, analyses, problems } = readDeck(text);
  expect([title, problems, analyses]).toEqual(['title line', [], [{ type: 'tran', tstop: 1, tstep: 0.1, uic: true }]]);
  expect(circuit.elements.map(({ name }) => name)).toEqual(['Vsupply', 'R1', 'D1', 'QT1', 'M1', 'L1', 'L2', 'C1']);
  // Values must come back exactly, the coupling included: it goes out as a factor and is turned
  // into a mutual inductance again.
  circuit.elements.forEach(({ p }, i) => expect({ ...p, mutual: p.mutual?.map(({ m }) => m) }).toEqual({ ...c.elements[i].p, mutual: c.elements[i].p.mutual?.map(({ m }) => m) }));
  expect(new Set(circuit.elements[1].nodes).size).toBe(2);
  // The sweep has to name the source as its card does, Vsupply, or the deck read back would not
  // find it.
  const [swept] = runDeck(readDeck(writeDeck(new Circuit().V('supply', 'a', '0', { dc: 1 }).R('R1', 'a', '0', 1), [{ type: 'dc', source: 'supply', start: 0, stop: 2, step: 1 }])));
  expect(swept.result.v.a).toEqual([0, 1, 2]);
});

// ------------------------------------------------------------------------------------------------

test('model parameters: used, unknown, and given by expressions', () => {
  // CJ0 with a zero is taken as cjo, and level appears in none of the three results.
  expect(parseParams('D ( is = 1n CJ0=4p eg=1.11 level=1 bv={x*2} )')).toEqual({ params: { Is: 1e-9, cjo: 4e-12 }, ignored: ['eg'], expr: ['bv'] });
});

test('a deck refers to models and subcircuits, its title does not', () => {
  // The title begins with X, as a subcircuit's card would, yet "test" must not be among the
  // subcircuits.
  const refs = deckRefs('XOR test\nD1 a b DMOD\nQ1 c b e QMOD\nX1 a b opa g=3\nX2 a b buf params: g = 3\n.model dmod D()\n');
  expect([refs.models, refs.subs, refs.defined]).toEqual([new Set(['dmod', 'qmod']), new Set(['opa', 'buf']), new Set(['dmod'])]);
});

test('libraries give what a deck uses, and what that uses in turn', () => {
  const library = `* parts
.model DX D(Is=1n EG=1.1)
.model unused D()
.subckt AMP in out
Q1 out in 0 QX
D1 in 0 inner
.model inner D()
.ends
.lib fast
.model QX NPN(BF=200 LEVEL=2)
.endl
.lib slow
.model QX NPN(BF=50)
.endl`;
  const deck = 'XOR test\nX1 a b amp\nD1 a b dx\nD2 a b other\n.end\n';
  // The section is found whatever its capitals. The model inner is not missing, because AMP
  // defines it within itself.
  const result = resolveDeck(deck, [library], { section: 'SLOW' });
  expect(result).toMatchObject({ added: { models: ['DX', 'QX'], subckts: ['AMP'] }, missing: ['other'], ignored: [{ model: 'DX', params: ['eg'] }], levels: [], problems: [] });
  expect(result.text).toContain('BF=50');
  // D2 is absent as its model was found nowhere; the rest of the deck is still read.
  expect(readDeck(result.text).circuit.elements.map(({ name }) => name)).toEqual(['X1.Q1', 'X1.D1', 'D1']);
  // Without a section the QX of "fast" is used, which shows by its level 2.
  expect(resolveDeck(deck, [library]).levels).toEqual([{ model: 'QX', level: 2 }]);
  expect(resolveDeck(deck, [library], { section: 'typical' }).problems[0].code).toBe('deck.section');
});

// ------------------------------------------------------------------------------------------------

test('tolerances: the closer rule counts, and a rule without one says so', () => {
  // R7 takes its own rule whole, so it is uniform and doesn't inherit gauss from the rule for R.
  // L1, whose rule is faulty, and V1, which has none, give no parameter.
  const rules = parseRules('R 5% gauss\n# note\nR7 1%; C 0.1 group=pack track=0.01\nL');
  expect(rules[3]).toEqual({ error: '"L" needs a tolerance after the name, such as 5%.' });
  const c = new Circuit().R('R1', 'a', '0', 1).R('R7', 'a', '0', 1).C('C1', 'a', '0', 1e-6).L('L1', 'a', '0', 1).V('V1', 'a', '0', { sin: { amp: 1 } });
  expect(paramsFromCircuit(c, rules)).toMatchObject([
    { name: 'R1', tol: 0.05, dist: 'gauss' }, { name: 'R7', tol: 0.01, dist: 'uniform' }, { name: 'C1', tol: 0.1, group: 'pack', track: 0.01, nominal: 1e-6 },
  ]);
});

test('a divider of matched resistors scatters less than one of loose ones', () => {
  const c = new Circuit().V('V1', 'a', '0', { dc: 10 }).R('R1', 'a', 'b', 1000).R('R2', 'b', '0', 1000);
  const scatter = (rules: string) => spread(c, paramsFromCircuit(c, parseRules(rules)), { n: 400, seed: 2 }, (each) => ({ b: each.op().v.b })).measures.b;
  const loose = scatter('R 10%');
  expect(loose.min).toBeGreaterThan(4.5);
  // A uniform 10% has a deviation of 0.1/√3, the divider passes on a quarter of 10 V for each
  // relative change, and two independent resistors add as √2: about 0.2 V.
  expect(loose.sd).toBeCloseTo(10 * 0.1 / Math.sqrt(3) / 4 * Math.SQRT2, 1);
  expect(scatter('R 10% group=pair').sd).toBeLessThan(1e-9);
  // Resistors that move together cancel out; a track of 0.001 leaves at most about 5 mV around 5
  // V.
  expect(scatter('R 10% group=pair track=0.001').max).toBeLessThan(5.01);
  // Spreading must leave the given circuit as it was.
  expect(c.elements[1].p.value).toBe(1000);
});

test('coupled coils keep their coupling while their values scatter', () => {
  const c = new Circuit().V('V1', 'p', '0', { ac: { mag: 1, phase: 0 } }).L('L1', 'p', '0', 0.1).L('L2', 's', '0', 0.1).R('R1', 's', '0', 1e9).K('L1', 'L2', 0.99);
  // With almost no load the secondary shows k·√(L2/L1), so dividing by the root of the scattered
  // L2 over 0.1 leaves k alone.
  const { ratio } = spread(c, paramsFromCircuit(c, parseRules('L2 10%')), { n: 50 }, (each) => ({ ratio: each.ac([1000]).v.s[0][0] / Math.sqrt(each.elements[2].p.value! / 0.1) })).measures;
  expect([ratio.min, ratio.max]).toEqual([expect.closeTo(0.99, 4), expect.closeTo(0.99, 4)]);
  expect(c.elements[1].p.mutual![0].m).toBeCloseTo(0.099, 12);
});
