/// The tools with a stand-in for the page: what a person clicks, drags and types, and what the model is then.

import { beforeEach, expect, test } from 'vitest';
import { Camera } from '../../shell/view/camera';
import { addPolygon } from '../geometry/regions';
import type { Item } from '../geometry/selection';
import { pushPull, solidInfo } from '../geometry/surface';
import { scaling, type Vec3 } from '../geometry/vec';
import { Model } from '../model/model';
import { PickScene } from '../view/scene';
import { makeTool } from './all';
import { Tools } from './controller';
import type { Overlay, ToolHost } from './tool';

let model: Model;
let tools: Tools;
let sel: Item[];
let path: number[];
let overlay: Overlay | null;
let said: string;
/**
 * Moves on by a second with every pointer event that at() makes, which keeps separate clicks from
 * counting as a double click. Tests that want one set the times themselves, 100 ms apart.
 */
let time = 0;

// Model, tools and the host's variables are made anew for each test, so that no selection, open
// group or message carries over.
beforeEach(() => {
  model = new Model();
  [sel, path, overlay, said] = [[], [], null, ''];
  const cam = new Camera();
  // The eye stands in front of the box and to its right, above it: the faces at y = 0, x = 4 and
  // the top are in sight. Clicks on other sides would land on what covers them.
  cam.set({ eye: [16, -20, 14], target: [2, 2, 1], fov: 35, persp: true });
  const host: ToolHost = {
    model,
    cam,
    // Made anew on each call, so a pick meets the model as the last edit left it.
    scene: () => new PickScene(model),
    // A getter, because tests and setSel replace the array; a plain property would keep the one
    // from the start. The same goes for path.
    get sel() {
      return sel;
    },
    setSel: (items) => (sel = items),
    get path() {
      return path;
    },
    setPath: (next) => (path = next),
    units: 'mm',
    overlay: (next) => (overlay = next),
    vcb: () => {},
    tip: () => {},
    askText: async () => 'Oak',
    // Keeps just the last message, which is what the tests compare.
    print: (text) => (said = text),
    changed: () => {},
    toolSet: () => {},
  };
  tools = new Tools(host, makeTool);
});

/**
 * Turns a point of the world into the pixel where the camera shows it, so tests can speak in
 * metres. The point must be one that the camera can project. What the tools get is the pixel, and
 * they have to find the depth again.
 */
const at = (p: Vec3, keys: { shift?: boolean; ctrl?: boolean; alt?: boolean } = {}) => {
  const on = tools.host.cam.project(p)!;
  return { x: on[0], y: on[1], time: (time += 1000), shift: false, ctrl: false, alt: false, ...keys };
};
const move = (p: Vec3, keys = {}) => tools.move({ ...at(p, keys), dragging: false });
/**
 * Moves there first, as a real pointer does, so that the tool has seen the place before the press.
 * Press and release share one event, with the same pixel and time.
 */
const click = (p: Vec3, keys = {}) => {
  move(p, keys);
  const there = at(p, keys);
  tools.down(there);
  tools.up(there);
};
const drag = (p: Vec3, q: Vec3, keys = {}) => {
  move(p, keys);
  tools.down(at(p, keys));
  tools.move({ ...at(q, keys), dragging: true });
  tools.up(at(q, keys));
};
/**
 * Volume in cubic metres, rounded to six decimals so that sums such as 3.87 can be compared
 * exactly. A surface with a gap gives 'open' instead of a number.
 */
const solid = (def = model.root) => {
  const { closed, volume } = solidInfo(def);
  return closed ? Math.round(volume! * 1e6) / 1e6 : 'open';
};
/// A box of 4 × 3 × 2.5 m at the origin.
const box = () =>
  model.change('box', ({ root }) => {
    // The rectangle is the one face in the root, so the first key finds it. Pushed up by 2.5 it
    // gives 8 corners, 6 faces and a volume of 30, on which the numbers in the tests rest.
    addPolygon(root, [[0, 0, 0], [4, 0, 0], [4, 3, 0], [0, 3, 0]], [0, 0, 1]);
    pushPull(root, [...root.faces.keys()][0], 2.5);
  });

