/*
 * Pins the exact results of the library item functions: digests, plan geometry, variants, checks
 * and cleaning, typed lengths, trade codes, translations and pictures. Most cases start from the
 * same plain chair with some members replaced, pass it through one function and compare the
 * outcome with worked numbers. Besides good input, the cases hold what comes back for empty,
 * unknown or unusable input, such as null, NaN, the same object or the text itself. No case relies
 * on another having run.
 */
import { describe, expect, test } from 'vitest';
import {
  baseItem, boxItemGeometry, bulgeSample, canonicalJson, cleanItem, convexHull, decodeElec, elecText, ellipseSample, inches, itemAsVariant,
  itemHash, kitItem, localized, msg, parseLength, planBounds, plumbSize, validateItem, type LibraryItem,
} from './library-item';
import { dataCardSvg, previewMap, previewSvg } from './library-picture';

/**
 * The spread is shallow: a member given here replaces the chair's whole member, so a test that
 * passes `plan` must give its layers and entities too.
 */
const chair = (changes: Partial<LibraryItem> = {}): LibraryItem => ({ ...baseItem('Chair'), ...changes });

describe('identity', () => {
  test('the order of members and members without a value do not change the digest, nor does where an item came from', () => {
    // Taking `format` out and putting it back after the rest changes only the order of the
    // members.
    const { format, ...rest } = chair();
    const digest = itemHash(chair());
    expect(digest).toMatch(/^[0-9a-f]{64}$/);
    expect(itemHash({ ...rest, format, uuid: undefined })).toBe(digest);
    expect(itemHash(chair({ provenance: { sha256: 'x' } }))).toBe(digest);
    expect(itemHash(chair({ maker: 'Somebody' }))).not.toBe(digest);
  });

  // Members come out sorted by name, a hole counts like NaN, and a lone surrogate is written as an
  // escape while é stays as it is.
  test('canonical JSON writes holes and unusable numbers as null', () => {
    // eslint-disable-next-line no-sparse-arrays
    expect(canonicalJson({ b: [1.0, , NaN], a: 'é\n\ud800', c: 1e21, d: 1e-7 })).toBe('{"a":"é\\n\\ud800","b":[1,null,null],"c":1e+21,"d":1e-7}');
  });
});

describe('plan geometry', () => {
  test('a bulge of 1 is the half circle below its chord', () => {
    // The chord is 2 long, so the circle has its centre at (1, 0) and radius 1, and its lowest
    // point is (1, -1).
    const points = bulgeSample([0, 0], [2, 0], 1);
    expect(Math.min(...points.map(([, y]) => y))).toBeCloseTo(-1);
    for (const [x, y] of points) expect(Math.hypot(x - 1, y)).toBeCloseTo(1);
    expect(bulgeSample([0, 0], [2, 0], 0)).toEqual([]);
  });

  // Equal angles mean a full turn, not an empty arc, and 350 to 10 runs on through 0. Ten degrees
  // a segment explains 36 and 9; the short arc of 20 degrees still gets 8.
  test.each([
    { t0: 30, t1: 30, segments: 36, sweep: 360 },
    { t0: 350, t1: 10, segments: 8, sweep: 20 },
    { t0: 0, t1: 90, segments: 9, sweep: 90 },
  ])('an ellipse from $t0 to $t1 sweeps $sweep degrees', ({ t0, t1, segments, sweep }) => {
    const points = ellipseSample({ type: 'ellipse', cx: 5, cy: 0, mx: 0, my: 10, ratio: 0.5, t0, t1 });
    // Both ends are sampled, hence one point more than segments.
    expect(points).toHaveLength(segments + 1);
    // the major half-axis points up, so a parameter of t stands at (-5 sin t, 10 cos t) from the centre
    const end = ((t0 + sweep) * Math.PI) / 180;
    expect(points.at(-1)?.[0]).toBeCloseTo(5 - 5 * Math.sin(end));
    expect(points.at(-1)?.[1]).toBeCloseTo(10 * Math.cos(end));
  });

  test('bounds count a circle whole and pass over what is no number', () => {
    const entities: LibraryItem['plan']['entities'] = [{ type: 'circle', x: 10, y: 0, r: 4 }, { type: 'point', x: NaN, y: 9 }];
    // The circle gives 10 ± 4 and 0 ± 4. The point with a NaN is dropped whole, or its y of 9
    // would raise maxY.
    expect(planBounds({ layers: [], entities })).toEqual({ minX: 6, minY: -4, maxX: 14, maxY: 4 });
    expect(planBounds({ layers: [], entities: entities.slice(1) })).toBeNull();
  });

  test('the convex outline leaves out inner and collinear points', () => {
    // The order counts as well: counter-clockwise from (0, 0), with the repeated corner given
    // once.
    expect(convexHull([[0, 0], [2, 0], [1, 0], [2, 2], [1, 1], [0, 2], [0, 0]])).toEqual([[0, 0], [2, 0], [2, 2], [0, 2]]);
  });
});

