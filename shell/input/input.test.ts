/*
 * Checks how wheel steps are told apart and how the mouse settings decide on buttons and zoom. The
 * table feeds made-up steps to a detector and compares the answer after each. The other tests use
 * the profile module, whose settings outlive a test, so a change has to be undone.
 */
import { expect, test } from 'vitest';
import { PadDetector, type WheelStep } from './pad-detector';
import { action3d, changeInput, cleanInput, DEFAULT_INPUT, panButton, resetInput, wheelFactor } from './profile';

const step = (timeStamp: number, deltaX: number, deltaY: number, more: Partial<WheelStep> = {}): WheelStep => ({
  deltaX,
  deltaY,
  deltaMode: 0,
  ctrlKey: false,
  timeStamp,
  ...more,
});

test.each<[string, WheelStep[], boolean[]]>([
  ['a wheel of one notch', [step(0, 0, 100, { wheelDeltaY: -120 })], [false]],
  ['a wheel that counts lines', [step(0, 0, 3, { deltaMode: 1 })], [false]],
  ['a wheel turned sideways by Shift', [step(0, 100, 0, { wheelDeltaX: -120 })], [false]],
  ['a swipe', [step(0, 0, 2, { wheelDeltaY: -6 }), step(16, 1, 9, { wheelDeltaX: -3, wheelDeltaY: -27 })], [true, true]],
  ['a swipe whose speed passes that of a notch', [step(0, 0, 4, { wheelDeltaY: -12 }), step(16, 0, 100, { wheelDeltaY: -120 })], [true, true]],
  ['a swipe that only its second step shows', [step(0, 0, 100, { wheelDeltaY: -120 }), step(16, 7, 90)], [false, true]],
  ['a pinch', [step(0, 0, 2, { ctrlKey: true })], [false]],
  ['a wheel after a swipe', [step(0, 3, 3), step(900, 0, 100, { wheelDeltaY: -120 })], [true, false]],
  ['a swipe in a browser without notches', [step(0, 0, 6)], [true]],
])('%s', (_, steps, swipes) => {
  // The detector remembers its last run, so each case gets its own. After a swipe, a gap of 900 ms
  // exceeds the 180 of one run and the notch is judged afresh.
  const detector = new PadDetector();
  expect(steps.map((each) => detector.isSwipe(each))).toEqual(swipes);
});

test('the buttons of a 3D view follow the settings', () => {
  const actions = () => [0, 1, 2].map((button) => action3d({ button }));
  expect(actions()).toEqual(['turn', 'pan', 'pan']);
  expect(action3d({ button: 0, shiftKey: true })).toBe('pan');
  expect(action3d({ button: 1, shiftKey: true })).toBe('turn');

  // With both on the right button, `turn` is looked at first: right turns, middle still pans. The
  // factor is 1.15 ** 2.
  changeInput({ turn: 'right', pan: 'right', speed: 2 });
  expect(actions()).toEqual([null, 'pan', 'turn']);
  expect(panButton()).toBe(2);
  expect(wheelFactor()).toBeCloseTo(1.3225);
  resetInput();
});

test('stored settings are cleaned field by field', () => {
  // Left can't pan, 40 exceeds the limit of 2 and 'yes' is no boolean, so these three take their
  // defaults.
  expect(cleanInput({ turn: 'middle', pan: 'left', speed: 40, dragPicks: 'yes' })).toEqual({ ...DEFAULT_INPUT, turn: 'middle' });
  expect(cleanInput('nonsense')).toEqual(DEFAULT_INPUT);
});
