/*
 * Exercises the family module end to end: expression text, reading of outside recipes, evaluation
 * at a size, plan symbols, edits, and the dragging of grips. Most tests start from recipe(), which
 * passes a small table through readFamily, so what they hold is already cleaned and has its
 * numbers turned into text. The edit tests unwrap results with done() or refusal(), and chain
 * edits by feeding the returned family into the next call. Failures are compared by message key,
 * not by wording. Expected numbers follow from the table's defaults: Width 1200, Depth 800, Height
 * 750, and Top derived as 30.
 */
import { expect, test } from 'vitest';
import {
  addBoolean, addParam, addPart, addSolid, boundsOf, cleanValue, defaultSizeName, dragHandle, dragHotspot, duplicateSolid, evaluate, evaluateFamily, formatNumber, keyProblem, literal, parse, planBounds,
  quarterTurn, readFamily, removeParam, removeSolid, renameIn, renameParam, setBulge, setHotspot, setSolidArray, sizeHandles, sizeKey, solidZ, solve1, symbolGeometry,
  type EditResult, type EvSolid, type FamilyRecipe,
} from './index';

/**
 * The names and, not and constructor are there on purpose: the first two double as operators, and
 * the last is a property that plain objects inherit.
 */
const scope = new Map([['Width', 900], ['and', 3], ['not', 0], ['constructor', 5]]);

// Several rows settle how text is read. 2 ^ 3 ^ 0 groups from the right, as 2 ^ 1 = 2, where
// grouping from the left would give 1. -2 ^ 2 is -4 because the power binds before the sign. The
// untaken branch 1 / 0 must not be evaluated, sines take degrees, and round(900 / 7, 5) goes from
// 128.57 to the nearest multiple of 5, which is 130.
test.each([
  ['1200', 1200], ['1.2m', 1200], ['120cm', 1200], ["12'", 3657.6], ['6"', 152.4], ['45°', 45], ['0.7853981633974483rad', 45],
  ['(-Width / 2) + 3 * 10mm', -420], ['2 ^ 3 ^ 0', 2], ['-2 ^ 2', -4], ['Width > 800 and not (Width > 1000)', 1], ['and + 1', 4], ['and and not', 0], ['constructor', 5],
  ['if(Width > 1000, 1 / 0, 7)', 7], ['sin(30) * 10', 5], ['floor(Width / 300)', 3], ['0.1 + 0.2 = 0.3', 1], ['round(Width / 7, 5)', 130],
])('%s is %d', (text, value) => {
  // Unit conversions carry floating-point error, so the comparison allows a tiny difference
  // instead of asking for the identical number.
  expect(evaluate(text, scope)).toBeCloseTo(value, 9);
});

// Bad text must come back as a result with ok false, not as an exception, even for 400 opening
// brackets in a row.
test.each(['', '1 +', '25mmx', '(1', 'nosuch(1)', '1 2', '#', '('.repeat(400)])('%j is no expression', (text) => {
  expect(parse(text).ok).toBe(false);
});

test('a value that is no number stops an evaluation', () => {
  // An unknown name, a division by zero and the root of a negative number all end in the same
  // message key.
  for (const text of ['Height', '1 / 0', 'sqrt(-1)']) expect(() => evaluate(text, scope)).toThrow('expr.does_not_give_number');
  // With a list of known names, parse already reports a stranger; here Width is known and Depth is
  // the one named.
  expect(parse('Width + Depth', ['Width']).error).toEqual({ key: 'expr.name', fill: { name: 'Depth' } });
});

test('names change, units and joining words stay', () => {
  // The same letters are a name when they stand alone and a unit when they follow a number, so 3in
  // has to survive.
  expect(renameIn('in + 3in', 'in', 'inner')).toBe('inner + 3in');
  expect(renameIn('25mm + mm', 'mm', 'gap')).toBe('25mm + gap');
  // The middle word is the operator because it stands between two values; the outer two are names.
  expect(renameIn('and and and', 'and', 'both')).toBe('both and both');
  // Renaming works on text that does not parse, so a half-typed formula keeps up with its
  // parameter.
  expect(renameIn('and + )', 'and', 'both')).toBe('both + )');
});

