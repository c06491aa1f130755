/// The equipment of a drawing: block references whose attributes name a tag, a maker or a model, gathered into a
/// list that says on which sheets each item can be seen.

import { csvText } from '../../base/csv';
import type { InsertFields } from '../../formats/dwg/entities';
import type { DrawingModel } from '../../formats/dwg/model';
import { applyX, applyY } from '../../shell/drawing/affine';
import type { CompiledDrawing } from '../../shell/drawing/compiled';
import { vpMatrix } from '../../shell/drawing/drawing-view';
import { modelParts } from '../../shell/drawing/model-parts';
import { mtextLines } from '../../shell/drawing/writing';

export interface EquipmentPlace {
  x: number; // in model space
  y: number;
  sheets: string[]; // keys of the sheets that show it
}

/**
 * `sheets` is the union of the sheets of all places, without repeats. `qty` can exceed the number
 * of places, because one reference may state a quantity of its own.
 */
export interface EquipmentRow {
  no: string;
  qty: number;
  category: string;
  mfr: string;
  model: string;
  elecText: string;
  plumbText: string;
  remark: string;
  elRemark: string;
  plRemark: string;
  sheets: string[];
  places: EquipmentPlace[];
}

/// Which attribute tells what, by its tag without blanks and signs.
const TAGS = {
  no: /^(TAG|NO|NR|NUMBER|ITEM(NO|TAG|NUMBER)?|MARK|POS(ITION)?|EQUIP(MENT)?(NO|TAG|NUMBER))$/,
  qty: /^(QTY|QUANTITY|COUNT)$/,
  category: /^(CATEGORY|GROUP|CLASS|TYPE|EQUIPMENT)$/,
  mfr: /^(MFR|MFG|MANUFACTURER|MAKER|MAKE|BRAND)$/,
  model: /^(MODEL(NO|NUMBER)?|ARTICLE(NO|NUMBER)?|PARTNO)$/,
  elRemark: /^(EL|ELEC|ELECTRICAL)(REMARKS?|NOTES?)$/,
  plRemark: /^(PL|PLUMB|PLUMBING)(REMARKS?|NOTES?)$/,
  remark: /^(REMARKS?|NOTES?|DESC(RIPTION)?)$/,
} as const;
/**
 * A kind is absent when no attribute with text told it, so readers must supply a default.
 */
type Told = Partial<Record<keyof typeof TAGS, string>>;

/**
 * The patterns meet tags already in capitals and stripped of signs, so they need no variants such
 * as "Volts:".
 */
const ELECTRICAL: readonly (readonly [RegExp, string])[] = [
  [/^(V|VOLTS?|VOLTAGE)$/, 'V'],
  [/^(PH|PHASES?)$/, 'ph'],
  [/^(A|AMPS?|AMPERES?)$/, 'A'],
  [/^(KW|POWER)$/, 'kW'],
  [/^(W|WATTS?)$/, 'W'],
  [/^HP$/, 'hp'],
  [/^(HZ|FREQUENCY)$/, 'Hz'],
];
const PLUMBING: readonly (readonly [RegExp, string])[] = [
  [/^(CW|COLDWATER)$/, 'cold water'],
  [/^(HW|HOTWATER)$/, 'hot water'],
  [/^(DRAIN|WASTE|IW|DW)$/, 'waste'],
  [/^GAS$/, 'gas'],
  [/^STEAM$/, 'steam'],
];

/**
 * Walks the model space once, groups equal references under a key and adds up their quantities.
 * Without a model space the list is empty.
 */
