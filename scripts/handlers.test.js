/*
 * Checks which handlers silencers reports, by the line numbers it returns.
 */
import { expect, test } from 'vitest';
import { silencers } from './handlers.js';

test.each([
  ["name.onkeydown = (event) => event.key === 'Enter' && add();", true],
  ["h('li', { onkeydown: (event: KeyboardEvent) => event.key === 'Enter' && (stop(event), pick()) })", true],
  ["name.onkeydown = (event) => void (event.key === 'Enter' && add());", false],
  ["h('button', { onclick: () => run(a && b), title: a && b })", false],
  ['row.onclick = () => {\n  return a && b;\n};', false],
  ['h("button", { onclick: () => (open ? close() : show()) }, name, at === 1 && count)', false],
])('%s', (source, stops) => expect(silencers(source)).toEqual(stops ? [1] : []));
