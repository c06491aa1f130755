/// The document templates that a project keeps. Each is a record of the project.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import { freeName, line, readRows, rowTexts, writeRows } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';

const DOCUMENTS_PSET = 'Orvane_Documents';
const LONGEST = 200_000; // characters

export interface DocTemplate {
  id: string;
  name: string;
  text: string;
}

/**
 * Rows with another kind of id, without a name or without a text are passed over, so one odd row
 * doesn't hide the others.
 */
export const readTemplates = (w: ModelWriter): DocTemplate[] =>
  [...readRows(w, DOCUMENTS_PSET)].flatMap(([id, { name, text }]) => (/^doc-\d+$/.test(id) && line(name) && typeof text === 'string' ? [{ id, name: line(name), text: text.slice(0, LONGEST) }] : []));

/// Without an id it is a new one.
export function saveTemplate(given: Omit<DocTemplate, 'id'> & { id?: string }) {
  return op((w) => {
    const name = line(given.name) || refuse('docs.err.name');
    // The template's own row is left out of the comparison, so saving it under its old name works.
    // A new one has no id and is compared with all.
    if (readTemplates(w).some((each) => each.id !== given.id && each.name === name)) refuse('docs.err.name');
    // Taken ids come from the rows, not from readTemplates, which passes some over.
    const id = given.id ?? freeName('doc', rowTexts(w, DOCUMENTS_PSET).keys());
    return { ...writeRows(w, DOCUMENTS_PSET, [[id, { name, text: given.text.slice(0, LONGEST) }]]), template: id };
  });
}

export const deleteTemplate = (id: string) => op((w) => writeRows(w, DOCUMENTS_PSET, [[id, null]]));
