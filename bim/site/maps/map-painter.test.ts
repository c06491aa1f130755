/*
 * Runs the painter over a fake server and a fake canvas, and checks where a tile lands on the pane
 * and that layers which can't be shown cause no request. The fake context draws nothing: it
 * remembers the last transform and works out where a picture's middle would fall. Where a tile is
 * expected, painting happens twice, since the first paint asks the store and the second draws what
 * has come meanwhile.
 */
import { beforeAll, expect, test } from 'vitest';
import { byCode, crsFromEntry, frame, loadCatalog } from '../systems/crs';
import { freshState, MapPainter, type LayerState } from './map-painter';
import { record, systemFields, type MapLayer } from './map-records';
import type { Affine, WarpPiece } from './placing';
import { TileStore } from './tile-store';

beforeAll(() => loadCatalog());

const wait = () => new Promise((resolve) => setTimeout(resolve, 20));
/**
 * The minus turns y over: 0 mm lies at pixel 500, the lower edge, and 50,000 mm at pixel 0.
 */
const T: Affine = [0.01, 0, 0, -0.01, 0, 500]; // model millimetres to a pane of 100 by 50 m

/// A painter over a server that has every picture, and where on the pane it draws their middles.
function painting(layers: MapLayer[], placed = true) {
  const states = new Map<string, LayerState>();
  // An id must get the same object each time, for the painter keeps its plans and the matrices
  // that came in it between paints.
  const state = (id: string) => states.get(id) ?? states.set(id, freshState()).get(id)!;
  const asked: string[] = [];
  const img = { width: 256, height: 256, close() {} } as ImageBitmap;
  const store = new TileStore<WarpPiece[]>({
    internet: () => true,
    state,
    changed() {},
    fetch: async (url) => {
      asked.push(String(url));
      return new Response('x', { headers: { 'content-type': 'image/png' } });
    },
    decode: async () => img,
  });
  const system = crsFromEntry(byCode(25832)!);
  const project = frame({ ...system, local: { scale: 0.001, rotation: 90, from: [0, 0], to: [500_000, 5_300_000] } });
  const painter = new MapPainter({ layers: () => layers, shows: ({ visible }) => visible, frame: () => (placed ? project : null), state, picture: () => ({ status: 'missing', img: null }), store });
  const paint = () => {
    const middles: number[][] = [];
    let m: Affine = [1, 0, 0, 1, 0, 0];
    const ctx = {
      save() {}, restore() {},
      setTransform: (...next: number[]) => (m = next as unknown as Affine),
      // Counts just the piece that starts at the picture's corner and has its full width. These
      // numbers are the source's, so the overlap added to the target doesn't move the middle.
      drawImage: (_: unknown, u: number, v: number, w: number, h: number) => u === 0 && v === 0 && w === 256 && middles.push([m[0] * 128 + m[2] * (h / 2) + m[4], m[1] * 128 + m[3] * (h / 2) + m[5]]),
    };
    const told = painter.paint(ctx as unknown as CanvasRenderingContext2D, T, { w: 1000, h: 500 });
    return { told, middles };
  };
  return { paint, asked, state };
}

const utmTiles = (more: Partial<MapLayer> = {}): MapLayer =>
  record({
    kind: 'wmts', url: 'https://maps.example/wmts', layer: 'dop', set: 'utm', attribution: '© State', ...systemFields(crsFromEntry(byCode(25832)!)),
    // tiles of 25.6 m
    grid: JSON.stringify({ code: 25832, origin: [499_900, 5_300_200], matrices: [{ id: '9', res: 0.1, tw: 256, th: 256, mw: 100, mh: 100 }] }),
    ...more,
  }, []);

test('a WMTS tile lies where its grid and the building have it', async () => {
  const { paint, asked } = painting([utmTiles()]);
  paint();
  await wait();
  const { told, middles } = paint();
  expect(told).toEqual(['© State']);
  // the tile in column 3 and row 5 has its middle at 499,989.6 / 5,300,059.2: with the model's x axis to the north,
  // that is 59.2 m along it and 10.4 m to the left
  expect(asked.some((url) => /TILEMATRIX=9&TILEROW=5&TILECOL=3$/.test(url))).toBe(true);
  // 59,200 mm times 0.01 are 592 px; 10,400 mm are 104 px, counted up from 500.
  expect(middles.some(([x, y]) => Math.hypot(x - 592, y - (500 - 104)) < 0.01)).toBe(true);
});

test('what is hidden, has no place or a definition that says nothing is neither painted nor asked for', async () => {
  // The first case stops at `shows`, the others at `conv`, which gives null without a frame or
  // with an unusable definition.
  for (const [layers, placed] of [[[utmTiles({ visible: false })], true], [[utmTiles()], false], [[utmTiles({ crsProj4: 'nonsense' })], true]] as const) {
    const { paint, asked } = painting([...layers], placed);
    expect(paint()).toEqual({ told: [], middles: [] });
    await wait();
    expect(asked).toEqual([]);
  }
});
