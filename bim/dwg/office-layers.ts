/// The layers that the office wants in every drawing, for a drawing that lacks some of them.

import { nearestAci } from '../../formats/dwg/colors';
import type { DrawingModel, Layer } from '../../formats/dwg/model';
import { type DrawingLayer, layerPlan, type OfficeStandard } from '../core/office/standard';

export const missingLayers = (standard: OfficeStandard, { tables }: Pick<DrawingModel, 'tables'>): DrawingLayer[] => layerPlan(standard, tables.layers.map(({ name }) => name)).add;

/// Layers as a drawing has them. One without a colour of its own is drawn in the paper's ink.
export const asLayers = (missing: readonly DrawingLayer[]): Layer[] =>
  missing.map(({ name, color }) => {
    const rgb = parseInt(color.slice(1), 16);
    const shown = color ? { index: nearestAci(rgb), rgb } : { index: 7 };
    return { handle: '', name, flags: 0, color: shown, off: false, frozen: false, frozenInNewViewports: false, locked: false, plot: true, lineweight: -3 };
  });
