/// Making, changing, copying and deleting drafting views, each with all that is drawn in it.

import { refuse } from '../../../base/refusal';
import { readLevels } from '../../model/levels';
import { dropContent } from '../../views/records/content';
import { dropViewsIn, placeBesideIn, readFolders } from '../../views/records/folders';
import { copyPens } from '../../views/records/hands';
import { freeName as freeId, line, rowTexts, writeRows } from '../../write/rows';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { addDraftingIn, readDrafting, removeDraftingInViews, specOf, type DraftingItem, type DraftingSpec } from '../drafting/items';
import { freeAnno, readPlanAnnos, removePlanAnnosInViews, saveInto, type AnnoContent, type PlanAnno } from '../notes/plan-annos';
import { NOTHING, planContext, type PlanContext } from '../notes/plan-context';
import { cleanScale, DEFAULT_SCALE, DV_PSET, draftingKey, freeName, MAX_VIEWS, readDraftingViews, type DraftingView } from '../../views/records/draft-records';

const write = (w: ModelWriter, id: string, { name, scale, level }: Omit<DraftingView, 'id'>) => ({ ...writeRows(w, DV_PSET, [[id, { name, scale, level }]]), view: id, name });

/// The number of a removed view is not given out again: sheets may still name it.
export function make(w: ModelWriter, view: Omit<DraftingView, 'id'>) {
  if (readDraftingViews(w).length >= MAX_VIEWS) refuse('model.err.dv.many');
  return write(w, freeId('draft', rowTexts(w, DV_PSET).keys()), view);
}

const known = (w: ModelWriter, id: string): DraftingView => readDraftingViews(w).find((view) => view.id === id) ?? refuse('model.err.dv.gone');

export interface SaveDraftingView {
  id?: string;
  name: string;
  scale: number;
  level?: string; // GlobalId; of new views
}

export const saveDraftingView = (spec: SaveDraftingView) =>
  op((w) => {
    const before = spec.id === undefined ? null : known(w, spec.id);
    const name = line(spec.name) || refuse('model.err.dv.name');
    const scale = cleanScale(spec.scale) ?? refuse('model.err.dv.scale');
    const others = readDraftingViews(w).filter(({ id }) => id !== spec.id).map((view) => view.name);
    if (!before) return make(w, { name: freeName(others, name), scale, level: spec.level ?? '' });
    return write(w, before.id, { ...before, name: freeName(others, name), scale });
  });

export const deleteDraftingView = (id: string) =>
  op((w) => {
    known(w, id);
    const keys = [draftingKey(id)];
    removeDraftingInViews(w, new Set(keys));
    removePlanAnnosInViews(w, new Set(keys));
    dropContent(w, keys);
    if (readFolders(w).length) dropViewsIn(w, keys);
    return { ...writeRows(w, DV_PSET, [[id, null]]), view: id };
  });

// Taking along what is drawn

interface Gathered {
  items: DraftingSpec[];
  annos: AnnoContent[];
  skipped: number; // that mean nothing without the model
}

export function gather(w: ModelWriter, items: readonly DraftingItem[], annos: readonly PlanAnno[]): Gathered {
  const contexts = new Map<number | null, PlanContext>();
  const contextOf = (storey: number | null) => contexts.get(storey) ?? contexts.set(storey, storey === null ? NOTHING : planContext(w, storey)).get(storey)!;
  const free = annos.map((anno) => freeAnno(anno, contextOf(anno.storey)));
  return { items: items.map(specOf), annos: free.filter((anno) => anno !== null), skipped: free.filter((anno) => anno === null).length };
}

/// Adds them to a view. They stand on the level that it hangs on, or on the lowest where that is gone.
export function fill(w: ModelWriter, { id, level: wanted }: Pick<DraftingView, 'id' | 'level'>, { items, annos }: Pick<Gathered, 'items' | 'annos'>): void {
  const view = draftingKey(id);
  const levels = readLevels(w);
  const level = (levels.find(({ guid }) => guid === wanted) ?? levels.at(0))?.guid ?? '';
  for (const item of items) addDraftingIn(w, { ...item, view, level });
  for (const anno of annos) saveInto(w, { ...anno, view, level });
}

export const inView = <T extends { view: string | null }>(all: readonly T[], key: string): T[] => all.filter(({ view }) => view === key);

export const duplicateDraftingView = (id: string, name: string) =>
  op((w) => {
    const { scale, level } = known(w, id);
    const [from, clean] = [draftingKey(id), line(name) || refuse('model.err.dv.name')];
    const made = make(w, { name: freeName(readDraftingViews(w).map((view) => view.name), clean), scale, level });
    fill(w, { id: made.view, level }, gather(w, inView(readDrafting(w), from), inView(readPlanAnnos(w), from)));
    const to = draftingKey(made.view);
    copyPens(w, from, to);
    if (readFolders(w).length) placeBesideIn(w, from, to);
    return made;
  });

export interface CopyToDrafting {
  guids: readonly string[];
  target?: string; // id of a view there is; else a new one is made
  name?: string;
  scale?: number;
  level?: string;
  from?: number; // scale of the view that they are drawn in
}

/// What is measured on paper looks the same in a view of another scale: the lines of hatches, and how far dimensions
/// stand off.
const rescaled = ({ items, annos, skipped }: Gathered, by: number): Gathered => ({
  items: items.map((item) => (item.kind === 'hatch' ? { ...item, scale: item.scale * by } : item)),
  annos: annos.map((anno) => (typeof anno.offset === 'number' ? { ...anno, offset: anno.offset * by } : anno)),
  skipped,
});

/// Copies chosen drafting items and annotations into a drafting view.
export const copyToDraftingView = ({ guids, target, name = '', scale = DEFAULT_SCALE, level = '', from }: CopyToDrafting) =>
  op((w) => {
    const wanted = <T extends { guid: string }>(all: readonly T[]) => all.filter(({ guid }) => guids.includes(guid));
    const found = gather(w, wanted(readDrafting(w)), wanted(readPlanAnnos(w)));
    const copied = found.items.length + found.annos.length;
    if (!copied) refuse('model.err.dv.nothing');
    const old = target === undefined ? null : known(w, target);
    const clean = line(name) || (old ? '' : refuse('model.err.dv.name'));
    const made = old ? { id: null, ids: [], view: old.id, name: old.name } : make(w, { name: clean, scale: cleanScale(scale) ?? refuse('model.err.dv.scale'), level });
    fill(w, { id: made.view, level: old?.level ?? level }, from ? rescaled(found, (old?.scale ?? scale) / from) : found);
    return { ...made, copied, skipped: found.skipped };
  });
