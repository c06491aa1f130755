/*
 * Builds a small ribbon and checks how toolboxOf shares its tools out between buttons and the More
 * list.
 */
import { expect, test } from 'vitest';
import { createRibbon } from '../../shell/workspace/ribbon-content';
import { toolboxOf } from './toolbox';

test('every tool of the ribbon stands in the toolbox once, the big ones first', () => {
  const modify = { id: 'modify', label: 'm', tools: ['move*', 'trim'], more: ['divide'] };
  const { tabs } = createRibbon([
    { id: 'build', label: 'b', groups: [{ id: 'walls', label: 'w', tools: ['niche', 'wall*', 'dimension'] }, modify] },
    { id: 'modify', label: 'm', groups: [modify] },
    { id: 'annotate', label: 'a', groups: [{ id: 'notes', label: 'n', tools: ['dimension', 'a', 'b', 'c', 'd', 'e'] }] },
    { id: 'addons', label: 'x', groups: [] },
  ]);
  // 'dimension' went to build, the earlier tab, so annotate keeps five tools: four as buttons and
  // 'e' behind More. The empty addons tab gives no group.
  expect(toolboxOf(tabs).map(({ id, tools, more }) => [id, tools, more])).toEqual([
    ['build', ['wall', 'niche', 'dimension'], []],
    ['modify', ['move', 'trim'], ['divide']],
    ['annotate', ['a', 'b', 'c', 'd'], ['e']],
  ]);
});
