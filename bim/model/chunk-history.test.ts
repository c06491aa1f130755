/*
 * Checks that a plain state can be cut into chunk texts and put back, and that steps, rollback and
 * autosave all work from the same table of texts. The tests edit one state object in place and
 * hand that same object to the history, which compares it with the last commit. Expected values
 * come from a newly built document or from JSON saved before the edit, since the live object keeps
 * changing.
 */
import { describe, expect, test } from 'vitest';
import { ChunkHistory, eachChunk, join } from './chunk-history';

const spec = { lists: { walls: 'id' } };
const document = () => ({ name: 'House', walls: [{ id: 'w1', x: 1 }, { id: 'w2', x: 2 }] as { id: string; x: number }[], scale: 50 }) as Record<string, unknown> & {
  walls: { id: string; x: number }[];
};

/**
 * The reset makes the starting state the baseline. Without it the table would be empty and the
 * first commit would record the whole document as a step.
 */
function started(options = {}) {
  const state = document();
  const history = new ChunkHistory({ spec, ...options });
  history.reset(state);
  return { state, history };
}

test('a state joins back from its chunks, and moving a record changes only the order', () => {
  const { state, history } = started();
  const table = new Map<string, string>();
  eachChunk(state, spec, (key, text) => table.set(key, text));
  expect(join(table, spec)).toEqual(state);
  state.walls.reverse();
  // The record texts are the same as before. Only the id list changes, from ["w1","w2"] to
  // ["w2","w1"].
  expect([...history.diff(state).set.keys()]).toEqual(['o:walls']);
});

test('undo and redo bring back every state, members, order and removed records too', () => {
  const { state, history } = started();
  // Compared as text because toEqual ignores the order of members, which undo has to bring back as
  // well.
  const states = [JSON.stringify(state)];
  const edits: (() => void)[] = [
    () => state.walls.push({ id: 'w3', x: 3 }),
    () => (state.walls[0].x = 9),
    () => state.walls.splice(1, 1),
    () => delete state.scale,
    () => (state.note = 'x'),
    () => (state.walls = []),
  ];
  for (const edit of edits) {
    edit();
    expect(history.commit(state, 'edit')).toBeDefined();
    states.push(JSON.stringify(state));
  }
  for (const before of states.slice(0, -1).reverse()) {
    history.undo(state);
    expect(JSON.stringify(state)).toBe(before);
  }
  for (const after of states.slice(1)) {
    history.redo(state);
    expect(JSON.stringify(state)).toBe(after);
    // False means that the state and the table agree after the redo, so nothing was left to put
    // back.
    expect(history.rollback(state)).toBe(false);
  }
});

test('an unchanged state is no step and leaves the redo list alone', () => {
  const { state, history } = started();
  state.name = 'Shed';
  history.commit(state, 'rename');
  history.undo(state);
  expect(history.commit(state, 'nothing')).toBeUndefined();
  expect(history.redo(state)?.label).toBe('rename');
  expect(state.name).toBe('Shed');
});

test('a hint that misses a change is refused when verified', () => {
  const { state, history } = started();
  state.name = 'Shed';
  state.walls[1].x = 5;
  // The refusal comes before the table takes the new texts, so the second commit still finds both
  // changes.
  expect(() => history.commit(state, 'both', { keys: ['k:name'], verify: true })).toThrow('history hint missed e:walls:w2 (both)');
  expect(history.commit(state, 'both', { keys: ['k:name', 'e:walls:w2'], verify: true })).toBeDefined();
});

// The first undo text of a chunk is kept while its redo text is replaced: w1 goes back to x 1, not
// 5, and forward to 6. The name, new in the second edit, joins the step with "House" as its undo
// text.
test('amending keeps the first state and the last', () => {
  const { state, history } = started();
  state.walls[0].x = 5;
  history.commit(state, 'drag');
  state.walls[0].x = 6;
  state.name = 'Shed';
  history.amend(state);
  expect(history.undoStack).toHaveLength(1);
  history.undo(state);
  expect(state).toEqual(document());
  history.redo(state);
  expect(state).toMatchObject({ name: 'Shed', walls: [{ x: 6 }, { x: 2 }] });
});

test('a half-way edit is put back in place', () => {
  const { state, history } = started();
  const [first] = state.walls;
  state.walls.pop();
  state.stray = 1;
  expect(history.rollback(state)).toBe(true);
  expect(state).toEqual(document());
  // Identity, not equality: w1 did not change, so rollback must keep the object that callers may
  // hold and parse only w2 anew.
  expect(state.walls[0]).toBe(first);
});

test('old steps are dropped by number, and by size down to the least number', () => {
  const { state, history } = started({ limit: 4 });
  for (let i = 0; i < 6; i++) {
    state.scale = i;
    history.commit(state, String(i));
  }
  expect(history.undoStack.map((step) => step.label)).toEqual(['2', '3', '4', '5']);
  // One step here is over 100 characters, far above the 10 allowed, so only minSteps keeps the
  // last two.
  const large = started({ maxBytes: 10, minSteps: 2 });
  for (let i = 0; i < 6; i++) {
    large.state.note = 'x'.repeat(100) + i;
    large.history.commit(large.state, String(i));
  }
  expect(large.history.undoStack.map((step) => step.label)).toEqual(['4', '5']);
});

describe('autosave', () => {
  test('the first write is whole, and a chunk changed during a write stays dirty', () => {
    const { state, history } = started();
    history.setExtra('x:picture', 'png');
    const base = history.takeDirty();
    expect(base?.set.map(([key]) => key)).toEqual(['keys', 'k:name', 'o:walls', 'e:walls:w1', 'e:walls:w2', 'k:scale', 'x:picture']);
    base?.commit();
    expect(history.takeDirty()).toBeUndefined();
    state.name = 'A';
    state.scale = 1;
    history.commit(state, 'a');
    const write = history.takeDirty();
    state.name = 'B';
    history.commit(state, 'b');
    write?.commit();
    // The write took the name at an earlier revision than the change to "B", so its commit clears
    // the scale but leaves the name dirty.
    expect(history.takeDirty()?.set).toEqual([['k:name', '"B"']]);
  });

  test('extras are counted and stay out of steps', () => {
    const { state, history } = started();
    expect([history.setExtra('x:a', '1'), history.setExtra('x:a', '1'), history.extras]).toEqual([true, false, 1]);
    expect(history.commit(state, 'nothing')).toBeUndefined();
    expect([history.setExtra('x:a'), history.setExtra('x:a'), history.extras]).toEqual([true, false, 0]);
    expect(() => history.setExtra('a', '1')).toThrow('x:');
  });
});
