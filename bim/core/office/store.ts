/// A project's own copy of the office standard, in its IFC file, and which standard holds for it.

import { readRows, writeRows } from '../../write/rows';
import { op } from '../../write/operation';
import { ModelWriter } from '../../write/writer';
import { policy } from '../policies';
import type { ModelEntry } from '../state';
import { sharedStandard } from './shared';
import { ANNOTATION_KINDS, type AnnotationKind, type OfficeStandard, projectRow, resolve } from './standard';

const SET = 'Orvane_Office';
const ROW = 'standard';

/// Gives the project a copy of its own, or takes it away.
export const keepInProject = (standard: OfficeStandard | null) =>
  op((w) => {
    const from = sharedStandard();
    return writeRows(w, SET, [[ROW, standard && projectRow(standard, from ? { from } : {})]]);
  });

/// The standard that holds for a model, or for a new one, and where it is from.
export function standardFor(entry: ModelEntry | null): ReturnType<typeof resolve> {
  const project = entry && readRows(new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid), SET).get(ROW);
  const ids = [...ANNOTATION_KINDS.map((kind) => `all.anno.${kind}`), ...['group', 'totals', 'title', 'headings'].map((name) => `all.schedule.${name}`)];
  return resolve({ project, shared: sharedStandard(), policies: { policies: Object.fromEntries(ids.map((id) => [id, policy(id)])) } });
}

/// How large the office writes a kind of text, in mm on paper; nothing where it doesn't say.
export const officeTextHeight = (entry: ModelEntry | null, kind: AnnotationKind): number | undefined => standardFor(entry).standard.annotation.heights[kind];
