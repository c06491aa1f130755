/*
 * Checks door behaviour on plain numbers, without a model or a renderer. Doors are built from a
 * small plan rectangle and an eye is placed before them; doorState then moves them on in time. It
 * changes the doors it is given, so within a test the order of calls matters.
 */
import { expect, test } from 'vitest';
import { buildDoor, type DoorFacts, doorState, doorTimeline, type Eye, footprintOf, HOLD, kindOfOperation, leafMatrix, motionOf, PASS, STEP, type WalkDoor } from './walk-doors';

/// A door 1 m wide along x, with its middle at the origin.
const plan = [-0.5, -0.05, 0.5, -0.05, 0.5, 0.05, -0.5, 0.05];
const door = (facts: Partial<DoorFacts> = {}): WalkDoor =>
  buildDoor({ key: 7, op: 'SINGLE_SWING_LEFT', locked: false, axis: [1, 0], ...facts }, footprintOf(plan, facts.axis ?? [1, 0]), 0, 2.1)!;
const south: Eye = { x: 0, y: 1.6, z: 1, fx: 0, fz: -1 }; // before the door, looking at it
/**
 * Applies a leaf matrix to a plan point, leaving height out.
 */
const move = (matrix: number[], x: number, z: number) => [matrix[0] * x + matrix[8] * z + matrix[12], matrix[2] * x + matrix[10] * z + matrix[14]];

test('operation types are compared whole, in any letters', () => {
  expect(['single_swing_right', 'SLIDING_TO_LEFT', 'DOUBLE_SWING_LEFT', 'SINGLE_SWING_LEFT_X', ''].map((op) => kindOfOperation(op).kind)).toEqual(['swing', 'slide', 'double', 'fade', 'fade']);
});

test('a leaf turns about its hinge, away from whoever comes', () => {
  const swing = door();
  // One step is enough to record the side the walker came from, which motionOf needs; the opening
  // itself is passed to leafMatrix by hand.
  doorState([swing], south, STEP);
  const matrix = leafMatrix(swing, motionOf(swing), 0, 1);
  const [hingeX, hingeZ] = move(matrix, -0.5, 0);
  expect([hingeX, hingeZ]).toEqual([expect.closeTo(-0.5), expect.closeTo(0)]);
  const [, tip] = move(matrix, 0.5, 0);
  expect(tip).toBeLessThan(-0.9); // the walker stands at z = 1
  expect(leafMatrix(swing, motionOf(swing), 0, 0)).toEqual([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]);
});

test('a door that folds is shut up to half and gone beyond', () => {
  const fold = door({ op: 'FOLDING_TO_LEFT' });
  // The first matrix entry is the scale along x: 1 is untouched, near 0 is shrunk away.
  expect(leafMatrix(fold, motionOf(fold), 0, 0.5)[0]).toBe(1);
  expect(leafMatrix(fold, motionOf(fold), 0, 0.6)[0]).toBeLessThan(0.001);
});

test('a door opens for somebody who faces it on its storey, and closes some time after', () => {
  // Both doors carry their state from one walk to the next.
  const doors = [door(), door({ locked: true })];
  const walk = (eye: Eye, seconds: number) => {
    let open: number[] = [];
    for (let t = 0; t < seconds; t += STEP) open = doorState(doors, eye, STEP);
    return open;
  };
  expect(walk({ ...south, fz: 1 }, 2)).toEqual([0, 0]);
  // At 9 m the eye is far above the door's top at 2.1 m.
  expect(walk({ ...south, y: 9 }, 2)).toEqual([0, 0]);
  expect(walk(south, 2)).toEqual([1, 0]);
  const away = { ...south, z: 9 };
  expect(walk(away, HOLD * 0.8)[0]).toBe(1);
  // A single step nearby sets the time away back to zero; otherwise the two absences would add up
  // beyond HOLD.
  walk(south, STEP);
  expect(walk(away, HOLD * 0.8)[0]).toBe(1); // stepping back started the wait anew
  expect(walk(away, HOLD + 2)[0]).toBe(0);
});

test('a walk worked out ahead has a step for every moment', () => {
  // The walker comes from z = 4 at 1 m/s, so gets within NEAR (1.9 m) just after 2.1 s and leaves
  // the door time to open fully before 3 s.
  const line = doorTimeline([door(), door({ key: 8, axis: [1, 0], locked: true })], (t) => ({ ...south, z: 4 - t }), 3);
  expect(line.moving).toEqual([0]);
  expect(line.at(0, 0).open).toBe(0);
  // Times past the end give the last step.
  expect(line.at(0, 99)).toEqual(line.at(0, 3));
  expect(line.at(0, 3).open).toBeGreaterThan(PASS);
});
