import { beforeAll, expect, test } from 'vitest';
import { loadCatalog } from '../systems/crs';
import { readArcgis, readCapabilities } from './capabilities';
import { readMaps, record } from './map-records';
import { readGrid } from './tile-grid';

beforeAll(() => loadCatalog());

const WMS = `<?xml version="1.0"?><WMS_Capabilities version="1.3.0" xmlns="http://www.opengis.net/wms" xmlns:xlink="http://www.w3.org/1999/xlink">
<Service><ContactInformation><ContactPersonPrimary><ContactOrganization>City of Ulm</ContactOrganization></ContactPersonPrimary></ContactInformation></Service>
<Capability><Request><GetMap><Format>image/gif</Format><Format>image/jpeg</Format>
<DCPType><HTTP><Get><OnlineResource xlink:href="https://maps.example/render?map=city"/></Get></HTTP></DCPType></GetMap></Request>
<Layer><Title>All</Title><CRS>EPSG:25832</CRS><CRS>EPSG:3857</CRS>
<Layer><Name>photo</Name><Title>Aerial &amp; more</Title></Layer>
<Layer><Name>old</Name><Title>Old plan</Title><Attribution><Title>Archive</Title></Attribution></Layer></Layer></Capability></WMS_Capabilities>`;

test('a WMS offers its named layers, in the system of the building where it has that', () => {
  const read = (own: number | null) => readCapabilities(WMS, { url: 'https://maps.example/wms?SERVICE=WMS&key=1', own }).map(({ layer }) => layer);
  const [photo, old] = read(25832);
  expect(photo).toMatchObject({ kind: 'wms', name: 'Aerial & more', layer: 'photo', url: 'https://maps.example/render?map=city&key=1', format: 'image/jpeg', crsCode: 25832, attribution: 'City of Ulm' });
  expect(old).toMatchObject({ layer: 'old', attribution: 'Archive' });
  expect(read(2056)[0].crsCode).toBe(3857);
  // an advertised address on another server is not followed
  const elsewhere = WMS.replace('https://maps.example/render', 'https://inside.example/render');
  expect(readCapabilities(elsewhere, { url: 'https://maps.example/wms' })[0].layer.url).toBe('https://maps.example/wms');
});

const WMTS = `<Capabilities version="1.0.0" xmlns:ows="http://www.opengis.net/ows/1.1"><ows:ServiceProvider><ows:ProviderName>State</ows:ProviderName></ows:ServiceProvider>
<Contents><Layer><ows:Title>Photos</ows:Title><ows:Identifier>dop</ows:Identifier>
<ows:WGS84BoundingBox><ows:LowerCorner>8 47</ows:LowerCorner><ows:UpperCorner>10 49</ows:UpperCorner></ows:WGS84BoundingBox>
<Style><ows:Identifier>grey</ows:Identifier></Style><Style isDefault="true"><ows:Identifier>plain</ows:Identifier></Style><Format>image/jpeg</Format>
<Dimension><ows:Identifier>Time</ows:Identifier><Default>2024</Default></Dimension>
<TileMatrixSetLink><TileMatrixSet>utm</TileMatrixSet></TileMatrixSetLink>
<ResourceURL format="image/jpeg" resourceType="tile" template="https://maps.example/{Time}/{TileMatrix}/{TileRow}/{TileCol}.jpg"/></Layer>
<TileMatrixSet><ows:Identifier>utm</ows:Identifier><ows:SupportedCRS>urn:ogc:def:crs:EPSG::25832</ows:SupportedCRS>
<TileMatrix><ows:Identifier>07</ows:Identifier><ScaleDenominator>10000</ScaleDenominator><TopLeftCorner>-46133.17 6301219.54</TopLeftCorner><TileWidth>256</TileWidth><TileHeight>256</TileHeight><MatrixWidth>2000</MatrixWidth><MatrixHeight>2000</MatrixHeight></TileMatrix>
</TileMatrixSet></Contents></Capabilities>`;

test('a WMTS layer comes with its grid, its style and the time that the server calls the usual one', () => {
  const [{ layer }] = readCapabilities(WMTS, { url: 'https://maps.example/wmts' });
  expect(layer).toMatchObject({ kind: 'wmts', layer: 'dop', style: 'plain', format: 'image/jpeg', set: 'utm', crsCode: 25832, attribution: 'State', template: 'https://maps.example/2024/{TileMatrix}/{TileRow}/{TileCol}.jpg' });
  const { origin, matrices } = readGrid(layer.grid);
  expect(origin).toEqual([-46133.17, 6301219.54]);
  expect(matrices[0]).toMatchObject({ id: '07', res: 2.8 });
  expect(readMaps([record(layer, [])])).toHaveLength(1);
});

test('an ArcGIS service is tiled when it has tiles', () => {
  const about = { mapName: 'Layers', copyrightText: 'County', tileInfo: { rows: 256, cols: 256, origin: { x: -20037508, y: 20037508 }, spatialReference: { wkid: 102100, latestWkid: 3857 }, lods: [{ level: 3, resolution: 19567 }] } };
  const url = 'https://maps.example/arcgis/rest/services/Photo/MapServer';
  const read = (said: object) => readArcgis(JSON.stringify(said), { url })[0].layer;
  expect(readGrid(read(about).grid).matrices).toEqual([{ id: '3', res: 19567, tw: 256, th: 256, mw: Infinity, mh: Infinity }]);
  expect(read({ ...about, tileInfo: undefined, spatialReference: { wkid: 25832 } })).toMatchObject({ kind: 'arcgis', crsCode: 25832, attribution: 'County' });
  expect(() => read({ error: { message: 'Token Required' } })).toThrow('mapl.caps.said');
});

test.each([
  ['<html><body>Hello</body></html>', 'mapl.caps.bad'],
  ['no markup', 'mapl.caps.bad'],
  ['<a>'.repeat(100_000), 'mapl.caps.bad'],
  ['<ServiceExceptionReport><ServiceException>No such map</ServiceException></ServiceExceptionReport>', 'mapl.caps.said'],
])('an answer that offers nothing is refused (%#)', (text, key) => {
  expect(() => readCapabilities(text, { url: 'https://maps.example' })).toThrow(key);
});