test('undo takes back what is under way, and no step before it', () => {
  box();
  const corners = () => model.root.verts.size;
  tools.set('line');
  for (const x of [6, 7, 8]) click([x, 0, 0]);
  // The box has 8 corners and the line adds those at x = 6, 7 and 8, which makes 11; one step back
  // leaves 10.
  expect([tools.back(), corners()]).toEqual([true, 10]);
  click([7, 2, 0]); // goes on from the corner before
  expect(corners()).toBe(11);
  // Two lines and their start are still under way. Three steps back clear them, and the fourth
  // returns false and leaves the box alone.
  for (let i = 0; i < 3; i++) tools.back();
  expect([tools.back(), corners(), solid()]).toEqual([false, 8, 30]);
  tools.set('push');
  click([2, 1, 2.5]);
  move([2, 1, 3]);
  // The first call ends the push that is under way. The second finds nothing and must not undo the
  // box, so the volume stays 30.
  expect([tools.back(), tools.back(), solid()]).toEqual([true, false, 30]);
});

test('a length typed before the pointer moved goes along the axis that is held', () => {
  box();
  tools.set('line');
  click([6, 0, 0]);
  // The pointer is still on the start and no axis is held, so the length has no direction: it is
  // refused with a message.
  expect([tools.value('1m'), said]).toEqual([false, expect.stringContaining('where it goes')]);
  tools.key('ArrowUp');
  // The up arrow holds the vertical, so the line ends at [6, 0, 3]. Together with the box that
  // gives a highest corner of [6, 3, 3].
  expect([tools.value('3m'), model.box()!.max.map(Math.round)]).toEqual([true, [6, 3, 3]]);
});

test('a rectangle and a push take typed sizes, also after the click', () => {
  tools.set('rect');
  click([0, 0, 0]);
  click([2, 1, 0]);
  expect(tools.value('4m;3m')).toBe(true);
  // one length is that of the first side
  expect([tools.value('5m'), model.box()!.max]).toEqual([true, [5, 3, 0]]);
  // Sizes typed one after the other redo the same step: three values, yet one entry to undo.
  expect([tools.value('4m'), model.undoStack.length]).toEqual([true, 1]);
  tools.set('push');
  click([2, 1, 0]);
  move([2, 1, 1]);
  // 4 × 3 × 2.4 is 28.8. The next value replaces this height and isn't added to it: 4 × 3 × 0.3 is
  // 3.6.
  expect([tools.value('2400mm'), solid()]).toEqual([true, 28.8]);
  expect([tools.value('300mm'), solid()]).toEqual([true, 3.6]);
  expect(model.undoStack).toHaveLength(2);
  // once more on another face, by a double click
  click([4, 1.5, 0.15]);
  // Drops the push that the click began, so that the double click below starts from rest.
  tools.escape();
  const side = at([4, 1.5, 0.15]);
  for (const more of [0, 100]) {
    tools.down({ ...side, time: side.time + more });
    tools.up({ ...side, time: side.time + more });
  }
  // The double click repeats the last distance of 0.3 m on the side of 3 × 0.3 m: 3.6 + 0.27.
  expect(solid()).toBe(3.87);
  click([9, 9, 0]);
  expect(said).toContain('works on a face');
  // The group isn't opened, as path stays empty. Its faces are seen but out of reach, which gets
  // other words than a click on nothing.
  model.change('group', (m) => m.group(m.root, [...m.root.faces.keys()].map((id) => ({ t: 'f', id })), 'group'));
  click([2, 1.5, 0.3]);
  expect(said).toContain('lies in a group');
});

test('a rectangle that begins on the edge between two faces lies on the one that the pointer goes to', () => {
  box();
  tools.set('rect');
  // Each start lies on an edge of the front wall, the second on the one that it shares with the
  // top. Where the pointer goes next decides the plane: up the wall first, then across the top.
  for (const [from, over] of [[[1, 0, 0], [2.5, 0, 1]], [[1, 0, 2.5], [2.5, 1, 2.5]]] as const) {
    click(from);
    move(over);
    tools.value('1m;1m');
  }
  const corners = [...model.root.verts.values()].map((p) => p.map((value) => Math.round(value * 1e6) / 1e6));
  expect(corners).toEqual(expect.arrayContaining([[2, 0, 1], [2, 1, 2.5]]));
  // Both squares lie flat in their faces, so the volume stays 30 while each splits off one face: 6
  // + 2.
  expect([solid(), model.root.faces.size]).toEqual([30, 8]);
});

