/// The board as a STEP file for mechanical design: the slab with its openings and holes, and boxes for the parts. Beside
/// the text stand the solids' volumes from closed formulas, to hold against what a reader measures.

import { anticlockwise, areaOf, clockwise, distance, toBoundary, type Point } from '../geometry/plane';
import type { Board } from '../board/board';
import { partHeight } from '../board/height';
import { MAKER } from '../fabrication/numbers';
import { boardLoops, partBodies, type BoardLoops } from '../body/mesh';

/**
 * writeStep turns the board's loops and round holes into Solid records, upright prisms between two
 * heights, and hands them to fileText, which writes them all through one StepWriter. Each writer
 * method appends its entity to the shared lines and returns its reference, so an entity's operands
 * are written before the entity itself. The volumes are worked out from the same Solid records,
 * not from the text. Holes that are left out and placeholder heights are told in notes.
 */
export interface StepFile {
  text: string;
  name: string;
  solids: { name: string; kind: string; volume: number }[]; // mm³
  notes: { code: string; vars: Record<string, unknown> }[];
}

export interface StepOptions {
  date?: string;
  parts?: boolean; // each part as a box of its height
  name?: string;
}

/**
 * The first loop is the outline and the others are openings. The writer turns the loops itself,
 * but the volume sums areaOf over them as they come, so it relies on clockwise openings counting
 * as negative.
 */
interface Solid {
  name: string;
  kind: string;
  loops: Point[][]; // the outline counter-clockwise, openings clockwise
  rounds: { x: number; y: number; r: number }[];
  z0: number;
  z1: number;
}

/**
 * The default date is a constant and not the clock, so the text does not vary with the time of the
 * call. An empty board name falls back to 'board'.
 */
export function writeStep(board: Board, { date = '1970-01-01T00:00:00', parts = false, name = board.name || 'board' }: StepOptions = {}): StepFile {
  const notes: StepFile['notes'] = [];
  const { outer, cutouts, rounds: all } = boardLoops(board);
  // Only ids of "via" followed by nothing but digits count as vias. They are left out of the
  // solid, and the note tells how many.
  const vias = all.filter(({ id }) => /^via\d+$/.test(id));
  if (vias.length) notes.push({ code: 'step.vias', vars: { n: vias.length } });
  const holes = all.filter((round) => !vias.includes(round));
  const rounds = apart(holes, [outer, ...cutouts]);
  if (rounds.length < holes.length) notes.push({ code: 'step.holes', vars: { n: holes.length - rounds.length } });

  const solids: Solid[] = [{ name, kind: 'board', loops: [outer, ...cutouts], rounds, z0: 0, z1: board.thickness }];
  if (parts) {
    solids.push(...partBodies(board).map(({ outer: loop, ...body }) => ({ ...body, loops: [loop], rounds: [] })));
    // The note only names these parts; it takes no box out of the solids.
    const guessed = board.parts.filter((part) => partHeight(part).placeholder).map(({ ref }) => ref);
    if (guessed.length) notes.push({ code: 'step.heights', vars: { refs: guessed } });
  }
  // A 100 × 50 slab 1.6 thick, with a 10 × 10 opening and a hole of radius 1, gives 1.6 · (5000 −
  // 100 − π) ≈ 7834.97. Subtracting whole circles is right only because apart leaves no hole that
  // crosses an edge or another hole.
  const volume = ({ loops, rounds: round, z0, z1 }: Solid) => (z1 - z0) * (loops.reduce((sum, loop) => sum + areaOf(loop), 0) - round.reduce((sum, { r }) => sum + Math.PI * r * r, 0));
  return { text: fileText(solids, name, date), name: `${name}.step`, solids: solids.map((solid) => ({ name: solid.name, kind: solid.kind, volume: volume(solid) })), notes };
}

/// The holes that keep clear of all edges and of each other: only those are round walls of their own.
function apart(rounds: BoardLoops['rounds'], loops: readonly Point[][]): BoardLoops['rounds'] {
  const kept: BoardLoops['rounds'] = [];
  for (const round of rounds) {
    const at: Point = [round.x, round.y];
    // Holes are tested in order against those already kept, so the first of an overlapping pair
    // stays and a dropped one blocks nothing. Two holes of radius 0.5 must be more than 1.001
    // apart; touching ones and duplicates fail.
    const clear = loops.every((loop) => toBoundary(at, loop) > round.r + 1e-3) && kept.every((other) => distance(at, [other.x, other.y]) > round.r + other.r + 1e-3);
    if (clear) kept.push(round);
  }
  return kept;
}

/// A number with a decimal point and without an exponent.
export function stepNumber(value: number): string {
  // Without this, −1e-13 would come out as "-0." from the fixed notation below.
  if (Math.abs(value) < 5e-13) return '0.';
  // Fifteen digits drop binary noise: 0.1 + 0.2 becomes 0.3.
  let text = String(Number(value.toPrecision(15)));
  // 1e-7 becomes "0.000000100000", then "0.0000001". Stripping zeros cannot touch the whole part,
  // since the point stands before them.
  if (text.includes('e')) text = value.toFixed(12).replace(/0+$/, '');
  return text.includes('.') ? text : `${text}.`;
}

