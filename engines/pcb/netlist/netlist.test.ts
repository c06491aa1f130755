/*
 * Checks the two ways to a netlist: text that is read, cleaned and written back, and a circuit
 * sheet whose symbols become parts and whose nodes become nets. The text tests go through the
 * reader, which hands its raw statements to the cleaning step, so they cover both. The circuit
 * tests build small sheets with two helpers and look at how supply pads find their nets.
 */
import { expect, test } from 'vitest';
import { POSITIVE_SUPPLY, toNetlist, type CircuitSymbol } from './circuit';
import type { Netlist } from './netlist';
import { readNetlistText, writeNetlistText } from './text';

test('netlist text is read line by line', () => {
  const text = 'NAME Main board # rev B\r\n\r\npart U1 SOIC-8 NE555 TLC555 more words\r\npart R1 R0805\r\npart C1\r\n# all comment\r\nnet GND U1:1 R1:2\r\nNet NC\r\nname\r\nfoo bar';
  expect(readNetlistText(text)).toEqual({
    netlist: {
      name: 'Main board',
      parts: [
        { ref: 'U1', footprint: 'SOIC-8', value: 'NE555', part: 'TLC555' },
        { ref: 'R1', footprint: 'R0805', value: '', part: '' },
      ],
      nets: [{ name: 'GND', pins: ['U1:1', 'R1:2'] }, { name: 'NC', pins: [] }],
    },
    problems: [5, 9, 10].map((line) => ({ code: 'netlist.line', line })),
  });
});

test('every netlist reads back as it was written', () => {
  // These names need quoting: blanks, doubled blanks, “#” and inner quotes. R1 has a part but no
  // value, so an empty word must keep its place.
  const netlist: Netlist = {
    name: 'Two  blanks #1',
    parts: [
      { ref: 'R1', footprint: 'R0805', value: '', part: 'ERJ 6' },
      { ref: 'R 2', footprint: 'R0805', value: '10 k "1 %"', part: '' },
      { ref: 'R3', footprint: 'R0805', value: '5"', part: '#7' },
    ],
    nets: [{ name: 'RESET#', pins: ['R1:1', 'R 2:1'] }, { name: 'A B', pins: ['R1:2'] }],
  };
  expect(readNetlistText(writeNetlistText(netlist))).toEqual({ netlist, problems: [] });
});

test('what a board could not be built from is reported', () => {
  // R1:1 already belongs to A when B asks for it, and the second A adds R1:3 to the first.
  const { netlist, problems } = readNetlistText('part R1 R0805\npart R1 R0603\nnet A R1:1 R9:1 R1\nnet B R1:1 R1:2\nnet A R1:3');
  expect(netlist).toMatchObject({ parts: [{ footprint: 'R0805' }], nets: [{ name: 'A', pins: ['R1:1', 'R1:3'] }, { name: 'B', pins: ['R1:2'] }] });
  expect(problems.map(({ code, key }) => `${code} ${key}`)).toEqual(['netlist.twice R1', 'netlist.pin R9:1', 'netlist.pin R1', 'netlist.pin-twice R1:1']);
});

test('positive supply names are whole names', () => {
  // The first eight must match; “+5” lacks its V, and the others have a wrong start or end.
  const names = ['VCC', 'vdd', 'V+', 'VPLUS', '+5V', '+12V', '+3V3', '+3.3V', '+5', 'VCC1', 'AVCC', '5V', '-5V'];
  expect(names.filter((name) => POSITIVE_SUPPLY.test(name))).toEqual(names.slice(0, 8));
});

/**
 * `nodes` rides along so that `convert` can build the node map from it; its key order is the pin
 * order.
 */
const symbol = (tag: string, type: string, nodes: Record<string, string>, attrs = {}): CircuitSymbol & { nodes: Record<string, string> } => ({
  id: `id-${tag}`, tag, type, pins: Object.keys(nodes).map((id) => ({ id })), attrs, nodes,
});
const convert = (...symbols: ReturnType<typeof symbol>[]) =>
  toNetlist('sheet', symbols, new Map(symbols.flatMap(({ id, nodes }) => Object.entries(nodes).map(([pin, node]) => [`${id}.${pin}`, node] as const))));

test('chips get their supply pins from the one net that is meant', () => {
  const amplifier = symbol('U1', 'OPAMP', { p: 'IN', n: 'OUT', out: 'OUT' });
  const supply = symbol('V1', 'V', { p: '+5V', n: '0' });
  const one = convert(amplifier, supply, symbol('R1', 'R', { a: 'IN', b: '0' }));
  // V1 is no part, yet its nodes become nets. With no negative net, pad 4 falls back to ground,
  // after R1:2 because supply pads are joined last.
  expect(one.netlist.nets).toEqual([
    { name: 'IN', pins: ['U1:3', 'R1:1'] },
    { name: 'OUT', pins: ['U1:2', 'U1:6'] },
    { name: '+5V', pins: ['U1:7'] },
    { name: '0', pins: ['R1:2', 'U1:4'] },
  ]);
  expect([one.left, one.supply]).toEqual([['V1'], { open: [], unknown: [] }]);

  const split = convert(amplifier, supply, symbol('V2', 'V', { p: 'VEE', n: '0' }));
  expect(split.netlist.nets.find(({ name }) => name === 'VEE')?.pins).toEqual(['U1:4']);
  // Two positive nets leave pad 7 open instead of picking one.
  const several = convert(amplifier, supply, symbol('V2', 'V', { p: '+12V', n: '0' }), symbol('U2', 'DFF', { d: 'IN' }));
  expect(several.supply).toEqual({ open: ['U1:7'], unknown: ['U2'] });
});
