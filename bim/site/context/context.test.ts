/*
 * Exercises the way of a site context from JSON text or a map service's answer to a cleaned
 * record, and from there to walls in a model. The inputs mix entries that can be used with ones
 * that can't, so the expected counts show what cleaning drops. Contexts are in metres while walls
 * are in millimetres. No network is needed: fetch is replaced in the test that gathers, and put
 * back after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { limitProblems } from '../limits/check-limits';
import { placePlot } from '../limits/plot';
import { buildSite, cleanSite, readContext, roadFields, roadStrip, siteContext, type Area } from './context';
import { gather } from './gather';
import { addNeighbours, contextWalls, neighbourWalls, standingNeighbours } from './neighbours';

/**
 * The ring is closed, clockwise and has one edge of 5 cm, from x = 20 to 20.05. Reading drops the
 * repeated last point, which leaves 5 corners.
 */
const house = { id: 'b-1', kind: 'building', name: 'Mill', ring: [[20, 0], [20, 8], [20.05, 8], [30, 8], [30, 0], [20, 0]], height: 7.5, heightFrom: 'levels' };
/**
 * Whatever is in `more` replaces the field of the same name. The parcel has only two corners, so
 * cleaning drops it and two items are left.
 */
const file = (more: object) => JSON.stringify({ format: 'orvane-site-context', v: 1, attribution: ['© Survey'], items: [house, { kind: 'road', line: [[0, 0], [9, 0]] }, { kind: 'parcel', ring: [[0, 0], [1, 1]] }], ...more });

test('a context file gives what can be used of it, or why it can’t', () => {
  // The second source repeats an id and the third has none, so one stays. Of the facts, the list
  // has no field that is kept and goes. Version 2 matters for the round trip below: a road makes
  // siteContext write 2, so a record read as 1 would come back different.
  const read = readContext(file({ v: 2, sources: [{ id: 'a', licence: 'CC0' }, { id: 'a' }, {}], info: [{ id: 'soil', value: { mukey: 7, more: 1 } }, { id: 'list', value: [1] }] }));
  if (!read.ok) throw new Error(read.why);
  const [mill, road] = read.site.items;
  expect(mill).toMatchObject({ id: 'b-1', height: 7.5, heightFrom: 'levels', ring: { length: 5 } });
  expect([read.site.items.length, road.kind, read.site.attribution, read.site.sources.length, read.site.info]).toEqual([2, 'road', ['© Survey'], 1, [{ id: 'soil', key: '', value: { mukey: '7' }, src: '' }]]);
  const why = (more: object) => (readContext(file(more)) as { why: string }).why;
  // A foreign format with a high version is "format", not "newer": the version means something
  // only in a file of our own format.
  expect([why({ v: 3 }), why({ format: 'x', v: 3 }), why({ items: [] }), (readContext('{') as { why: string }).why]).toEqual(['newer', 'format', 'empty', 'json']);
  // written and read again it is the same
  const again = readContext(siteContext(read.site));
  expect(again).toEqual(read);
  expect(cleanSite(JSON.parse(JSON.stringify(read.site)))).toEqual(read.site);
});

test('roads have a width that can be one, and a strip that keeps to it at bends', () => {
  // Lanes are rounded, 2.6 to 3, and a width from lanes counts as estimated. Only a real `true`
  // makes a road one-way, so the text "yes" gives false.
  expect(roadFields({ width: 7.456, widthFrom: 'lanes', lanes: 2.6, oneway: 'yes' })).toMatchObject({ width: 7.46, widthFrom: 'lanes', estimated: true, lanes: 3, oneway: false });
  // Widths must lie within 0.3 to 100 m and lanes within 1 to 24. What is outside becomes null and
  // isn't moved to the nearest limit.
  for (const width of [0.2, 150]) expect(roadFields({ width, lanes: 25 })).toMatchObject({ width: null, widthFrom: null, lanes: null });
  expect(roadStrip([[0, 0], [10, 0]], 3)).toEqual([[0, 3], [10, 3], [10, -3], [0, -3], [0, 3]]);
  // Three points give a ring of seven: three on the left, three on the right in reverse, and the
  // first again. Index 1 and index 4 are therefore the two sides of the bend at (10, 0).
  const [, inner, , , outer] = roadStrip([[0, 0], [10, 0], [10, 10]], 1)!;
  expect([inner, outer].flat().map(Math.round)).toEqual([9, 1, 11, -1]);
  expect(roadStrip([[0, 0]], 3)).toBeNull();
});

test('what is gathered has the same ids each time', () => {
  const ring = [[0, 0], [10, 0], [10, 10]];
  // Two equal buildings hash to the same id, so the second gets the suffix -2.
  const items = [{ kind: 'building', ring }, { kind: 'building', ring }];
  // The day of the source wins over `now`. Without roads the record is version 1, and the radius
  // falls back to 150.
  const site = buildSite({ origin: { lat: 1, lon: 2 }, items, sources: [{ id: 'osm', fetched: '2025-04-03T10:00:00Z' }], now: new Date('2026-02-01') });
  expect([site.items.map(({ id }) => id), site.v, site.fetched, site.radius]).toEqual([['b-ferota', 'b-ferota-2'], 1, '2025-04-03', 150]);
});

