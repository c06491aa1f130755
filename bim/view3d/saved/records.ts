/// Saved views and walks as the project keeps them: records on the IFC project, in the person's order.

import { finite, freeName, line, readRows, rowTexts, writeRows } from '../../write/rows';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { decodeLook, encodeLook } from '../look/looks3d';
import { cleanNarration } from './narration';
import { decodeWalk, encodeWalk, unit, type SavedView, type Vec, type Walk } from './walks';

const SAVED_PSET = 'Orvane_SavedViews';
const FOV = { least: 5, most: 150, missing: 36 }; // degrees

export interface Saved {
  views: Kept<SavedView>[];
  walks: Kept<Walk>[];
}
/// A record without an id is a new one.
export type Kept<T> = T & { id?: string };

export function readSaved(w: ModelWriter): Saved {
  const saved: Saved = { views: [], walks: [] };
  // Sorting is stable: records with the same order stay as the rows gave them.
  const rows = [...readRows(w, SAVED_PSET)].sort(([, a], [, b]) => finite(a.order, 0) - finite(b.order, 0));
  for (const [id, { name, pos, dir, fov, look, path, narration }] of rows) {
    const named = { id, name: line(name) || id };
    if (/^view-\d+$/.test(id)) {
      const way = isVec(dir) && unit(dir);
      // An angle outside 5 to 150 degrees is replaced and not clamped: 200 becomes 36. A missing
      // position or direction, however, drops the whole view.
      const angle = finite(fov, FOV.missing);
      const dressed = typeof look === 'string' ? decodeLook(look) : null;
      if (isVec(pos) && way) saved.views.push({ ...named, pos, dir: way, fov: angle >= FOV.least && angle <= FOV.most ? angle : FOV.missing, ...(dressed && { look: encodeLook(dressed) }) });
    } else if (/^walk-\d+$/.test(id)) {
      const pts = typeof path === 'string' ? decodeWalk(path) : null;
      // A narration that can't be read costs only itself; the walk stays as long as its path
      // decodes.
      const said = cleanNarration(narration);
      if (pts) saved.walks.push({ ...named, pts, ...(said && { narration: said }) });
    }
  }
  return saved;
}

const isVec = (value: unknown): value is Vec => Array.isArray(value) && value.length === 3 && value.every((each) => typeof each === 'number' && Number.isFinite(each));

/// Makes the project keep these views and walks and no others. Only what differs is written.
export function writeSaved({ views, walks }: Saved) {
  // The operation works on this copy, so later changes to the caller's objects don't reach it.
  const given = structuredClone({ views, walks });
  return op((w) => {
    const texts = rowTexts(w, SAVED_PSET);
    // All names count, also those of rows that are neither view nor walk, so a new record can't
    // take one of them.
    const taken = [...texts.keys()];
    // The records there are now. `keep` takes out those it is given, and what remains at the end
    // is written as null.
    const left = new Set([...texts].flatMap(([id, text]) => (text && /^(view|walk)-\d+$/.test(id) ? [id] : [])));
    const rows: [string, string | null][] = [];
    const keep = (kind: string, known: string | undefined, record: object) => {
      // An id that is gone, or that was already used in this run, gets a new name, so two records
      // never share a row.
      const id = known && left.has(known) ? known : freeName(kind, taken);
      taken.push(id);
      left.delete(id);
      const text = JSON.stringify(record);
      // Texts are compared, so the order of the keys in `record` matters. As `order` is part of
      // it, removing the first of three views writes the other two again.
      if (texts.get(id) !== text) rows.push([id, text]);
    };
    // Four decimals, for example 1.23456 as 1.2346, keep the texts short and equal from one save
    // to the next.
    const short = (values: Vec) => values.map((value) => Number(value.toFixed(4)));
    given.views.forEach(({ id, name, pos, dir, fov, look }, order) => keep('view', id, { name, order, pos: short(pos), dir: short(dir), fov, ...(look && { look }) }));
    given.walks.forEach(({ id, name, pts, narration }, order) => keep('walk', id, { name, order, path: encodeWalk(pts), ...(narration && { narration }) }));
    return writeRows(w, SAVED_PSET, [...rows, ...[...left].map((id) => [id, null] as const)]);
  });
}
