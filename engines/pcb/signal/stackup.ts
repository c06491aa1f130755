/// The layers of a board from top to bottom, with what a field needs to know of them.

import { copperLayers } from '../board/board';
import { isRecord } from '../board/read';
import type { CodeProblem } from '../checks/clean';

export interface StackupLayer {
  type: 'copper' | 'dielectric' | 'mask';
  name: string;
  thickness: number; // mm
  er: number; // relative permittivity; 1 for copper
  tand: number; // loss tangent
}

export interface Stackup {
  name: string;
  layers: StackupLayer[];
  example: boolean;
}

const COPPER = 0.035;
const MASK = { type: 'mask', thickness: 0.02, er: 3.5, tand: 0.02 } as const;

export function exampleStackup(copper = 2, thickness = 1.6): Stackup {
  // The copper is taken off first and the rest shared between the gaps; a single copper still gets
  // one core. The floor of 0.05 keeps dielectrics real when copper uses up the board: six layers
  // in 0.4 mm would leave 0.038 each, so they get 0.05 and the board comes out thicker than asked.
  const between = Math.max(0.05, (thickness - copper * COPPER) / Math.max(1, copper - 1));
  const board = copperLayers(copper).flatMap((name, i): StackupLayer[] => {
    const layer: StackupLayer = { type: 'copper', name, thickness: COPPER, er: 1, tand: 0 };
    // The last copper closes the board, so no dielectric follows it. A lone copper needs its core
    // and goes on.
    if (copper > 1 && i === copper - 1) return [layer];
    return [layer, { type: 'dielectric', name: copper > 1 ? `Dielectric ${i + 1}` : 'Core', thickness: Math.round(between * 1e4) / 1e4, er: 4.4, tand: 0.02 }];
  });
  const layers = [{ ...MASK, name: 'Top mask' }, ...board, ...(copper > 1 ? [{ ...MASK, name: 'Bottom mask' }] : [])];
  return { name: `Example ${copper}-layer`, layers, example: true };
}

/// Keeps the rows that a field can be worked out from. Numbers must be numbers.
export function cleanStackup(input: unknown): { stackup: Stackup; problems: CodeProblem[] } {
  const raw = isRecord(input) ? input : {};
  const problems: CodeProblem[] = [];
  // NaN fails both comparisons, so it is refused like a string.
  const within = (value: unknown, low: number, high: number): value is number => typeof value === 'number' && value >= low && value <= high;
  const layers = (Array.isArray(raw.layers) ? raw.layers : []).flatMap((row: unknown, i): StackupLayer[] => {
    const type = isRecord(row) ? (['copper', 'dielectric', 'mask'] as const).find((known) => known === row.type) : undefined;
    // The smallest positive number as the lower bound shuts out a thickness of zero.
    if (!isRecord(row) || !type || !within(row.thickness, Number.MIN_VALUE, 20)) {
      problems.push({ code: 'stackup.row', row: i + 1 });
      return [];
    }
    // Whatever a copper row says of its permittivity is ignored, so it may also leave it out.
    const er = type === 'copper' ? 1 : row.er;
    if (!within(er, 1, 100)) {
      problems.push({ code: 'stackup.er', row: i + 1 });
      return [];
    }
    const name = typeof row.name === 'string' && row.name ? row.name.slice(0, 40) : `${type} ${i + 1}`;
    return [{ type, name, thickness: row.thickness, er, tand: within(row.tand, 0, 1 - Number.EPSILON) ? row.tand : 0 }];
  });
  // This is only reported. The stackup is returned all the same, and `impedance` then answers that
  // it can't find the layer.
  if (!layers.some(({ type }) => type === 'copper')) problems.push({ code: 'stackup.nocopper' });
  const name = typeof raw.name === 'string' && raw.name ? raw.name.slice(0, 60) : 'Stackup';
  return { stackup: { name, layers, example: raw.example === true }, problems };
}