test('a field is a plain number or a formula', () => {
  expect([literal('Width / 2'), literal('900'), literal('3ft'), literal('-25.5 ')]).toEqual([null, 900, 914.4, -25.5]);
  // Writing a number and reading it back must give exactly the same number, including sizes that
  // JavaScript itself prints with an exponent.
  for (const value of [1e-7, 123456.789, -0.5, 1e21]) expect(literal(formatNumber(value))).toBe(value);
});

/**
 * The keys in more replace whole top-level entries, so a test that passes solids has to repeat the
 * table top if it still wants it. A recipe that fails to read throws with its errors, which keeps
 * a broken fixture from looking like a failed expectation.
 */
const recipe = (more: object = {}): FamilyRecipe => {
  const read = readFamily({
    format: 'orvane-family', version: 1, key: 'k1', name: 'Table', kind: 'furniture', host: 'none', base: '', ifc: { class: 'IfcFurniture' },
    params: [{ key: 'Width', kind: 'length', value: 1200 }, { key: 'Depth', kind: 'length', value: 800 }, { key: 'Height', kind: 'length', value: 750 }, { key: 'Top', kind: 'length', value: 30, formula: 'Height / 25' }],
    solids: [{ id: 's1', op: 'box', x0: '-Width / 2', y0: '0', z0: 'Height - Top', x1: 'Width / 2', y1: 'Depth', z1: 'Height', style: 'wood' }],
    booleans: [], ...more,
  });
  if (!read.ok) throw new Error(JSON.stringify(read.errors));
  return read.family;
};
const done = (result: EditResult): FamilyRecipe => {
  if (!result.ok) throw new Error(JSON.stringify(result.error));
  return result.fam;
};
/**
 * Null stands for an edit that went through, so a comparison with a key also fails when nothing
 * was refused.
 */
const refusal = (result: EditResult) => (result.ok ? null : result.error.key);

test('a recipe from outside is cleaned, and what cannot be understood is said', () => {
  // Only the first error is looked at. Each case therefore spoils one thing in a recipe that
  // otherwise reads well.
  const said = (raw: object) => readFamily({ ...recipe(), ...raw }).errors[0]?.key;
  const revolve = { id: 's1', op: 'revolve', plane: 'xz', at: '0', axis: [0, 0, 0, 1], angle: 360 };
  // Two points without an arc between them enclose no area.
  expect(said({ solids: [{ ...revolve, profile: [[0, 0], [1, 0]] }] })).toBe('fam.err.points');
  // The other parameters are kept so that the solid's names stay known and the ring is the sole
  // complaint.
  expect(said({ params: [{ key: 'Width', formula: 'Width + 1' }, ...recipe().params.slice(1)] })).toBe('fam.err.ring');
  expect(said({ params: [{ key: 'WallThickness' }] })).toBe('fam.err.param');
  // The solid still mentions Width here, but unknown names are not looked for once the structure
  // is wrong, so the missing host parameter is what gets said.
  expect(said({ host: 'wall', params: [] })).toBe('fam.err.needs');
  expect(said({ solids: [{ ...recipe().solids[0], x0: 'Nothing' }] })).toBe('fam.err.unknown');
  expect(said({ booleans: [{ id: 'b1', a: 's1', b: 's9' }] })).toBe('fam.err.boolean');
  expect(readFamily(null).ok).toBe(false);
  const bulged = recipe({ solids: [{ id: 's1', op: 'extrude', plane: 'xy', at: 0, depth: 10, profile: [[0, 0, 12], [100, 0, 0], [0, 100, 1]] }] }).solids[0];
  // A bulge of 12 is over the limit of 10 and is dropped, as is 0, while 1 stays and remains a
  // number beside the coordinates that became text.
  expect(bulged.op === 'extrude' && bulged.profile).toEqual([['0', '0'], ['100', '0'], ['0', '100', 1]]);
});

