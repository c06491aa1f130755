/// What a template holds, told before anything is made from it. It is read as a model of its own, which is
/// closed again at the end.

import { Refusal } from '../../../base/refusal';
import { readLevels, type Level } from '../../model/levels';
import type { EngineModule, IfcModel } from '../../model/ifc-model';
import { ModelWriter } from '../../write/writer';

/**
 * When not ok, error is the key of a text and why is the reason that is filled into it.
 */
export type TemplatePreview =
  | { ok: true; levels: Pick<Level, 'name' | 'elevation' | 'height'>[]; elements: number; types: number }
  | { ok: false; error: string; why: string };

/**
 * A parser's message can be very long, so the reason is cut to 200 signs.
 */
const failed = (error: string, why = ''): TemplatePreview => ({ ok: false, error, why: why.slice(0, 200) });

/**
 * Opens the bytes as a model, reads the levels and counts, and closes it. What goes wrong after
 * the model is created comes back as a result and is not thrown.
 */
export async function templatePreview(bytes: Uint8Array | null | undefined, engine: EngineModule, models: Pick<typeof IfcModel, 'create'>): Promise<TemplatePreview> {
  if (!bytes?.length) return failed('new.pv.err.empty');
  const model = await models.create(engine, undefined, { booleanKernel: false });
  try {
    model.modelID = model.api.OpenModel(bytes);
    const w = new ModelWriter(engine, model.api, model.mid);
    if (!w.index.ofType('IFCPROJECT').length) return failed('new.pv.err.noproject');
    const levels = readLevels(w).map(({ name, elevation, height }) => ({ name, elevation, height }));
    const count = (type: string) => w.file.ofType(type, true).length;
    // In IFC, openings and other features are elements too, so they are taken off: 50 elements
    // with 10 openings among them give 40.
    return { ok: true, levels, elements: count('IFCELEMENT') - count('IFCFEATUREELEMENT'), types: count('IFCTYPEPRODUCT') };
  } catch (error) {
    // A Refusal carries its own text key. Other errors share the general one and give their
    // message as the reason.
    return failed(error instanceof Refusal ? error.key : 'new.pv.err.read', error instanceof Error ? error.message : String(error));
  } finally {
    // Runs after the early return for a missing project as well.
    model.close();
  }
}

const MOST = 12; // levels that are drawn
const MARGIN = 14; // above the highest and below the lowest

/// The levels as a picture: a data address.
export function levelDiagram(all: readonly Pick<Level, 'name' | 'elevation' | 'height'>[], width = 480, height = 200): string {
  // The scale is taken from the levels that are drawn, so a thirteenth doesn't squeeze the others.
  const levels = all.slice(0, MOST);
  // Math.min of nothing is Infinity, hence the fixed bounds of 0 and 1 for an empty list.
  const lowest = levels.length ? Math.min(...levels.map(({ elevation }) => elevation)) : 0;
  const highest = levels.length ? Math.max(...levels.map((level) => level.elevation + level.height)) : 1;
  // Never below 1, or a single level without height would divide by zero.
  const span = Math.max(1, highest - lowest);
  // SVG counts downwards, so high values get a small y. With a height of 200 and levels from 0 to
  // 6, 0 lands at 186, 3 at 100 and 6 at 14.
  const y = (value: number) => Math.round(height - MARGIN - ((value - lowest) / span) * (height - 2 * MARGIN));
  const line = (at: number, look: string) => `<line x1="20" y1="${at}" x2="${width - 20}" y2="${at}" ${look}/>`;
  // Cut first and escaped after, so that no character reference is cut in half.
  const label = ({ name, height: high }: (typeof levels)[number]) => escaped(`${name.slice(0, 30)} · ${Math.round(high)}`);
  const parts = levels.map((level) => {
    const at = y(level.elevation);
    return `${line(at, 'stroke="#4a5058" stroke-width="1.5"')}<text x="26" y="${at - 4}" font-family="sans-serif" font-size="11" fill="#4a5058">${label(level)}</text>`;
  });
  if (levels.length) parts.push(line(y(highest), 'stroke="#a4a8ad" stroke-dasharray="5 4"'));
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}"><rect width="${width}" height="${height}" fill="#f5f4f1"/>${parts.join('')}</svg>`;
  // The colours contain #, which would end a data address if it weren't encoded.
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
}

const escaped = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);
