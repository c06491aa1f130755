import { expect, test } from 'vitest';
import { Refusal } from '../../../base/refusal';
import { arcgisBase, arcgisExportUrl, capabilitiesUrl, checkTemplate, checkUrl, codeOfCrs, wmsGetMapUrl, wmtsTileUrl, xyzUrl } from './addresses';

const refusal = (run: () => unknown): unknown => {
  try {
    return run();
  } catch (error) {
    return error instanceof Refusal ? [error.key, ...Object.values(error.fill ?? {})].join(' ') : error;
  }
};

test.each([
  ['EPSG:123', 123, true],
  ['123', null],
  ['4326', 4326, true],
  ['urn:ogc:def:crs:EPSG::4326', 4326, false],
  ['urn:ogc:def:crs:EPSG:6.18.3:3857', 3857, false],
  ['http://www.opengis.net/def/crs/EPSG/0/25832', 25832, false],
  ['epsg:900913', 3857, true],
  ['crs:84', 4326, true],
  ['urn:ogc:def:crs:OGC:1.3:CRS84', 4326, true],
  ['EPSG:25832 and more', null],
])('the system named %s', (text, code, lonFirst = undefined) => {
  const found = codeOfCrs(text);
  expect([found?.code ?? null, found?.lonFirst]).toEqual([code, lonFirst]);
});

const LONG = `https://maps.example/${'x'.repeat(2000)}`;

test.each([
  ['https://maps.example/wms?key=1', 'https://maps.example/wms?key=1'],
  ['maps.example/wms', 'basemap.url.not'],
  ['ftp://maps.example/', 'basemap.url.scheme'],
  ['javascript:alert(1)', 'basemap.url.scheme'],
  ['https://me:secret@maps.example/', 'basemap.url.creds'],
  [LONG, 'basemap.url.long'],
])('an address is checked (%#)', (text, answer) => {
  expect(refusal(() => checkUrl(text).href)).toBe(answer);
});

test.each([
  ['  https://{s}.maps.example/{z}/{x}/{y}.png ', 'https://{s}.maps.example/{z}/{x}/{y}.png'],
  ['maps.example/{z}/{x}/{y}', 'basemap.tile.https'],
  ['https://maps.example/{zoom}/{x}/{y}', 'basemap.tile.xyz'],
  ['https://maps.example/{z}/{x}/{y}?at={zoom}', 'basemap.tile.placeholder {zoom}'],
  ['https://me:secret@maps.example/{z}/{x}/{y}', 'basemap.url.creds'],
])('the template %s', (text, answer) => {
  expect(refusal(() => checkTemplate(text))).toBe(answer);
});

test('a tile is counted from the north, or from the south', () => {
  expect(xyzUrl('https://{s}.example/{z}/{x}/{y}/{-y}', 3, 5, 1, 'abc')).toBe('https://a.example/3/5/1/6');
});

test('WMS gets its box in the order of its version, and keeps the other keys of its address', () => {
  const ask = { url: 'https://maps.example/wms?request=x&map=a', layer: 'roads', code: 4326, bbox: [8, 47, 9, 48] as const, width: 511.6, height: 256 };
  const keys = (url: string) => [...new URL(url).searchParams].map((pair) => pair.join('='));
  expect(keys(wmsGetMapUrl(ask))).toEqual([
    'map=a', 'SERVICE=WMS', 'VERSION=1.3.0', 'REQUEST=GetMap', 'LAYERS=roads', 'STYLES=', 'FORMAT=image/png', 'TRANSPARENT=TRUE', 'CRS=EPSG:4326', 'BBOX=47,8,48,9', 'WIDTH=512', 'HEIGHT=256',
  ]);
  expect(keys(wmsGetMapUrl({ ...ask, version: '1.1.1' }))).toEqual(expect.arrayContaining(['SRS=EPSG:4326', 'BBOX=8,47,9,48']));
  expect(keys(wmsGetMapUrl({ ...ask, code: 25832 }))).toContain('BBOX=8,47,9,48');
});

test('WMTS fills a template whatever the case of its names, and leaves what it does not know', () => {
  const tile = { layer: 'a b', set: 'GK', matrix: '7', row: 2, col: 3 };
  expect(wmtsTileUrl({ ...tile, template: 'https://maps.example/{Layer}/{time}/{TileMatrix}/{tilematrix}/{TileRow}/{TileCol}.png' })).toBe('https://maps.example/a%20b/%7Btime%7D/7/7/2/3.png');
  expect(wmtsTileUrl({ ...tile, kvp: 'https://maps.example/wmts?LAYER=old' })).toBe(
    'https://maps.example/wmts?LAYER=a+b&SERVICE=WMTS&REQUEST=GetTile&VERSION=1.0.0&STYLE=default&FORMAT=image%2Fpng&TILEMATRIXSET=GK&TILEMATRIX=7&TILEROW=2&TILECOL=3',
  );
});

test('ArcGIS services are found in longer addresses', () => {
  const { base, kind } = arcgisBase('https://maps.example/arcgis/rest/services/City/Roads/mapserver/0/query?f=json');
  expect([base, kind]).toEqual(['https://maps.example/arcgis/rest/services/City/Roads/mapserver', 'MapServer']);
  expect(refusal(() => arcgisBase('https://maps.example/MapServers/1'))).toBe('basemap.arc.url');
  expect(arcgisExportUrl({ base: 'https://maps.example/Photo/ImageServer/', kind: 'ImageServer', bbox: [1, 2, 3, 4], code: 3857, width: 10, height: 20 })).toMatch(/ImageServer\/exportImage\?bbox=1%2C2%2C3%2C4&.*format=png&/);
});

test('capabilities are asked for without what stood in the address', () => {
  expect(capabilitiesUrl('https://maps.example/?service=WFS&Request=x&map=a', 'WMS')).toBe('https://maps.example/?map=a&SERVICE=WMS&REQUEST=GetCapabilities&VERSION=1.3.0');
  const document = 'https://maps.example/1.0.0/WMTSCapabilities.xml';
  expect(capabilitiesUrl(document, 'WMTS')).toBe(document);
});
