/// Further views of a view. A linked copy shows what its source shows, and what is drawn on it is kept with the
/// source. An own copy has settings and annotations of its own. Copies stand among the callouts, told apart by
/// their `copy` member.

import { refuse } from '../../../base/refusal';
import { readLevels, type Level } from '../../model/levels';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { isSide, parseViewKey, splitKey, type PlanKind, type Side } from '../keys';
import { readSectionLines } from '../sections/section-lines';
import { IS_CALLOUT_ID, newCalloutId, readCallouts, type Callout } from './callouts';
import { CALLOUTS_PSET } from '../../model/design-options';
import { copyContent, dropContent } from './content';
import { dropViewsIn, placeBesideIn, readFolders } from './folders';
import { cleanPlanRange, type ViewSettings } from './plan-settings';
import { checkSettings, readPlanViews } from './plan-views';
import { roofCuts } from './roof-plans';
import { cleanProjected, readProjected, type ProjectedSettings } from './projected';
import { byName, line, readRows, recordOf, writeRows, type Stored } from '../../write/rows';
import { shownPlan, shownProjected, type ViewRecords } from './shown';
import { readTemplates } from './templates';

export interface ViewCopy {
  id: string;
  name: string;
  of: string; // key of the view it was made from
  base: string; // key of the view that this goes back to, never a callout
  mode: 'linked' | 'own';
  range: ViewSettings | ProjectedSettings | null; // of an own copy, in the form of its base's kind
}

export type Root = { kind: PlanKind | 'section'; ref: string; chain: string[] } | { kind: 'elevation'; ref: Side; chain: string[] };

const MOST_STEPS = 60;
const isCallout = (key: string) => parseViewKey(key)?.kind === 'callout';
const idOf = (key: string) => splitKey(key)?.ref ?? '';

/// The keys of views that can be copied.
export function isCopySource(key: unknown): key is string {
  const found = typeof key === 'string' ? splitKey(key) : null;
  if (!found) return false;
  return found.kind === 'elevation' ? isSide(found.ref) : ['plan', 'rcp', 'callout', 'section'].includes(found.kind);
}

export function readCopies(w: ModelWriter): ViewCopy[] {
  const copies: ViewCopy[] = [];
  const rows = readRows(w, CALLOUTS_PSET);
  for (const [id, row] of rows) {
    const { of, base, mode } = recordOf(row.copy);
    if (!IS_CALLOUT_ID.test(id) || !isCopySource(of) || !isCopySource(base) || isCallout(base)) continue;
    const own = mode !== 'linked';
    const isLeft = own && isCallout(of) && !rows.has(idOf(of)); // its source was deleted; what is drawn on it stays in sight
    copies.push({ id, name: line(row.name) || id, of: isLeft ? base : of, base, mode: own ? 'own' : 'linked', range: own ? cleanRange(row.range, base) : null });
  }
  return copies.sort(byName);
}

function cleanRange(range: unknown, base: string): ViewSettings | ProjectedSettings {
  const plan = parseViewKey(base);
  return plan ? cleanPlanRange(range, plan.kind === 'rcp' ? 'rcp' : 'plan') : cleanProjected(range);
}

/// The view that a copy or callout goes back to, with what lies on the way. Nothing when that leads nowhere.
export function copyRoot(
  copies: readonly ViewCopy[],
  callouts: readonly Callout[],
  id: string,
  { levels, sections }: { levels: (guid: string) => boolean; sections?: (guid: string) => boolean },
): Root | null {
  const chain: string[] = [];
  let key = `callout:${id}`;
  for (let step = 0; step < MOST_STEPS; step++) {
    const { kind, ref } = splitKey(key) ?? { kind: '', ref: '' };
    if (kind === 'plan' || kind === 'rcp') return levels(ref) ? { kind, ref, chain } : null;
    if (kind === 'elevation') return isSide(ref) ? { kind, ref, chain } : null;
    if (kind === 'section') return !sections || sections(ref) ? { kind, ref, chain } : null;
    if (kind !== 'callout' || chain.includes(ref)) return null;
    chain.unshift(ref);
    const source = copies.find((copy) => copy.id === ref)?.of ?? callouts.find((callout) => callout.id === ref)?.parent;
    if (!source) return null;
    key = source;
  }
  return null;
}

/// The key under which the annotations of a copy or callout are kept.
export function annotationKey(copies: readonly ViewCopy[], id: string): string {
  let copy = copies.find((each) => each.id === id);
  if (!copy) return `callout:${id}`;
  for (let step = 0; step < MOST_STEPS && copy.mode === 'linked'; step++) {
    const source: string = copy.of;
    const next: ViewCopy | undefined = isCallout(source) ? copies.find((each) => each.id === idOf(source)) : undefined;
    if (!next) return source;
    copy = next;
  }
  return `callout:${copy.id}`;
}

type Levels = readonly { guid: string }[];