test('a variant brings its footprint, body and sizes', () => {
  const item = chair({
    params: { weight_kg: 4 },
    plan: { layers: [{ name: 'SEAT' }], entities: [] },
    variants: { rows: [{ id: 'wide', name: 'Wide', footprint: { x: 0, y: -50, w: 90, d: 50 }, body: { type: 'box', x: 0, y: 0, z: 0, w: 80, d: 40, h: 70 } }] },
  });
  const wide = itemAsVariant(item, 'wide', { named: true });
  // Width and depth follow the footprint, 90 by 50, and not the body's 80 by 40; only the height
  // of 70 comes from the body. The item's own weight stays.
  expect(wide).toMatchObject({ name: 'Chair — Wide', params: { weight_kg: 4, width: 90, depth: 50, height: 70 } });
  expect(wide.plan.layers.map((layer) => layer.name)).toEqual(['0', 'SEAT']);
  expect(wide).not.toHaveProperty('variants');
  // An unknown variant gives back the very same object, not a copy.
  expect(itemAsVariant(item, 'other')).toBe(item);
});

test('the label of a box item fits into it, or is left out', () => {
  const item = chair();
  // The item is changed in place. A height of 0 leaves it without a body and without a height
  // among its sizes.
  boxItemGeometry(item, 300, 600, 0, undefined, 'x'.repeat(40));
  expect(item.body).toBeNull();
  expect(item.params).toEqual({ width: 300, depth: 600 });
  const text = item.plan.entities[1];
  // The label may take 90 % of the width: 40 characters of 0.6 h each fill 270 of 300, so h is
  // 11.25. An entity that is no text gives false and fails here.
  expect(text.type === 'text' && text.h * 0.6 * 40).toBeCloseTo(270);
  boxItemGeometry(item, 20, 600, 10, 5, 'x'.repeat(40));
  expect(item.plan.entities).toHaveLength(1);
  // The box is centred on x = 0 and has its back on y = 0, so 20 by 600 starts at (-10, -600).
  expect(item.body).toMatchObject({ x: -10, y: -600, z: 5, h: 10 });
});

describe('checks', () => {
  const mesh = { type: 'mesh', positions: [0, 0, 0, 1, 0, 0, 0, 1, 0], indices: [0, 1, 2] } as const;
  test.each([
    ['a whole item', {}, []],
    ['no body', { body: null }, []],
    ['a mesh', { body: mesh }, []],
    ['too few corners', { body: { ...mesh, positions: [0, 0, 0] } }, ['body.positions']],
    ['a corner that is not there', { body: { ...mesh, indices: [0, 1, 3] } }, ['body.indices']],
    ['a coordinate out of reach', { body: { ...mesh, positions: [0, 0, 0, 1e9, 0, 0, 0, 1, 0] } }, ['body.positions']],
    ['an unknown body', { body: { type: 'sphere' } }, ['body.type']],
    ['a flat box', { body: { type: 'box', x: 0, y: 0, w: 1, d: 0, h: 1 } }, ['body.d']],
    ['a class that is no class', { ifc: { class: 'IFCWALL); DROP' } }, ['ifc.class']],
    ['no name', { name: '' }, ['name']],
    ['an entity without numbers', { plan: { layers: [], entities: [{ type: 'line', x1: 0, y1: 0, x2: 'a', y2: 0 }] } }, ['plan.entities.0.x2']],
  ])('%s', (_name, changes, paths) => {
    // The whole list is compared, so a fault must be reported once and bring no others: a mesh
    // with one corner names its positions but not the indices that now point past them.
    expect(validateItem({ ...chair(), ...changes }).errors.map((error) => error.path)).toEqual(paths);
  });

  test('cleaning drops what fails its check and keeps the rest', () => {
    const clean = cleanItem({
      name: ' Desk\u0007 ', params: [], source_attrs: { A: ' x ', B: '' }, body: { type: 'mesh', positions: [1], indices: [] },
      plan: { entities: [{ type: 'line', x1: 0 }, { type: 'point', x: 1, y: 2 }] },
    });
    // A body that fails is dropped whole, whereas among the entities only the line without its
    // other numbers goes.
    expect(clean).toMatchObject({ name: 'Desk', params: {}, source_attrs: { A: 'x' }, body: null });
    expect(clean.source_attrs).not.toHaveProperty('B');
    expect(clean.plan.entities).toEqual([{ type: 'point', x: 1, y: 2 }]);
    expect(cleanItem(null).name).toBe('Unnamed item');
  });

  test('a kit is checked as far as it goes', () => {
    const kit = kitItem({ type: 'project-template', name: 'House', app: 'halvyn', ifcText: 'ISO', date: '2024-05-01' });
    expect(kit).toMatchObject({ ok: true, item: { category: 'kits/templates', kit: { file: { format: 'ifc-step', data: 'ISO' } } } });
    expect(kit.item.kit?.changelog).toEqual([{ version: '0.1.0', date: '2024-05-01', added: ['First version'] }]);
  });
});

