/// What other rooms offer to documents: fields for templates, and whole templates. It is small, since rooms offer when
/// they are installed, long before anybody opens a document.

export interface DocTable {
  head: string[];
  rows: string[][];
  right?: boolean[]; // columns of numbers
  plain?: (string | number)[][]; // the rows for spreadsheets, where they differ
}

/// Gives Markdown or a table. What stands behind the field's word in a template is the argument.
export type DocField = (argument: string) => Promise<string | DocTable | null> | string | DocTable | null;

export const offeredFields = new Map<string, DocField>();

/// The names and texts of templates: "docs.t.ID" and "docs.t.ID.text" in the catalogue.
export const offeredTemplates = new Set<string>();

export const registerDocField = (word: string, field: DocField): void => void offeredFields.set(word.toLowerCase(), field);