afterEach(() => void vi.unstubAllGlobals());

test('a service’s answer becomes buildings with their heights and roads as far as they matter', async () => {
  const at = (x: number, y: number) => ({ lat: y / 1000, lon: x / 1000 }); // metres, as the plan below has them
  const box = (x: number, y: number) => [at(x, y), at(x + 9, y), at(x + 9, y + 9), at(x, y + 9), at(x, y)];
  const asked: string[] = [];
  // The church's two outer pieces both start at (0, 40), so the second has to be turned round
  // before they join; its inner ring is left out. A proposed road has no usual width and is
  // dropped, as is the null, which leaves four items.
  const elements = [
    { type: 'way', geometry: box(20, 0), tags: { building: 'house', height: '24 ft', 'addr:street': 'Mill Lane', 'addr:housenumber': '3' } },
    { type: 'way', geometry: box(40, 0), tags: { building: 'yes', 'building:levels': '3' } },
    { type: 'relation', members: [{ role: 'outer', geometry: [at(0, 40), at(9, 40), at(9, 49)] }, { role: 'outer', geometry: [at(0, 40), at(0, 49), at(9, 49)] }, { role: 'inner', geometry: box(3, 43) }], tags: { building: 'church', name: 'St. Mary' } },
    { type: 'way', geometry: [at(-900, -5), at(900, -5)], tags: { highway: 'residential', name: 'Mill Lane', lanes: '2' } },
    { type: 'way', geometry: [at(0, 0), at(5, 5)], tags: { highway: 'proposed' } },
    null,
  ];
  vi.stubGlobal('fetch', async (address: string) => {
    asked.push(address);
    return new Response(JSON.stringify({ elements }));
  });
  const found = await gather('https://maps.example/api?key=1', { lat: 0, lon: 0, toPlan: (lon, lat) => [lon * 1000, lat * 1000] }, 100, new AbortController().signal);
  // The address already has a question mark, so the query is added with an ampersand.
  expect(decodeURIComponent(asked[0])).toContain('key=1&data=[out:json][timeout:25];(way["building"](around:100,0.0000000,0.0000000);');
  const site = buildSite(found);
  const [house, block, church, road] = site.items as [Area, Area, Area, { line: [number, number][]; width: number; widthFrom: string }];
  // The house has no name and takes its street and number. Three levels of 3 m make 9 m, and the
  // church's joined ring loses its closing point, leaving 4 corners.
  expect([house.name, house.height, block.height, block.heightFrom, church.name, church.ring.length]).toEqual(['Mill Lane 3', 24 * 0.3048, 9, 'levels', 'St. Mary', 4]);
  // The road is cut by an outline at 1.2 times the radius, so 900 m on either side shrink to about
  // 120. Two lanes of 3.25 m give 6.5 and take precedence over the usual width of a residential
  // road.
  expect([site.items.length, road.line.map(([x]) => Math.abs(Math.round(x))), road.width, road.widthFrom]).toEqual([4, [120, 120], 6.5, 'lanes']);
  vi.stubGlobal('fetch', async () => new Response('busy'));
  await expect(gather('https://maps.example/api', { lat: 0, lon: 0, toPlan: () => [0, 0] }, 100, new AbortController().signal)).rejects.toThrow('ctx.err.answer');
});

test('a neighbour has walls with their outside outwards, and no check of the project counts them', async () => {
  const read = readContext(file({}));
  if (!read.ok) throw new Error(read.why);
  const buildings = read.site.items.filter((item): item is Area => item.kind === 'building');
  const walls = contextWalls(buildings);
  expect(walls).toHaveLength(4); // the one of 5 cm is none
  // The sum is twice the signed area. Above zero means anticlockwise, although the house was given
  // clockwise, so the outside lies on the right of each wall.
  expect(walls.reduce((sum, { a, b }) => sum + a[0] * b[1] - b[0] * a[1], 0)).toBeGreaterThan(0);
  const { editor, w, levels } = await openBuilding([0]);
  // The plot ends at 10 m and the house begins at 20 m, so its walls would lie outside the plot if
  // they were counted.
  editor.modelChange(placePlot({ points: [[0, 0], [10_000, 0], [10_000, 10_000], [0, 10_000]], height: 3000 }));
  editor.modelChange(addNeighbours(buildings, levels()[0].guid));
  expect([neighbourWalls(w()).size, w().index.ofType('IFCSPACE').length, [...standingNeighbours(w())]]).toEqual([4, 0, ['b-1']]);
  expect(limitProblems(w(), null, { t: (key) => key, length: String })).toEqual([]);
});
