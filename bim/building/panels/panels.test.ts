/*
 * Checks framing from single panels up to stored ones and the PDF file. Most tests build a panel
 * straight from plain sizes and compare positions, lengths and marks that can be worked out by
 * hand from a piece 38 thick. Others hand made-up records to the nesting and to the cleaning of
 * stored panels. One test goes through a sample building instead: it adds a wall and a floor,
 * reads them back as hosts, and stores and reads settings through the editor.
 */
import { expect, test } from 'vitest';
import { addWall } from '../../walls/wall-model';
import { op } from '../../write/operation';
import { placeDrawnFloor } from '../../floors/floor-ops';
import { openBuilding } from '../sample-building';
import { floorPanel, roofPanel, wallPanel } from './builders';
import { nestBars } from './nesting';
import { cutList, type Panel, type PieceKind } from './panel';
import { builtPanels, panelHosts } from './panel-hosts';
import { PdfPages } from './pdf-pages';
import { cleanFraming, panelProblems, readPanels, savePanels, type StoredPanel } from './stored-panels';

const planed = { material: 'cls', size: '38×184', spacing: 400 };
/**
 * Gives the left edge and rounded length of each piece of one kind, in the order in which the
 * panel lists them.
 */
const sizes = (panel: Panel, kind: PieceKind) => panel.pieces.filter((piece) => piece.kind === kind).map(({ x, length }) => [x, Math.round(length)]);
const marks = (panel: Panel) => cutList(panel).map(({ mark, length, count }) => `${mark} ${Math.round(length)} ×${count}`);

test('joists stand at their spacing, between rims and with blocking between them', () => {
  const panel = floorPanel({ ...planed, width: 3600, span: 4000 });
  // Joists stand centred on the spacing: the second starts at 400 - 19 = 381. The first and last
  // are flush with the ends, so the last starts at 3600 - 38 = 3562.
  expect(sizes(panel, 'joist').map(([x]) => x)).toEqual([0, 381, 781, 1181, 1581, 1981, 2381, 2781, 3181, 3562]);
  // Joists are the span less two rims, 4000 - 76 = 3924. Blocking fills the clear gaps: 400 - 38 =
  // 362 between regular joists, and 381 - 38 = 343 at both ends.
  expect(marks(panel)).toEqual(['J1 3924 ×10', 'R1 3600 ×2', 'B2 362 ×7', 'B1 343 ×2']);
  expect(panel.summary).toEqual({ pieces: 21, metres: 49.66 });
  // no two joists in one place
  expect(sizes(floorPanel({ ...planed, width: 3640 }), 'joist').slice(-2).map(([x]) => x)).toEqual([3181, 3602]);
  expect(sizes(floorPanel({ ...planed, width: 38 }), 'joist')).toHaveLength(1);
  // An unknown size gives an empty panel with an issue, not an exception.
  expect(floorPanel({ material: 'cls', size: '1×1' })).toMatchObject({ pieces: [], issues: [{ code: 'size', size: '1×1' }] });
});

test('a window in a wall stands between full studs, under a header and over a sill', () => {
  const panel = wallPanel({ ...planed, kind: 'wall', width: 3000, height: 2500, openings: [{ x: 1000, sill: 900, width: 1200, height: 1200 }] });
  // Outwards from the opening at 1000 come the jack at 962 and the king at 924. Kings are 2500
  // less three thicknesses, 2386; jacks end at the top of the opening, 900 + 1200 - 38 = 2062.
  expect(sizes(panel, 'king')).toEqual([[924, 2386], [2238, 2386]]);
  expect(sizes(panel, 'jack')).toEqual([[962, 2062], [2200, 2062]]);
  // The header rests on both jacks, so it is 1200 + 2 × 38 long, while the sill only fills the
  // opening.
  expect(sizes(panel, 'header')).toEqual([[962, 1276]]);
  expect(sizes(panel, 'sill')).toEqual([[1000, 1200]]);
  // The regular places 1181, 1581 and 1981 fall within the opening and get no full stud.
  expect(sizes(panel, 'stud').map(([x]) => x)).toEqual([0, 381, 781, 2381, 2781, 2962]);
  // jacks and joists share a letter, and so do others: every different piece has a mark of its own
  const all = new Map(panel.pieces.map(({ mark, kind, length }) => [mark, `${kind} ${length}`]));
  // The map keeps the last piece of each mark, so two different pieces under one mark would make
  // the earlier one fail.
  expect(panel.pieces.every(({ mark, kind, length }) => all.get(mark) === `${kind} ${length}`)).toBe(true);
});

test('rafters are as long as the slope is above them', () => {
  const gable = roofPanel({ ...planed, kind: 'roof', spacing: 600, outline: [[0, 0], [6000, 0], [6000, 4000], [0, 4000]] });
  // Every rafter of a rectangle is the height of 4000 less one thickness of 38.
  expect(new Set(sizes(gable, 'rafter').map(([, length]) => length))).toEqual(new Set([3962]));
  const hip = roofPanel({ ...planed, kind: 'roof', spacing: 600, outline: [[0, 0], [6000, 0], [3000, 3000]] });
  expect(sizes(hip, 'ridge')).toEqual([]);
  // The outline rises as much as it runs, so a rafter whose left edge is at 1181 is 1181 long
  // there, at its shorter side. An outline ending in a point has no ridge.
  expect(sizes(hip, 'rafter').find(([x]) => x === 1181)?.[1]).toBe(1181);
});

