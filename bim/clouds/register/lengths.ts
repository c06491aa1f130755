/// A small length of the scans: in millimetres, or in inches where the scans are in feet.
export function lengthText(value: number, unit: string): string {
  return unit.startsWith('ft') ? `${(value * 12).toFixed(value * 12 < 10 ? 2 : 1)} in` : `${(value * 1000).toFixed(value < 0.01 ? 1 : 0)} mm`;
}
