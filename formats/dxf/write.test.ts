/*
 * Draws small plans with CadOut, writes the resulting model out and reads it back, then checks
 * what a reader would find. The same expectations run once by way of DXF and once by way of DWG,
 * so both formats have to keep the same geometry, layers, texts, sheets and dimensions. Items are
 * given in millimetres of paper and come back in drawing units, 50 times as large. A last check
 * covers the rounding of pen widths by itself.
 */
import { describe, expect, it } from 'vitest';
import { CadOut, lineweightOf } from '../dwg/cad-out';
import type { DrawingModel, Entity } from '../dwg/model';
import { readDwg } from '../dwg/read';
import { writeDwg } from '../dwg/write/write';
import type { DrawItem } from '../pdf/draw-list';
import { readDxfModel } from './read';
import { modelDxf } from './write';

/// A wall of 5 m as it is drawn at 1 : 50, with its hatch, its name, an arc, a dashed line, and what paper hides.
const wall: DrawItem[] = [
  { t: 'line', pts: [[0, 2], [100, 2]], w: 0.13, dash: [2, 1], layer: 'above' },
  { t: 'fill', polys: [[[0, 0], [100, 0], [100, 4], [0, 4]]], g: 1, layer: 'hatch' },
  { t: 'fill', polys: [[[0, 0], [100, 0], [100, 4], [0, 4]]], hatch: { cross: false, gap: 1 }, g: 0.35, layer: 'hatch' },
  { t: 'line', pts: [[0, 0], [100, 0], [100, 4], [0, 4], [0, 0]], w: 0.5, layer: 'walls' },
  { t: 'line', pts: [[-20, 2], [20, 2]], w: 0.13, dash: [2, 1], layer: 'above' },
  { t: 'line', pts: Array.from({ length: 19 }, (_, i) => [18 * Math.cos((i * Math.PI) / 36), 18 * Math.sin((i * Math.PI) / 36)] as const), w: 0.18, layer: 'doors' },
  { t: 'text', s: 'Außen ^ “é”\nwall', x: 50, y: 1, size: 10, layer: 'notes' },
];

/**
 * Model coordinates are 50 times those on paper, shifted by 1000 in x, so x = 100 becomes 6000.
 * The layer names get a capital, which is why the checks look for "Walls". The first sheet has a
 * viewport, the second only a text.
 */
function drawing(): DrawingModel {
  const out = new CadOut({ ratio: 50, nameOf: (layer) => layer[0].toUpperCase() + layer.slice(1) });
  out.draw(wall, { times: 50, x: 1000, y: 0 });
  out.sheet({ name: 'A-101 Plan', w: 420, h: 297, items: [{ t: 'line', pts: [[10, 10], [410, 10]], w: 0.5 }], viewports: [{ box: [100, 100, 220, 160], ratio: 50, at: [3500, 100] }] });
  out.sheet({ name: 'A-102', w: 297, h: 420, items: [{ t: 'text', s: 'Second', x: 10, y: 10, size: 8, align: 'left' }], viewports: [] });
  return out.model();
}

/**
 * Each way takes a model and returns it as read from the written form. The DXF way also fails if
 * any entity was left out in writing.
 */
const back = {
  DXF: (model: DrawingModel) => {
    const { text, skipped } = modelDxf(model);
    expect(skipped).toEqual({});
    return readDxfModel(text);
  },
  DWG: (model: DrawingModel) => readDwg(writeDwg(model, { version: 'AC1024' }).bytes),
};
/**
 * Filters by type and narrows it for the compiler; the order is kept, so the first result is the
 * first one in the block.
 */
const of = <T extends Entity['type']>(entities: readonly Entity[], type: T) => entities.filter((entity): entity is Extract<Entity, { type: T }> => entity.type === type);

