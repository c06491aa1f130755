/*
 * Runs the sheet code on tiny models whose paper sizes can be worked out by hand, so the expected
 * numbers are in most cases plain arithmetic. The helpers at the top make walls in model
 * millimetres, a view placed at 1:50 and an A3 sheet with a title strip. The first group sends
 * them through cell, composition and draw items. The tests after it call one step at a time:
 * snapping, free places, papers, title blocks from SVG, marks, notes, plot styles and section
 * hatching. No test changes what another one reads, so they may run in any order.
 */
import { describe, expect, it } from 'vitest';
import type { DrawItem } from '../../formats/pdf/draw-list';
import { setPdf } from '../../formats/pdf/pages';
import { cleanNamedStyles, cleanPen } from '../../formats/plot-styles/tables';
import { emptyScene, type SceneWall } from '../plan/scene/scene';
import type { PlacedView } from '../views/records/sheets';
import { cleanClouds, cleanMarks } from '../views/records/sheet-parts';
import { arrange, freePlace, snapTo } from './arrange';
import { composeSheet, scaleFor, type DrawingCell } from './compose';
import { PEN_SETS } from './drawing/pens';
import { planBounds, planItems, type Style } from './drawing/plan';
import { uprightItems } from './drawing/upright';
import { cleanFormat, cleanTitleBlock, readLibrary } from './formats';
import { cloudArcs, hull, revisionTable, scaleBar } from './marks';
import { fillFields, layoutNotes, pack, parseMarkup, wrapText } from './own-notes';
import { designSvg, fieldKey, grey, parseTitleSvg, svgTitleItems, transformOf } from './svg-block';
import { printSheets } from './print-style';
import { titleBlockItems } from './title-block';

/**
 * A rectangle from two corners, listed anticlockwise. The axis runs along the edge at y0 and `t`
 * is the extent in y, whichever way the wall is long: wall 2 below gets an axis of 200 and a `t`
 * of 5000.
 */
