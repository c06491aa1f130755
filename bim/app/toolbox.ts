/// The toolbox holds what the ribbon holds: a group for each tab, with the tools that matter most as buttons and the
/// others behind the group's More button.

import type { RibbonTab } from '../../shell/workspace/ribbon-content';
import type { ToolboxGroup } from '../../shell/workspace/types';

const SHOWN: Readonly<Record<string, number>> = { build: 12, modify: 8 }; // buttons of a group
const FEW = 4;

export function toolboxOf(tabs: readonly RibbonTab[]): ToolboxGroup[] {
  const placed = new Set<string>();
  return tabs.flatMap(({ id, label, groups }) => {
    // a group that stands in several tabs belongs to the one named after it
    const own = groups.filter((group) => group.id === id || !tabs.some((tab) => tab.id === group.id));
    const big = own.flatMap(({ tools }) => tools.filter((tool) => tool.big));
    // of the small ones each group gives its first, then each its second
    const small = own.flatMap(({ tools }) => tools.filter((tool) => !tool.big).map((tool, place) => ({ ...tool, place }))).sort((a, b) => a.place - b.place);
    const ids = [...big, ...small].map((tool) => tool.id);
    const all = [...new Set([...ids, ...own.flatMap(({ more }) => more)])].filter((each) => !placed.has(each));
    for (const each of all) placed.add(each);
    const shown = Math.min(SHOWN[id] ?? FEW, ids.length);
    return all.length ? [{ id, label, tools: all.slice(0, shown), more: all.slice(shown) }] : [];
  });
}
