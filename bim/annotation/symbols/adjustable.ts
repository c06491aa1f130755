/// Plan symbols that are made to measure: rows of parking places, seats, insulation. Each is a block whose drawing follows
/// its parameters. Lengths are millimetres, in the symbol's own axes.

import { blockDrawing, dynamicStates, dynamicValues, type BlockAct, type BlockParam, type BlockValues, type DynamicBlock } from '../../../engines/family';
import { boxOf, type Point } from '../../../base/plane';
import { parsed, recordOf } from '../../write/rows';
import type { PlanDrawing } from './symbol-sets';

/**
 * The set name that leads to BLOCKS instead of the fixed drawings: blockOf and keysOf both compare
 * with it. It is also written to the model as a symbol's Set, so with another value the symbols
 * already stored would no longer find their block.
 */
export const ADJUSTABLE = 'adjustable';

/**
 * An expr is a plain number or a formula over other parameters by name, such as 'Width /
 * sin(Angle)'. What is given in more is spread last and so wins over the defaults.
 */
const length = (name: string, expr: number | string, min: number, more: Partial<BlockParam> = {}): BlockParam => ({ name, expr, kind: 'length', min, ...more });
/**
 * The least value of 1 matters to formulas that divide by a count, as 'floor(i / Seats)' does.
 */
const count = (name: string, expr: number, max = 200): BlockParam => ({ name, expr, kind: 'count', min: 1, max });
const line = (x1: string | number, y1: string | number, x2: string | number, y2: string | number, more: Partial<BlockAct> = {}): BlockAct => ({ t: 'line', f: { x1, y1, x2, y2 }, ...more });
const rect = (x1: string | number, y1: string | number, x2: string | number, y2: string | number, more: Partial<BlockAct> = {}): BlockAct => ({ t: 'rect', f: { x1, y1, x2, y2 }, ...more });

/**
 * Parameter names are keys outside this table, too: chosen values are stored under them and their
 * labels are looked up by them, so a renamed parameter loses both. Formulas lean on each other:
 * insulation of 1200 by 100 gets round(1200 / 100 * 2) = 24 waves of 50 each, which fill the
 * length exactly. In seats, an i of 9 with 8 seats in a row gives mod 1 and floor 1, so that seat
 * runs from x 575 to 1075 and starts at y 900.
 */
export const BLOCKS: Record<string, DynamicBlock> = {
  parking: {
    params: [count('Places', 4), length('Width', 2500, 1800), length('Depth', 5000, 2000), { name: 'Angle', expr: 90, kind: 'angle', min: 30, max: 90 }, length('Apart', 'Width / sin(Angle)', 0)],
    tables: [{ name: 'Size', cols: ['Width', 'Depth'], rows: [{ name: 'Usual', vals: [2500, 5000] }, { name: 'Small', vals: [2300, 4500] }, { name: 'Accessible', vals: [3500, 5000] }, { name: 'Van', vals: [2800, 6000] }] }],
    vis: [{ name: 'Numbers', states: [{ name: 'Shown' }, { name: 'Hidden' }], def: 'Shown' }],
    grips: [{ t: 'linear', param: 'Places', x: 'Places * Apart', y: 0, m: '1 / Apart' }, { t: 'linear', param: 'Depth', x: 'Depth / tan(Angle)', y: 'Depth', ax: 0, ay: 1 }],
    acts: [
      line(0, 0, 'Depth / tan(Angle)', 'Depth', { n: 'Places + 1', dx: 'Apart' }), line('Depth / tan(Angle)', 'Depth', 'Depth / tan(Angle) + Places * Apart', 'Depth'),
      { t: 'text', f: { x: 'Apart / 2 + Depth / tan(Angle) / 2', y: 'Depth / 2' }, text: '{i}', n: 'Places', dx: 'Apart', state: ['Numbers', 'Shown'] },
    ],
  },
  insulation: {
    params: [length('Length', 1200, 10), length('Thickness', 100, 5), { name: 'Waves', expr: 'max(1, round(Length / Thickness * 2))', kind: 'count' }, length('Wave', 'Length / Waves', 0)],
    grips: [{ t: 'linear', param: 'Length', x: 'Length', y: 0 }, { t: 'linear', param: 'Thickness', x: 0, y: 'Thickness', ax: 0, ay: 1 }],
    acts: [rect(0, 0, 'Length', 'Thickness'), line(0, 0, 'Wave / 2', 'Thickness', { n: 'Waves', dx: 'Wave' }), line('Wave / 2', 'Thickness', 'Wave', 0, { n: 'Waves', dx: 'Wave' })],
  },
  seats: {
    params: [count('Seats', 8), length('Width', 550, 400), length('Depth', 450, 300), count('Rows', 1, 60), length('Row', 900, 700)],
    grips: [{ t: 'linear', param: 'Seats', x: 'Seats * Width', y: 0, m: '1 / Width' }, { t: 'linear', param: 'Rows', x: 0, y: 'Rows * Row', ax: 0, ay: 1, m: '1 / Row' }],
    // i counts through all seats, row by row
    acts: [{ t: 'rect', f: { x1: 'mod(i, Seats) * Width + 25', y1: 'floor(i / Seats) * Row', x2: '(mod(i, Seats) + 1) * Width - 25', y2: 'floor(i / Seats) * Row + Depth' }, n: 'Seats * Rows' }, { t: 'line', f: { x1: 'mod(i, Seats) * Width + 25', y1: 'floor(i / Seats) * Row + 60', x2: '(mod(i, Seats) + 1) * Width - 25', y2: 'floor(i / Seats) * Row + 60' }, n: 'Seats * Rows' }],
  },
  bicycles: {
    params: [count('Places', 6), length('Apart', 700, 350), length('Long', 1900, 1000)],
    grips: [{ t: 'linear', param: 'Places', x: 'Places * Apart', y: 0, m: '1 / Apart' }],
    acts: [rect(0, 0, 'Places * Apart', 'Long'), line('Apart / 2', 250, 'Apart / 2', 'Long - 250', { n: 'Places', dx: 'Apart' }), line('Apart / 2 - 150', 'Long - 550', 'Apart / 2 + 150', 'Long - 550', { n: 'Places', dx: 'Apart' })],
  },
  breakline: {
    params: [length('Length', 2000, 200), length('Size', 300, 20)],
    grips: [{ t: 'linear', param: 'Length', x: 'Length', y: 0 }],
    acts: [line(0, 0, 'Length / 2 - Size / 3', 0), line('Length / 2 - Size / 3', 0, 'Length / 2 - Size / 6', 'Size / 2'), line('Length / 2 - Size / 6', 'Size / 2', 'Length / 2 + Size / 6', '-Size / 2'), line('Length / 2 + Size / 6', '-Size / 2', 'Length / 2 + Size / 3', 0), line('Length / 2 + Size / 3', 0, 'Length', 0)],
  },
};

