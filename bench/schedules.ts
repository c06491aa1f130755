/// A schedule of 10,000 windows with three formula columns: how much it takes of the 200 ms in which it has to be worked
/// out, and of the 20 ms after one window was edited.

import { snapshotModel } from '../bim/building/plan/snapshot';
import * as IfcEngine from '../bim/ifc/engine';
import { IfcEditor } from '../bim/model/editor';
import { IfcModel } from '../bim/model/ifc-model';
import { propertyIndex } from '../bim/model/index/property-index';
import { unitsOfModel } from '../bim/model/length-unit';
import { wallFaces } from '../bim/quantities/layers';
import { withFormulas } from '../bim/quantities/layout/formulas';
import { applyLayout } from '../bim/quantities/layout/layout';
import { describeSchedule } from '../bim/quantities/layout/table';
import { FIRST_WINDOW, windowsFile } from '../bim/quantities/sample-windows';
import { importedSchedules } from '../bim/quantities/schedules';

const WINDOWS = 10_000;
const LIMITS = { first: 200, again: 20 }; // ms

export default async function schedules(): Promise<Record<string, number>> {
  const laps = { first: [] as number[], again: [] as number[] };
  for (let round = 0; round < 5; round++) {
    // A new model for each round, because only the first lap in a model shows what the schedule
    // costs with nothing worked out before.
    const { editor, work } = await house();
    const lap = () => {
      const start = performance.now();
      work();
      return performance.now() - start;
    };
    laps.first.push(lap());
    for (let edit = 0; edit < 5; edit++) {
      // The edited lines lie 997 ids apart, so each edit touches another one, and the new text
      // makes each a real change. The edit itself is outside the lap.
      editor.setAttribute(FIRST_WINDOW + edit * 997, 'Tag', `again ${edit}`);
      laps.again.push(lap());
    }
  }
  // The first lap is judged by the best of 5 rounds, the laps after an edit by the middle of all
  // 25.
  return {
    '10,000 windows with three formulas, of 200 ms': Math.min(...laps.first) / LIMITS.first,
    'again after an edit, of 20 ms': median(laps.again) / LIMITS.again,
  };
}

/**
 * Sorts the list it is given in place, so the order of the laps is lost; nothing reads it
 * afterwards.
 */
const median = (values: number[]): number => values.sort((a, b) => a - b)[values.length >> 1];

/**
 * Loads the model and gives back its editor together with the work to be timed. Editor, index and
 * work share the one model, so an edit between two laps shows up in the next.
 */
async function house() {
  const ifc = await IfcModel.create(IfcEngine, undefined, { booleanKernel: false });
  const model = await ifc.load(new TextEncoder().encode(windowsFile(WINDOWS)));
  const editor = new IfcEditor(IfcEngine, ifc);
  const { api, mid } = ifc;
  // Values come in millimetres. Rounding before the last division keeps two decimals for areas and
  // three for volumes: 1,234,567 mm² becomes 123 and then 1.23 m².
  const fmt = { length: (mm: number) => `${mm} mm`, area: (mm2: number) => `${Math.round(mm2 / 1e4) / 100} m²`, volume: (mm3: number) => `${Math.round(mm3 / 1e6) / 1000} m³` };
  const words = { yes: 'yes', no: 'no', units: 'units?', zero: '÷ 0', value: 'no number', error: 'error' };
  // The second formula reads the column that the first one makes, so the schedule also covers
  // formulas that build on each other.
  const formulas = [['Area', 'width * height'], ['Cost', 'number(Area) * 400'], ['Wide', 'if(width > 1.2, "wide", "narrow")']].map(([label, expr], i) => ({ id: String(i), label, expr, unit: 'm' }));
  const index = propertyIndex(IfcEngine, api, mid, model, { spaces: true });
  // Reading the fields here keeps the cost of gathering them out of the first lap.
  index.fields.toString(); // built ahead when a model opens
  const work = () => {
    // The snapshot and the wall faces are taken anew in each lap, as are the schedule, its
    // formulas and its layout; only the index is kept from lap to lap.
    const faces = wallFaces(snapshotModel(editor));
    const { windows: found } = importedSchedules({ api, mid, model, index, units: unitsOfModel(api, mid), skip: new Set(), faces, fmtLen: fmt.length, fmtArea: fmt.area });
    const { table } = withFormulas(describeSchedule(found as never), formulas, { fmt, words });
    return applyLayout(table, { totals: 'grand' }, { fmt, words: { total: 'Total', subtotal: String, novalue: '–' } });
  };
  return { editor, work };
}
