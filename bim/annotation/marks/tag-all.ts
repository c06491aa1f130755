/// Tags on everything of some kinds at once. What is ticked is kept in the browser.

import { distance } from '../../../base/plane';
import type { AnnoSpec } from '../notes/plan-annos';
import type { PlanContext } from '../notes/plan-context';
import { defaultOffset, MARKED, sourceFor, type Marked, type MarkLook, type MarkSpec } from './marks';
import { elementOf, elementsOf, markNudge, usualShape } from './placing';
import type { Shape } from './tag-styles';

type Ticks = Record<`all${Capitalize<Marked>}`, boolean>;
export interface TagAllSettings extends Ticks {
  allMinRun: number; // mm; shorter ducts and pipes get none
  allScope: 'view' | 'selection';
}

const KEY = 'halvyn.tagall';
export const tickOf = (of: Marked) => `all${of[0].toUpperCase()}${of.slice(1)}` as keyof Ticks;

/// Entries of other types are passed over. The record also holds what other kinds of elements keep in it.
export function savedAll(): Partial<TagAllSettings> & Record<string, unknown> {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KEY) ?? '{}');
    const own = typeof kept === 'object' && kept !== null && !Array.isArray(kept) ? Object.entries(kept) : [];
    return Object.fromEntries(own.filter(([key, value]) => (key === 'allScope' ? value === 'view' || value === 'selection' : key === 'allMinRun' ? typeof value === 'number' && value >= 0 : /^all[A-Z][a-z]+$/.test(key) && typeof value === 'boolean')));
  } catch {
    return {};
  }
}

export function keepAll(settings: TagAllSettings): void {
  try {
    localStorage.setItem(KEY, JSON.stringify({ ...savedAll(), ...settings }));
  } catch {
    // a browser that keeps nothing
  }
}

export const chosenSource = (of: Marked, { src, wallSrc, runSrc }: Pick<AllOptions, 'src' | 'wallSrc' | 'runSrc'>): string =>
  of === 'wall' ? wallSrc : of === 'duct' || of === 'pipe' ? runSrc : src;

export interface AllPlan {
  specs: MarkSpec[];
  counts: Partial<Record<Marked, number>>;
  stuck: number; // of them, that stand on something
  unmarked: number; // doors and windows whose tag would be empty
}

export interface AllOptions extends TagAllSettings {
  src: string;
  wallSrc: string;
  runSrc: string;
  shape: Shape | 'auto';
  leader: boolean;
  selected: ReadonlySet<string>;
  measured?: ReadonlySet<string>; // openings with a chain before them: their tags stand on the other side of the wall
  view: string;
  level: string;
}

/// The openings that chains measure.
export const measuredBy = (annos: readonly AnnoSpec[]): Set<string> =>
  new Set(annos.flatMap(({ kind, refs = [] }) => (kind === 'chain' ? refs.flatMap(({ k, open }) => (k === 'o' ? [String(open)] : [])) : [])));

/// The tags that are still missing in a view, each at a free place.
export function markAllPlan(context: PlanContext, marks: readonly AnnoSpec[], options: AllOptions, look: MarkLook, scale: number): AllPlan {
  const { src, wallSrc, runSrc, allMinRun, shape, leader, selected, measured, view, level, allScope } = options;
  const there = new Set(marks.map(elementOf));
  const counts: AllPlan['counts'] = {};
  let unmarked = 0;
  const specs = MARKED.filter((of) => options[tickOf(of)]).flatMap((of) =>
    elementsOf(context, of).flatMap(({ element, ref }): MarkSpec[] => {
      const run = context.services.get(element)?.line ?? [];
      if (run.length > 1 && run.slice(1).reduce((sum, p, i) => sum + distance(p, run[i]), 0) < allMinRun) return [];
      if (there.has(element) || (allScope === 'selection' && !selected.has(element))) return [];
      const bare = { kind: 'mark' as const, view, level, of, ref, src: sourceFor(of, chosenSource(of, { src, wallSrc, runSrc })), shape: shape === 'auto' ? usualShape(of, look.styles) : shape, leader };
      if (bare.src === 'mark' && context.openings.get(element)?.mark === '') {
        unmarked++;
        return [];
      }
      counts[of] = (counts[of] ?? 0) + 1;
      const [along, across] = defaultOffset(bare, context, look, scale);
      return [{ ...bare, offset: [along, of === 'window' && measured?.has(element) ? -across : across] }];
    }),
  );
  // doors and windows come first: a wall is long enough to find another place
  const openings = markNudge(specs.filter(({ of }) => of !== 'wall'), marks, context, look);
  const walls = markNudge(specs.filter(({ of }) => of === 'wall'), [...marks, ...openings.list], context, look);
  return { specs: [...openings.list, ...walls.list], counts, stuck: openings.stuck.size + walls.stuck.size, unmarked };
}
