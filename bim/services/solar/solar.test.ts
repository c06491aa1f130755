import { expect, test } from 'vitest';
import { buildOneline, DEFAULT_CODE, designSystem, STARTER_INVERTER, STARTER_MODULE as module } from '../../../engines/solar';
import { modulesCsv, parseModulesCsv } from './module-list';
import { onelineSvg } from './oneline-svg';

test('module lists are read as makers and spreadsheets write them', () => {
  const { starter: _, ...plain } = module;
  expect(parseModulesCsv(modulesCsv([module])).modules).toEqual([{ ...plain, starter: false, iamB0: 0.05 }]);
  const head = 'id,wp,voc,vmp,isc,imp,length_mm,width_mm,noct';
  const row = '400,37,31,13.8,13,1700,1100,45';
  expect(parseModulesCsv(`${head.replace(',noct', '')}\n'a,${row}`).errors[0].keys).toEqual(['columns']);
  expect(parseModulesCsv(`${head}\n'=SUM,${row}\r\n'abc,${row}\n'abc,${row}`)).toMatchObject({ modules: [{ id: '=SUM' }, { id: "'abc" }], errors: [{ index: 2, keys: ['duplicate'] }] });
});

test('names from a file are text in the drawing', () => {
  const design = designSystem({ arrays: [{ id: 'a', name: '<script>', module, count: 24 }], inverter: STARTER_INVERTER, inverters: 1 });
  const svg = onelineSvg(buildOneline({ name: '"PV"', design, inverter: STARTER_INVERTER, ac: { voltage: 400, phases: 3 }, panel: 'Board', code: DEFAULT_CODE, words: { inverter: 'Inverter', grid: 'Grid' } }));
  expect(svg).toContain('&lt;script&gt;');
  expect(svg).not.toContain('<script>');
});