test('values are brought into their kind', () => {
  // Numbers are clamped, rounded or reset according to kind: pen 40 becomes 16 and '2.6' becomes
  // 3, while a length of 1e12 falls back to 0 instead of to a limit.
  expect([cleanValue('pen', 40), cleanValue('yesno', 7), cleanValue('length', 1e12), cleanValue('fill', 'wool'), cleanValue('material', '<b>'), cleanValue('integer', '2.6')]).toEqual([16, 1, 0, 'none', '', 3]);
  const family = recipe();
  expect(defaultSizeName(family, { Width: '900', Height: 2100, Nothing: 1 })).toBe('900 × 2100');
  // Naming a default value explicitly must give the same key as leaving it out, or one size would
  // count as two.
  expect(sizeKey(family, { Width: 1200 })).toBe(sizeKey(family, {}));
  expect(sizeKey(family, { Width: 1201 })).not.toBe(sizeKey(family, {}));
});

test('a size is numbers: formulas, copies, what is shown and what is taken away', () => {
  const family = recipe({
    solids: [
      ...recipe().solids,
      { id: 's2', op: 'box', x0: 0, y0: 0, z0: 0, x1: 50, y1: 50, z1: 100, array: { count: 'floor(Width / 400)', dx: 400 } },
      { id: 's3', op: 'box', x0: 0, y0: 0, z0: 0, x1: 20, y1: 20, z1: 100, visible: 'Depth > 900' },
      { id: 's4', op: 'box', x0: 0, y0: 0, z0: 0, x1: 10, y1: 10, z1: 10, detail: 'fine' },
    ],
    booleans: [{ id: 'b1', op: 'difference', a: 's2', b: 's3' }],
  });
  const small = evaluateFamily(family, { Width: 800 });
  expect(small.solids.get('s1')).toMatchObject({ box: [-400, 0, 720, 400, 800, 750] });
  // At Width 800 the array yields two copies of s2, which with s1 and s4 makes four. s3 is hidden
  // because Depth is 800, so nothing is cut and the copies stay plain solids.
  expect(small.roots.map(({ kind }) => kind)).toEqual(['solid', 'solid', 'solid', 'solid']);
  // Width is back at 1200, so there are three copies of s2, and with s3 now visible each becomes a
  // difference of its own.
  expect(evaluateFamily(family, { Depth: 1000 }).roots.map(({ kind }) => kind)).toEqual(['solid', 'solid', 'bool', 'bool', 'bool']);
  // The fine-only s4 drops out, leaving s1 and three copies.
  expect(evaluateFamily(family, {}, { detail: 'coarse' }).roots).toHaveLength(4);
  // floor(1000000 / 400) would ask for 2500 copies, which is refused.
  expect(evaluateFamily(family, { Width: 1e6 }).error?.key).toBe('fam.err.arraycount');
});

test('families inside each other turn, move and take values, and a ring of them is refused', () => {
  const lamp = recipe({ key: 'lamp', name: 'Lamp', params: [{ key: 'R', kind: 'length', value: 100 }], solids: [{ id: 's1', op: 'revolve', plane: 'xz', at: 0, axis: [50, 0, 50, 1], angle: 360, profile: [[50, 0], ['50 + R', 0], [50, 300]] }] });
  // R reaches the lamp as 1200 / 10 = 120 in place of its own default of 100, worked out with the
  // desk's names.
  const desk = recipe({ parts: [{ id: 'p1', family: 'lamp', at: [0, 'Depth', 'Height'], rot: 90, values: { R: 'Width / 10' } }] });
  const found = evaluateFamily(desk, {}, { family: (key) => (key === 'lamp' ? lamp : null) });
  expect(found.roots.map((root) => root.kind === 'solid' && root.id)).toEqual(['s1', 'p1/s1']);
  // its axis stood at x = 50, which a quarter turn takes to y = 50
  expect(planBounds(found.solids.get('p1/s1')!)!.map(Math.round)).toEqual([-120, 730, 120, 970]);

  // Reading refuses only a family that names itself directly; a ring through a second family shows
  // up when the lookup is followed during evaluation.
  const ring = { ...lamp, parts: [{ id: 'p1', family: 'k1', at: ['0', '0', '0'] as [string, string, string] }] };
  expect(evaluateFamily(desk, {}, { family: (key) => (key === 'lamp' ? ring : desk) }).error).toEqual({ key: 'fam.err.nestcycle', fill: { name: 'Table' } });
});

