/*
 * Runs the tones module against a fake audio output and a fake clock, so that hours of work cost
 * no real time. Each test plays a tone or times a job, lets the clock run, and then reads the
 * counts that the fake class keeps in its static fields. Those fields and the module's single
 * output outlast a test, so both start afresh before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest';

/// An audio output that notes when a tone begins.
class Output {
  static made = 0;
  static resumeTakes = 0; // ms
  static heard: number[] = [];
  /**
   * `resume` leaves this as it is, so each tone has to go through the wait for sound.
   */
  state = 'suspended';
  currentTime = 0;
  destination = {};
  constructor() {
    Output.made++;
  }
  async resume() {
    await new Promise((done) => setTimeout(done, Output.resumeTakes));
  }
  private node() {
    const param = { setValueAtTime() {}, linearRampToValueAtTime() {} };
    // `connect` hands back its argument because the code under test chains one call onto another.
    const node = { gain: param, frequency: param, connect: (next: unknown) => next, disconnect() {}, start: (at: number) => Output.heard.push(at), stop() {} };
    return node;
  }
  createOscillator = () => this.node();
  createGain = () => this.node();
}

let tones: typeof import('./tones');
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  vi.stubGlobal('AudioContext', Output);
  // Without this the import below would return the same module, still holding the output of the
  // test before.
  vi.resetModules();
  Object.assign(Output, { made: 0, resumeTakes: 0, heard: [] });
  tones = await import('./tones');
});

/**
 * The async form also lets promises settle between timers, which the awaited `resume` needs.
 */
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('a tone is dropped when sound is allowed too late', async () => {
  Output.resumeTakes = 1200;
  void tones.playTone('done');
  await wait(2000);
  expect(Output.heard).toHaveLength(0);
  Output.resumeTakes = 900;
  void tones.playTone('done');
  await wait(2000);
  // Waiting 900 ms stays within the limit of 1000; the note then starts at 0 + 0.02 s.
  expect(Output.heard).toEqual([0.02]);
});

test.each([
  ['long work that succeeded', {}, 20_000, 'done', 1],
  ['long work that failed', {}, 20_000, 'failed', 1],
  ['work that the person cancelled', {}, 20_000, 'cancelled', 0],
  ['work that was watched', {}, 500, 'done', 0],
] as const)('%s', async (_, options, taken, outcome, heard) => {
  const job = tones.soundJob(options);
  await wait(taken);
  job.end(outcome);
  // The second call must add no second tone.
  job.end(outcome);
  await wait(100);
  expect(Output.heard).toHaveLength(heard);
});

test.each([
  [{ sound: false }, 9000, 0],
  [{ wanted: false }, 9000, 0],
  [{}, 500, 0],
  [{}, 3000, 1],
])('the output is woken only for work that may end with a tone: %j after %i ms', async (options, taken, made) => {
  const job = tones.soundJob(options);
  await wait(taken);
  expect(Output.made).toBe(made);
  job.end('cancelled');
  // Outlasts the 2000 ms wake timer, so a job ended at 500 ms shows that its timer was cleared.
  await wait(9000);
  expect(Output.made).toBe(made);
});

test('a machine without sound is silent', async () => {
  vi.stubGlobal('AudioContext', undefined);
  await expect(tones.playTone('done')).resolves.toBeUndefined();
  // Every object inherits this name, so only a lookup of own entries finds no tone here.
  await expect(tones.playTone('constructor')).resolves.toBeUndefined();
});
