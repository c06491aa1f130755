/// Callouts: parts of a plan that are views of their own. A callout names the view it is drawn on, which may be
/// another callout or a view copy. Callouts and copies (`copies.ts`) share one property set and one numbering.

import { refuse } from '../../../base/refusal';
import { CALLOUTS_PSET } from '../../model/design-options';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { parseViewKey, type PlanKind } from '../keys';
import { dropContent } from './content';
import { dropViewsIn } from './folders';
import { cleanScale, cropOf, type Crop } from './plan-settings';
import { byName, freeName, line, NAME, readRows, recordOf, rowTexts, writeRows } from '../../write/rows';

export interface Callout {
  id: string;
  name: string;
  parent: string; // key of the view it is drawn on
  crop: Crop; // in the level's plan
  scale: number; // 1 : scale; 0 to fit
}

export const MARKER_MAX = NAME;
export const IS_CALLOUT_ID = /^callout-\d+$/;
const LONGEST_PARENT = 80;

export function readCallouts(w: ModelWriter): Callout[] {
  const callouts: Callout[] = [];
  for (const [id, row] of readRows(w, CALLOUTS_PSET)) {
    const parent = typeof row.parent === 'string' ? row.parent.slice(0, LONGEST_PARENT) : '';
    const crop = cropOf(row.crop);
    if (!IS_CALLOUT_ID.test(id) || 'copy' in row || !parseViewKey(parent) || !crop) continue;
    callouts.push({ id, name: line(row.name) || id, parent, crop, scale: cleanScale(row.scale) });
  }
  return callouts.sort(byName);
}

/// The number of a removed callout is not given out again: sheets, pens and annotations may still name it.
export const newCalloutId = (w: ModelWriter): string => freeName('callout', rowTexts(w, CALLOUTS_PSET).keys());

const MOST_STEPS = 50;

/// The plan that a callout finally stands on, with the callouts on the way from there. Nothing when one is
/// missing, or when a file edited by hand leads in a circle. Views that may be copies are followed by `copyRoot`.
export function calloutRoot(callouts: readonly Callout[], id: string, levels: ReadonlySet<string>): { kind: PlanKind; level: string; chain: string[] } | null {
  const byId = new Map(callouts.map((callout) => [callout.id, callout]));
  const chain: string[] = [];
  for (let at = byId.get(id); at && chain.length < MOST_STEPS; ) {
    if (chain.includes(at.id)) return null;
    chain.unshift(at.id);
    const parent = parseViewKey(at.parent);
    if (!parent) return null;
    if (parent.kind !== 'callout') return levels.has(parent.ref) ? { kind: parent.kind, level: parent.ref, chain } : null;
    at = byId.get(parent.ref);
  }
  return null;
}

/// The callouts that lie inside one, at any depth.
export function calloutsInside(callouts: readonly Callout[], id: string): Callout[] {
  const inside = new Set([id]);
  for (let grown = true; grown; ) {
    grown = false;
    for (const callout of callouts) {
      if (inside.has(callout.id) || !inside.has(parseViewKey(callout.parent)?.ref ?? '')) continue;
      inside.add(callout.id);
      grown = true;
    }
  }
  return callouts.filter((callout) => callout.id !== id && inside.has(callout.id));
}

export type CalloutChange = { id: string } & Partial<Pick<Callout, 'name' | 'crop' | 'scale'>>;

/// Makes a callout, or changes the named fields of one.
export function saveCallout(given: Omit<Callout, 'id'> | CalloutChange) {
  const change = structuredClone(given) as Partial<Callout>;
  return op((w) => {
    const before = change.id === undefined ? null : (readRows(w, CALLOUTS_PSET).get(change.id) ?? refuse('model.err.co.gone'));
    const row = { ...recordOf(before), ...change };
    delete row.id;
    if (!cropOf(row.crop)) refuse('model.err.vr.crop');
    if (!parseViewKey(String(row.parent)) || String(row.parent).length > LONGEST_PARENT) refuse('model.err.co.gone');
    const name = change.name === undefined && before ? row.name : markerNameCheck(row.name);
    const id = change.id ?? newCalloutId(w);
    return { ...writeRows(w, CALLOUTS_PSET, [[id, { ...row, name, crop: cropOf(row.crop), scale: cleanScale(row.scale) }]]), callout: id };
  });
}

/// The name as it can be kept, or a refusal.
export const markerNameCheck = (name: unknown): string => line(name, MARKER_MAX) || refuse('model.err.co.name');

export const markerRename = (id: string, name: string) => saveCallout({ id, name });

export function deleteCallout(id: string) {
  return op((w) => {
    const callouts = readCallouts(w);
    if (!callouts.some((callout) => callout.id === id)) refuse('model.err.co.gone');
    const gone = [id, ...calloutsInside(callouts, id).map((callout) => callout.id)];
    const keys = gone.map((each) => `callout:${each}`);
    writeRows(w, CALLOUTS_PSET, gone.map((each) => [each, null]));
    const drafting = dropContent(w, keys);
    dropViewsIn(w, keys);
    return { id: null, ids: [], callouts: gone, drafting };
  });
}
