/*
 * Checks three things: that module lists survive the trip to CSV and back, that names are escaped
 * in the one-line drawing, and that an array can be placed, read, moved and removed in an IFC
 * model. The last test works on one open model throughout, so its steps depend on their order.
 * Writes go through `run`, and each read takes a new `ModelWriter` on the same model.
 */
import { expect, test } from 'vitest';
import { buildOneline, DEFAULT_CODE, designSystem, groundLayout, STARTER_INVERTER, STARTER_MODULE as module } from '../../../engines/solar';
import { xformElements } from '../../edit/transform/transform-ops';
import * as IfcEngine from '../../ifc/engine';
import { shift } from '../../model/moving/motions';
import type { Operation } from '../../write/operation';
import { guid, openIfc } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { PIPES } from '../fixture';
import { placeArray, readArrays, removeArrays } from './arrays';
import { modulesCsv, parseModulesCsv } from './module-list';
import { onelineSvg } from './oneline-svg';

test('module lists are read as makers and spreadsheets write them', () => {
  const { starter: _, ...plain } = module;
  // The starter mark does not survive the trip: what is read back has `starter` false, and `iamB0`
  // comes out as 0.05.
  expect(parseModulesCsv(modulesCsv([module])).modules).toEqual([{ ...plain, starter: false, iamB0: 0.05 }]);
  const head = 'id,wp,voc,vmp,isc,imp,length_mm,width_mm,noct';
  const row = '400,37,31,13.8,13,1700,1100,45';
  // Without the `noct` heading the error names the columns.
  expect(parseModulesCsv(`${head.replace(',noct', '')}\n'a,${row}`).errors[0].keys).toEqual(['columns']);
  // The leading quote goes from '=SUM but stays on 'abc, where it belongs to the id. The error
  // index counts data rows from zero, so the second 'abc is 2.
  expect(parseModulesCsv(`${head}\n'=SUM,${row}\r\n'abc,${row}\n'abc,${row}`)).toMatchObject({ modules: [{ id: '=SUM' }, { id: "'abc" }], errors: [{ index: 2, keys: ['duplicate'] }] });
});

test('names from a file are text in the drawing', () => {
  const design = designSystem({ arrays: [{ id: 'a', name: '<script>', module, count: 24 }], inverter: STARTER_INVERTER, inverters: 1 });
  const svg = onelineSvg(buildOneline({ name: '"PV"', design, inverter: STARTER_INVERTER, ac: { voltage: 400, phases: 3 }, panel: 'Board', code: DEFAULT_CODE, words: { inverter: 'Inverter', grid: 'Grid' } }));
  expect(svg).toContain('&lt;script&gt;');
  expect(svg).not.toContain('<script>');
});

test.each(['IFC4', 'IFC2X3'])('an array stands where it was laid, reads back, and moves (%s)', async (schema) => {
  const opened = await openIfc(PIPES.split('\n').slice(0, 15).join('\n'), schema);
  const run = <R extends object>(operation: Operation<R>) => operation({ W: IfcEngine, ...opened });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  const site = { lat: 47, north: [0, 1] as [number, number] };
  // Two rows of three modules, one high, make 6 modules. At 430 W each that is the 2.58 kWp
  // expected below.
  const rows = groundLayout({ site, module, perRow: 3, stack: 1, rows: 2, tilt: 30, azimuth: 180, origin: [1000, 2000, 3000] })!;
  const placed = run(placeArray({ array: { ...rows, name: '', mount: 'ground', module, orient: 'portrait', tilt: 30, azimuth: 180, setback: 0, gap: 20, lat: 47 }, storey: guid('storey') }));
  const read = () => readArrays(w(), site)[0];
  // The empty name given above comes back as "PV 1".
  expect(read()).toMatchObject({ id: '1', name: 'PV 1', kwp: 2.58, mount: 'ground' });
  expect([read().tilt, read().azimuth].map((each) => Math.round(each!))).toEqual([30, 180]);
  // Modules must come back in the order they were laid, with each corner coordinate within half a
  // millimetre.
  read().modules.forEach(({ c }, i) => c.forEach((value, axis) => expect(value).toBeCloseTo(rows.modules[i].c[axis], 0)));
  // its body lies under the plane of its modules
  const range = (axis: number) => {
    // The triangles are one flat run of x, y, z, so the remainder by 3 picks the axis.
    const values = w().trianglesOf(placed.id!).filter((_, i) => i % 3 === axis);
    return [Math.min(...values), Math.max(...values)].map(Math.round);
  };
  const slant = 1722;
  // Three widths of 1134 and the two gaps of 20 between them: 1000 to 4442.
  expect(range(0)).toEqual([1000, 1000 + 3 * 1134 + 40]);
  // The lower edge lies 300 above the origin's 3000. The body reaches 30 below the plane, measured
  // square to it, so 30 × cos 30° ≈ 26 straight down, to 3274. The slant of 1722 rises by its half
  // at 30°, to 4161.
  expect(range(2)).toEqual([Math.round(3300 - 30 * Math.cos(Math.PI / 6)), Math.round(3300 + slant / 2)]);
  run(xformElements([read().guid], shift(500, 0)));
  expect(read().modules[0].c[0]).toBeCloseTo(rows.modules[0].c[0] + 500, 0);
  // The tables must move along with the modules: 1000 + 500.
  expect(read().tables![0][0][0]).toBeCloseTo(1500, 0);
  run(removeArrays([read().guid]));
  expect(readArrays(w(), site)).toEqual([]);
});
