/// Properties that the standard names for common classes of elements. A value typed under one of these headings goes
/// where every other program looks for it.

import type { ModelWriter } from '../../write/writer';

export interface PropertyTarget {
  set: string;
  name: string;
  type: string; // IFC type of the value
}

/// Where a property was found in the model before.
export type PropertyHint = Pick<PropertyTarget, 'set' | 'name'> & Partial<PropertyTarget>;

export const OWN_SET = 'Orvane_Properties';

/// By the name without blanks in small letters.
const STANDARD: Record<string, [name: string, type: string] | undefined> = Object.fromEntries(
  (
    [
      ['Reference', 'IFCIDENTIFIER'],
      ['AcousticRating', 'IFCLABEL'],
      ['FireRating', 'IFCLABEL'],
      ['Combustible', 'IFCBOOLEAN'],
      ['SurfaceSpreadOfFlame', 'IFCLABEL'],
      ['ThermalTransmittance', 'IFCTHERMALTRANSMITTANCEMEASURE'],
      ['IsExternal', 'IFCBOOLEAN'],
      ['LoadBearing', 'IFCBOOLEAN'],
      ['Compartmentation', 'IFCBOOLEAN'],
      ['SecurityRating', 'IFCLABEL'],
      ['HandicapAccessible', 'IFCBOOLEAN'],
      ['FireExit', 'IFCBOOLEAN'],
      ['SelfClosing', 'IFCBOOLEAN'],
      ['SmokeStop', 'IFCBOOLEAN'],
      ['GlazingAreaFraction', 'IFCPOSITIVERATIOMEASURE'],
    ] satisfies [string, string][]
  ).map(([name, type]) => [name.toLowerCase(), [name, type]]),
);

/// Which of them a class has, beside those that all have; a name that its set lacks is no standard property there.
const ALL = ['reference', 'firerating', 'acousticrating', 'isexternal', 'thermaltransmittance'];
const COMMON: [pattern: RegExp, stem: string, more: string[]][] = [
  [/^IFCWALL/, 'Wall', ['combustible', 'surfacespreadofflame', 'loadbearing', 'compartmentation']],
  [/^IFCDOOR/, 'Door', ['securityrating', 'handicapaccessible', 'fireexit', 'selfclosing', 'smokestop', 'glazingareafraction']],
  [/^IFCWINDOW/, 'Window', ['securityrating', 'smokestop', 'glazingareafraction']],
  [/^IFCSLAB/, 'Slab', ['combustible', 'surfacespreadofflame', 'loadbearing', 'compartmentation']],
  [/^IFCROOF/, 'Roof', []],
  [/^IFCCOLUMN/, 'Column', ['loadbearing']],
  [/^IFCBEAM/, 'Beam', ['loadbearing']],
  [/^IFCCOVERING/, 'Covering', ['combustible', 'surfacespreadofflame']],
  [/^IFCSPACE/, 'Space', ['handicapaccessible']],
];

const key = (name: string) => name.toLowerCase().replace(/[\s_-]+/g, '');

/// The property that a heading stands for on an element: where it was found, else where the standard puts it, else in
/// a set of this application. "Pset_WallCommon.FireRating" names the set itself.
export function targetFor(w: ModelWriter, id: number, heading: string, hint?: PropertyHint | null): PropertyTarget {
  if (hint) return { set: hint.set, name: hint.name, type: hint.type ?? 'IFCLABEL' };
  const point = heading.lastIndexOf('.');
  const [set, short] = point > 0 ? [heading.slice(0, point).trim(), heading.slice(point + 1).trim()] : ['', heading.trim()];
  const standard = STANDARD[key(short)];
  if (set) return { set, name: standard?.[0] ?? short, type: standard?.[1] ?? 'IFCLABEL' };
  const [, stem, more = []] = COMMON.find(([pattern]) => pattern.test(w.file.type(id) ?? '')) ?? [];
  if (standard && stem && [...ALL, ...more].includes(key(short))) return { set: `Pset_${stem}Common`, name: standard[0], type: standard[1] };
  return { set: OWN_SET, name: short, type: 'IFCLABEL' };
}
