/// What stands in the ribbon, as data: tabs of groups of command ids. The application lays out its tabs;
/// features add their commands to a group by its id, and take them away again.

import type { Dispose } from '../../base/dispose';

export interface RibbonTool {
  id: string; // command id
  big?: boolean; // a tall button; the others stand in columns of three
}

export interface RibbonGroup {
  id: string;
  label: string; // text key
  tools: RibbonTool[];
  more: string[]; // command ids behind the group's name
  order: readonly RibbonTool[]; // places of tools that features may bring
}

export interface RibbonTab {
  id: string;
  label: string; // text key
  first?: boolean; // in front until the person chooses another
  groups: RibbonGroup[];
}

/// Tabs as they are written down: a tool's id with a star is a big one, "wall.draw*".
export interface RibbonPlan {
  id: string;
  label: string;
  first?: boolean;
  /// `order` holds the places of tools that features bring; others stand behind them.
  groups: { id: string; label: string; tools: string[]; more?: string[]; order?: string[] }[];
}

export interface RibbonAddition {
  id: string;
  group: string; // in every tab that has a group of this id
  big?: boolean;
  after?: string; // the tool it follows; else it stands last
  more?: boolean; // behind the group's name, but where the group's own order has it
}

export interface Ribbon {
  tabs: readonly RibbonTab[];
  add(tool: RibbonAddition): Dispose;
  /// A further group at the end of a tab.
  addGroup(tab: string, group: { id: string; label: string }): Dispose;
  onChange(listener: () => void): Dispose;
}

export function createRibbon(plan: RibbonPlan[]): Ribbon {
  const listeners = new Set<() => void>();
  const changed = () => {
    for (const listener of [...listeners]) listener();
  };
  const tabs = plan.map((tab): RibbonTab => ({
    ...tab,
    groups: tab.groups.map((group) => ({ ...group, tools: group.tools.map(readTool), more: [...(group.more ?? [])], order: (group.order ?? []).map(readTool) })),
  }));
  return {
    tabs,
    add({ id, group: name, big, after, more }) {
      const groups = tabs.flatMap((tab) => tab.groups).filter((group) => group.id === name);
      if (!groups.length) throw new Error(`The ribbon has no group "${name}" for "${id}".`);
      const added = new Map(groups.map((group) => [group, { ...(group.order.find((each) => each.id === id) ?? { id, big }) }]));
      for (const [group, tool] of added) {
        if (more && !group.order.some((each) => each.id === id)) group.more.push(id);
        else group.tools.splice(placeFor(group, id, after), 0, tool);
      }
      changed();
      return () => {
        for (const [group, tool] of added) {
          group.tools = group.tools.filter((other) => other !== tool);
          group.more = group.more.filter((other) => other !== id);
        }
        changed();
      };
    },
    addGroup(name, { id, label }) {
      const tab = tabs.find((each) => each.id === name);
      if (!tab || tab.groups.some((each) => each.id === id)) throw new Error(`The ribbon takes no group "${id}" in "${name}".`);
      const group: RibbonGroup = { id, label, tools: [], more: [], order: [] };
      tab.groups.push(group);
      return () => {
        const at = tab.groups.indexOf(group);
        if (at < 0) return;
        tab.groups.splice(at, 1);
        changed();
      };
    },
    onChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/// Where a new tool goes: behind the one that it names, else to its place in the group's order, else to the end.
function placeFor({ tools, order }: RibbonGroup, id: string, after?: string): number {
  const before = tools.findIndex((other) => other.id === after);
  if (before >= 0) return before + 1;
  const rank = (each: string) => (order.findIndex((other) => other.id === each) + order.length + 1) % (order.length + 1);
  const next = tools.findIndex((other) => rank(other.id) > rank(id));
  return next < 0 ? tools.length : next;
}

function readTool(text: string): RibbonTool {
  return text.endsWith('*') ? { id: text.slice(0, -1), big: true } : { id: text };
}
