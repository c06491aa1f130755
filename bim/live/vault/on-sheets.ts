/// What a vault says of a document, on the project's sheets: the parts list as a schedule of the project, and revision,
/// state and approver in the title block. Both are as they were when somebody put them there.

import { askedOf, fieldKeyOf, readFormats, STRIP } from '../../sheets/formats';
import { papersWith } from '../../sheets/papers';
import { saveSheet, type Sheet } from '../../views/records/sheets';
import type { Operation } from '../../write/operation';
import { together } from '../../write/together';
import type { ModelWriter } from '../../write/writer';
import { keepPartsList, keyOf, type PartsList } from './parts-lists';

export interface OnSheet {
  doc: string; // id
  sheet: Omit<Sheet, 'id'> & { id?: string }; // without an id a new one
  list?: PartsList;
  values?: Readonly<Record<string, string>>; // of the title block
}

/// The names under which the built-in title blocks ask for what a vault knows.
const USUAL: Record<string, string> = { status: 'vault-state', date: 'vault-date', 'checked-by': 'vault-approver' };

/// One undo step. A list that the sheet has already is brought up to date where it stands.
export function putOnSheet(w: ModelWriter, { doc, sheet, list, values = {} }: OnSheet): Operation {
  const key = keyOf(doc);
  const { formats, titleBlocks } = readFormats(w);
  const block = titleBlocks.find(({ id }) => id === sheet.titleBlock) ?? titleBlocks.find(({ id }) => id === STRIP)!;
  const known = new Map(Object.entries(values).map(([name, value]) => [fieldKeyOf(name), value]));
  const fields = askedOf(block).flatMap((name) => {
    const value = known.get(name) ?? known.get(USUAL[name] ?? '');
    return value ? [[name, value] as const] : [];
  });
  const papers = papersWith(formats);
  const [wide, high] = papers[sheet.paper] ?? papers.a3;
  const placed = sheet.views.some(({ kind, ref }) => kind === 'schedule' && ref === key);
  const views = list && !placed ? [...sheet.views, { kind: 'schedule', ref: key, x: wide / 2, y: high / 2 + 10, ratio: 0 }] : sheet.views;
  return together([...(list ? [keepPartsList(doc, list)] : []), saveSheet({ ...sheet, views, fields: { ...sheet.fields, ...Object.fromEntries(fields) } })]);
}
