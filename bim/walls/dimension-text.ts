/// How a dimension's figure is written: in units of its own, or in those of the drawing.

import { fmtLen, isMetric, lenMark, type DisplayUnit } from '../core/units';

export const DIMENSION_UNITS: readonly DisplayUnit[] = ['mm', 'cm', 'm', 'in', 'ftdec', 'ftin'];

export interface OwnUnits {
  units?: unknown;
}

/// A dimension's own units, or nothing when it follows the drawing.
export const ownUnits = ({ units }: OwnUnits): DisplayUnit | undefined => DIMENSION_UNITS.find((each) => each === units);

/// Figures in the drawing's metric units stand alone, as on any building plan. Others name their unit.
export function dimFmt(mm: number, dimension: OwnUnits, drawing: DisplayUnit): string {
  const own = ownUnits(dimension) ?? drawing;
  return own === drawing && isMetric(own) ? fmtLen(mm, own) : lenMark(mm, own);
}

export const DIMENSION_HEIGHT = 2.2; // mm on paper, of capitals
/// In a plan figures are smaller than other texts: there are many of them.
export const figureSize = (height: number, scale: number): number => height * 0.8 * scale;
