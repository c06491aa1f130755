/*
 * Checks that boards survive the trip into STEP, ODB++, IPC-2581, GDSII and IDX, that IDF
 * libraries are read, and that two sides can agree on changes to a board. Where a format has a
 * reader or checker, the written file goes back through it; STEP and IPC-2581 text is searched for
 * references that point nowhere. Each test builds its own boards, so none waits for another.
 * Within a test the order counts, above all for collaboration, where one session is changed step
 * by step.
 */
import { expect, test } from 'vitest';
import { sizeOf } from '../geometry/areas';
import type { Point } from '../geometry/plane';
import { Board, type WorldPad } from '../board/board';
import { exampleEnclosureBoard } from '../body/example';
import { artwork } from '../fabrication/artwork';
import { boardFromJson, decide, newSession, propose } from './collaboration';
import { defaultLayerMap, layerSummary, placeReference, readGds, toReal8, writeGds } from './gds';
import { readIdfLibrary } from './idf';
import { readIdx, writeIdxBaseline, writeIdxResponse } from './idx';
import { PadStacks, writeIpc2581 } from './ipc2581';
import { checkOdb, padSymbol, structured, tarRead, writeOdb } from './odb';
import { stepNumber, stepString, writeStep } from './step';
import { readXml } from './xml';

/**
 * Pads with nets, a track, a via and a zone give every format some copper to carry. The ampersand
 * in 'A & B' puts the escaping of the XML writers to work. The example board is changed in place,
 * so the tests rely on getting a new one from each call.
 */
function wired(): Board {
  const board = exampleEnclosureBoard();
  board.parts[0].padNets = { 1: 'GND', 2: 'A & B' };
  board.addTrack('A & B', 'F.Cu', 0.2, [[19.3, 22.635], [15, 22.635], [15, 30]]);
  board.addVia('A & B', 15, 30, 0.3, 0.6);
  board.zones.push({ net: 'GND', layer: 'F.Cu', poly: [[10, 10], [50, 10], [50, 35], [10, 35]], clearance: 0.2 });
  return board;
}

// STEP

test.each([[1, '1.'], [-2.5, '-2.5'], [1e-7, '0.0000001'], [3e-14, '0.'], [0.1 + 0.2, '0.3'], [123456.789, '123456.789']])('%d in a STEP file is %s', (value, text) => {
  // A STEP real needs its decimal point, hence '1.' for 1. Small values are written out without an
  // exponent, 3e-14 falls to zero, and the binary noise of 0.1 + 0.2 is rounded away.
  expect(stepNumber(value)).toBe(text);
});