test('lines close to a face; an axis can be held, and the pointer finds ends and middles', () => {
  tools.set('line');
  click([0, 0, 0]);
  move([2, 0.01, 0]);
  expect(overlay?.snap?.kind).toBe('axis-x');
  tools.value('3m');
  tools.key('ArrowLeft');
  // The pointer is 0.4 m beside the line through [3, 0, 0], yet the held axis still decides where
  // the point goes.
  move([3.4, 1, 0]);
  expect(overlay?.snap).toMatchObject({ kind: 'axis-y' });
  tools.value('2m');
  expect(model.root.verts.size).toBe(3);
  click([0, 2, 0]);
  // Back on the first point, the outline closes: a face appears, and the tool is done with this
  // line.
  click([0, 0, 0]);
  expect([model.root.faces.size, tools.tool.busy]).toEqual([1, false]);
  // The middle of the first side, which runs from 0 to 3.
  move([1.5, 0, 0]);
  expect(overlay?.snap?.kind).toBe('mid');
});

test('a moved copy becomes a row, and a moved face takes its solid along', () => {
  box();
  model.change('group', (m) => m.group(m.root, [...m.root.faces.keys()].map((id) => ({ t: 'f', id })), 'group'));
  tools.set('move');
  click([4, 0, 0], { ctrl: true });
  expect(sel).toHaveLength(1);
  click([9, 0, 0], { ctrl: true });
  expect(model.root.insts.size).toBe(2);
  expect(tools.value('3x')).toBe(true);
  // Entry 12 of the matrix is the shift along x. "3x" repeats the 5 m of the copy to 10 and 15.
  expect([...model.root.insts.values()].map(({ m }) => Math.round(m[12]))).toEqual([0, 5, 10, 15]);
  expect(tools.value('/5')).toBe(true);
  // A slash divides instead: the 5 m are split into five gaps of 1 m.
  expect([...model.root.insts.values()].map(({ m }) => Math.round(m[12]))).toEqual([0, 1, 2, 3, 4, 5]);
  expect(tools.value('9m')).toBe(true);
  expect([...model.root.insts.values()].map(({ m }) => Math.round(m[12]))).toEqual([0, 9]);
  // Box, group and copy. The row, the division and the new length each took the place of the
  // copy's step.
  expect(model.undoStack).toHaveLength(3);
});

test('a face that is moved stretches what hangs on it; a turn and a factor are typed', () => {
  box();
  tools.set('move');
  click([2, 1.5, 2.5]);
  tools.key('ArrowUp');
  move([2, 1.5, 3.2]);
  tools.value('500mm');
  // The top rises from 2.5 to 3 and the walls stretch with it: 4 × 3 × 3.
  expect(solid()).toBe(36);
  sel = [...model.root.faces.keys()].map((id) => ({ t: 'f', id }));
  tools.set('rotate');
  tools.key('ArrowUp');
  click([0, 0, 3]);
  click([4, 0, 3]);
  move([3, 2, 3]);
  // A quarter turn about the vertical through the origin takes [x, y] to [-y, x]. The depth of 3 m
  // then lies along x, from -3 to 0.
  expect(tools.value('90')).toBe(true);
  const xs = [...model.root.verts.values()].map((p) => Math.round(p[0]));
  expect([Math.min(...xs), Math.max(...xs), solid()]).toEqual([-3, 0, 36]);
  tools.set('scale');
  // The middle of the turned box's top, which now spans x from -3 to 0 and y from 0 to 4. Pulled
  // up by a factor of 2, it doubles the height alone: 36 becomes 72.
  const middle: Vec3 = [-1.5, 2, 3];
  click(middle);
  move([-1.5, 2, 4]);
  expect(tools.value('2')).toBe(true);
  expect(solid()).toBe(72);
});

