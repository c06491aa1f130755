import { expect, test } from 'vitest';
import { readMaps, record } from './map-records';

const tiles = { id: 'm1', kind: 'xyz', url: 'https://maps.example/{z}/{x}/{y}.png' };

test('a stored list is cleaned; what cannot be used is dropped and told', () => {
  const notes: { key: string; values: Record<string, unknown> }[] = [];
  const layers = readMaps(
    [
      { ...tiles, name: 'Roads\u202e\n', opacity: 7, format: 'text/html', crsUnit: 'mile' },
      { ...tiles, name: 'Again' },
      { ...tiles, url: 'javascript:alert(1)//{z}{x}{y}' },
      { ...tiles, url: 'https://me:secret@maps.example/{z}/{x}/{y}' },
      { id: 'a', kind: 'image', image: 'map-picture-9', width: 10, height: 10 },
      { id: 'b', kind: 'wms', url: 'https://maps.example/wms' },
      'x',
    ],
    notes,
    new Set(['map-picture-1']),
  );
  expect(layers.map(({ id, name, opacity, format, crsUnit }) => [id, name, opacity, format, crsUnit])).toEqual([
    ['m1', 'Roads', 1, 'image/png', 'm'],
    ['m1001', 'Again', 1, 'image/png', 'm'],
  ]);
  expect(notes).toEqual([{ key: 'basemap.maps.bad', values: { n: 5 } }]);
  expect(readMaps({ layers })).toEqual([]);
  expect(readMaps(Array.from({ length: 150 }, (_, i) => ({ ...tiles, id: `t${i}` })))).toHaveLength(100);
});

test('a new record survives being stored', () => {
  const list = readMaps([tiles]);
  const made = record({ kind: 'xyz', url: tiles.url, name: 'Aerial', attribution: '© City' }, list);
  expect(made.id).toBe('m2');
  expect(readMaps(JSON.parse(JSON.stringify([made])))).toEqual([made]);
});
