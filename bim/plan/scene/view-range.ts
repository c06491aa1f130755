/// What a view of a storey shows: how high it is cut, how far it sees, and what it leaves out.

import type { Level } from '../../model/levels';
import type { Display } from './display';
import type { PlanScene } from './scene';

export interface ViewRange {
  kind?: 'plan' | 'rcp';
  drafting?: boolean; // a view of drawings only, without the model
  cut: number; // mm above the storey
  top: number | null; // null for up to the next storey
  bottom: number;
  depth: number; // how much further down it sees
  hiddenClasses: ReadonlySet<string>;
  hiddenGuids: ReadonlySet<string>;
  designChoice?: Record<string, string>; // set of options to the option shown
  crop?: readonly [x0: number, y0: number, x1: number, y1: number] | null;
  scale?: number;
  detail?: 'coarse' | 'medium' | 'fine';
  display?: Display;
  turn?: number; // degrees
  stairs?: unknown;
  /// What the view's phases, structure, pens and hand make of the whole scene.
  drawn?(scene: PlanScene): PlanScene;
}

export const PLAN_CUT = 1200; // mm
export const CEILING_CUT = 2300;

export function defaultRange(kind: 'plan' | 'rcp', level: Pick<Level, 'height'> | null): ViewRange {
  const nothing = { hiddenClasses: new Set<string>(), hiddenGuids: new Set<string>() };
  if (kind === 'rcp') return { kind, cut: CEILING_CUT, top: level?.height || 3000, bottom: 0, depth: 0, ...nothing };
  return { cut: PLAN_CUT, top: null, bottom: 0, depth: 50, ...nothing };
}

/// Whether a class is hidden by name; its variants for standard and elemented cases go with it.
export function classHidden(hidden: ReadonlySet<string>, cls: string): boolean {
  if (!hidden.size) return false;
  const name = cls.toLowerCase();
  const plain = name.replace(/(standard|elemented)case$/, '');
  for (const each of hidden) if (each.toLowerCase() === name || each.toLowerCase() === plain) return true;
  return false;
}