test('offset, eraser, paint and tape', () => {
  box();
  tools.set('offset');
  click([2, 1.5, 2.5]);
  move([2, 0.5, 2.5]);
  expect(tools.value('500mm')).toBe(true);
  // The inner outline of 3 × 2 m splits the top in two: 6 + 1.
  expect(model.root.faces.size).toBe(7);
  tools.set('push');
  click([2, 1.5, 2.5]);
  // Moving down before the value is typed makes the 1 m go into the box, so 3 × 2 × 1 is taken
  // out.
  move([2, 1.5, 2.2]);
  tools.value('1m');
  expect(solid()).toBe(30 - 3 * 2);
  tools.set('paint');
  click([4, 1.5, 1]);
  expect([...model.root.faces.values()].filter(({ color }) => color)).toHaveLength(1);
  tools.set('erase');
  click([4, 0, 1.2]);
  // The pit brought a floor and four walls in place of the inner face, so there were 11. An
  // upright edge takes the two faces that meet at it along.
  expect(model.root.faces.size).toBe(9);
  tools.set('tape');
  click([2, 0, 0]);
  move([2, -1, 0]);
  tools.value('750mm');
  expect([...model.guides.values()][0].p.map((value) => Math.round(value * 1000) / 1000)).toEqual([2, -0.75, 0]);
});

test('a push in a group that is stretched goes as far as it says', () => {
  box();
  const group = model.change('group', (m) => m.group(m.root, [...m.root.faces.keys()].map((id) => ({ t: 'f', id })), 'group'));
  // Twice as wide along x, so the face at x = 4 of the definition stands at 8 in the world.
  model.change('stretch', ({ root }) => (root.insts.get(group.id)!.m = scaling([2, 1, 1])));
  path = [group.id];
  tools.set('push');
  click([8, 1.5, 1]);
  move([9, 1.5, 1]);
  tools.value('1m');
  // The typed metre counts in the world. Taken in the group's own measure it would come out as 2
  // m, and the face would be at 10.
  expect(model.bbox()!.max[0]).toBeCloseTo(9);
});

test('a click selects, a box takes what it holds or touches, and a double click opens a group', () => {
  box();
  click([2, 1.5, 2.5]);
  expect(sel.map(({ t }) => t)).toEqual(['f']);
  click([4, 0, 1], { shift: true });
  expect(sel.map(({ t }) => t)).toEqual(['f', 'e']);
  drag([-3, -3, 0], [6, 6, 4]);
  const whole = sel.length;
  // A small box, drawn leftwards on the screen over the wall at x = 4, has to take less than the
  // one around everything.
  drag([6, 1.5, 1], [3.9, 1.5, 1]);
  expect(sel.length).toBeLessThan(whole);
  tools.set('circle');
  click([2, 1.5, 2.5]);
  tools.value('500mm');
  tools.set('select');
  click([2.5, 1.5, 2.5]);
  // A click on one edge of the circle takes its whole outline of 24 edges.
  expect(sel).toHaveLength(24);
  sel = [...model.root.faces.keys()].map((id) => ({ t: 'f', id }));
  model.change('group', (m) => m.group(m.root, sel, 'group'));
  const there = at([2, 0.3, 2.5]);
  for (const more of [0, 100]) {
    tools.down({ ...there, time: there.time + more });
    tools.up({ ...there, time: there.time + more });
  }
  expect(path).toHaveLength(1);
});