describe.each(Object.entries(back))('a drawn plan read back from %s', (_, read) => {
  const model = read(drawing());
  const space = model.blocks.find(({ name }) => /^\*model_space$/i.test(name))!.entities;

  it('has the wall’s corners at true size, on its layer with its pen', () => {
    const [outline] = of(space, 'LWPOLYLINE');
    expect(outline).toMatchObject({ layer: 'Walls', closed: true });
    // Five points were drawn, the last equal to the first; they come back as four vertices and the
    // closed flag. The corner (100, 4) becomes 1000 + 5000 and 200.
    expect(outline.vertices.map(({ x, y }) => [x, y])).toEqual([[1000, 0], [6000, 0], [6000, 200], [1000, 200]]);
    // Lineweights are counted in hundredths of a millimetre, so the pen of 0.5 gives 50.
    expect(model.tables.layers.find(({ name }) => name === 'Walls')!.lineweight).toBe(50);
  });

  it('keeps hatches, arcs and texts as what they are, and leaves out what the wall hides', () => {
    expect(of(space, 'HATCH')).toMatchObject([{ solid: false, lines: [{ dashes: [] }] }]);
    const [arc] = of(space, 'ARC');
    // The 19 points lie 5° apart on a radius of 18, a quarter circle that must be recognised as an
    // arc: 18 × 50 = 900, ending at π / 2 = 1.571 radians.
    expect([arc.radius, arc.startAngle, arc.endAngle].map((value) => Math.round(value * 1000) / 1000)).toEqual([900, 0, 1.571]);
    expect(of(space, 'TEXT')[0]).toMatchObject({ value: expect.stringMatching(/^Außen \^ “é”\s+wall$/), hAlign: 1 });
    // the first dashed line lies under the wall; the second one over it
    expect(of(space, 'LINE').map(({ start, end }) => [start.x, end.x])).toEqual([[0, 2000]]);
    // A gap is stored as a negative length, so the dash pattern [2, 1] becomes 2 and -1.
    expect(model.tables.linetypes.find(({ name }) => name === of(space, 'LINE')[0].linetype)!.elements.map(({ length }) => length)).toEqual([2, -1]);
  });

  it('shows the 5 m as 100 mm on its sheet', () => {
    expect(model.layouts.map(({ name }) => name)).toEqual(['Model', 'A-101 Plan', 'A-102']);
    const sheet = model.blocks.find(({ record }) => record === model.layouts[1].blockRecord)!;
    // The first viewport of the sheet is passed over; the one placed by the drawing comes second.
    const [, port] = of(sheet.entities, 'VIEWPORT');
    // The port is 60 high and sees 60 × 50 = 3000 units, so 5000 units take 5000 × 60 / 3000 = 100
    // on paper.
    expect((5000 * port.height) / port.viewHeight!).toBeCloseTo(100, 9);
    expect([port.viewCenter, port.center]).toMatchObject([{ x: 3500, y: 100 }, { x: 160, y: 130 }]);
    expect(model.layouts[1].plot).toMatchObject({ paperWidth: 420, paperHeight: 297 });
    const second = model.blocks.find(({ record }) => record === model.layouts[2].blockRecord)!;
    expect(of(second.entities, 'TEXT').map(({ value }) => value)).toEqual(['Second']);
  });
});

describe.each(Object.entries(back))('dimensions read back from %s', (_, read) => {
  it('measure their points, and are drawn as on paper', () => {
    // Line and text share one dim object, and the pair is expected back as a single dimension.
    const figure = (s: string, y: number): DrawItem[] => {
      const dim = { a: [0, 0], b: [100, 0], line: [100, y], text: [50, y + 1], height: 2 } as const;
      return [{ t: 'line', pts: [[0, y], [100, y]], w: 0.13, layer: 'dimensions', dim }, { t: 'text', s, x: 50, y: y + 1, size: 8, layer: 'dimensions', dim }];
    };
    const out = new CadOut({ ratio: 50 });
    out.draw([...figure('5000', 10), ...figure('5.00', 20), ...figure('about 5 m', 30)], { times: 50, x: 0, y: 0 });
    const model = read(out.model());
    const dims = model.blocks.find(({ name }) => /^\*model_space$/i.test(name))!.entities.flatMap((each) => (each.type === 'DIMENSION_ALIGNED' ? [each] : []));
    // A text that equals the measured value, in units or in metres, comes back empty; only "about
    // 5 m" has to be kept as words.
    expect(dims.map(({ text, measurement }) => [text, measurement])).toEqual([['', 5000], ['', 5000], ['about 5 m', 5000]]);
    expect(dims[0]).toMatchObject({ xline1: { x: 0, y: 0 }, xline2: { x: 5000, y: 0 }, defPoint: { x: 5000, y: 500 } });
    const styles = dims.map(({ dimstyle }) => model.tables.dimstyles.find(({ name }) => name === dimstyle)!.vars);
    // "5.00" needs a factor of 0.001 and two decimals to show 5000 as metres. A style without
    // DIMLFAC counts as factor 1.
    expect(styles.map(({ DIMSCALE, DIMLFAC = 1, DIMDEC }) => [DIMSCALE, DIMLFAC, DIMDEC])).toEqual([[50, 1, 0], [50, 0.001, 2], [50, 1, 0]]);
    const drawn = model.blocks.find(({ name }) => name.toUpperCase() === dims[0].block?.toUpperCase())!;
    expect(drawn.entities.map(({ type }) => type)).toEqual(['LINE', 'TEXT']);
  });
});

it('pens take the nearest width that drawings know', () => expect([0.06, 0.13, 0.5, 3].map(lineweightOf)).toEqual([5, 13, 50, 211]));