test('pieces are cut from the fewest lengths', () => {
  const piece = (length: number, count: number) => ({ mark: 'S1', profile: '45×145', material: 'timber', length, count });
  const { groups, bought, waste } = nestBars([piece(2390, 3), piece(7000, 1)]);
  // The piece of 7000 gets a bar of its own length. Two of 2390 from 4800 leave 20, of which 3 go
  // to the cut between them, and the third leaves 10 of 2400; so 27 is wasted in all.
  expect(groups[0].bars.map(({ stock, cuts, drop }) => [stock, cuts.length, Math.round(drop)])).toEqual([[7000, 1, 0], [4800, 2, 17], [2400, 1, 10]]);
  expect([bought, waste]).toEqual([14_200, 27]);
});

test('what is wrong with a panel', () => {
  const wall = (spacing: number) => panelProblems(wallPanel({ ...planed, spacing, kind: 'wall', width: 6100, height: 2500, openings: [] }), undefined, { name: 'W1' }).map(({ id, severity, msg }) => [id, severity, msg.vars]);
  // The plates are longer than the longest stock, but pieces of one mark share one warning. A
  // spacing of 600 is still allowed; 610.5 adds the second warning below.
  expect(wall(600)).toEqual([['frm:long:W1:P1', 'warning', { name: 'W1', mark: 'P1', length: 6100, max: 6000 }]]);
  expect(wall(610.5)).toHaveLength(2);
  expect(panelProblems(floorPanel({ size: 'x' }))).toMatchObject([{ code: 'frm.size', severity: 'error' }]);
});

const stored = (id: string, host = 'g'): StoredPanel => ({ id, host, kind: 'wall', ...planed, rim: true, blocking: true });

test('stored panels get names of their own', () => {
  // The last two entries are unusable and must drop out without an error, also when they are the
  // only ones.
  const ids = (...given: string[]) => cleanFraming({ panels: [...given.map((id) => stored(id)), null, { kind: 'wall' }] })?.panels.map(({ id }) => id);
  expect(ids('a', 'a', '')).toEqual(['a', 'p2', 'p3']);
  // The second panel would become "p2" by its place, but that is taken, so an "x" is added.
  expect(ids('p2', 'p2')).toEqual(['p2', 'p2x']);
  expect([ids(), cleanFraming('x'), cleanFraming(null)]).toEqual([undefined, null, null]);
});

test('walls and floors of a model as panels', async () => {
  const { editor, w, levels } = await openBuilding([0, 3000]);
  const [ground] = levels();
  const wall = editor.modelChange(op((writer) => ({ ...addWall(writer, { storey: ground.id, a: [0, 0], b: [9000, 0], typeKey: 'generic-200' }), ids: [] })));
  const corner = [[0, 0], [8000, 0], [8000, 3000], [4000, 3000], [4000, 6000], [0, 6000]] as [number, number][];
  editor.modelChange(placeDrawnFloor({ storey: ground.guid, points: corner, thickness: 200 }));
  const hosts = panelHosts(w(), ground.id);
  expect(hosts.map(({ kind, shapes, uneven }) => [kind, shapes.length, uneven])).toEqual([['wall', 2, false], ['floor', 4, false]]);
  const settings = stored('', w().guidOf(wall.id!)!);
  expect(builtPanels(hosts[0], settings).map(({ panel }) => panel.width)).toEqual([4500, 4500]);
  // The id is filled in first, because an empty one would come back from reading as "p1".
  editor.modelChange(savePanels([{ ...settings, id: 'a' }]));
  expect(readPanels(w())).toEqual([{ ...settings, id: 'a' }]);
});

test('a PDF tells readers where each of its objects begins', () => {
  const pages = new PdfPages('Łódź (1)');
  for (const words of ['Außenwand × 2', '€ 5']) {
    pages.add();
    pages.text(40, 40, words);
  }
  const file = new TextDecoder().decode(pages.bytes());
  const table = file.slice(Number(/startxref\n(\d+)/.exec(file)![1]));
  const places = [...table.matchAll(/^(\d{10}) 00000 n $/gm)].map(([, at]) => Number(at));
  // Five objects serve the whole file, and each of the two pages adds two.
  expect(places).toHaveLength(9);
  // Compares eight characters, which fits only while the object numbers have one digit.
  places.forEach((at, i) => expect(file.slice(at, at + 8)).toBe(`${i + 1} 0 obj\n`));
  expect(file).toContain('<4175df656e77616e6420d72032> Tj');
  expect(file).toContain('<802035> Tj');
  // The stated length of each stream must be that of its content, or readers may lose the end of
  // the page.
  for (const [, length, content] of file.matchAll(/Length (\d+) >>\nstream\n([\s\S]*?)\nendstream/g)) expect(content).toHaveLength(Number(length));
});