/// A text in quotes, where quotes and backslashes are doubled since both mean something else.
export const stepString = (text = ''): string => `'${text.replace(/[^\x20-\x7e]/g, '_').replace(/['\\]/g, '$&$&')}'`;

function fileText(solids: readonly Solid[], name: string, date: string): string {
  const file = new StepWriter();
  const q = stepString;
  const origin = file.placement([0, 0, 0], [0, 0, 1], [1, 0, 0]);
  const bodies = solids.map((solid) => file.solid(solid));
  // Lengths are in millimetres, so the board's coordinates go in unscaled.
  const units = [file.add('(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.))'), file.add('(NAMED_UNIT(*)PLANE_ANGLE_UNIT()SI_UNIT($,.RADIAN.))'), file.add('(NAMED_UNIT(*)SI_UNIT($,.STERADIAN.)SOLID_ANGLE_UNIT())')];
  const exact = file.add(`UNCERTAINTY_MEASURE_WITH_UNIT(LENGTH_MEASURE(1.E-06),${units[0]},'distance_accuracy_value','')`);
  const space = file.add(`(GEOMETRIC_REPRESENTATION_CONTEXT(3)GLOBAL_UNCERTAINTY_ASSIGNED_CONTEXT((${exact}))GLOBAL_UNIT_ASSIGNED_CONTEXT((${units.join()}))REPRESENTATION_CONTEXT('',''))`);
  const shape = file.add(`ADVANCED_BREP_SHAPE_REPRESENTATION(${q(name)},(${[origin, ...bodies].join()}),${space})`);
  const app = file.add("APPLICATION_CONTEXT('automotive_design')");
  file.add(`APPLICATION_PROTOCOL_DEFINITION('international standard','automotive_design',2000,${app})`);
  const product = file.add(`PRODUCT(${q(name)},${q(name)},'',(${file.add(`PRODUCT_CONTEXT('',${app},'mechanical')`)}))`);
  file.add(`PRODUCT_RELATED_PRODUCT_CATEGORY('part','',(${product}))`);
  const formation = file.add(`PRODUCT_DEFINITION_FORMATION('','',${product})`);
  const definition = file.add(`PRODUCT_DEFINITION('design','',${formation},${file.add(`PRODUCT_DEFINITION_CONTEXT('part definition',${app},'design')`)})`);
  // This ties the product to its geometry; without it the two halves of the data would stand
  // unconnected.
  file.add(`SHAPE_DEFINITION_REPRESENTATION(${file.add(`PRODUCT_DEFINITION_SHAPE('','',${definition})`)},${shape})`);
  return [
    'ISO-10303-21;',
    'HEADER;',
    "FILE_DESCRIPTION((''),'2;1');",
    `FILE_NAME(${q(`${name}.step`)},${q(date)},(''),(''),${q(`${MAKER.application} ${MAKER.version}`)},${q(MAKER.vendor)},'');`,
    "FILE_SCHEMA(('AUTOMOTIVE_DESIGN { 1 0 10303 214 1 1 1 1 }'));",
    'ENDSEC;',
    'DATA;',
    ...file.lines,
    'ENDSEC;',
    'END-ISO-10303-21;',
    '',
  ].join('\n');
}

type Place = readonly [x: number, y: number, z: number];
type Side = [edge: string, forward: boolean];

class StepWriter {
  readonly lines: string[] = [];

  add(entity: string): string {
    // An id is the line's position plus one, so lines may only be appended, never removed or
    // reordered. Nested add calls in an argument have finished by now, and their lines are already
    // counted.
    const id = `#${this.lines.length + 1}`;
    this.lines.push(`${id}=${entity};`);
    return id;
  }

  private point = (p: Place): string => this.add(`CARTESIAN_POINT('',(${p.map(stepNumber).join()}))`);
  private direction = (d: Place): string => this.add(`DIRECTION('',(${d.map(stepNumber).join()}))`);
  private vertex = (p: Place): string => this.add(`VERTEX_POINT('',${this.point(p)})`);

  placement(at: Place, axis: Place, along: Place): string {
    return this.add(`AXIS2_PLACEMENT_3D('',${this.point(at)},${this.direction(axis)},${this.direction(along)})`);
  }

  /// A straight edge between two vertices.
  private edge(a: string, b: string, from: Place, to: Place): string {
    // The two ends must differ, since the direction is divided by their distance.
    const d = to.map((value, i) => value - from[i]);
    const length = Math.hypot(...d);
    const line = this.add(`LINE('',${this.point(from)},${this.add(`VECTOR('',${this.direction(d.map((value) => value / length) as unknown as Place)},1.)`)})`);
    return this.add(`EDGE_CURVE('',${a},${b},${line},.T.)`);
  }