test('a STEP file has solids with their volumes', () => {
  // Inside a STEP string a quote and a backslash are each doubled, and é gives way to an
  // underscore.
  expect(stepString(`O'Neil é C:\\x`)).toBe(`'O''Neil _ C:\\\\x'`);
  const board = exampleEnclosureBoard();
  const { text, solids, notes } = writeStep(board, { parts: true });
  // A second run must give the same text, so entity numbers may not carry on from an earlier call.
  expect(writeStep(board, { parts: true }).text).toBe(text);
  // FreeCAD 0.20 measures 3704.188324 and 406.7216 in this file, and finds all six solids valid and closed
  expect([solids[0], solids[3]]).toEqual([{ name: 'Example board', kind: 'board', volume: expect.closeTo(3704.188324, 5) }, { name: 'J1', kind: 'part', volume: expect.closeTo(406.7216, 5) }]);
  expect(notes).toEqual([{ code: 'step.heights', vars: { refs: ['C1', 'R1'] } }]);
  // A definition starts its line with its number and an equals sign. Any number used elsewhere in
  // the text must be among these, or a reference would lead nowhere.
  const ids = new Set([...text.matchAll(/^(#\d+)=/gm)].map(([, id]) => id));
  expect([...text.matchAll(/#\d+/g)].every(([id]) => ids.has(id))).toBe(true);
  // every edge serves two faces, once each way
  const uses = new Map<string, string>();
  // Gathers the senses in which each edge is used. A closed solid gives one T and one F, sorted to
  // 'FT'; a gap would leave a lone letter, and a face turned the wrong way 'TT' or 'FF'.
  for (const [, edge, sense] of text.matchAll(/ORIENTED_EDGE\('',\*,\*,(#\d+),\.([TF])\./g)) uses.set(edge, (uses.get(edge) ?? '') + sense);
  expect(new Set([...uses.values()].map((senses) => [...senses].sort().join('')))).toEqual(new Set(['FT']));
  board.addHole(59.5, 20, 3); // breaks through the edge: no round wall
  // Parts are not asked for here, so the note about heights must be gone as well.
  expect(writeStep(board).notes).toEqual([{ code: 'step.holes', vars: { n: 1 } }]);
});

// ODB++

test('an ODB++ job reads back as the board', () => {
  const board = wired();
  const { files, layers } = writeOdb(board);
  expect(checkOdb(board, files)).toMatchObject({ ok: true, problems: [], counts: { layers: layers.length } });
  expect(layers.map(({ name }) => name)).toEqual(['f.paste', 'f.legend', 'f.mask', 'f.cu', 'b.cu', 'b.mask', 'b.legend', 'b.paste', 'profile', 'drill-plated', 'drill-bare']);
  // Entry 9, counted from zero, is drill-plated. Its start and end name the copper layers that the
  // plated holes join.
  expect(structured(files['matrix/matrix']).arrays.LAYER[9]).toMatchObject({ TYPE: 'DRILL', START_NAME: 'f.cu', END_NAME: 'b.cu' });
  // Coordinates are in inches: 3.5 / 25.4 = 0.137795276. Replacing a plain string touches the
  // first match alone, so one hole moves by 0.0001 inch, about 0.0025 mm. The checker counts two
  // differences for it and gives the place on the board, not the moved one.
  const moved = { ...files, 'steps/pcb/layers/drill-bare/features': files['steps/pcb/layers/drill-bare/features'].replace('P 0.137795276', 'P 0.137895276') };
  expect(checkOdb(board, moved).problems).toMatchObject([{ id: 'pcb:odb.differs', layer: 'drill-bare', found: 2, at: [3.5, 3.5] }]);
  // The rest pattern copies all files except the front copper and leaves the full set as it was.
  const { 'steps/pcb/layers/f.cu/features': _, ...without } = files;
  expect(checkOdb(board, without).problems).toMatchObject([{ id: 'pcb:odb.missing', layer: 'f.cu' }]);
});

test('islands run clockwise, symbols are listed once', () => {
  const board = new Board();
  // These corners run counterclockwise, so the writer has to reverse them. The holes added next
  // lie at y 30, clear of the zone; a hole inside it would bring its own loop into the corners
  // collected below.
  board.zones.push({ net: '', layer: 'F.Cu', poly: [[10, 10], [20, 10], [20, 20], [10, 20]], clearance: 0 });
  for (const [x, drill] of [[30, 0.8], [35, 1], [40, 0.8]]) board.addHole(x, 30, drill);
  const { files } = writeOdb(board);
  const corners = [...files['steps/pcb/layers/f.cu/features'].matchAll(/^O[BS] (\S+) (\S+)/gm)].map(([, x, y]): Point => [Number(x), Number(y)]);
  // The shoelace sum is twice the signed area, and below zero it means clockwise with y pointing
  // up. A closing corner that repeats the first would add nothing.
  expect(corners.reduce((sum, [x, y], i) => sum + x * corners[(i + 1) % corners.length][1] - y * corners[(i + 1) % corners.length][0], 0)).toBeLessThan(0);
  // Symbols give diameters in thousandths of an inch: 0.8 / 25.4 * 1000 = 31.4961. The first and
  // third holes share symbol 0, and the 1 mm hole between them uses symbol 1.
  expect(files['steps/pcb/layers/drill-bare/features'].split('\n').slice(3)).toEqual([
    '$0 r31.4961', '$1 r39.3701', '#', '#Layer features', '#', 'P 1.181102362 1.181102362 0 P 0 0', 'P 1.377952756 1.181102362 1 P 0 0', 'P 1.57480315 1.181102362 0 P 0 0', '',
  ]);
});

// A turn by 270° is taken up by swapping width and height, which leaves orient 0. An odd angle is
// written clockwise after the code 8, so 30 becomes 330. A circle takes its width alone and drops
// the angle.
test.each<[number, WorldPad['shape'], object]>([
  [0, 'rect', { sym: 'rect39.3701x78.7402', orient: '0' }],
  [270, 'roundrect', { sym: 'rect78.7402x39.3701', orient: '0' }],
  [30, 'oval', { sym: 'oval39.3701x78.7402', orient: '8 330' }],
  [30, 'circle', { sym: 'r39.3701', orient: '0' }],
])('a pad of 1 by 2 mm turned %i°, %s', (rot, shape, symbol) => {
  expect(padSymbol({ w: 1, h: 2, rot, shape })).toEqual(symbol);
});

test('a tar archive gives its files, long paths too', () => {
  // Builds a block of zeros with texts set at byte offsets. In a tar header, 0 is the name, 124
  // the size in octal, 156 the type and 345 the path that goes before the name.
  const block = (fields: [number, string][], size = 512) => {
    const bytes = new Uint8Array(size);
    for (const [at, text] of fields) bytes.set(new TextEncoder().encode(text), at);
    return [...bytes];
  };
  // Sizes count bytes, so 'é!' needs 3. Type 5 is a directory and yields no file. The last block
  // ends after 100 bytes with no closing zero blocks behind it, and its file must still be read.
  const archive = [
    ...block([[0, 'matrix'], [124, '00000000005'], [156, '0'], [345, 'job/a long way']]), ...block([[0, 'ROW=1']]),
    ...block([[0, 'dir/'], [156, '5']]), ...block([[0, 'last'], [124, '3'], [156, '0']]), ...block([[0, 'é!']], 100),
  ];
  expect(tarRead(Uint8Array.from(archive))).toEqual({ 'job/a long way/matrix': 'ROW=1', last: 'é!' });
});

// IPC-2581

test('alike pads share a stack, bare ones have their own', () => {
  const stacks = new PadStacks(['F.Cu', 'B.Cu']);
  // The defaults describe an undrilled pad on the front, and each call overrides just what it is
  // about.
  const pad = (more: object) => ({ x: 0, y: 0, w: 1, h: 1.5, rot: 0, shape: 'rect', drill: 0, plated: false, net: '', layers: ['F.Cu'], prim: { k: 'poly', pts: [], r: 0 }, ...more }) as WorldPad;
  // The third pad differs from the first only in position, which is no part of a stack, so both
  // get one name. Undrilled pads end in T or B for their side, drilled ones in the drill size,
  // with _N when the hole is bare.
  const names = [pad({}), pad({ layers: ['B.Cu'] }), pad({ x: 5 }), pad({ drill: 0.8, plated: true }), pad({ drill: 0.8 })].map((each) => stacks.nameOf(each));
  expect(names).toEqual(['PS_rect_1x1.5_0_T', 'PS_rect_1x1.5_0_B', 'PS_rect_1x1.5_0_T', 'PS_rect_1x1.5_0.8', 'PS_rect_1x1.5_0.8_N']);
  expect(stacks.nameOf(pad({}), true, { dia: 0.6, drill: 0.3 })).toBe('VIA_0.6_0.3');
  // Six requests gave five different names. Definitions stand in the order of first use, so index
  // 3 is the bare drilled pad.
  expect(stacks.definitions).toHaveLength(5);
  // The pad lists F.Cu alone, yet a drilled stack gets a pad on both layers handed to the
  // constructor.
  expect(stacks.definitions[3]).toBe(`  <PadStack name="PS_rect_1x1.5_0.8_N">
   <PadstackHoleDef name="H_PS_rect_1x1.5_0.8_N" diameter="0.8" platingStatus="NONPLATED" plusTol="0" minusTol="0" x="0" y="0"/>
   <PadstackPadDef layerRef="F.Cu" padUse="REGULAR" xOffset="0" yOffset="0"><StandardPrimitiveRef id="RECT_1x1.5"/></PadstackPadDef>
   <PadstackPadDef layerRef="B.Cu" padUse="REGULAR" xOffset="0" yOffset="0"><StandardPrimitiveRef id="RECT_1x1.5"/></PadstackPadDef>
  </PadStack>`);
});

test('an IPC-2581 document holds together', () => {
  const text = writeIpc2581(wired());
  expect(readXml(text)?.name).toBe('IPC-2581');
  const named = (pattern: RegExp) => new Set([...text.matchAll(pattern)].map(([, name]) => name));
  // Names that are used without being defined. The patterns need the g flag, because matchAll
  // throws without it.
  const missing = (uses: RegExp, names: RegExp) => [...named(uses)].filter((name) => !named(names).has(name));
  expect([missing(/padstackDefRef="([^"]+)"/g, /<PadStack name="([^"]+)"/g), missing(/<StandardPrimitiveRef id="([^"]+)"/g, /<EntryStandard id="([^"]+)"/g), missing(/layerRef="([^"]+)"/g, /<Layer name="([^"]+)"/g), missing(/packageRef="([^"]+)"/g, /<Package name="([^"]+)"/g)]).toEqual([[], [], [], []]);
  // The pattern runs over the raw text, so the ampersand is expected in its escaped form.
  expect(named(/<LogicalNet name="([^"]+)"/g)).toEqual(new Set(['GND', 'A &amp; B']));
});

// GDSII

test.each<[number, string]>([
  [0, '0000000000000000'], [1, '4110000000000000'], [0.5, '4080000000000000'], [0.001, '3e4189374bc6a7f0'], [1e-9, '3944b82fa09b5a54'], [-2.5, 'c128000000000000'],
])('%d as a GDSII number', (value, bytes) => {
  // The first byte holds the sign and the power of 16 plus 64, the others a fraction. For -2.5, c1
  // is 128 + 65, so the power is 1, and 0x28 / 256 * 16 = 2.5.
  expect(Buffer.from(toReal8(value)).toString('hex')).toBe(bytes);
});

test('a GDSII stream gives the layers back', () => {
  const board = wired();
  const stream = writeGds(board);
  const { shapes, problems } = readGds(stream);
  expect(problems).toEqual([]);
  const rows = layerSummary(shapes, defaultLayerMap(board));
  // A layer without shapes gets no row, so the full list also shows that something was drawn on
  // each. The order is that of the layer numbers.
  expect(rows.map(({ name, mapped }) => [name, mapped])).toEqual(['F.Cu', 'B.Cu', 'F.Mask', 'B.Mask', 'F.Paste', 'B.Paste', 'F.Legend', 'B.Legend', 'Profile', 'Drill'].map((name) => [name, true]));
  expect(rows[5]).toMatchObject({ shapes: 2, area: expect.closeTo(2 * 1.45, 5) });
  // The closing record is four bytes long. With three cut off, the byte left over is too short for
  // a record header, which the reader must report.
  expect(readGds(stream.slice(0, -3)).problems).toMatchObject([{ id: 'pcb:gds.read.record' }]);
});

test('a zone loses nothing by being cut at its holes', () => {
  const board = new Board();
  board.zones.push({ net: '', layer: 'F.Cu', poly: [[5, 5], [45, 5], [45, 35], [5, 35]], clearance: 0.2 });
  // Two holes share y 10, so a single cut has to open both; the others are cut at about 25 and 30.
  for (const [x, y] of [[10, 10], [20, 10], [20, 25], [40, 30]]) board.addHole(x, y, 3);
  const [zone] = artwork(board)[0].features.flatMap((feature) => (feature.k === 'area' ? [feature.area] : []));
  // The summary adds up the areas of the pieces, so a lost strip or an overlap would show against
  // the uncut zone.
  const [row] = layerSummary(readGds(writeGds(board)).shapes, defaultLayerMap(board));
  expect([zone.holes.length, row.area]).toEqual([4, expect.closeTo(sizeOf(zone), 2)]);
});

test('references are mirrored, scaled, turned and moved; layers are summed up', () => {
  // Mirroring turns (1, 1) into (1, -1), scaling gives (2, -2), the quarter turn (2, 2) and the
  // move (12, 2). Turning before mirroring would end at (8, -2).
  expect(placeReference([[1, 1]], { strans: 0x8000, mag: 2, angle: 90 }, 10, 0)).toEqual([[12, 2]]);
  const square = (layer: number, datatype: number) => ({ layer, datatype, poly: [[0, 0], [2, 0], [2, 2], [0, 2]] as Point[] });
  expect(layerSummary([square(2, 5), square(1, 0), square(1, 0)], { layers: [{ gds: [1, 0], name: 'Metal' }] })).toEqual([
    { name: 'Metal', layer: 1, datatype: 0, shapes: 2, area: 8, mapped: true }, { name: '2/5', layer: 2, datatype: 5, shapes: 1, area: 4, mapped: false },
  ]);
});

// IDF

const component = (kind: string, header: string, loop: string, end = kind) => `.${kind}\n${header}\n${loop}\n.END_${end}\n`;

test('an IDF library gives bodies in millimetres', () => {
  const text = `\uFEFF.HEADER\r\n# a comment\r\n.END_HEADER\r\n${component('ELECTRICAL', '"chip 0805" 10k THOU 100', '0 0 0 0\n0 100 0 0\n0 100 50 0\n0 0 50 0\n0 0 0 0\nPROP POWER 1')}`;
  const { parts, problems } = readIdfLibrary(text + component('MECHANICAL', 'disc d MM 2', '0 5 5 0\n0 8 5 360') + component('MECHANICAL', 'half h MM x', '0 0 0 0\n0 2 0 180'));
  expect(problems).toEqual([]);
  expect(parts.get('chip 0805\u000010k')).toMatchObject({ height: expect.closeTo(2.54, 9), kind: 'electrical', outline: { length: 4 }, box: [0, 0, expect.closeTo(2.54, 9), expect.closeTo(1.27, 9)] });
  // The row with 360 degrees makes the point before it the centre: from (5, 5) to (8, 5) is a
  // radius of 3, hence a box from 2 to 8.
  expect(parts.get('disc\0d')).toMatchObject({ height: 2, outline: { length: 32 }, box: [2, 2, 8, 8].map((v) => expect.closeTo(v, 9)) });
  // The half circle from (0, 0) to (2, 0) runs counterclockwise through (1, -1). Its height 'x' is
  // no number and becomes 0.
  expect(parts.get('half\0h')).toMatchObject({ height: 0, box: [0, -1, 2, expect.closeTo(0, 9)].map((v) => (typeof v === 'number' ? expect.closeTo(v, 9) : v)) });
});

// A wrong end line still closes its section, so the part is kept with a warning. An open section
// is reported when the next one begins or the text ends. Points labelled 1 instead of 0 give no
// outline, so that part is skipped.
test.each([
  [component('ELECTRICAL', 'a b MM 1', '0 0 0 0\n0 1 0 0\n0 1 1 0', 'MECHANICAL'), 1, ['idf.read.end']],
  [`.ELECTRICAL\na b MM 1\n0 0 0 0\n0 1 0 0\n0 1 1 0\n.MECHANICAL\nc d MM 1\n0 0 0 0\n0 1 0 0\n0 1 1 0`, 2, ['idf.read.unclosed', 'idf.read.unclosed']],
  [component('ELECTRICAL', 'a b MM 1', '1 0 0 0\n1 1 0 0\n1 1 1 0'), 0, ['idf.read.component']],
])('a damaged IDF library', (text, count, codes) => {
  const { parts, problems } = readIdfLibrary(text);
  expect([parts.size, problems.map(({ id }) => id.slice(4))]).toEqual([count, codes]);
});

// Collaboration

test('a baseline is read back with every shape', () => {
  const board = exampleEnclosureBoard();
  board.name = 'Ann & Bob';
  const text = writeIdxBaseline(board);
  expect(text.split('\n').slice(0, 3).map((line) => line.slice(0, 45))).toEqual(['<?xml version="1.0" encoding="UTF-8"?>', '<foundation:EDMDDataSet xmlns:foundation="htt', '<foundation:Header xsi:type="foundation:EDMDH']);
  const { description, items, instruction, problems } = readIdx(text)!;
  expect([description, instruction.type, instruction.actor, problems]).toEqual(['Baseline of Ann & Bob', 'SendInformation', 'electrical', []]);
  expect(items.map(({ name }) => name)).toEqual(['Ann & Bob', 'M1', 'M2', 'M3', 'M4', 'K1', 'U1', 'U2', 'J1', 'C1', 'R1']);
  // Material is an upright shape and an opening an inverted one through the same thickness, its
  // points in reverse order.
  expect(items[0].shapes).toEqual([{ lo: 0, hi: 1.6, inverted: false, poly: board.outline }, { lo: 0, hi: 1.6, inverted: true, poly: [...board.cutouts[0]].reverse() }]);
  expect(items[2].shapes).toEqual([{ lo: 0, hi: 1.6, inverted: true, circle: { c: [56.5, 3.5], d: 3.2 } }]);
  expect(items[7]).toMatchObject({ id: 'COMP_U2', at: { x: 40, y: 20, rot: 45 }, properties: { SIDE: 'TOP', PARTNUMBER: 'Controller', ROTATION: '45' }, shapes: [{ hi: 1.2 }] });
  expect(items[10].properties).toMatchObject({ SIDE: 'BOTTOM', HEIGHT_IS_PLACEHOLDER: 'true' });
  expect(readIdx(writeIdxBaseline(Object.assign(new Board(), { name: '' })))!.description).toBe('Baseline of board');
  expect(readIdx(text.replaceAll('PolyLine', 'BSpline'))!.problems).toContainEqual(expect.objectContaining({ id: 'pcb:idx.read.curve' }));
  // Null is the answer to broken XML, a foreign root and plain text. An unknown curve, as in the
  // check before, is a listed problem in a result that can still be used.
  expect([readIdx('<a><b></a>'), readIdx('<other/>'), readIdx('no xml')]).toEqual([null, null, null]);
});

test('a keep-out is the space that must stay free', () => {
  const board = new Board();
  board.addKeepout('place', [[1, 1], [5, 1], [5, 5]], { height: 3 });
  board.addKeepout('place', [[1, 1], [5, 1], [5, 5]]);
  board.addKeepout('via', [[1, 1], [5, 1], [5, 5]]);
  const shapes = readIdx(writeIdxBaseline(board))!.items.filter(({ type }) => type.startsWith('KEEPOUT')).map(({ shapes: [{ lo, hi }] }) => [lo, hi]);
  // A height of 3 leaves room for low parts, so the free space starts there and reaches 100
  // further. Without a height it starts at the surface, and a via keep-out fills the thickness of
  // the board.
  expect(shapes).toEqual([[3, 103], [0, 100], [0, board.thickness]]);
});

test('mechanical design proposes new keep-outs and changes those there are', () => {
  const session = newSession(new Board());
  const poly = [[1, 1], [5, 1], [5, 5]];
  // An unknown id is taken as a new keep-out, which cannot be made without its outline.
  expect(propose(session, 'mechanical', [{ kind: 'keepout', id: 'K7' }]).ok).toBe(false);
  // The first change has to be accepted before the second is proposed, since the second names only
  // a height and takes side and outline from the agreed board.
  for (const change of [{ id: 'K7', poly, height: 2, side: 'top' }, { id: 'K7', height: 4 }]) {
    const { proposal } = propose(session, 'mechanical', [{ kind: 'keepout', ...change }]);
    decide(session, proposal!.id, 'electrical', true);
  }
  expect(boardFromJson(session.board).board!.keepouts).toEqual([{ id: 'K7', kind: 'place', side: 'top', height: 4, poly }]);
});

test('a proposal is made, answered and becomes the agreed board', () => {
  // An unknown side in 'by' falls back to 'electrical', as the history shows.
  const session = newSession(exampleEnclosureBoard(), { by: 'nobody', at: '2024-01-01T00:00:00Z' });
  expect(session).toMatchObject({ revision: 0, proposals: [], history: [{ by: 'electrical', action: 'baseline', at: '2024-01-01T00:00:00Z' }] });
  // A snapshot to prove that refused proposals leave no trace; the first valid one below is
  // therefore still P1.
  const before = JSON.stringify(session);
  const codes = (by: string, changes: unknown) => propose(session, by, changes).problems.map(({ id }) => id);
  expect([codes('sales', [{}]), codes('mechanical', []), codes('mechanical', [{ kind: 'part', ref: 'X9' }])]).toEqual([['pcb:collab.side'], ['pcb:collab.empty'], ['pcb:collab.change']]);
  expect(JSON.stringify(session)).toBe(before);

  // What is there already needs just the fields that change; the new hole M9 brings its place and
  // drill.
  const changes = [{ kind: 'part', ref: 'J1', x: 10 }, { kind: 'hole', id: 'M1', drill: 2.7 }, { kind: 'hole', id: 'M9', x: 30, y: 20, drill: 1 }];
  expect(propose(session, 'mechanical', changes, { note: 'Room for the clip' })).toMatchObject({ ok: true, proposal: { id: 'P1', status: 'open', revision: 0 } });
  // A side cannot answer its own proposal. P1 stays open after this, or the next decision would
  // fail.
  expect(decide(session, 'P1', 'mechanical', true).problems).toMatchObject([{ id: 'pcb:collab.own' }]);
  const answer = decide(session, 'P1', 'electrical', true, { comment: 'Fine <3', at: '2024-02-03T00:00:00Z' });
  const { board } = boardFromJson(session.board);
  expect([session.revision, board!.part('J1')!.x, board!.holes.map(({ id, drill }) => `${id} ${drill}`)]).toEqual([1, 10, ['M1 2.7', 'M2 3.2', 'M3 3.2', 'M4 3.2', 'M9 1']]);
  // The actor of a response is the side that decided, not the one that proposed.
  expect(readIdx(writeIdxResponse(answer.proposal!))).toMatchObject({ description: 'Response to P1', instruction: { type: 'SendChanges', id: 'P1', actor: 'electrical', accept: true, comment: 'Fine <3' } });
  expect(writeIdxResponse(answer.proposal!)).toContain('>2024-02-03T00:00:00Z<');

  // This makes P2, which stays unanswered; a second proposal may be opened beside it.
  propose(session, 'electrical', [{ kind: 'hole', id: 'M9', remove: true }]);
  const open = propose(session, 'electrical', [{ kind: 'keepout', id: 'K1', remove: true }]).proposal!;
  expect([open.id, open.revision]).toEqual(['P3', 1]);
  decide(session, 'P3', 'mechanical', false);
  // The status is read from the object that propose returned, so decide must change that very
  // object. A rejection leaves the revision alone, and a settled proposal cannot be decided again.
  expect([open.status, session.revision, decide(session, 'P3', 'mechanical', true).ok]).toEqual(['rejected', 1, false]);
  expect(readIdx(writeIdxResponse(open))!.instruction.accept).toBe(false);
  expect(session.history.map(({ action }) => action)).toEqual(['baseline', 'proposed', 'accepted', 'proposed', 'proposed', 'rejected']);
});
