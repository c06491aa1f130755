/// A sketched stair as a family: its flights, landing and railings follow from its width, height and steps, so that
/// another storey height is a size and no new drawing. Its x axis runs along the first flight.

import { FORMAT, readFamily, type FamilyRecipe, type Param, type Point3, type ProfilePoint, type Solid, type SymbolPart } from '../../engines/family';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import type { SketchedStair } from '../stairs/stair-sketch';
import { categoryOf } from './hosts';

type More = Omit<Partial<Solid>, 'op'>;

const RAIL = 20; // mm, radius of a handrail
const IN = 40; // mm from the side of the flight to the middle of its handrail

/// Where a family element stands for a stair that was sketched.
export const stairFamilyPlace = ({ start: [x, y], angle = 0 }: { start: readonly [number, number]; angle?: number }): { x: number; y: number; rot: number } => ({ x, y, rot: ((angle % 360) + 360) % 360 });

/// A flight: where it begins, the way it goes, and how many steps it has.
interface Run {
  /**
   * Both places are formulas over the family's sizes, kept as text. They give the middle of the
   * flight's first edge, not its corner.
   */
  x: string;
  y: string;
  way: '+x' | '-x' | '+y' | '-y';
  /**
   * Level the flight starts from: the text '0' for the floor, or 'Landing'. The foot of a solid
   * slab is chosen by comparing with '0', so another spelling of zero would change its shape.
   */
  z: string;
  /**
   * May be a difference such as 'Steps - 1', so it stands in parentheses wherever it is
   * multiplied.
   */
  count: string;
}

/**
 * Gathers formulas, not measures: the runs are laid out first, then flights, landing, rails and
 * walking line fill the solids and the symbol, and readFamily takes the whole. The runs must be
 * complete before the drawing starts, as handrail and walkingLine read them again.
 */