export function exists(w: ModelWriter, key: string, copies: readonly ViewCopy[], callouts: readonly Callout[], levels: Levels): boolean {
  const { kind, ref } = splitKey(key) ?? { kind: '', ref: '' };
  if (kind === 'plan' || kind === 'rcp') return levels.some(({ guid }) => guid === ref);
  if (kind === 'callout') return [...copies, ...callouts].some(({ id }) => id === ref);
  if (kind === 'elevation') return isSide(ref);
  return kind === 'section' && readSectionLines(w).some(({ guid }) => guid === ref);
}

/// The view that is no callout at the root of any view, or null.
export function baseOf(key: string, copies: readonly ViewCopy[], callouts: readonly Callout[]): string | null {
  let at = key;
  for (let step = 0; step <= MOST_STEPS; step++) {
    if (!isCallout(at)) return at;
    const copy = copies.find(({ id }) => id === idOf(at));
    if (copy) return copy.base;
    const callout = callouts.find(({ id }) => id === idOf(at));
    if (!callout) return null;
    at = callout.parent;
  }
  return null;
}

// Changes

/// All that decides what the project's views show.
export function readViewRecords(w: ModelWriter, levels: readonly Level[] = readLevels(w)): ViewRecords {
  const cuts = roofCuts(w, levels);
  return {
    levels,
    cuts,
    views: readPlanViews(w, 'plan', levels, cuts),
    rcps: readPlanViews(w, 'rcp', levels),
    templates: readTemplates(w),
    callouts: readCallouts(w),
    copies: readCopies(w),
    projected: readProjected(w),
  };
}

/// The settings that a view shows now, as an own copy of it begins.
function snapshotRange(w: ModelWriter, key: string): ViewSettings | ProjectedSettings | null {
  const records = readViewRecords(w);
  const plan = shownPlan({ ...records, levels: records.levels.map((level) => ({ ...level, height: 0 })) }, key); // a top at the level's height stays there
  return plan ? { ...plan, hiddenClasses: [...plan.hiddenClasses], hiddenGuids: [...plan.hiddenGuids] } : shownProjected(records, key);
}

const rowOf = ({ name, of, base, mode, range }: Omit<ViewCopy, 'id'>): Stored => ({ name, copy: { of, base, mode }, ...(range && { range }) });

/// Copies a view. The new one stands beside its source in the folders.
export function duplicateView({ of, name, mode }: Pick<ViewCopy, 'of' | 'name' | 'mode'>) {
  return op((w) => {
    const [copies, callouts] = [readCopies(w), readCallouts(w)];
    const base = isCopySource(of) && exists(w, of, copies, callouts, readLevels(w)) ? baseOf(of, copies, callouts) : null;
    if (!base) return refuse('model.err.copy.gone');
    const clean = line(name) || refuse('model.err.co.name');
    const id = newCalloutId(w);
    const key = `callout:${id}`;
    const range = mode === 'own' ? snapshotRange(w, of) : null;
    const written = writeRows(w, CALLOUTS_PSET, [[id, rowOf({ name: clean, of, base, mode, range })]]);
    const copied = mode === 'own' ? copyContent(w, isCallout(of) ? annotationKey(copies, idOf(of)) : of, key) : 0;
    if (readFolders(w).length) placeBesideIn(w, of, key);
    return { ...written, copy: id, copied };
  });
}

/// Gives a linked copy the settings and annotations that it shows now as its own.
export function makeOwn(id: string) {
  return op((w) => {
    const copies = readCopies(w);
    const copy = copies.find((each) => each.id === id) ?? refuse('model.err.copy.gone');
    const [project] = w.index.ofType('IFCPROJECT');
    if (copy.mode === 'own') return { id: project, ids: [], copy: id, copied: 0 };
    const range = snapshotRange(w, `callout:${id}`);
    const copied = copyContent(w, annotationKey(copies, id), `callout:${id}`);
    return { ...writeRows(w, CALLOUTS_PSET, [[id, rowOf({ ...copy, mode: 'own', range })]]), copy: id, copied };
  });
}

/// Changes the name of a copy, or settings of an own one.
export function saveCopy(id: string, { name, range }: { name?: string; range?: Partial<ViewSettings & ProjectedSettings> }) {
  const given = structuredClone(range);
  return op((w) => {
    const copy = readCopies(w).find((each) => each.id === id) ?? refuse('model.err.copy.gone');
    if (given && copy.mode === 'linked') refuse('model.err.copy.linked');
    if (given && parseViewKey(copy.base)) checkSettings(given, recordOf(copy.range));
    const next = { ...copy, name: name === undefined ? copy.name : line(name) || refuse('model.err.co.name'), range: given ? cleanRange({ ...copy.range, ...given }, copy.base) : copy.range };
    return { ...writeRows(w, CALLOUTS_PSET, [[id, rowOf(next)]]), copy: id };
  });
}

export function deleteCopy(id: string) {
  return op((w) => {
    if (!readCopies(w).some((copy) => copy.id === id)) refuse('model.err.copy.gone');
    const keys = [`callout:${id}`];
    const removed = dropContent(w, keys);
    writeRows(w, CALLOUTS_PSET, [[id, null]]);
    dropViewsIn(w, keys);
    return { id: null, ids: [], removed };
  });
}