test('a dimension’s line and words are dragged away, and back by undo', async () => {
  box();
  tools.set('dim');
  click([2, 0, 0]);
  click([2, -1, 0]);
  tools.set('text');
  click([4, 3, 2.5]);
  click([5, 3, 3.5]);
  // The words come from a promise, so the text is added after the click has returned. These two
  // turns of the queue let it arrive.
  await Promise.resolve();
  await Promise.resolve();
  // The "|| 0" turns -0 into 0, which toEqual would tell apart.
  const offs = () => [...model.dims.values()].map(({ off }) => off.map((value) => Math.round(value * 10) / 10 || 0));
  const before = offs();
  tools.set('select');
  for (const [i, { from, to }] of [...model.dims.values()].map((dim) => model.dimLine(dim)).entries()) {
    const off = [...model.dims.values()][i].off;
    // The first is a dimension along x, with its words in the middle of the line; the second is a
    // text, with its words at the start.
    const words: Vec3 = i ? from : [(from[0] + to[0]) / 2, from[1], from[2]];
    drag(words, [words[0] + off[0], words[1] + off[1], words[2] + off[2]]);
    expect(sel).toMatchObject([{ t: 'd' }]);
  }
  // Each is dragged by its own offset once more, so the offset should double. The margin allows
  // for the rounding to 0.1 in offs().
  expect(offs().map((off, i) => off.map((value, axis) => Math.abs(value - 2 * before[i][axis]) < 0.15))).toEqual([[true, true, true], [true, true, true]]);
  model.undo();
  model.undo();
  expect(offs()).toEqual(before);
});

test('dimensions follow their corners, and a section cuts what the pointer can reach', () => {
  box();
  tools.set('dim');
  click([2, 0, 0]);
  click([2, -1, 0]);
  const [dim] = model.dims.values();
  expect(model.dimLine(dim).length).toBeCloseTo(4);
  tools.set('push');
  click([4, 1.5, 1]);
  move([5, 1.5, 1]);
  tools.value('1m');
  // Read from the model again after the push, and 1 m longer than before, since the ends go with
  // the corners.
  expect(model.dimLine([...model.dims.values()][0]).length).toBeCloseTo(5);
  tools.set('section');
  click([3, 1.5, 2.5]);
  click([3, 1.5, 1.5]);
  expect(model.section!.p[2]).toBeLessThan(2);
  tools.set('select');
  click([1, 1.5, 2.5]);
  // The top at z = 2.5 is cut away, so a click where it was may hit something behind but not a
  // face with all its corners at that height.
  expect(sel.some(({ id }) => model.root.faces.has(id) && [...model.root.faces.get(id)!.loops[0]].every((v) => model.root.verts.get(v)![2] === 2.5))).toBe(false);
});

test('the section box turns about its middle, by hand and by a typed angle', () => {
  box();
  tools.set('box');
  click([2, 1.5, 1]);
  const { max } = model.sectionBox!;
  // From behind the middle [2, 1.5] to the same distance on its right: a quarter turn clockwise
  // seen from above, hence -0.5 of π.
  drag([2, max[1], max[2]], [2 + max[1] - 1.5, 1.5, max[2]]);
  expect([model.sectionBox!.turn! / Math.PI, model.undoStack.length]).toEqual([-0.5, 3]);
  const scene = () => new PickScene(model);
  // a long side lies along y now
  expect([scene().keeps([2, 3.4, 1]), scene().keeps([3.9, 1.5, 1])]).toEqual([true, false]);
  // A typed angle replaces the dragged one. Added to it, 90 would have brought the box back to 0.
  tools.value('90');
  expect(model.sectionBox!.turn).toBeCloseTo(Math.PI / 2);
  tools.value('0');
  expect([scene().keeps([2, 3.4, 1]), scene().keeps([3.9, 1.5, 1])]).toEqual([false, true]);
  // The turn is kept beside the corners, so max reads the same after turning there and back.
  expect(model.sectionBox!.max.map((value, i) => Math.abs(value - max[i]) < 1e-9)).toEqual([true, true, true]);
});

