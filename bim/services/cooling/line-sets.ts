/// The refrigerant tubes that units need by their capacity. A model may keep a maker's table of its own on its project;
/// tools and equipment take the one of the model read last.

import { ACR_SIZES } from '../../../engines/flow';
import type { IfcFile } from '../../ifc/model';
import { op, refuse } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { readFirst } from '../runs/store';

const LINES_PSET = 'Orvane_HvacLineSets';

export interface LineSetRow {
  upTo: number; // kW
  liquid: string;
  gas: string;
}

/// Usual sizes for R-32 and R-410A, for a first design: makers state those of their units.
export const TYPICAL: readonly LineSetRow[] = [
  { upTo: 4, liquid: '1/4', gas: '3/8' },
  { upTo: 5.6, liquid: '1/4', gas: '1/2' },
  { upTo: 16, liquid: '3/8', gas: '5/8' },
  { upTo: 22.4, liquid: '3/8', gas: '3/4' },
  { upTo: 28, liquid: '3/8', gas: '7/8' },
  { upTo: 45, liquid: '1/2', gas: '1-1/8' },
  { upTo: 68, liquid: '5/8', gas: '1-1/8' },
  { upTo: 100, liquid: '3/4', gas: '1-3/8' },
  { upTo: 2000, liquid: '7/8', gas: '1-5/8' },
];
const MOST = 40;

export function cleanLineSets(rows: unknown): { rows: LineSetRow[]; error?: undefined } | { error: string; row?: number } {
  if (!Array.isArray(rows) || !rows.length || rows.length > MOST) return { error: 'hvac.err.rows' };
  const clean: LineSetRow[] = [];
  for (const [i, raw] of (rows as Record<string, unknown>[]).entries()) {
    const upTo = typeof raw?.upTo === 'string' ? Number(raw.upTo.replace(',', '.') || NaN) : Number(raw?.upTo);
    const [liquid, gas] = [String(raw?.liquid), String(raw?.gas)];
    if (!(upTo > 0 && upTo <= 2000)) return { error: 'hvac.err.kw', row: i + 1 };
    if (upTo <= (clean.at(-1)?.upTo ?? 0)) return { error: 'hvac.err.order', row: i + 1 };
    if (!ACR_SIZES.includes(liquid) || !ACR_SIZES.includes(gas)) return { error: 'hvac.err.size', row: i + 1 };
    clean.push({ upTo: Math.round(upTo * 100) / 100, liquid, gas });
  }
  return { rows: clean };
}

let held: { file: IfcFile | null; text: string; rows: readonly LineSetRow[] } = { file: null, text: '', rows: TYPICAL };

/// The model's own table, or null while it keeps to the typical one.
export function modelLineSets(w: ModelWriter): readonly LineSetRow[] | null {
  const [project] = w.index.ofType('IFCPROJECT');
  const text = w.index.derive('line sets', ['IFCPROPERTYSET', 'IFCPROPERTYSINGLEVALUE', 'IFCRELDEFINESBYPROPERTIES'], () =>
    project === undefined || !w.index.withText('IFCPROPERTYSET', 'Name', LINES_PSET).length ? '' : (ownSet(w, project, LINES_PSET)?.text('Rows') ?? ''),
  );
  if (held.file !== w.file || held.text !== text) {
    let rows: readonly LineSetRow[] = TYPICAL;
    try {
      const found = cleanLineSets(JSON.parse(text || 'null'));
      if (!found.error) rows = (found as { rows: LineSetRow[] }).rows;
    } catch {
      // what isn't a table leaves the typical one
    }
    held = { file: w.file, text, rows };
  }
  return held.rows === TYPICAL ? null : held.rows;
}
readFirst.push((w) => void modelLineSets(w));

export const saveLineSets = (rows: readonly LineSetRow[] | null) =>
  op((w) => {
    const project = w.index.ofType('IFCPROJECT')[0] ?? refuse('mep.spec.err.project');
    w.upsertPset(project, LINES_PSET, [['Rows', 'IFCTEXT', rows ? JSON.stringify(rows) : '']]);
    return { id: project, ids: [] };
  });

/// The tubes of a unit. What is larger than every row takes the last one.
export const tubesFor = (kw: number): LineSetRow => held.rows.find(({ upTo }) => kw <= upTo + 1e-9) ?? held.rows[held.rows.length - 1];
