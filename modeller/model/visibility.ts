/// What a scene keeps of what is shown: hidden groups and tags, and how the view is cut.

import { t } from '../../shell/texts/i18n';
import type { Placement } from '../geometry/def';
import { add, apply, type Matrix, rotation, scale, sub, unit, type Vec3 } from '../geometry/vec';
import { type Beams, cleanBeams } from './lights';
import type { Model } from './model';
import { cleanText, isPoint } from './stored';

export interface Section {
  p: Vec3;
  n: Vec3; // towards what is cut away
}

/// A plane that can cut the view. Of several, one does.
export interface SectionPlane extends Section {
  name: string;
}

/// Only what lies within it is shown.
export interface SectionBox {
  off?: true; // kept, but cuts nothing
  min: Vec3; // in its own axes
  max: Vec3;
  turn?: number; // of these about the vertical through the origin, in radians
}

export const boxFrame = ({ turn = 0 }: SectionBox): Matrix => rotation([0, 0, 1], turn);

/// The same box at another angle, turned about its middle.
export function turnedBox(box: SectionBox, turn: number): SectionBox {
  const middle = apply(boxFrame(box), scale(add(box.min, box.max), 0.5));
  const own = apply(rotation([0, 0, 1], -turn), middle);
  const half = scale(sub(box.max, box.min), 0.5);
  return { min: sub(own, half), max: add(own, half), turn };
}

export interface Visibility {
  hidden: number[][]; // where hidden groups stand, as paths from the root
  tags: string[]; // the hidden ones
  section: number | null; // the plane that cuts
  cuts: boolean;
  box: SectionBox | null;
  beams?: Beams;
}

const DEEPEST = 33;
const MOST = 10_000;

const record = (value: unknown) => (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>;

export function cleanSection(given: unknown): Section | null {
  const { p, n } = record(given);
  return isPoint(p) && isPoint(n) ? { p, n } : null;
}

export function cleanBox(given: unknown): SectionBox | null {
  const { min, max, turn, off } = record(given);
  return isPoint(min) && isPoint(max) && min.every((value, i) => value < max[i]) ? { min, max, ...(off === true && { off }), ...(Number.isFinite(turn) && { turn: turn as number }) } : null;
}

/// Adds a plane, which cuts from now on.
export function addSection(model: Model, p: Vec3, n: Vec3, name = ''): number {
  const id = model.nextId++;
  model.sections.set(id, { p: [...p], n: unit(n), name: cleanText(name, 80) || freeSection(model) });
  [model.activeSection, model.sectionView] = [id, { ...model.sectionView, cuts: true }];
  return id;
}
function freeSection({ sections }: Model): string {
  const taken = new Set([...sections.values()].map(({ name }) => name));
  let k = sections.size + 1;
  while (taken.has(t('m3d.section.name', { n: k }))) k++;
  return t('m3d.section.name', { n: k });
}

export const readSections = (given: readonly (readonly [id: number, plane: Record<string, unknown>])[]): Map<number, SectionPlane> =>
  new Map(
    given.flatMap(([id, plane], i) => {
      const cut = cleanSection(plane);
      return cut ? [[id, { ...cut, name: cleanText(plane.name, 80) || t('m3d.section.name', { n: i + 1 }) }]] : [];
    }),
  );

/// Reads what a scene keeps. Older files name its hidden tags alone, and hold a plane where it names one now; `planeOf`
/// finds that.
export function readVis(given: unknown, oldTags: unknown, planeOf: (plane: Section) => number): Visibility {
  const { hidden, tags, section, cuts, box, beams } = record(given);
  const lit = cleanBeams(beams);
  const plane = cleanSection(section);
  const list = (value: unknown): unknown[] => (Array.isArray(value) ? value.slice(0, MOST) : []);
  return {
    hidden: list(hidden).filter((path): path is number[] => Array.isArray(path) && path.every(Number.isSafeInteger)),
    tags: list(tags ?? oldTags).map((name) => cleanText(name, 80)),
    section: plane ? planeOf(plane) : Number.isSafeInteger(section) ? (section as number) : null,
    cuts: cuts !== false,
    box: cleanBox(box),
    ...(lit && { beams: lit }),
  };
}

export function captureVis(model: Model): Visibility {
  const hidden: number[][] = [];
  const visit = (insts: ReadonlyMap<number, Placement>, path: readonly number[]) => {
    for (const [id, inst] of insts) {
      const here = [...path, id];
      if (inst.hidden) hidden.push(here);
      if (here.length < DEEPEST) visit(model.def(inst.def)?.insts ?? new Map(), here);
    }
  };
  visit(model.root.insts, []);
  const { activeSection, sectionView, sectionBox, beams } = model;
  return structuredClone({ hidden, tags: model.tags.filter((tag) => tag.hidden).map(({ name }) => name), section: activeSection, cuts: sectionView.cuts, box: sectionBox, ...(beams && { beams }) });
}

/// What is shown now, after a step that led from one state to another.
export function movedVis(now: Visibility, from: Visibility, to: Visibility): Visibility {
  const list = <T>(pick: (vis: Visibility) => readonly T[]): T[] => {
    const [had, has] = [from, to].map((vis) => new Set(pick(vis).map(String)));
    const added = pick(to).filter((each) => !had.has(String(each)));
    return [...pick(now).filter((each) => !had.has(String(each)) || has.has(String(each))), ...added];
  };
  const one = <K extends 'section' | 'cuts' | 'box' | 'beams'>(key: K): Visibility[K] => (JSON.stringify(from[key]) === JSON.stringify(to[key]) ? now : to)[key];
  return { hidden: list(({ hidden }) => hidden), tags: list(({ tags }) => tags), section: one('section'), cuts: one('cuts'), box: one('box'), beams: one('beams') };
}

/// Shows what was captured, as far as it is there still.
export function applyVis(model: Model, { hidden, tags, section, cuts, box, beams }: Visibility): void {
  const away = new Set(hidden.flatMap((path) => model.placementAt(path)?.inst ?? []));
  for (const def of model.defs.values()) {
    for (const inst of def.insts.values()) {
      if (!!inst.hidden === away.has(inst)) continue;
      if (away.has(inst)) inst.hidden = true;
      else delete inst.hidden;
      def.rev++;
    }
  }
  const shut = new Set(tags.map((name) => name.toLowerCase()));
  model.tags = model.tags.map(({ hidden: _, ...tag }) => ({ ...tag, ...(shut.has(tag.name.toLowerCase()) && { hidden: true as const }) }));
  [model.activeSection, model.sectionView] = [section !== null && model.sections.has(section) ? section : null, { ...model.sectionView, cuts }];
  if (beams) model.beams = { ...beams };
  // a scene without a box shows the model whole, and the box stays for others
  model.sectionBox = box ? structuredClone(box) : model.sectionBox && { ...model.sectionBox, off: true };
}
