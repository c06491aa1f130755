/// What a colouring of the model gives: its rows with their elements, and the colour of each element.

export interface LegendRow {
  label: string;
  value: string | number;
  kind?: string; // element kind, in a look
  color: string;
  keys: number[]; // element keys
  count: number;
  from?: number; // of a range
  to?: number;
  none?: true; // elements without a value
  other?: true; // values beyond the listed ones
  outside?: true; // numbers outside every range
}

export interface Legend {
  kind: 'category' | 'range' | 'scale'; // a scale colours rooms by a number
  look?: 'white' | 'pastel';
  keepGlass?: boolean;
  legend: LegendRow[];
  colorOf: Map<number, string>; // element key to colour
  scheme?: boolean; // made from a scheme
  missing?: boolean; // the model has no such field
  unmatched?: number; // values that fit no row of the scheme
}

export function colorsOf(rows: readonly LegendRow[]): Map<number, string> {
  const colors = new Map<number, string>();
  for (const { keys, color } of rows) for (const key of keys) colors.set(key, color);
  return colors;
}