  private loop(sides: readonly Side[]): string {
    // An edge has one direction of its own; the flag tells whether this loop runs along it or
    // against it.
    return this.add(`EDGE_LOOP('',(${sides.map(([edge, forward]) => this.add(`ORIENTED_EDGE('',*,*,${edge},${forward ? '.T.' : '.F.'})`)).join()}))`);
  }

  private face(surface: string, loops: readonly Side[][], sense = true): string {
    // The first loop becomes the outer bound, so callers must put the outline before any opening.
    const bounds = loops.map((sides, i) => this.add(`${i ? 'FACE_BOUND' : 'FACE_OUTER_BOUND'}('',${this.loop(sides)},.T.)`));
    return this.add(`ADVANCED_FACE('',(${bounds.join()}),${surface},${sense ? '.T.' : '.F.'})`);
  }

  /// A solid between two heights. Every edge is made once and used by the two faces that meet in it.
  solid({ name, loops, rounds, z0, z1 }: Solid): string {
    const faces: string[] = [];
    const [top, bottom]: [Side[][], Side[][]] = [[], []];
    loops.forEach((points, n) => {
      // With the outline anticlockwise and openings clockwise, the material lies to the left of
      // every side, and one formula serves all walls.
      const loop = n ? clockwise(points) : anticlockwise(points);
      const next = (i: number) => (i + 1) % loop.length;
      const at = (i: number, z: number): Place => [...loop[i], z];
      const [low, high] = [z0, z1].map((z) => loop.map((_, i) => this.vertex(at(i, z))));
      // Edge i runs from corner i to the next one, the last back to corner 0, in both rings. The
      // walls and the two flat faces rely on this shared direction.
      const [under, over] = [[low, z0] as const, [high, z1] as const].map(([ring, z]) => loop.map((_, i) => this.edge(ring[i], ring[next(i)], at(i, z), at(next(i), z))));
      const up = loop.map((_, i) => this.edge(low[i], high[i], at(i, z0), at(i, z1)));
      loop.forEach(([x, y], i) => {
        const [tx, ty] = loop[next(i)];
        const length = distance([x, y], [tx, ty]);
        const [dx, dy] = [(tx - x) / length, (ty - y) / length];
        // The normal is the side's direction turned right, away from the material: a side along
        // +x, the lower one of an anticlockwise outline, gets (0, −1, 0).
        const plane = this.add(`PLANE('',${this.placement([x, y, z0], [dy, -dx, 0], [dx, dy, 0])})`);
        // The wall goes along the bottom, up at the next corner, back along the top and down. Its
        // neighbour uses the same upright edge the other way.
        faces.push(this.face(plane, [[[under[i], true], [up[next(i)], true], [over[i], false], [up[i], false]]]));
      });
      top.push(over.map((edge): Side => [edge, true]));
      // Both the order and the flags are reversed; flipping the flags alone would leave the sides
      // unconnected from end to start.
      bottom.push(under.toReversed().map((edge): Side => [edge, false]));
    });
    for (const { x, y, r } of rounds) {
      // One vertex per circle is both its start and its end, and the seam joins the two, so the
      // wall can be bounded by a single loop.
      const [low, high] = [z0, z1].map((z) => this.vertex([x + r, y, z]));
      const circle = (vertex: string, z: number) => this.add(`EDGE_CURVE('',${vertex},${vertex},${this.add(`CIRCLE('',${this.placement([x, y, z], [0, 0, 1], [1, 0, 0])},${stepNumber(r)})`)},.T.)`);
      const [under, over] = [circle(low, z0), circle(high, z1)];
      const seam = this.edge(low, high, [x + r, y, z0], [x + r, y, z1]);
      const wall = this.add(`CYLINDRICAL_SURFACE('',${this.placement([x, y, z0], [0, 0, 1], [1, 0, 0])},${stepNumber(r)})`);
      // the wall looks towards the hole's axis, against its surface
      faces.push(this.face(wall, [[[under, false], [seam, true], [over, true], [seam, false]]], false));
      // The circle runs anticlockwise seen from above, so as a hole in the top face it is taken
      // backwards, and forwards in the bottom face, which is seen from below.
      top.push([[over, false]]);
      bottom.push([[under, true]]);
    }
    // The flat faces come last, when every loop and hole has added its bound.
    faces.push(this.face(this.add(`PLANE('',${this.placement([0, 0, z1], [0, 0, 1], [1, 0, 0])})`), top));
    faces.push(this.face(this.add(`PLANE('',${this.placement([0, 0, z0], [0, 0, -1], [1, 0, 0])})`), bottom));
    return this.add(`MANIFOLD_SOLID_BREP(${stepString(name)},${this.add(`CLOSED_SHELL('',(${faces.join()}))`)})`);
  }
}