const wall = (key: number, x0: number, y0: number, x1: number, y1: number): SceneWall => {
  const poly: [number, number][] = [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
  return { guid: String(key), key, poly, pieces: [poly], a: [x0, y0], b: [x1, y0], t: y1 - y0, z0: 0 };
};
const style: Style = { pens: PEN_SETS.standard, classOf: () => 'IfcWall', heights: { text: 2.5, note: 2.5, dimension: 2.5, tag: 2.5, title: 3.5 } };
/**
 * x and y are the middle of the view on the paper, in mm; `more` overrides single fields, such as
 * a ratio of 0 for a view to be fitted.
 */
const view = (more: Partial<PlacedView> = {}): PlacedView => ({ kind: 'plan', ref: 'a', x: 200, y: 150, ratio: 50, ...more });
const words = { values: { number: 'A-101', title: 'Plan' }, label: (key: string) => key };
const strip = () => titleBlockItems({ place: 'bottom', size: 18, fields: [] }, [420, 297], 10, words);
/**
 * Every view asked for gets the same cell, so tests differ only by the placed views. A null cell
 * plays a view that no longer exists.
 */
const compose = (cell: DrawingCell | null, ...views: PlacedView[]) =>
  composeSheet({ views }, { size: [420, 297], units: 'mm', block: strip, cellOf: () => cell, asShown: 'as shown' });

describe('a composed sheet', () => {
  // two walls of 5 m that meet in a corner
  const scene = { ...emptyScene(), detail: 'coarse' as const, walls: [wall(1, 0, 0, 5000, 200), wall(2, 0, 0, 200, 5000)] };
  const cell: DrawingCell = { title: 'Ground floor', bounds: planBounds(scene)!, draw: (place) => planItems(scene, place, style) };

  it('measures true: a wall of 5 m is 100 mm at 1:50, where the view was placed', () => {
    const sheet = compose(cell, view());
    const [plan] = sheet.views;
    // 5000 mm at 1:50 are 100 mm, so the box reaches 50 mm to each side of the middle (200, 150).
    expect(plan.box).toEqual([150, 100, 250, 200]);
    // An L has six corners, and the closing point makes seven. Walls drawn one by one would give
    // two lines of five points instead.
    const outlines = sheet.items.flatMap((item) => (item.t === 'line' && item.w === 0.5 && item.pts.length === 7 ? [item.pts] : []));
    expect(outlines).toHaveLength(1); // one line round both walls
    const xs = outlines[0].map(([x]) => x);
    expect(Math.max(...xs) - Math.min(...xs)).toBeCloseTo(100, 6);
    expect(setPdf([sheet], 'Plan').missing).toBe(0);
  });

  it('draws one line round bodies of other programs, though a window parts one of them', () => {
    // A closed ring as a flat list of x and y: five points, the last one equal to the first.
    const loop = (x0: number, y0: number, x1: number, y1: number) => [x0, y0, x1, y0, x1, y1, x0, y1, x0, y0];
    // The second body is parted between x = 1000 and 2000. Its first piece touches the upright
    // body at x = 200 and joins it into an L, while the other piece stays a rectangle; hence 7 and
    // 5 points below.
    const cut = [[loop(0, 0, 200, 5000)], [loop(200, 0, 1000, 200), loop(2000, 0, 5000, 200)]].map((loops, key) => ({ key, segs: [], loops }));
    const items = planItems({ ...emptyScene(), cut }, { k: 0.02, at: ([x, y]) => [x / 50, y / 50] }, style);
    expect(items.flatMap((item) => (item.t === 'line' && item.w === 0.5 ? [item.pts.length] : []))).toEqual([7, 5]);
  });

  it('says its scale, or that there are several, and which views are gone', () => {
    expect(compose(cell, view()).scale).toBe('1 : 50');
    expect(compose(cell, view(), view({ ratio: 100 })).scale).toBe('as shown');
    // `gone` holds the view's index in the list that was given, not its ref.
    expect(compose(null, view())).toMatchObject({ gone: [0], views: [] });
  });

  it('draws a fitted view at the largest usual scale with room for it', () => {
    // A ratio of 0 asks for fitting. At 1:25 the 5 m take 200 mm of the sheet's 297 mm height.
    expect(compose(cell, view({ ratio: 0 })).views[0].ratio).toBe(25);
    // 300 m need 600 mm at 1:500 but 300 mm at 1:1000, which goes into the 380 mm of room.
    expect(scaleFor(300_000, 1000, [380, 240], 'mm')).toBe(1000);
    // Beyond the usual scales the ratio is computed: 2,000,000 / 380 = 5263.2, rounded up. With
    // 5263 the drawing would be a trace wider than its room.
    expect(scaleFor(2_000_000, 1000, [380, 240], 'mm')).toBe(5264);
  });

  it('arranges views beside each other without touching', () => {
    // Composed without views, just to learn what area the margin and title strip leave free.
    const { area } = compose(cell);
    const { places, fits, ratio } = arrange([0, 1, 2].map((i) => ({ i, cell })), area, 'mm');
    expect([fits, ratio]).toEqual([true, 50]);
    const half = 5000 / ratio / 2;
    places.forEach(({ x, y }, i) => {
      expect(x - half).toBeGreaterThan(area[0]);
      expect(y - half).toBeGreaterThan(area[1]);
      // The first view has no neighbour to its left. For the others the middles must lie more than
      // one full width, 100 mm, apart.
      if (i) expect(x - places[i - 1].x).toBeGreaterThan(2 * half);
    });
  });
});

it('a dragged view catches what lies less than 2.5 mm away', () => {
  const other = [[300, 100, 350, 140]] as const;
  // The box is 50 wide, so its right edge is at 297.6, which is 2.4 from the other's left edge at
  // 300. The middle moves by that much to 275. From 272.5 the gap is exactly 2.5, which no longer
  // catches.
  expect(snapTo(272.6, 60, 50, 30, [420, 297], 10, other)[0]).toBe(275); // its right edge
  expect(snapTo(272.5, 60, 50, 30, [420, 297], 10, other)[0]).toBe(272.5);
});

it('a new view goes beside the last one, below it, or nowhere when the sheet is full', () => {
  const area = [10, 30, 410, 287] as const;
  const plan = [30, 150, 200, 280] as const;
  // The result is the lower left corner: 200 + 8 mm of gap, on the same bottom edge as the plan.
  expect(freePlace([150, 100], area, [plan])).toEqual([208, 150]);
  // Beside the plan it would end at 208 + 250 = 458, past the area's 410. Below it there is room:
  // 150 - 8 - 100 = 42, still above 30.
  expect(freePlace([250, 100], area, [plan])).toEqual([30, 42]);
  // Too wide for beside, and below it would start at 150 - 8 - 130 = 12, under the area's lower
  // edge.
  expect(freePlace([250, 130], area, [plan])).toBeNull();
});

describe('own papers and title blocks', () => {
  // The first paper is given upright and comes back lying, with a margin of 10 filled in. The
  // others are refused with a message key instead of being corrected.
  it.each([
    [{ name: 'Own', w: 297, h: 420 }, { name: 'Own', w: 420, h: 297, margin: 10 }],
    [{ name: 'Own', w: 420, h: 297, margin: 75 }, 'model.err.sf.size'],
    [{ name: 'Own', w: 49.9, h: 100 }, 'model.err.sf.size'],
    [{ name: ' ', w: 420, h: 297 }, 'model.err.sf.name'],
  ])('%j', (given, expected) => {
    const read = cleanFormat(given);
    expect(read.ok ? read.value : read.error).toEqual(expected);
  });

  it('a field has a key of its own, and the sheet’s number and title are none', () => {
    const fields = ['Drawn by', 'drawn-by', 'Number'].map((label) => ({ label }));
    // The first two labels make the same key, so the second is dropped. An unknown place falls
    // back to the bottom, and a missing size to 18.
    expect(cleanTitleBlock({ name: 'Own', place: 'left', fields })).toEqual({ ok: true, value: { name: 'Own', place: 'bottom', size: 18, fields: [{ key: 'drawn-by', label: 'Drawn by', size: 'normal' }] } });
  });

  it('a library of another kind or version is refused', () => {
    // This text has no version either, yet the format is what gets reported, so it comes first.
    expect(readLibrary('{"format":"x"}')).toEqual({ ok: false, error: 'format' });
    expect(readLibrary('{"format":"orvane-sheetformats","version":2}')).toEqual({ ok: false, error: 'version' });
  });
});

describe('a title block drawn in another program', () => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 420 297" onload="alert(1)"><script>alert(2)</script>
    <g transform="translate(10 5)"><rect x="0" y="0" width="400" height="287" fill="none" stroke="#000" stroke-width="0.1"/></g>
    <rect id="drawing-area" x="20" y="20" width="380" height="200" fill="none"/>
    <text x="30" y="280" font-size="3.5" font-weight="bold">{{ Sheet Number }} &lt;{{missing}}&gt;</text><text x="1" y="1">{{missing}}</text></svg>`;

  it('is read as lines and texts, fills its fields and says where views may go', () => {
    // The drawing is scaled by the smaller of 297/420 and 210/297, here the height, and centred in
    // the width; that adds 0.015 to x. SVG counts y downwards and the sheet upwards, so the area's
    // lower edge is 210 - 220 × 0.70707 = 54.44.
    const { items, room } = svgTitleItems(parseTitleSvg(svg)!, { PW: 297, PH: 210, vals: { number: 'A-7' } });
    const s = 210 / 297;
    expect(room.map((value) => Math.round(value * 100) / 100)).toEqual([14.16, 54.44, 282.84, 195.86]);
    // The frame and the first text. The script, the drawing area and the text that is empty once
    // filled leave no item.
    expect(items).toHaveLength(2);
    // The stroke comes out 0.1 wide although the drawing itself shrinks.
    expect(items[0]).toMatchObject({ t: 'line', w: 0.1, g: 0 });
    // Text sizes are in points: 3.5 × 0.70707 = 2.47 mm, about 7 pt. A field without a value
    // leaves nothing between its brackets.
    expect(items[1]).toMatchObject({ t: 'text', s: 'A-7 <>', bold: true, align: 'left', size: expect.closeTo((3.5 * s * 72) / 25.4, 6) });
  });

  // Each transform moves the point (20, 10). The last of a list acts first: scaled to (40, 20),
  // then shifted to (45, 20). A matrix of five numbers and a skew leave the point where it was.
  it.each([['rotate(90 10 10)', [10, 20]], ['matrix(1 0 0 1 5)', [20, 10]], ['translate(5) scale(2)', [45, 20]], ['skewX(30)', [20, 10]]])('%s', (text, expected) => {
    const [a, b, c, d, e, f] = transformOf(text);
    // Rounded because the cosine of 90° comes out as a tiny number and not as 0.
    expect([a * 20 + c * 10 + e, b * 20 + d * 10 + f].map((value) => Math.round(value * 1e9) / 1e9)).toEqual(expected);
  });

  it('drawn in the designer reads back as it was', () => {
    // The characters that mean something in XML must survive writing and reading, and the area is
    // drawn from its far corner, so its corners have to be put in order.
    const text = designSvg([{ k: 'text', x0: 10, y0: 20, x1: 10, y1: 20, s: '<a> & "b"' }, { k: 'area', x0: 90, y0: 80, x1: 10, y1: 10 }], { w: 100, h: 90 });
    expect(parseTitleSvg(text)).toMatchObject({ w: 100, h: 90, area: [10, 10, 90, 80], shapes: [{ t: 'text', s: '<a> & "b"', x: 10, y: 20 }] });
  });

  it('understands greys and field words', () => {
    // `null` means no paint at all, `undefined` a colour that can't be read; callers can tell them
    // apart.
    expect(['#fff', '#000', 'rgb(255, 0, 0)', 'none', 'hsl(0,0%,50%)'].map(grey)).toEqual([1, 0, 0.3, null, undefined]);
    expect([' Drawn By ', 'drawn-by', '@Project.Name'].map(fieldKey)).toEqual(['drawn-by', 'drawn-by', '@project.name']);
    expect(parseTitleSvg('no drawing')).toBeNull();
  });
});

describe('marks', () => {
  it('are read whatever a file says', () => {
    const ring = [[0, 0], [9, 0], [9, 9]];
    // A second use of an id gets a letter added, and a ring of two points encloses nothing and is
    // dropped.
    expect(cleanClouds([{ id: 'c1', points: ring }, { id: 'c1', points: ring }, { points: ring.slice(1) }]).map(({ id }) => id)).toEqual(['c1', 'c1x']);
    // `max` is held between 1 and 60 and is 8 when missing; a scale bar has none, so its view
    // shows instead, with -3 raised to 0.
    expect(cleanMarks([{ type: 'revtable', max: 0 }, { type: 'revtable', max: 99 }, { type: 'revtable' }, { type: 'scalebar', view: -3 }, { type: 'other' }]).map(({ max, view: of }) => max ?? of)).toEqual([1, 60, 8, 0]);
  });

  it('a cloud goes round its outline and swells outwards', () => {
    const arcs = cloudArcs([[0, 0], [0, 60], [60, 60], [60, 0]], 6);
    expect(arcs[0]).toEqual(arcs.at(-1));
    // The farther of the two distances from the middle (30, 30) is at least 30 outside the square;
    // the hundredth allows for rounding. An arc that bent inwards would fall below it.
    for (const [x, y] of arcs) expect(Math.max(Math.abs(x - 30), Math.abs(y - 30))).toBeGreaterThan(29.99);
  });

  it('a scale bar takes the longest round step of which four fit', () => {
    expect(scaleBar(100)).toMatchObject({ step: 1, total: 40, unit: 'm' });
    // Four steps of 0.5 m make 2 m, which is 40 mm at 1:50.
    expect(scaleBar(50)!.ticks.at(-1)).toEqual({ mm: 40, label: '2 m' });
    expect(scaleBar(48, 'ft-in')).toMatchObject({ unit: 'ft', step: 2 });
    expect(scaleBar(0)).toBeNull();
  });

  it('a table of revisions cuts what its column can’t hold', () => {
    const { items, height } = revisionTable([{ rev: 'AAAAAAAA', date: '2026-01-02', issued: 'Tender', text: '' }], { x: 0, y: 0, words: (key) => key });
    expect(height).toBe(19);
    // With no text of its own the row shows whom it was issued as, here in the last column.
    expect(items.flatMap((item) => (item.t === 'text' ? [item.s] : []))).toEqual(['title', 'rev', 'date', 'text', 'AAAA…', '2026-01-02', 'Tender']);
  });

  it('a hull keeps the corners that stand out', () => {
    expect(hull([[0, 0], [4, 0], [4, 4], [0, 4], [2, 2]])).toEqual([[0, 0], [4, 0], [4, 4], [0, 4]]);
    // 30 / 4.7746 is about 2π, so the points go once round a circle and all of them stand out; the
    // limit of 24 has to thin them.
    expect(hull(Array.from({ length: 30 }, (_, i) => [Math.cos(i / 4.7746), Math.sin(i / 4.7746)]), 24)).toHaveLength(24);
  });
});

describe('own notes', () => {
  it('count their items up to the next heading', () => {
    const blocks = parseMarkup('1. a\n5. b\n\ntext\n  goes on\n# H\n3) c\n- d\n  e\nf');
    // Numbers are counted, not read: the 5 becomes 2, and after the heading the 3 starts again at
    // 1. An indented line goes on with its bullet, an unindented one begins a paragraph.
    expect(blocks.map((block) => `${block.type}${block.type === 'num' ? block.n : ''} ${block.text}`)).toEqual(['num1 a', 'num2 b', 'para text goes on', 'heading H', 'num1 c', 'bullet d e', 'para f']);
    expect(blocks.map(({ gap }) => gap)).toEqual([false, false, true, false, false, false, false]);
  });

  it('fill in what the project says, on one line', () => {
    // `{Client}` isn't taken for a field and stays silently. `{client.name}` is one without a
    // value: it stays in the text and is reported.
    expect(fillFields('{project.name} {Client} {client.name}', { 'project.name': 'Two\nlines' })).toEqual({ text: 'Two lines {Client} {client.name}', unfilled: ['client.name'] });
  });

  it('are wrapped, and packed into columns', () => {
    const ten = (text: string) => text.length * 10;
    // Five letters fit in 50. A longer word is broken, and its rest shares the line with the next
    // word.
    expect(wrapText('aa bb ccccccc d', 50, 8, ten)).toEqual(['aa bb', 'ccccc', 'cc d']);
    expect(wrapText('', 50, 8, ten)).toEqual(['']);
    const unit = (h: number) => ({ h, gap: 5 });
    // 30 + 5 + 30 = 65 is already over 60, so each block gets its own column. One that is higher
    // than a column, as below, still gets one and isn't lost.
    expect(pack([30, 30, 50].map(unit), 60)).toHaveLength(3);
    expect(pack([unit(80)], 60)).toHaveLength(1);
    expect(layoutNotes('a\n\nb\n\nc\n\nd', { columns: 2 }).columns.map(({ length }) => length)).toEqual([2, 2]);
  });
});

it('prints through the office’s plot styles: each colour by its pen, named styles by their layers, tones as tones', () => {
  const items: DrawItem[] = [
    { t: 'line', pts: [[0, 0], [1, 0]], w: 0.13, layer: 'walls' },
    { t: 'line', pts: [[0, 0], [1, 0]], w: 0.13, color: '#ff0000' },
    { t: 'fill', polys: [[[0, 0], [1, 0], [1, 1]]], g: 0.9 },
    { t: 'fill', polys: [[[0, 0], [1, 0], [1, 1]]], g: 1 },
  ];
  const pen = (more: object) => cleanPen({ color: '#000000', ...more });
  // Pen 7 takes the line without a colour and pen 1 the red one. Pen 7 sets no width, so that line
  // keeps its 0.13.
  const colours = printSheets([{ w: 1, h: 1, items }], { name: 'a', description: '', pens: { 1: pen({ lw: 0.5 }), 7: pen({ color: '#0000ff' }) } })[0].items;
  expect(colours).toMatchObject([{ color: '#0000ff', w: 0.13 }, { g: 0, w: 0.5 }, { t: 'fill' }, { g: 1 }]);
  // A tone must not turn into the pen's full black, or light areas would cover the drawing.
  expect(colours[2]).not.toMatchObject({ color: '#000000' });
  const named = printSheets([{ w: 1, h: 1, items }], cleanNamedStyles({ styles: [{ name: 'walls', lw: 0.7 }] }, 'b')!)[0].items;
  // The style is found by the layer's name; the red line has no layer and keeps its width.
  expect(named.slice(0, 2)).toMatchObject([{ w: 0.7 }, { w: 0.13 }]);
});

it('a printed section hatches the ground that it cuts, and no tree', () => {
  const hatched = (width: number) => {
    // Class, category and the height of 2 m are the same in both calls, so the width alone decides
    // whether the body is hatched as ground.
    const cut = { key: 1, cls: 'IfcGeographicElement', loops: [[[0, 0], [width, 0], [width, 2000], [0, 2000]] as [number, number][]], element: { category: '' } };
    const view = { lines: [], cuts: [cut], bounds: { x0: 0, y0: 0, x1: width, y1: 2000 }, n: 0, seen: [] };
    const place = { k: 0.02, at: ([x, y]: readonly [number, number]): [number, number] => [x / 50, y / 50] };
    return uprightItems({ view, levels: [], ground: null } as never, place, style).filter(({ layer }) => layer === 'hatch').length;
  };
  expect(hatched(30_000)).toBeGreaterThan(hatched(3000));
  expect(hatched(3000)).toBe(1);
});