export function stairFamily(stair: SketchedStair, key: string, name: string): FamilyRecipe {
  const { kind, turn, built, railings = 'both' } = stair;
  const turns = kind === 'l' || kind === 'u';
  const side = turn === 'left' ? '' : '-';
  const solids: Solid[] = [];
  const symbol: SymbolPart[] = [];
  // Ids follow the order of adding: s1, s2 and so on. The style stands before the spread, so a
  // solid that brings its own replaces it.
  const add = (solid: object) => void solids.push({ id: `s${solids.length + 1}`, style: 'solid', ...solid } as unknown as Solid);
  const draw = (part: object) => void symbol.push({ id: `p${symbol.length + 1}`, ...part } as unknown as SymbolPart);

  // A straight stair has one tread fewer than risers, since the last riser ends on the upper
  // floor. With a landing, two are missing from the flights: Lower + Upper + 2 = Steps.
  const first: Run = { x: '0', y: '0', way: '+x', z: '0', count: turns ? 'Lower' : 'Steps - 1' };
  const runs = [first];
  if (kind === 'l') runs.push({ x: 'Lower * Tread + Width / 2', y: `${side}Width / 2`, way: turn === 'left' ? '+y' : '-y', z: 'Landing', count: 'Upper' });
  if (kind === 'u') runs.push({ x: 'Lower * Tread', y: `${side}(Width + Gap)`, way: '-x', z: 'Landing', count: 'Upper' });
  for (const run of runs) flight(run);
  if (turns) {
    // Outer edge of the landing across the first flight. For a U it lies half a width beyond the
    // middle of the second flight: Width 1000 and Gap 100 give 1600.
    const far = kind === 'l' ? 'Width / 2' : 'Width * 1.5 + Gap';
    const [y0, y1] = turn === 'left' ? ['-Width / 2', far] : [`-(${far})`, 'Width / 2'];
    const [x0, x1] = ['Lower * Tread', 'Lower * Tread + Width'];
    add({ op: 'box', x0, x1, y0, y1, z0: 'Landing - Waist', z1: 'Landing', ...look() });
    draw({ kind: 'rect', x0, x1, y0, y1 });
  }
  for (const each of ['left', 'right'] as const) handrail(each);
  walkingLine();

  const length = (own: string, value: number): Param => ({ key: own, kind: 'length', value, label: t(`fam.param.${own}`) });
  const derived = (own: string, kindOf: Param['kind'], formula: string): Param => ({ key: own, kind: kindOf, value: 0, label: t(`fam.param.${own}`), formula });
  const shown = (own: string, on: boolean): Param => ({ key: own, kind: 'yesno', value: on ? 1 : 0, label: t(`fam.param.${own}`) });
  const { kind: familyKind, ifc: [cls] } = categoryOf('stair')!;
  // Riser is an upper limit: Height 2800 and Riser 180 give ceil(15.56) = 16 steps and a Rise of
  // 175. With First at 0, Lower is floor(14 / 2) = 7, Upper is 7 and Landing 8 * 175 = 1400. A
  // First of 20 is held to 16 - 4 = 12, which leaves Upper 2. The minimum of 6 steps is what
  // leaves room for two in both flights.
  const { family, errors } = readFamily({
    format: FORMAT, version: 1, key, name, kind: familyKind, category: 'stair', host: 'none', base: '', ifc: { class: cls },
    params: [
      length('Width', stair.width), length('Height', Math.round(stair.height * 10) / 10), length('Riser', stair.riserMax), length('Tread', stair.tread), length('Waist', built === 'solid' || !built ? 150 : 40),
      ...(turns ? [{ key: 'First', kind: 'integer' as const, value: stair.split, label: t('fam.param.First') }] : []),
      ...(kind === 'u' ? [length('Gap', stair.gap)] : []),
      shown('RailLeft', railings === 'both' || railings === 'left'), shown('RailRight', railings === 'both' || railings === 'right'), length('RailHeight', stair.railHeight ?? 900),
      derived('Steps', 'integer', `max(${turns ? 6 : 3}, ceil(Height / Riser))`), derived('Rise', 'length', 'Height / Steps'),
      ...(turns ? [derived('Lower', 'integer', 'if(First > 0, min(max(2, First), Steps - 4), floor((Steps - 2) / 2))'), derived('Upper', 'integer', 'Steps - 2 - Lower'), derived('Landing', 'length', '(Lower + 1) * Rise')] : []),
    ],
    solids, booleans: [], symbol: { mode: 'symbol', parts: symbol },
  });
  return family ?? refuse(errors[0].key, errors[0].fill);

  function look(): More {
    return { style: built === 'solid' || !built ? 'solid' : 'wood' };
  }

  /// Along a flight and up: places of its own plane, in which the solids that run along it are drawn.
  function flight({ x, y, way, z, count }: Run): void {
    const lengthwise = way[1] === 'x';
    const s = way[0] === '-' ? '-' : '+';
    // Start along the flight, and the middle line across it. Swapping the two here lets the rest
    // serve flights along x and along y alike.
    const [from, across] = lengthwise ? [x, y] : [y, x];
    // The parentheses keep a sum whole when the flight runs backwards: '- (Tread + 30)' and not '-
    // Tread + 30'.
    const u = (along: string) => `${from} ${s} (${along})`;
    const plane = lengthwise ? 'xz' : 'yz';
    const copies = { count, dx: lengthwise ? `${s === '-' ? '-' : ''}Tread` : '0', dy: lengthwise ? '0' : `${s === '-' ? '-' : ''}Tread`, dz: 'Rise' };
    const solid = (profile: ProfilePoint[], at: string, depth: string, more: object = {}) => add({ op: 'extrude', plane, at, depth, profile, ...look(), ...more });
    const whole = [`${across} - Width / 2`, 'Width'] as const;
    if (built === 'solid' || !built) {
      // Thickness of the slab measured plumb, while Waist is measured square to the slope: Waist
      // 150, Rise 175 and Tread 280 give 150 * 330.2 / 280, about 177.
      const deep = 'Waist * sqrt(Rise * Rise + Tread * Tread) / Tread';
      const end = `${z} + (${count}) * Rise`;
      // what begins on the floor ends there, what begins on a landing runs into it
      const foot: ProfilePoint = z === '0' ? [u(`${deep} * Tread / Rise`), '0'] : [u('0'), `${z} - ${deep}`];
      // The slab under the steps; its upper edge passes through the inner corners where riser and
      // tread meet. In the same example its underside leaves the floor at 177 * 280 / 175, about
      // 283 along.
      solid([[u('0'), z], [u(`(${count}) * Tread`), end], [u(`(${count}) * Tread`), `${end} - ${deep}`], foot], ...whole);
      // One wedge on the slab, repeated for every step. stepsOf knows steps by such an array, so
      // the slab itself must stay without one.
      solid([[u('0'), z], [u('0'), `${z} + Rise`], [u('Tread'), `${z} + Rise`]], ...whole, { array: copies });
    } else {
      solid([[u('0'), `${z} + Rise - Waist`], [u('0'), `${z} + Rise`], [u('Tread + 30'), `${z} + Rise`], [u('Tread + 30'), `${z} + Rise - Waist`]], ...whole, { array: copies });
      // The board beside the treads begins and ends 40 above them. Its lower edge starts one Tread
      // in and runs with the slope, so the board has a flat foot on its base level.
      const string: ProfilePoint[] = [[u('0'), z], [u('0'), `${z} + Rise + 40`], [u(`(${count}) * Tread`), `${z} + (${count}) * Rise + 40`], [u(`(${count}) * Tread`), `${z} + (${count} - 1) * Rise`], [u('Tread'), z]];
      solid(string, `${across} - Width / 2`, '40');
      solid(string, `${across} + Width / 2 - 40`, '40');
    }
    const [a0, a1, b0, b1] = [u('0'), u('Tread'), `${across} - Width / 2`, `${across} + Width / 2`];
    draw({ kind: 'rect', ...(lengthwise ? { x0: a0, x1: a1, y0: b0, y1: b1 } : { x0: b0, x1: b1, y0: a0, y1: a1 }), array: { count, dx: copies.dx, dy: copies.dy } });
  }

  /// The handrail of one side with a post on each step. Sides are those of who goes up.
  function handrail(which: 'left' | 'right'): void {
    const visible = which === 'left' ? 'RailLeft' : 'RailRight';
    // Adds the posts as it goes and hands back both ends of the rail over each flight, which are
    // joined below into one path.
    const rails = runs.map(({ x, y, way, z, count }): [Point3, Point3] => {
      const [s, lengthwise] = [way[0] === '-' ? '-' : '+', way[1] === 'x'];
      // left of somebody who goes towards +x is +y, towards +y it is −x
      const out = (which === 'left') === (way === '+x' || way === '-y') ? '+' : '-';
      const off = `${out} (Width / 2 - ${IN})`;
      const at = (along: string, up: string): Point3 => (lengthwise ? [`${x} ${s} (${along})`, `${y} ${off}`, up] : [`${x} ${off}`, `${y} ${s} (${along})`, up]);
      const step = `${s === '-' ? '-' : ''}Tread`;
      const post = at('Tread / 2', `${z} + Rise`);
      // The post ends in the middle of the rail: halfway along a tread the line has climbed half a
      // Rise from its start at Rise + RailHeight, hence the 1.5.
      add({
        op: 'sweep', style: 'metal', visible, radius: '8', path: [post, [post[0], post[1], `${z} + 1.5 * Rise + RailHeight`]],
        array: { count, dx: lengthwise ? step : '0', dy: lengthwise ? '0' : step, dz: 'Rise' },
      });
      return [at('0', `${z} + Rise + RailHeight`), at(`(${count}) * Tread`, `${z} + (${count} + 1) * Rise + RailHeight`)];
    });
    const path: Point3[] = [...rails[0]];
    if (turns) {
      // level over the landing, round its corners
      const [[, [, y1, up]], [[x2, y2], end]] = rails;
      // Distance of the rail from the near edge of a U landing: 40 on the inner side of the turn,
      // Width - 40 on the outer, so 960 at a Width of 1000.
      const across = (which === 'left') === (turn === 'left') ? `${IN}` : `Width - ${IN}`;
      const corners: [string, string][] = kind === 'l' ? [[x2, y1]] : [[`Lower * Tread + ${across}`, y1], [`Lower * Tread + ${across}`, y2]];
      for (const [x, y] of corners) add({ op: 'sweep', style: 'metal', visible, radius: '8', path: [[x, y, 'Landing'], [x, y, up]] });
      path.push(...corners.map(([x, y]): Point3 => [x, y, up]), [x2, y2, up], end);
    }
    add({ op: 'sweep', style: 'metal', visible, radius: String(RAIL), path });
  }

  /// The way up with its arrow, as plans show it.
  function walkingLine(): void {
    const pts: [string, string][] = [['0', '0']];
    const last = runs.at(-1)!;
    if (turns) pts.push(['Lower * Tread + Width / 2', '0']);
    if (kind === 'u') pts.push(['Lower * Tread + Width / 2', last.y]);
    const s = last.way[0] === '-' ? '-' : '+';
    // A point on the last flight, so far back from its end and so far off its middle line. The
    // arrow takes 150 back and 75 to both sides.
    const tip = (back: string, off: string): [string, string] =>
      last.way[1] === 'x' ? [`${last.x} ${s} ((${last.count}) * Tread - ${back})`, `${last.y} + ${off}`] : [`${last.x} + ${off}`, `${last.y} ${s} ((${last.count}) * Tread - ${back})`];
    pts.push(tip('0', '0'));
    draw({ kind: 'poly', pts, closed: false });
    draw({ kind: 'poly', pts: [tip('150', '75'), tip('0', '0'), tip('150', '-75')], closed: false });
  }
}
