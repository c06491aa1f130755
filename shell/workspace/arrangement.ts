/// How the person has arranged the workspace of one application: what is remembered from visit to visit.

import type { DockRecord } from './docks';

export type LayoutName = 'own' | 'ribbon' | 'toolbox';

export interface Arrangement {
  layout?: LayoutName;
  tab?: string; // of the ribbon
  plan?: number; // the plan's share of the stage, in percent
  left: DockRecord;
  right: DockRecord;
  bottom: DockRecord;
}

const fresh = (): Arrangement => ({ left: {}, right: {}, bottom: { shut: true } });

export function readArrangement(app: string): Arrangement {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(keyOf(app)) ?? 'null');
    return cleanArrangement(kept);
  } catch {
    return fresh();
  }
}

export function keepArrangement(app: string, arrangement: Arrangement): void {
  try {
    localStorage.setItem(keyOf(app), JSON.stringify(arrangement));
  } catch {
    // without storage the arrangement holds until the page closes
  }
}

/// An arrangement from anything: what is missing or wrong takes its default.
export function cleanArrangement(value: unknown): Arrangement {
  const { layout, tab, plan, left, right, bottom } = record(value);
  return {
    layout: layout === 'own' || layout === 'ribbon' || layout === 'toolbox' ? layout : undefined,
    tab: typeof tab === 'string' ? tab : undefined,
    plan: between(plan, 0, 100),
    left: cleanDock(left),
    right: cleanDock(right),
    bottom: bottom === undefined ? { shut: true } : cleanDock(bottom),
  };
}

function cleanDock(value: unknown): DockRecord {
  const { size, unpinned, shut, front, shares } = record(value);
  const parts = Object.entries(record(shares)).filter((pair): pair is [string, number] => between(pair[1], 0.01, 100) !== undefined);
  return {
    size: between(size, 8, 100),
    unpinned: unpinned === true || undefined,
    shut: shut === true || undefined,
    front: Array.isArray(front) ? front.map(String) : undefined,
    shares: parts.length ? Object.fromEntries(parts) : undefined,
  };
}

const keyOf = (app: string) => `wj-workspace:${app}`;

const record = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {};

const between = (value: unknown, least: number, most: number) =>
  typeof value === 'number' && value >= least && value <= most ? value : undefined;
