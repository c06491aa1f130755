/*
 * Holds the engine's exports against plain strings: message keys, read from the sources or built
 * from exported lists, and the names of operations.
 */
import { expect, test } from 'vitest';
import * as engine from './index';

test('every message of the engine has its words', () => {
  const files = import.meta.glob('./**/*.ts', { query: '?raw', import: 'default', eager: true }) as Record<string, string>;
  // Finds only whole keys in single quotes; one built in a template escapes the pattern, so rules
  // and capabilities are checked from their lists below.
  const used = Object.entries(files).filter(([name]) => !/\.test\.ts$|messages\.ts$/.test(name)).flatMap(([, text]) => [...text.matchAll(/'(vadizavir\.m\.[\w.-]+)'/g)].map(([, key]) => key));
  // Without this floor, a glob or pattern that finds nothing would let the next check pass.
  expect(used.length).toBeGreaterThan(20);
  expect(used.filter((key) => !(key in engine.MESSAGES))).toEqual([]);
  expect(engine.RULES.filter((rule) => !(`vadizavir.m.drc.${rule}` in engine.MESSAGES))).toEqual([]);
  expect(engine.CAPABILITY_KEYS.filter((key) => !['maskMargin'].includes(key) && !(`vadizavir.m.fab.${key}` in engine.MESSAGES))).toEqual([]);
});

test('the board add-on finds its operations', () => {
  const operations = [
    'buildBoard', 'readBoard', 'readNetlistText', 'cleanNetlist', 'writeNetlistText', 'toNetlist', 'place', 'route', 'impedance', 'widthFor', 'exampleStackup', 'writeGerber', 'compareFab',
    'cleanPanel', 'fitPanel', 'panelFiles', 'panelEnts', 'writeOdb', 'checkOdb', 'partsList',
  ];
  const offered = new Map(Object.entries(engine));
  // A missing export yields undefined here, so a failure shows its name.
  expect(operations.filter((name) => typeof offered.get(name) !== 'function')).toEqual([]);
  expect([engine.partslib.newLibrary, engine.lengthmatch.checkGroups, engine.browse.browseTree, engine.handroute.openNets].map((each) => typeof each)).toEqual(Array(4).fill('function'));
});