const solid = (more: object) => ({ id: 's', visible: true, style: 'solid', material: '', plane: 'xz', at: 0, ...more }) as EvSolid;

test('solids turn as they stand in space', () => {
  // A quarter turn takes y to -x, so the span from 100 to 150 becomes -150 to -100, and at is the
  // lower end of it.
  const turned = quarterTurn(solid({ op: 'extrude', at: 100, depth: 50, profile: [[0, 0], [10, 0, 1], [10, 10]] }));
  expect(turned).toMatchObject({ plane: 'yz', at: -150, profile: [[0, 0], [10, 0, 1], [10, 10]] });
  // The second turn reverses the profile's horizontal direction, so the bulge has to change sign
  // for the arc to keep its shape.
  expect(quarterTurn(turned)).toMatchObject({ plane: 'xz', at: -150, profile: [[0, 0], [-10, 0, -1], [-10, 10]] });
  // a profile turned about a horizontal axis reaches as far down as up
  const wheel = solid({ op: 'revolve', axis: [0, 0, 1, 0], angle: 360, profile: [[0, 0], [20, 0], [20, 100], [0, 100]] });
  expect(solidZ(wheel).map((z) => Math.round(z))).toEqual([-100, 100]);
  expect(planBounds(wheel)!.map((z) => Math.round(z))).toEqual([0, -100, 20, 100]);
});

test('a profile on both sides of its axis cannot be turned about it', () => {
  const at = (x: number) => evaluateFamily(recipe({ solids: [{ id: 's1', op: 'revolve', plane: 'xz', at: 0, axis: [0, 0, 0, 1], angle: 90, profile: [[x, 0], [100, 0], [100, 100]] }] })).error?.key;
  // A profile may touch its axis at 0, but one reaching from -50 to 100 crosses it.
  expect([at(0), at(-50)]).toEqual([undefined, 'fam.err.revolve']);
});

test('a plan symbol knows where the plan cuts', () => {
  const family = recipe({ symbol: { parts: [{ id: 'y1', kind: 'rect', x0: 0, y0: 0, x1: 'Width', y1: 100, zmax: 'Height' }, { id: 'y2', kind: 'line', x0: 0, y0: 0, x1: 10, y1: 0, rot: 90, zmin: 2000, array: { count: 2, dx: 100 } }] } });
  const items = symbolGeometry(evaluateFamily(family).symbol, 1000);
  // With the cut at 1000, the rectangle ends below it at 750 and both copies of the line begin
  // above it at 2000.
  expect(items.map(({ rule }) => rule)).toEqual(['below', 'above', 'above']);
  expect(symbolGeometry(evaluateFamily(family).symbol, 500)[0]).toMatchObject({ kind: 'ring', rule: 'cut', pts: [[0, 0], [1200, 0], [1200, 100], [0, 100]] });
  // The second copy runs from x = 100 to 110 and turns about its own middle at 105, not about the
  // origin.
  expect(items[2].kind === 'line' && items[2].pts.flat().map(Math.round)).toEqual([105, -5, 105, 5]);
});