test.each([
  ['2500 mm', 1, 2500], ['2 ft', 1, 609.6], ['8′-2″', 1, 2489.2], ['3/4″', 1, 19.05], ['2 3/4"', 1, 69.85], ['5′', 1, 1524],
  ['1200', 25.4, 30480], ['-12', 10, -120], ['1/2', 1, NaN], ['', 1, NaN], ['wide', 1, NaN], ['"', 1, NaN],
])('the typed length %s', (text, unit, mm) => {
  // The unit is the millimetres that a bare number stands for: 1200 at 25.4 gives 30480, while a
  // written unit overrules it. Rounding removes floating-point noise, and `toBe` takes NaN as
  // equal to NaN.
  expect(Number(parseLength(text, unit).toFixed(6))).toBe(mm);
});

test('electrical and plumbing codes', () => {
  const [connection] = decodeElec('16~~~230~1~50~~x~5-15P^~~~~');
  expect(decodeElec('16~~~230~1~50~~x~5-15P^~~~~')).toHaveLength(1);
  expect(connection.conn).toBe('cord and plug');
  expect(elecText(connection)).toBe('230 V 1 ph, 16 A, cord and plug, NEMA 5-15P');
  // Equal sizes are counted together whatever they serve, and the empty last part adds nothing.
  expect(plumbSize('0.5~cold^0.5~hot^1.5~drain^~')).toBe('(2) 1/2", 1 1/2"');
  expect([inches('abc'), inches(2), inches(0.9375), inches(0.75), inches(0.05)]).toEqual(['abc', '2"', '1"', '3/4"', 0.05]);
});

test('texts in the nearest language, with their own fallback', () => {
  const item = chair({ i18n: { de: { name: 'Stuhl', params: { seat: 'Sitz' } }, 'de-AT': { name: ' ' } } });
  const read = localized(item, 'de-AT');
  // The blank name in de-AT does not count, so the one from de is used.
  expect(read).toMatchObject({ locale: 'de-AT', name: 'Stuhl', description: '', translated: true });
  // A label without a translation gives its key, even where the key is also a member that every
  // object inherits.
  expect([read.label('seat'), read.label('constructor')]).toEqual(['Sitz', 'constructor']);
  expect(msg('libitem.v.long', { n: null })).toBe('is longer than {n} characters');
  expect(msg('libitem.none')).toBe('libitem.none');
});

test('names from outside files stay text in pictures', () => {
  const text = '<img onerror="x">';
  const item = chair({ plan: { layers: [], entities: [{ type: 'text', x: 0, y: 0, h: 100, value: text }, { type: 'line', x1: 0, y1: 0, x2: 400, y2: 100 }] } });
  expect(previewSvg(item)).not.toContain('<img');
  expect(dataCardSvg(chair({ data: { format: text } }))).not.toContain('<img');
  const map = previewMap(item);
  expect(map.toMm(...map.toPx(120, 30)).map(Math.round)).toEqual([120, 30]);
  // Plan y points up and picture y down, so the lower point has the larger pixel value.
  expect(map.toPx(0, 0)[1]).toBeGreaterThan(map.toPx(0, 100)[1]);
  expect(previewMap(chair()).toPx(1, 1)).toEqual([0, 0]);
});
