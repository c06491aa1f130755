/// How much greenhouse gas goes into the making of the building, part by part.

import type { MeasuredElement } from '../../quantities/measured/elements';
import { matchRow } from '../../quantities/measured/match';
import { quantityFor } from '../calc';
import type { FactorRow } from './factors';

export interface CarbonGroup {
  key: string;
  kg: number;
  share: number; // of the whole
}

/// Making materials, bringing them, building them in.
export const STAGES = ['a1a3', 'a4', 'a5'] as const;

export interface Carbon {
  kg: number;
  stages: Record<(typeof STAGES)[number], number>; // kg
  byId: Map<number, number>; // element to kg
  byMaterial: CarbonGroup[]; // the heaviest first
  unmatched: string[]; // materials and elements that no row speaks of
  missing: number; // parts that lack the quantity that their row is by
  unchecked: boolean; // some of the rows are rough
}

export function calcCarbon(items: readonly MeasuredElement[], rows: readonly FactorRow[]): Carbon {
  const found: Carbon = { kg: 0, stages: { a1a3: 0, a4: 0, a5: 0 }, byId: new Map(), byMaterial: [], unmatched: [], missing: 0, unchecked: false };
  const [known, materials, unmatched] = [new Map<string, FactorRow | null>(), new Map<string, number>(), new Set<string>()];
  const ofClasses = rows.filter(({ classes }) => classes.length);
  for (const { id, name, label, cls, parts } of items) {
    for (const part of parts) {
      const { material } = part;
      const key = `${cls}\n${material || name}`;
      let row = known.get(key);
      // a window may be called by its size alone
      if (row === undefined) {
        const asked = { material, name: `${name} ${cls.slice(3)}`, cls };
        row = matchRow(rows, asked);
        // a "glass door" is a door where nobody knows how much glass it has
        if (row && quantityFor(part, { unit: row.basis, density: row.density }) === undefined) row = matchRow(ofClasses, asked) ?? row;
        known.set(key, row);
      }
      const called = material || label;
      if (!row) {
        unmatched.add(called);
        continue;
      }
      const amount = quantityFor(part, { unit: row.basis, density: row.density });
      if (amount === undefined) {
        found.missing++;
        continue;
      }
      const kg = amount * (row.a1a3 + row.a4 + row.a5);
      found.kg += kg;
      for (const stage of STAGES) found.stages[stage] += amount * row[stage];
      found.unchecked ||= !row.checked;
      found.byId.set(id, (found.byId.get(id) ?? 0) + kg);
      materials.set(called, (materials.get(called) ?? 0) + kg);
    }
  }
  found.byMaterial = [...materials].map(([key, kg]) => ({ key, kg, share: found.kg ? kg / found.kg : 0 })).sort((a, b) => b.kg - a.kg);
  found.unmatched = [...unmatched].sort();
  return found;
}
