/*
 * Checks page setups from their cleaning to the printed page. Stores are cleaned, changed and
 * copied into, setups go through a written DWG or DXF and back, and a drawn sheet is laid onto
 * paper. The tests share only constants that none of them changes.
 */
import { describe, expect, it } from 'vitest';
import { CadOut } from '../dwg/cad-out';
import { readDwg } from '../dwg/read';
import { writeDwg } from '../dwg/write/write';
import { readDxfModel } from '../dxf/read';
import { modelDxf } from '../dxf/write';
import type { DrawItem } from '../pdf/draw-list';
import { cleanPageSetups, cleanSetup, copySetups, plotted, setupsFromFile, setupToPlot, upsertSetup, type PageSetup } from './page-setups';

const papers = { a4: [297, 210], a3: [420, 297], a1: [841, 594] } as const;
/**
 * Cleaning fills in the defaults, so the expected setups below are complete. A bad name or size
 * would give null here.
 */
const setup = (part: Partial<PageSetup>): PageSetup => cleanSetup({ name: 'Plot', paper: 'a3', ...part }, papers)!;

describe('a store of page setups', () => {
  it('keeps the first of two names, and the one of views only while it is there', () => {
    // "plot" counts as a second "Plot", and the 5 mm side of "Thin" is under the least of 10. The
    // setup of views is looked up by its exact spelling.
    const store = cleanPageSetups({ setups: [setup({ name: 'Plot' }), setup({ name: 'plot' }), { name: 'Thin', w: 5, h: 300 }], model: 'plot' }, papers);
    expect(store).toMatchObject({ setups: [{ name: 'Plot' }], model: '' });
  });

  it('a renamed setup stays that of the views, and no name is taken twice', () => {
    const store = { setups: [setup({}), setup({ name: 'Half' })], model: 'Plot' };
    expect(upsertSetup(store, setup({ name: 'Whole' }), 'PLOT', papers)).toMatchObject({ ok: true, store: { model: 'Whole' } });
    expect(upsertSetup(store, setup({ name: 'half' }), 'Plot', papers)).toMatchObject({ ok: false, error: 'taken' });
  });

  it('copies get free names, and one that is here already comes once', () => {
    const store = { setups: [setup({}), setup({ name: 'Plot (2)', scale: 1 })], model: '' };
    const { added, store: more } = copySetups(store, [setup({ scale: 0.5 })], papers);
    expect(added).toEqual(['Plot (3)']);
    // Apart from their numbers these equal "Plot (3)" and "Plot (2)", scale included, so both are
    // passed over.
    expect(copySetups(more, [setup({ scale: 0.5 }), setup({ scale: 1 })], papers).added).toEqual([]);
  });
});

it.each(['dwg', 'dxf'])('page setups come back from a %s drawing', (kind) => {
  const half = setup({ name: 'Half size', paper: 'a4', orient: 'portrait', scale: 0.5, center: false, ox: 3, oy: 4, style: 'office' });
  const window = setup({ name: 'Part', area: 'window', window: [10, 20, 110, 90] });
  const out = new CadOut({ plots: { named: [half, window].map((each) => setupToPlot(each, { styleSheet: `${each.style || 'plain'}.ctb` })) } });
  // The layout repeats the named "Half size", which must still be listed once.
  out.sheet({ name: 'A-101', w: 420, h: 297, items: [], viewports: [], plot: setupToPlot(half, { styleSheet: 'office.ctb' }) });
  const model = out.model();
  const read = kind === 'dwg' ? readDwg(writeDwg(model, { version: 'AC1024' }).bytes) : readDxfModel(modelDxf(model).text);
  const named = read.objects.flatMap((each) => (each.type === 'PLOTSETTINGS' ? [each.plot] : []));
  // "Part" has no style, so it was written with plain.ctb and comes back as "plain".
  expect(setupsFromFile(read.layouts.filter(({ name }) => name !== 'Model'), named, papers)).toEqual([half, { ...window, style: 'plain' }]);
});

describe('pages', () => {
  const line = (x0: number, y0: number, x1: number, y1: number): DrawItem => ({ t: 'line', pts: [[x0, y0], [x1, y1]], w: 0.5 });
  const sheet = { w: 841, h: 594, items: [line(0, 0, 841, 0), line(100, 100, 300, 100)] };
  const drawn = (items: readonly DrawItem[]) => items.flatMap((item) => (item.t === 'line' ? [item] : []));

  it('a sheet fits its paper at half the size, in the middle, with finer lines', () => {
    const [page] = plotted(sheet, setup({ scale: 0.5 }));
    expect([page.w, page.h]).toEqual([420, 297]);
    // 841 at half size is 420.5 on 420 mm, so centring shifts x by -0.25: 50 becomes 49.75.
    expect(drawn(page.items)[1]).toMatchObject({ w: 0.25, pts: [[49.75, 50], [149.75, 50]] });
  });

  it('a sheet over several pages shows every part at its true size', () => {
    const pages = plotted(sheet, setup({ tile: true, overlap: 10 }));
    expect(pages).toHaveLength(9); // 841 mm on 410 with 10 shared are three, and so are 594 on 287
    // Lines are not cut at a page's edge but covered with white, so they keep their full length.
    const lengths = pages.flatMap(({ items }) => drawn(items).map(({ pts: [a, b] }) => Math.round(b[0] - a[0])));
    expect(new Set(lengths)).toEqual(new Set([841, 200]));
    // The long line crosses the three pages of the bottom row, the short one lies on a single page
    // above.
    expect(plotted(sheet, setup({ tile: true, overlap: 10, skipEmpty: true }))).toHaveLength(4);
  });

  it('a part fills the paper, and what lies beside it is hidden', () => {
    const [page] = plotted(sheet, setup({ area: 'window', window: [150, 50, 250, 150] }));
    // The line at y 0 is below the window and left out. The other passes both sides, and that
    // brings white strips on all four.
    const [only, ...white] = page.items;
    expect(only).toMatchObject({ t: 'line' });
    expect(white.every((item) => item.t === 'fill' && item.g === 1)).toBe(true);
    expect(white).toHaveLength(4);
  });
});