/**
 * The key comes from stored text, so hasOwn keeps inherited names such as 'constructor' from
 * passing as a block. Null tells callers to look among the fixed drawings.
 */
export const blockOf = (set: string, key: string): DynamicBlock | null => (set === ADJUSTABLE && Object.hasOwn(BLOCKS, key) ? BLOCKS[key] : null);

/// What a person chose for a symbol, beside what its block has by itself.
export interface Chosen {
  /**
   * By parameter name, and just those that were set; the others follow the block's own expr.
   */
  values: Record<string, number>;
  /**
   * By the name of a visibility choice, such as Numbers: 'Hidden'.
   */
  states: Record<string, string>;
}

/**
 * Entries are tested one by one, so a bad one is dropped without losing its neighbours: of
 * {"Places": 6, "Width": "wide"} Places stays. Just the type is tested; a parameter's min and max
 * play no part here.
 */
export function readChosen(text: string): Chosen {
  const { values, states } = recordOf(parsed(text));
  const some = <T>(from: unknown, is: (value: unknown) => value is T) => Object.fromEntries(Object.entries(recordOf(from)).filter((pair): pair is [string, T] => is(pair[1])));
  // JSON can hold a number like 1e999, which parses to Infinity; isFinite keeps it out of the
  // formulas.
  return { values: some(values, (value): value is number => typeof value === 'number' && Number.isFinite(value)), states: some(states, (value): value is string => typeof value === 'string') };
}

export interface Adjusted extends PlanDrawing {
  /**
   * The worked-out values, derived ones included. Grips need them, as their places are formulas
   * over these.
   */
  values: BlockValues;
  /**
   * In the symbol's own axes, so they have to be turned and moved into the plan before they are
   * written.
   */
  texts: { x: number; y: number; text: string }[];
}

/**
 * Values come first, since both the states and the drawing are worked out from them.
 */
export function adjusted(block: DynamicBlock, { values: own, states }: Chosen): Adjusted {
  const { values } = dynamicValues(block, own);
  const { lines, texts } = blockDrawing(block, values, dynamicStates(block, values, states));
  const all: Point[] = lines.flat();
  // Without a line there is nothing to measure, so a square of 300 stands in and the symbol can
  // still be picked. Texts don't widen the box.
  const { x0, y0, x1, y1 } = all.length ? boxOf(all) : { x0: -150, y0: -150, x1: 150, y1: 150 };
  return { lines, texts, values, box: [x0, y0, x1, y1] };
}