test('what others read cannot go, and gets its new name everywhere', () => {
  const family = done(addParam(recipe(), 'Gap', 'length', 5));
  expect(refusal(removeParam(family, 'Width'))).toBe('fam.err.paramused');
  expect(done(removeParam(family, 'Gap')).params).toHaveLength(4);
  const renamed = done(renameParam(family, 'Width', 'W'));
  expect(renamed.solids[0]).toMatchObject({ x0: '-W / 2', x1: 'W / 2' });
  // The third argument is the key the parameter already has, so keeping one's own name is no
  // clash.
  expect([keyProblem(family, 'Width')?.key, keyProblem(family, 'sin')?.key, keyProblem(family, 'Width', 'Width')]).toEqual(['fam.err.param', 'fam.err.param', null]);
});

test('solids, and what is made of them, come and go together', () => {
  let family = recipe();
  expect(refusal(removeSolid(family, 's1'))).toBe('fam.err.nosolids');
  expect(refusal(addBoolean(family))).toBe('fam.err.nooperand');
  // The added solid becomes s2 and its duplicate s3, ids the following lines rely on.
  family = done(duplicateSolid(done(addSolid(family)), 's2'));
  family = done(addBoolean(family));
  expect(family.booleans[0]).toMatchObject({ id: 'b1', a: 's1', b: 's2' });
  // s1 already went into b1, so it can't be an operand again; b1 itself can.
  expect(refusal(addBoolean(family, 'union', 's1', 's3'))).toBe('fam.err.nooperand');
  family = done(addBoolean(family, 'union', 'b1', 's3'));
  // Removing s1 takes b1 with it, and then the union that was built on b1.
  expect(done(removeSolid(family, 's1')).booleans).toEqual([]);
  expect(refusal(setSolidArray(family, 's1', { count: '' }))).toBe('fam.err.field');
  expect(refusal(setSolidArray(family, 's1', { count: 9999 }))).toBe('fam.err.arraycount');
  expect(refusal(setBulge(done(addSolid(family, 'extrude')), 's4', 0, 10.5))).toBe('fam.err.points');
  expect(refusal(addPart(family, 'other', undefined, undefined, undefined, ['other']))).toBe('fam.err.nestcycle');
});

test('a grip finds the value that puts its face there', () => {
  const family = recipe({ hotspots: [{ id: 'h1', axis: 'x', drives: 'Width', at: ['Width / 2', 0, 0] }] });
  const handles = sizeHandles(family, { Width: 1000 });
  // At Width 1000 the box is -500 to 500, 0 to 800 and 720 to 750, and each grip sits in the
  // middle of its upper face.
  expect(handles.map(({ label, p }) => [label, ...p])).toEqual([['Width', 500, 400, 735], ['Height', 0, 400, 750], ['Depth', 0, 800, 735]]);
  // The top is centred on x = 0, so a face at 650 needs a Width of 1300.
  expect(dragHandle(family, { Width: 1000 }, handles[0], 650)).toMatchObject({ ok: true, key: 'Width', values: { Width: 1300, Depth: 800 } });
  // Width / 2 = -10 would need a Width of -20, and a length has to stay above zero.
  expect(dragHotspot(family, {}, 'h1', [-10, 0, 0])).toEqual({ ok: false, error: { key: 'fam.err.handle', fill: undefined } });
  expect(boundsOf(evaluateFamily(family, { Width: 1300 }))).toEqual([-650, 0, 720, 650, 800, 750]);
  const edge = done(setHotspot(family, 'h1', { kind: 'edge' }));
  // An edge needs a second end, which starts out equal to the first.
  expect(edge.hotspots![0].to).toEqual(edge.hotspots![0].at);
});

test('the solver finds values behind a jump, and says when there is none', () => {
  expect(solve1((x) => 3 * x + 1, 0, 31)).toBeCloseTo(10, 9);
  expect(solve1((x) => x ** 3, 1, 27)).toBeCloseTo(3, 6);
  // A constant offers neither a slope to follow nor a change of sign, so both stages of the search
  // give up.
  expect(solve1(() => 5, 0, 6)).toBeNull();
});
