/// Sheets as one CAD drawing. Each view stands in model space at true size, plans where they are in the building; each
/// sheet is a layout, on which viewports show the views at their scales.

import { runInSlices } from '../../base/slices';
import { CadOut, type CadViewport } from '../../formats/dwg/cad-out';
import type { DrawingModel } from '../../formats/dwg/model';
import { writeDrawing } from '../../shell/drawing/write/write-drawing';
import { t } from '../../shell/texts/i18n';
import { isMetric } from '../../shell/units/display';
import { displayUnit } from '../core/lengths';
import { nextTurn } from '../ifc/api';
import type { Sheet } from '../views/records/sheets';
import { moved, viewTitle, type ComposedSheet, type ComposedView } from './compose';
import { isCadLayer } from './drawing/sketch';
import { isStanding, lyingKey, OWN } from './papers';
import type { PlotNames } from './page-setups';
import { styleSheetOf, type PrintStyle } from './print-style';

/// The kinds of files, and for DWG the version.
export const CAD_FORMATS = {
  dwg: { ext: 'dwg', version: 'AC1032' },
  dwg2010: { ext: 'dwg', version: 'AC1024' },
  dwg2000: { ext: 'dwg', version: 'AC1015' },
  dxf: { ext: 'dxf', version: 'AC1024' },
} as const;
export type CadFormat = keyof typeof CAD_FORMATS;
export const cadFormat = (key: string | undefined): CadFormat => (key && Object.hasOwn(CAD_FORMATS, key) ? (key as CadFormat) : 'dwg');

const APART = 5000; // mm between views in model space
const RIM = 2; // mm on paper that a viewport shows round its view

interface Options {
  table: PrintStyle;
  of: readonly Pick<Sheet, 'views' | 'paper'>[]; // the sheets that were composed
  plots?: PlotNames;
  signal?: AbortSignal;
}

/// The page gets its turn between views and sheets.
export const cadModel = (...asked: Parameters<typeof modelling>): Promise<DrawingModel> => runInSlices(modelling(...asked), nextTurn);

function* modelling(sheets: readonly (ComposedSheet & { name: string })[], { table, of, plots, signal }: Options): Generator<void, DrawingModel> {
  const scales = sheets.flatMap(({ views }) => views.flatMap(({ cell, ratio }) => (cell.paper ? [] : ratio)));
  const out = new CadOut({ metric: isMetric(displayUnit()), ratio: scales[0] ?? 100, plots: plots && { named: plots.named, space: plots.space }, nameOf: (layer) => (isCadLayer(layer) ? t(`cad.layer.${layer}`) : layer) });
  const stands = new Map<string, { x: number; ratio: number }>();
  let right = -Infinity;
  /// Puts a view into model space once, and gives how far it stands from its own place.
  const standsAt = ({ cell, ratio }: ComposedView, name: string): number => {
    const known = stands.get(name);
    if (known) return known.x;
    const { x0, x1 } = cell.bounds;
    const x = Number.isFinite(right) ? right + APART - x0 : 0;
    const place = { k: 1 / ratio, at: ([px, py]: readonly [number, number]) => [px / ratio, py / ratio] as const };
    out.draw(cell.draw(place, ratio, true), { times: ratio, x, y: 0 });
    right = x + x1;
    stands.set(name, { x, ratio });
    return x;
  };
  // the lowest plan stands where it is in the building
  const plans = sheets.flatMap(({ views }, at) => views.map((view) => ({ view, placed: of[at].views[view.i] }))).filter(({ placed }) => placed.kind === 'plan');
  for (const { view, placed } of plans) {
    signal?.throwIfAborted();
    standsAt(view, `${placed.kind}:${placed.ref}`);
    yield;
  }
  for (const [at, sheet] of sheets.entries()) {
    signal?.throwIfAborted();
    const viewports: CadViewport[] = [];
    const items = [...sheet.frame];
    for (const view of sheet.views) {
      const { i, cell, ratio, scale, box, x, y } = view;
      if (cell.paper) {
        items.push(...moved(view.items, x, y).map((item) => ({ ...item, layer: item.layer ?? 'table' })));
        continue;
      }
      const { kind, ref } = of[at].views[i];
      const away = standsAt(view, `${kind}:${ref}`);
      yield;
      const { x0, y0, x1, y1 } = cell.bounds;
      const middle = [(box[0] + box[2]) / 2, (box[1] + box[3]) / 2];
      viewports.push({ box: [box[0] - RIM, box[1] - RIM, box[2] + RIM, box[3] + RIM], ratio, at: [(x0 + x1) / 2 + (middle[0] - x) * ratio + away, (y0 + y1) / 2 + (middle[1] - y) * ratio] });
      items.push(...moved(viewTitle(cell, ratio, scale), x, y).map((item) => ({ ...item, layer: 'titles' })));
    }
    for (const block of sheet.blocks) items.push(...moved(block.items, block.x, block.y));
    out.sheet({ name: sheet.name, w: sheet.w, h: sheet.h, items, viewports, setup: setupOf(of[at].paper, sheet), styleSheet: styleSheetOf(table), plot: plots?.sheets }, 'sheet');
    yield;
  }
  return out.model();
}

/// A page setup is named by its paper, so that sheets on the same one share it.
function setupOf(paper: string, { w, h }: ComposedSheet): string {
  const key = lyingKey(paper);
  const name = /^a\d$/.test(key) ? key.toUpperCase() : key.startsWith(OWN) ? `${Math.round(w)} x ${Math.round(h)}` : t(`res.sh.paper.${key}`);
  return isStanding(paper) ? `${name} ${t('sheet.turn.standing')}` : name;
}

export async function cadFile(model: DrawingModel, format?: string, signal?: AbortSignal): Promise<{ bytes: Uint8Array<ArrayBuffer>; ext: 'dwg' | 'dxf'; mime: string; notes: string[] }> {
  const { ext, version } = CAD_FORMATS[cadFormat(format)];
  const own = { ...model, version };
  const { bytes, report } = await writeDrawing(own, ext === 'dxf' ? 'dxf' : version, null, signal);
  return { bytes: new Uint8Array(bytes), ext, mime: `image/vnd.${ext}`, notes: report.notes };
}