export function equipmentList(model: DrawingModel, { spaces }: CompiledDrawing): EquipmentRow[] {
  const rows = new Map<string, EquipmentRow & { counted: boolean }>();
  // The viewport matrices are worked out once here, not again for every reference.
  const sheets = spaces.filter(({ kind }) => kind === 'paper').map(({ key, viewports }) => ({ key, ports: viewports.map((port) => ({ port, m: vpMatrix(port) })) }));
  for (const entity of modelParts(model).space?.entities ?? []) {
    if (entity.type !== 'INSERT' && entity.type !== 'MINSERT') continue;
    const found = told(entity);
    if (!found) continue;
    const { x, y } = entity.insert;
    // Only the insertion point decides. It is carried onto the paper and must lie within half the
    // width and height of the viewport's centre: with cx 200 and w 100, from 150 to 250, edges
    // included.
    const shown = sheets.filter(({ ports }) => ports.some(({ port, m }) => Math.abs(applyX(m, x, y) - port.cx) <= port.w / 2 && Math.abs(applyY(m, x, y) - port.cy) <= port.h / 2));
    const place = { x, y, sheets: shown.map(({ key }) => key) };
    const { own, elecText, plumbText } = found;
    // An absent quantity parses to NaN, which fails the test for more than zero below and counts
    // as 1, as does "0". "3 pcs" gives 3.
    const stated = Number.parseInt(own.qty ?? '', 10);
    // JSON leaves out undefined fields, so references that differ only in quantity share a key.
    // Electrical and plumbing texts are part of it, so the same model at another voltage is a
    // separate row.
    const key = JSON.stringify([{ ...own, qty: undefined }, elecText, plumbText]);
    let row = rows.get(key);
    if (!row) {
      const { no = '', category = '', mfr = '', model: type = '', remark = '', elRemark = '', plRemark = '' } = own;
      row = { no, qty: 0, category, mfr, model: type, elecText, plumbText, remark, elRemark, plRemark, sheets: [], places: [], counted: true };
      rows.set(key, row);
    }
    // Two equal references, one stating 3 and one stating nothing, give a quantity of 4 at two
    // places.
    row.qty += stated > 0 ? stated : 1;
    row.places.push(place);
    for (const sheet of place.sheets) if (!row.sheets.includes(sheet)) row.sheets.push(sheet);
  }
  // Numeric comparison puts K2 before K10; equal numbers are then ordered by category.
  const byNumber = new Intl.Collator(undefined, { numeric: true }).compare;
  return [...rows.values()].map(({ counted: _, ...row }) => row).sort((a, b) => byNumber(a.no, b.no) || byNumber(a.category, b.category));
}

/// What the attributes of a reference say, or null when it is no equipment.
function told({ attribs }: InsertFields): { own: Told; elecText: string; plumbText: string } | null {
  const own: Told = {};
  const [electrical, plumbing]: string[][] = [[], []];
  for (const { tag, value } of attribs) {
    // "Item No." becomes ITEMNO, the form that the patterns expect.
    const name = tag.toUpperCase().replace(/[^A-Z0-9]/g, '');
    const text = mtextLines(value).join(' ').trim();
    // A blank attribute is passed over before it can claim its kind, so a later one with text
    // still can.
    if (!text) continue;
    // The first pattern in the order of TAGS decides the kind, and the first attribute with text
    // keeps it. The unit lists are tried for every attribute regardless.
    const kind = (Object.keys(TAGS) as (keyof typeof TAGS)[]).find((each) => TAGS[each].test(name));
    if (kind) own[kind] ??= text;
    for (const [units, list] of [[ELECTRICAL, electrical], [PLUMBING, plumbing]] as const) {
      const unit = units.find(([pattern]) => pattern.test(name))?.[1];
      // "400" becomes "400 V", while "230V" has a letter and stays as it is. Plumbing values
      // always get their word, since "15 mm" alone would not say which supply is meant.
      if (unit) list.push(/[a-z]/i.test(text) && units === ELECTRICAL ? text : `${text} ${unit}`);
    }
  }
  // Supplies alone do not make equipment: a number, a maker or a model is required.
  return own.no || own.mfr || own.model ? { own, elecText: electrical.join(', '), plumbText: plumbing.join(', ') } : null;
}

/// The titles stay English: other programs read them.
const TITLES = ['Item', 'Qty', 'Category', 'Manufacturer', 'Model', 'Electrical', 'Plumbing', 'Remarks', 'Electrical remarks', 'Plumbing remarks', 'Sheets', 'Placed'];

/**
 * Cells follow the order of TITLES, so a new column has to be added to both. The last cell counts
 * the places, which may differ from the quantity.
 */
export function equipmentCsv(rows: readonly EquipmentRow[], sheetName: (key: string) => string): string {
  return csvText(
    [TITLES, ...rows.map(({ no, qty, category, mfr, model, elecText, plumbText, remark, elRemark, plRemark, sheets, places }) => [no, qty, category, mfr, model, elecText, plumbText, remark, elRemark, plRemark, sheets.map(sheetName).join('; '), places.length])],
    true,
  );
}

/// The file name of a list, with what it was narrowed to.
export function csvName(drawing: string, label: string, choice: string): string {
  // The characters removed here are not allowed in Windows file names. "Plan.dwg" narrowed to
  // "Bar/Grill" gives "Plan equipment (BarGrill).csv".
  const narrowed = label && choice !== 'every' && choice !== 'all' ? ` (${label.replace(/[\\/:*?"<>|]/g, '')})` : '';
  return `${drawing.replace(/\.(dwg|dxf)$/i, '')} equipment${narrowed}.csv`;
}