test('with contact on, what moves or is pulled stops at what stands in its way', () => {
  box();
  model.change('wall', (m) => {
    // The wall has a definition of its own, so the root's corners and solid() still speak of the
    // box alone.
    const wall = m.newDef('group');
    addPolygon(wall, [[6, -1, 0], [6.2, -1, 0], [6.2, 5, 0], [6, 5, 0]], [0, 0, 1]);
    pushPull(wall, [...wall.faces.keys()][0], 3);
    m.root.insts.set(m.root.next++, { def: wall.id, m: scaling(1) });
  });
  tools.collide = true;
  tools.set('push');
  click([4, 1.5, 1]);
  move([4.5, 1.5, 1]);
  tools.value('9m');
  // The side starts at x = 4 and meets the wall at 6, so 2 of the 9 m are used.
  expect([model.undoStack.length, solid()]).toEqual([3, 6 * 3 * 2.5]);
  // pushed in, it still goes all the way through
  click([2, 1.5, 2.5]);
  move([2, 1.5, 2]);
  tools.value('1m');
  expect(solid()).toBe(6 * 3 * 1.5);
  // Takes back both pushes, which leaves the box 4 m wide with 2 m to go before the wall.
  model.undo();
  model.undo();
  tools.set('select');
  sel = [...model.root.faces.keys()].map((id) => ({ t: 'f', id }));
  tools.set('move');
  click([0, 0, 0]);
  move([0.5, 0, 0]);
  tools.value('5m');
  expect(model.root.verts.size && Math.max(...[...model.root.verts.values()].map(([x]) => x))).toBeCloseTo(6);
});

test('a component is placed on the faces that it may stand on, and keeps to them when it moves', () => {
  box();
  model.change('lamp', (m) => {
    const def = m.newDef('component', 'Lamp');
    addPolygon(def, [[0, 0, 0], [0.4, 0, 0], [0.4, 0.2, 0], [0, 0.2, 0]], [0, 0, 1]);
    pushPull(def, [...def.faces.keys()][0], 0.6);
    // May stand on walls only, with its back toward the wall.
    def.stands = { on: 'wall', back: 'y' };
    m.root.insts.set(m.root.next++, { def: def.id, m: [...scaling(1)].map((value, i) => (i === 12 ? 8 : value)) });
  });
  const places = () => [...model.root.insts.values()].map(({ m }) => [12, 13, 14].map((i) => Math.round(m[i] * 100) / 100));
  tools.set('place');
  click([2, 0, 1]); // the front wall: its back on y = 0, and turned to face out
  click([1.5, 1, 2.5]); // the top is no wall: upright, in its own axes
  // The click is the middle of the lamp, 0.4 wide and 0.6 high. On the front wall it is turned
  // half round, so its origin is at 2 + 0.2 and 1 - 0.3. On the top it isn't turned: 1.5 - 0.2 and
  // 1 - 0.1.
  expect(places()).toEqual([[8, 0, 0], [2.2, 0, 0.7], [1.3, 0.9, 2.5]]);
  expect(model.lastStep!.label).toBe('Place');
  tools.set('move');
  click([1.5, 1, 2.5]);
  click([4, 1.5, 1]);
  // Moved to the wall at x = 4 it turns to face along x, and its width runs along y: 1.5 + 0.2.
  expect(places()[2]).toEqual([4, 1.7, 0.7]);
});

test('a smooth curve goes through clicked points, and is bent by them again', () => {
  tools.set('curve');
  for (const p of [[0, 0, 0], [2, 1, 0], [4, 0, 0]] as Vec3[]) click(p);
  tools.key('Enter');
  const [curve] = [...model.root.splines.keys()];
  // Three points leave two gaps of 8 edges each, and finish() selects the 16.
  expect([model.root.edges.size, sel.length, model.lastStep!.label]).toEqual([16, 16, 'Curve']);
  tools.set('select');
  const there = at([4, 0, 0]);
  // One pixel beside the end, still close enough to pick the curve; the pair of presses below
  // opens it for bending.
  const twice = { ...there, x: there.x - 1 };
  for (const time of [0, 100]) {
    tools.down({ ...twice, time: there.time + time });
    tools.up({ ...twice, time: there.time + time });
  }
  expect(tools.name).toBe('curve');
  drag([4, 0, 0], [5, 3, 0]);
  // The "+ 0" turns -0 into 0. The other points stay, and so does the number of edges.
  expect(model.root.splines.get(curve)!.pts[2].map((value) => Math.round(value * 100) / 100 + 0)).toEqual([5, 3, 0]);
  expect([model.root.edges.size, model.lastStep!.label]).toEqual([16, 'Bend the curve']);
  model.undo();
  // The whole drag is one step, so a single undo brings the end back to x = 4.
  expect(model.root.splines.get(curve)!.pts[2][0]).toBeCloseTo(4);
});

