/// The voltage that a cable loses on its way, and the thinnest conductor that carries a load without losing too much.

import { parseSize, sizeList, type Ampacity, type Size, type SizeFamily } from './sizes';

/// Resistivity at 20 °C in Ω·mm²/m, that of annealed copper by IEC 60028 and of conductor aluminium by IEC 60889, with
/// its growth for each degree.
export const MATERIALS = {
  cu: { rho: 0.017241, alpha: 0.00393 },
  al: { rho: 0.028264, alpha: 0.00403 },
} as const;
export type Metal = keyof typeof MATERIALS;

/// `factor` is for stranded conductors; 1 is a solid one of the nominal area.
export function resistancePerM(material: Metal, mm2: number, tempC: number, factor = 1): number {
  const { rho, alpha } = MATERIALS[material];
  return ((rho * (1 + alpha * (tempC - 20))) / mm2) * factor;
}

/// A load on the way along a cable.
export interface Tap {
  guid?: string;
  atM: number;
  amps: number;
}

interface Conductor {
  phases?: number; // 1 or 3
  rPerM: number; // Ω
  xPerM?: number;
  pf?: number;
}

/// Out and back on one phase; between two lines of three.
const dropK = (phases: number): number => (phases === 3 ? Math.sqrt(3) : 2);
const zPerM = ({ rPerM, xPerM = 0, pf = 1 }: Conductor): number => rPerM * pf + xPerM * Math.sqrt(Math.max(0, 1 - pf * pf));

/// The drop at the end of a cable that feeds one device after another.
export function chainDrop({ taps, ...conductor }: Conductor & { taps: readonly Tap[] }): number {
  const fed = taps.filter(({ atM, amps }) => amps > 0 && atM >= 0).sort((a, b) => a.atM - b.atM);
  let flowing = fed.reduce((sum, { amps }) => sum + amps, 0);
  let from = 0;
  let moment = 0; // A·m
  for (const { atM, amps } of fed) {
    moment += flowing * (atM - from);
    flowing -= amps;
    from = atM;
  }
  return dropK(conductor.phases ?? 1) * moment * zPerM(conductor);
}

export const voltageDrop = ({ amps, lengthM, ...conductor }: Conductor & { amps: number; lengthM: number }): number => dropK(conductor.phases ?? 1) * amps * lengthM * zPerM(conductor);

export type Load = { taps: readonly Tap[] } | { amps: number; lengthM: number };

export type SizeRequest = Load & {
  system: SizeFamily;
  ampacity?: Ampacity | null;
  minAmps: number; // that the conductor must carry
  material: Metal;
  tempC?: number;
  factor?: number;
  phases?: number;
  xPerM?: number;
  pf?: number;
  volts: number;
  maxDropPct?: number; // 0 for no limit
};

export interface Picked {
  size: string;
  mm2: number;
  dropV: number;
  dropPct: number;
  ampacity: number | null; // null without a table
  ampacityChecked: boolean;
}

/// The thinnest conductor that will do, or null. With a table only the sizes in it can be judged.
export function pickSize(request: SizeRequest): Picked | null {
  const { system, ampacity, minAmps, material, tempC = 75, factor = 1, volts, maxDropPct = 0 } = request;
  const table = ampacity?.size ? ampacity : null;
  const sizes = table ? [...table.keys()].flatMap((label): Size | [] => parseSize(label) ?? []).sort((a, b) => a.mm2 - b.mm2) : sizeList(system);
  for (const { label, mm2 } of sizes) {
    const carries = table?.get(label) ?? null;
    if (carries !== null && carries < Math.max(0, minAmps)) continue;
    const conductor = { ...request, rPerM: resistancePerM(material, mm2, tempC, factor) };
    const dropV = 'taps' in conductor ? chainDrop(conductor) : voltageDrop(conductor);
    const dropPct = (dropV / volts) * 100;
    if (maxDropPct > 0 && dropPct > maxDropPct) continue;
    return { size: label, mm2, dropV, dropPct, ampacity: carries, ampacityChecked: !!table };
  }
  return null;
}
