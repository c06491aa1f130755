/// Views that show only the structure, or all else pale: each view keeps its mode with the project.

import { refuse } from '../../../base/refusal';
import type { PlanScene } from '../../plan/scene/scene';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import type { CutFace, ProjectedView } from '../drawings/project-view';
import { VIEWSTRUCT_PSET } from './sets';

export const STRUCTURE_MODES = ['off', 'fade', 'hide'] as const;
export type StructureMode = (typeof STRUCTURE_MODES)[number];

const modesOf = (w: ModelWriter) => {
  const [project] = w.index.ofType('IFCPROJECT');
  return (project !== undefined && w.readPset(project, VIEWSTRUCT_PSET)) || {};
};

export function structureMode(w: ModelWriter, key: string): StructureMode {
  const modes = modesOf(w);
  return (Object.hasOwn(modes, key) && STRUCTURE_MODES.find((mode) => mode === modes[key])) || 'off';
}

export function setStructureModeIn(w: ModelWriter, key: string, mode: StructureMode): { id: number; ids: number[] } {
  const [project] = w.index.ofType('IFCPROJECT');
  if (!key || !STRUCTURE_MODES.includes(mode) || project === undefined) return refuse('model.err.pens.view');
  w.upsertPset(project, VIEWSTRUCT_PSET, [[key, 'IFCLABEL', mode]]);
  return { id: project, ids: [] };
}

export const setStructureMode = (key: string, mode: StructureMode) => op((w) => setStructureModeIn(w, key, mode));

export type Ids = Pick<ReadonlySet<string | number>, 'has'>; // GlobalIds and element keys

/// The plan with only the elements of a set, or with all others pale.
export function applyStructure(scene: PlanScene, mode: StructureMode, keys: Ids): PlanScene {
  if (mode === 'off') return scene;
  return sortScene(scene, ({ key, guid }) => ((guid && keys.has(guid)) || keys.has(key) ? 'show' : mode === 'fade' ? 'ghost' : 'hide'));
}

export type Sorting = 'show' | 'ghost' | 'hide';
const LISTS = ['walls', 'through', 'cut', 'below', 'above', 'symbols'] as const;
type Item = PlanScene[(typeof LISTS)[number]][number] & { guid?: string; mark?: string; callout?: string };

/// The scene without what is to be hidden, and with what is to be pale marked so. The length of a wall goes with it.
/// Items that stay as they are stay the same records, by which the canvas knows what it need not draw anew.
export function sortScene(scene: PlanScene, sort: (item: Item) => Sorting): PlanScene {
  const next = { ...scene };
  const gone = new Set<string>();
  for (const name of LISTS) {
    const kept = (scene[name] as Item[]).flatMap((item) => {
      // marks of the drawing are no elements
      const way = item.mark || item.callout || typeof item.key !== 'number' ? 'show' : sort(item);
      if (way === 'hide' && item.guid) gone.add(item.guid);
      return way === 'show' ? [item] : way === 'hide' ? [] : [fadedOf(item)];
    });
    Object.assign(next, { [name]: kept });
  }
  if (gone.size) next.dims = scene.dims.filter(({ wall }) => !wall || !gone.has(wall));
  return next;
}

const pale = new WeakMap<object, object>();
function fadedOf<T extends object>(item: T): T {
  let made = pale.get(item);
  if (!made) pale.set(item, (made = { ...item, faded: true }));
  return made as T;
}

// Elevations and sections

export interface FadedFace extends CutFace {
  faded: true;
}

export interface StructureView extends ProjectedView {
  structure?: StructureMode;
  fadedLines?: ProjectedView['lines'];
  fadedCuts?: FadedFace[];
}

/// A drawn view with only the elements of a set; the others are left out, or kept apart to be drawn pale. What belongs
/// to no element stays.
export function applyStructureView<V extends ProjectedView>(view: V, mode: string, keys: ReadonlySet<number> | null | undefined): V & StructureView {
  if ((mode !== 'fade' && mode !== 'hide') || !keys || (!view.lines?.length && !view.cuts?.length)) return view;
  return sortView(view, mode, (key) => keys.has(key));
}

function sortView<V extends ProjectedView>(view: V, mode: 'fade' | 'hide', stays: (key: number) => boolean): V & StructureView {
  const kept = (key: number | undefined) => key === undefined || stays(key);
  const others = mode === 'fade';
  return {
    ...view,
    structure: mode,
    lines: view.lines.filter((line) => kept(line[4])),
    cuts: view.cuts.filter(({ key }) => kept(key)),
    fadedLines: others ? view.lines.filter((line) => !kept(line[4])) : [],
    fadedCuts: others ? view.cuts.filter(({ key }) => !kept(key)).map((cut) => ({ ...cut, faded: true as const })) : [],
  };
}