test('circles get a diameter that also sets them, and edges that meet an angle', () => {
  box();
  tools.set('circle');
  click([7, 2, 0]);
  move([8, 2, 0]);
  tools.value('1m');
  tools.set('dim');
  click([8, 2, 0]);
  click([9, 2, 0]);
  const lengths = () => [...model.dims.values()].map((dim) => Math.round(model.dimLine(dim).length * 1e4) / 1e4);
  expect(lengths()).toEqual([2]);
  sel = [{ t: 'd', id: [...model.dims.keys()][0] }];
  tools.set('select');
  // With the dimension selected, a typed length changes the circle that it measures, from a
  // diameter of 2 to one of 3.
  tools.value('3m');
  expect(lengths()).toEqual([3]);
  tools.set('dim');
  click([2, 0, 2.5]);
  click([4, 1.5, 2.5]);
  click([3, 1, 2.5]);
  // The front and right edges of the top meet at a right angle, and π / 2 to four digits is
  // 1.5708.
  expect(lengths()).toEqual([3, 1.5708]);
  // an edge alone is as long as it was
  click([2, 0, 0]);
  click([2, -1, 0]);
  expect(lengths()).toEqual([3, 1.5708, 4]);
  const kept = JSON.stringify(model.toJSON());
  model.load(JSON.parse(kept));
  // Saved, loaded and saved again, the model must give the same text, dimensions and angle
  // included.
  expect(JSON.stringify(model.toJSON())).toBe(kept);
});

test('with other axes, a typed rectangle lies along them', () => {
  tools.set('axes');
  // The first click is the origin and the second gives the direction of x, here at 45° to the
  // world's. The third chooses the side for y.
  click([1, 1, 0]);
  click([3, 3, 0]);
  click([0, 3, 0]);
  expect(tools.name).toBe('select');
  tools.set('rect');
  click([1, 1, 0]);
  move([1.5, 4, 0]);
  tools.value('3m;1m');
  const far = [...model.root.verts.values()].map((p) => Math.round(Math.hypot(p[0] - 1, p[1] - 1) * 1000) / 1000).sort();
  // Distances of the corners from [1, 1]: the corner itself, the sides of 1 and 3, and the
  // diagonal √10. Sorting as text gives the same order for these.
  expect(far).toEqual([0, 1, 3, 3.162]);
  // The 3 m side must follow the new x axis: a corner with equal x and y, away from the origin.
  const along = [...model.root.verts.values()].some((p) => Math.abs(p[0] - p[1]) < 1e-6 && p[0] > 1.1);
  expect(along).toBe(true);
  model.undo();
  model.undo();
  expect(model.axesM).toBeNull();
});

/**
 * Lowest and highest value along x, y and z over the root's corners, rounded to the millimetre.
 */
const reach = () => [0, 1, 2].map((i) => [Math.min, Math.max].map((pick) => Math.round(pick(...[...model.root.verts.values()].map((p) => p[i])) * 1000) / 1000));

test('a selection turns about an edge or a line through two points, and grows about a chosen point', () => {
  box();
  sel = [...model.root.faces.keys()].map((id) => ({ t: 'f', id }));
  // about the lower edge in front, as a door lies down
  tools.rotAxis = 'edge';
  tools.set('rotate');
  click([1, 0, 0]);
  click([1, 0, 2.5]);
  move([1, 1, 2.2]);
  expect(tools.value('90')).toBe(true);
  // The height of 2.5 tips over to lie along y, and the depth of 3 hangs down below the edge.
  expect(reach()).toEqual([[0, 4], [0, 2.5], [-3, 0]]);
  model.undo();
  tools.rotAxis = 'two';
  tools.set('rotate');
  click([0, 0, 0]);
  click([0, 0, 2.5]);
  click([4, 0, 0]);
  move([4, 1, 0]);
  tools.value('90');
  expect(reach()).toEqual([[-3, 0], [0, 4], [0, 2.5]]);
  model.undo();
  tools.set('scale');
  // With Ctrl the click sets the point that stays put. The corner pulled next grows all three
  // sides by 1.5: 6, 4.5 and 3.75.
  click([0, 0, 0], { ctrl: true });
  click([4, 0, 0]);
  move([5, 0, 0]);
  tools.value('1.5');
  expect(reach()).toEqual([[0, 6], [0, 4.5], [0, 3.75]]);
});

