/// What a sheet takes of the page's own work: a plan, two sections and a schedule of the sample house, drawn, laid out and
/// written as a PDF, against a second; and how drawing a plan grows with it.

import { readFile } from 'node:fs/promises';
import Module from 'manifold-3d';
import { setPdf } from '../formats/pdf/pages';
import * as IfcEngine from '../bim/ifc/engine';
import { readLevels } from '../bim/model/levels';
import { IfcModel } from '../bim/model/ifc-model';
import { emptyScene, type PlanScene, type SceneWall } from '../bim/plan/scene/scene';
import { composeSheet, type DrawingCell } from '../bim/sheets/compose';
import { PEN_SETS } from '../bim/sheets/drawing/pens';
import { planBounds, planItems, type Style } from '../bim/sheets/drawing/plan';
import { tableItems, tableSize } from '../bim/sheets/drawing/table';
import { uprightItems } from '../bim/sheets/drawing/upright';
import { titleBlockItems } from '../bim/sheets/title-block';
import { drawView } from '../bim/views/drawings/draw-view';
import { viewFrameOf } from '../bim/views/drawings/view-frame';
import { ModelWriter } from '../bim/write/writer';
import { timed } from './tools/timed';

/**
 * Loads the sample house once, then times drawing and composing a sheet from it, and separately
 * drawing plans of made-up walls. Each view becomes a cell with bounds and a draw function;
 * composeSheet is handed these cells and its result goes to setPdf. The plan cell and the timing
 * of plans share the same wall generator and this style. Loading the model and reading its levels
 * come first and stay out of the times.
 */
const style: Style = { pens: PEN_SETS.standard, classOf: () => 'IfcWall', heights: { text: 2.5, note: 2.5, dimension: 2.2, tag: 2.5, title: 3.5 } };

export default async function sheets(): Promise<Record<string, number>> {
  const kernel = await Module();
  // Manifold's module needs setup after it is instantiated and before its geometry classes are
  // used, so this comes ahead of handing the kernel to the model.
  kernel.setup();
  const model = await IfcModel.create(IfcEngine, undefined, { booleanKernel: kernel });
  const loaded = await model.load(await readFile('bim/app/sample/sample-house.ifc'));
  const w = new ModelWriter(IfcEngine, model.api, model.mid);
  const levels = readLevels(w);
  const line = { id: 0, guid: 'a', storey: levels[0].id, level: levels[0].guid, name: 'A', a: [6000, -3500], b: [6000, 9500], look: 'left', depth: 0, kind: 'section' } as const;
  // All that makes up the sheet happens inside this function, so each timed run draws the
  // sections, measures the table and writes the PDF anew.
  const sheet = () => {
    const upright = (look: 'left' | 'right'): DrawingCell => {
      // The line is declared as const, so its end points are readonly; spreading them gives each
      // view arrays of its own. Only the side it looks to differs between the two sections.
      const view = drawView({ loaded, w }, viewFrameOf('section:a', { levels, sections: [{ ...line, a: [...line.a], b: [...line.b], look }] })!);
      return { title: 'Section', bounds: view.bounds!, draw: (place) => uprightItems({ view, levels: [], ground: null }, place, style) };
    };
    const table = { title: 'Rooms', head: ['Number', 'Name', 'Area'], rows: Array.from({ length: 40 }, (_, i) => [String(i), `Room ${i}`, '12.5 m²']) };
    const size = tableSize(table, 1.8);
    // The order matters: the views below are numbered by their place in this list, and cellOf
    // finds a cell by the same index. The table's bounds run down from 0 to minus its height, so
    // its top left corner is at the origin, the point that its draw function places.
    const cells: DrawingCell[] = [
      planCell(plan(40)),
      upright('left'),
      upright('right'),
      { title: 'Rooms', paper: true, bounds: { x0: 0, y0: -size.height, x1: size.width, y1: 0 }, draw: (place) => tableItems(table, ...(place.at([0, 0]) as [number, number]), size).items },
    ];
    const composed = composeSheet(
      { views: cells.map((_, i) => ({ kind: 'plan', ref: String(i), x: 200, y: 200, ratio: 100 })) },
      { size: [841, 594], units: 'mm', asShown: '', cellOf: (_, i) => cells[i], block: () => titleBlockItems({ place: 'bottom', size: 18, fields: [] }, [841, 594], 10, { values: {}, label: String }) },
    );
    setPdf([composed]);
  };
  const drawing = (count: number) => {
    const scene = plan(count);
    // Both the factor and the point function shrink by 100, so a wall 3,200 long comes out 32
    // long. The scene is made before the clock starts.
    return timed(() => planItems(scene, { k: 0.01, at: ([x, y]) => [x / 100, y / 100] }, style));
  };
  drawing(100); // so that both meet warm code
  return {
    'a sheet with a plan, two sections and a schedule, against a second': timed(sheet) / 1000,
    'drawing a plan of 4,000 walls against one of 400': drawing(4000) / drawing(400),
  };
}

const planCell = (scene: PlanScene): DrawingCell => ({ title: 'Plan', bounds: planBounds(scene)!, draw: (place) => planItems(scene, place, style) });

/// Walls in rows of 40 rooms, which hang together.
function plan(count: number): PlanScene {
  const walls = Array.from({ length: count }, (_, i): SceneWall => {
    // Wall 41 is the second of the second row, so it starts at 3000, 3000.
    const [x, y] = [(i % 40) * 3000, Math.floor(i / 40) * 3000];
    // Odd walls lie along x and even ones along y. Each is 3,200 long on a grid of 3,000, so it
    // reaches 200, one wall thickness, past the next grid point and meets its neighbour there.
    const poly: [number, number][] = i % 2 ? [[x, y], [x + 3200, y], [x + 3200, y + 200], [x, y + 200]] : [[x, y], [x + 200, y], [x + 200, y + 3200], [x, y + 3200]];
    return { guid: String(i), key: i, poly, pieces: [poly], a: [x, y], b: [x + 3000, y], t: 200, z0: 0 };
  });
  return { ...emptyScene(), walls };
}
