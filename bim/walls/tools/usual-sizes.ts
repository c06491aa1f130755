/// The sizes that tools start with: round ones in feet and inches too, as long as nobody typed another.

import { INCH, isMetric, type DisplayUnit } from '../../../shell/units/display';

/// Small sizes go to whole inches, larger ones to a quarter of a foot.
function roundIn(mm: number, units: DisplayUnit): number {
  const step = (mm < 300 ? 1 : 3) * INCH;
  return isMetric(units) ? mm : Math.round(mm / step) * step;
}

/// Takes a tool's sizes in millimetres and gives what brings those that nobody changed into the units.
export function usualSizes<K extends string>(sizes: Record<K, number>): (units: DisplayUnit) => void {
  const usual = { ...sizes };
  const last = { ...sizes };
  return (units) => {
    for (const key of Object.keys(usual) as K[]) if (sizes[key] === last[key]) sizes[key] = last[key] = roundIn(usual[key], units);
  };
}