test('a selection is taken at once, follows the pointer, and leaves Select in hand', () => {
  box();
  sel = [...model.root.faces.keys()].map((id) => ({ t: 'f', id }));
  move([2, 1.5, 2.5]);
  tools.grab('rotate');
  move([2, 2, 2.5]);
  // The turn goes about the middle [2, 1.5], so x spans 2 ± 1.5 and y spans 1.5 ± 2.
  expect([tools.value('90'), tools.name, reach()]).toEqual([true, 'select', [[0.5, 3.5], [-0.5, 3.5], [0, 2.5]]]);
  move([2, 1.5, 2.5]);
  tools.grab('scale');
  expect(tools.tool.busy).toBe(true);
  tools.escape();
  // Box and turn; the scaling that Escape ended left no step.
  expect([tools.name, model.undoStack.length]).toEqual(['select', 2]);
  // a copy taken so becomes a row, also with Select in hand
  model.change('group', (m) => m.group(m.root, sel, 'group'));
  sel = [...model.root.insts.keys()].map((id) => ({ t: 'i', id }));
  move([2, 1.5, 2.5]);
  tools.grab('move');
  tools.key('Control');
  move([7, 1.5, 2.5]);
  tools.value('5m');
  // The copy is remembered beyond the tool that made it, so "3x" still works with Select in hand:
  // one group and three copies.
  expect([tools.name, tools.value('3x'), model.root.insts.size]).toEqual(['select', true, 4]);
});

test('a length typed after a dimension resizes what it measures, and a circle is cut into arcs', () => {
  box();
  tools.set('dim');
  click([2, 0, 2.5]);
  click([2, -0.5, 3]);
  expect(tools.value('5m')).toBe(true);
  // The measured edge grows from 4 to 5 and the box with it: 5 × 3 × 2.5.
  expect(solid()).toBe(37.5);
  tools.set('circle');
  click([8, 1, 0]);
  move([9, 1, 0]);
  tools.value('1m');
  tools.set('select');
  click([7, 1, 0]);
  expect([sel.length, tools.value('/3')]).toEqual([24, true]);
  // Edges without a curve, such as those of the box, give an empty list and drop out. What remains
  // is 24 edges in three arcs.
  const curves = [...model.root.edges.values()].flatMap(({ curve }) => curve ?? []);
  expect([new Set(curves).size, curves.length]).toEqual([3, 24]);
  click([7, 1, 0]);
  expect(sel).toHaveLength(8);
});

test('what a text points at is dragged elsewhere, while its words stay', () => {
  box();
  // Both ends are the same point, so this is a text and measures nothing. The offset puts its
  // words at [6, 0, 3.5].
  model.dims.set(1, { a: { p: [4, 0, 2.5] }, b: { p: [4, 0, 2.5] }, off: [2, 0, 1], text: 'Oak' });
  tools.set('select');
  drag([4, 0, 2.5], [4, 3, 2.5]);
  const dim = model.dims.get(1)!;
  // The offset has to make up for the new target, or the words would move along to y = 3. The
  // pointed end also holds on to the corner now, through v.
  expect([dim.a.p, model.dimLine(dim).from, dim.a.v !== undefined]).toEqual([[4, 3, 2.5], [6, 0, 3.5], true]);
});

test('without snapping the pointer goes where it is', () => {
  box();
  tools.set('line');
  tools.snapping = false;
  // About 3 cm from the corner [4, 0, 2.5]: near enough to be caught by it, but a plain point on
  // the top while snapping is off.
  move([3.98, 0.02, 2.5]);
  expect(overlay?.snap?.kind).toBe('face');
  tools.snapping = true;
  move([3.98, 0.02, 2.5]);
  expect(overlay?.snap?.kind).toBe('end');
});
