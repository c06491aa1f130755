/*
 * Checks how heights get from raster files and text grids into surveys, using small GeoTIFFs
 * written in memory and read back through the real reader. `raster` builds the image, and a
 * callback such as `all` stands for the choice of the part to read. The heights encode their cell,
 * so a shifted or swapped row or column shows at once in the expected points.
 */
import { fromArrayBuffer, writeArrayBuffer } from 'geotiff';
import { expect, test } from 'vitest';
import { groundGrid } from './raster-place';
import { surveyFromGrid } from './survey';
import { codeOf, heightMetadata, surveyFromRaster, unitFromName, type TiffImage } from './raster';

/// Five columns and four rows of 10 m, from 500000, 5400000 to the south; each height tells its column and row.
async function raster(more: object = {}, values?: number[]): Promise<TiffImage> {
  // Index 7 is column 2 of row 1, so its height is 102.1.
  const heights = values ?? Array.from({ length: 20 }, (_, i) => 100 + (i % 5) + Math.floor(i / 5) / 10);
  const file = await writeArrayBuffer(Float32Array.from(heights), {
    width: 5, height: 4, BitsPerSample: [32], SampleFormat: [3], ModelPixelScale: [10, 10, 0], ModelTiepoint: [0, 0, 0, 500_000, 5_400_000, 0],
    GTModelTypeGeoKey: 1, ProjectedCSTypeGeoKey: 25_832, GTRasterTypeGeoKey: 1, ...more,
  } as never);
  return (await (await fromArrayBuffer(file as ArrayBuffer)).getImage()) as unknown as TiffImage;
}
/**
 * A null box asks for the whole raster.
 */
const all = async () => null;
/**
 * Heights pass through 32-bit floats, which can't hold 101.1 exactly, so they are compared
 * loosely.
 */
const near = (value: number) => expect.closeTo(value, 4);

test('heights stand in the middle of their cells, and cells without one are left out', async () => {
  // Written with fewer digits than the stored float has, so the cell matches only once this value
  // is rounded to 32 bits too.
  const none = -3.4028235e38;
  const survey = await surveyFromRaster('a.tif', await raster({ GDAL_NODATA: `${none}\0` }, [none, ...Array.from({ length: 19 }, (_, i) => i + 1)]), all);
  expect([survey.code, survey.unitMm, survey.pts.length]).toEqual([25_832, 1000, 19]);
  // The first cell is dropped, so this is column 1 of row 0: 500000 + 1.5 × 10 and 5400000 - 0.5 ×
  // 10.
  expect(survey.pts[0]).toEqual({ x: 500_015, y: 5_399_995, z: 1 });
  expect(survey.pts.at(-1)).toEqual({ x: 500_045, y: 5_399_965, z: 19 });
});

test('only the part round the building is read; one that lies elsewhere is refused', async () => {
  // The box covers columns 1 to 3 and rows 1 to 3, ends excluded, which leaves four cells.
  const part = await surveyFromRaster('a.tif', await raster(), async () => [500_010, 5_399_970, 500_030, 5_399_990]);
  expect(part.pts).toEqual([[15, 85, 101.1], [25, 85, 102.1], [15, 75, 101.2], [25, 75, 102.2]].map(([x, y, z]) => ({ x: 500_000 + x, y: 5_399_900 + y, z: near(z) })));
  // Both edges are clamped to column 0, so the window has no width.
  await expect(surveyFromRaster('a.tif', await raster(), async () => [0, 0, 10, 10])).rejects.toThrow();
});

test('a picture is no ground', async () => {
  // One band of bytes counts as a picture, as it has no more than 8 bits and isn't floating point.
  const file = await writeArrayBuffer(Uint8Array.from({ length: 20 }, (_, i) => i), { width: 5, height: 4 } as never);
  const image = (await (await fromArrayBuffer(file as ArrayBuffer)).getImage()) as unknown as TiffImage;
  await expect(surveyFromRaster('a.tif', image, all)).rejects.toThrow();
});

test('what files say of heights and systems', () => {
  // The role is read in any case, an item without a sample counts as sample 0, and the scale of
  // sample 1 is ignored.
  const text = '<GDALMetadata><Item name="x" sample="0" role="scale">0.1</Item><Item name="x" sample="0" role="OFFSET">5</Item><Item sample="1" role="scale">9</Item><Item role="unittype">US_Survey_Foot</Item></GDALMetadata>';
  expect(heightMetadata(text)).toEqual({ scale: 0.1, offset: 5, unit: 'ftUS' });
  expect(['Meter', 'yard', 'Intl Foot'].map(unitFromName)).toEqual(['m', null, 'ft']);
  const keys = { GeographicTypeGeoKey: 4326, ProjectedCSTypeGeoKey: 25_832 };
  // With both keys present the model type decides, and without it the projected one wins. A
  // projected model with only a geographic key gives null, as does 32767.
  expect([{ ...keys, GTModelTypeGeoKey: 2 }, keys, { GTModelTypeGeoKey: 1, GeographicTypeGeoKey: 4326 }, { ProjectedCSTypeGeoKey: 32_767 }, null].map(codeOf)).toEqual([4326, 25_832, null, null, null]);
});

test('a grid of text lies where the file beside it says, in metres', async () => {
  // Longitude 9 lies in zone floor(189 / 6) + 1 = 32, on its central meridian, hence 32632 and an
  // easting of 500000.
  const grid = surveyFromGrid('a.asc', 'ncols 2\nnrows 1\nxllcenter 9\nyllcenter 0\ncellsize 0.001\n5 6');
  const wgs84 = 'GEOGCS["WGS 84",DATUM["WGS_1984",SPHEROID["WGS 84",6378137,298.257223563]],PRIMEM["Greenwich",0],UNIT["degree",0.0174532925199433],AUTHORITY["EPSG","4326"]]';
  const { pts, code, unitMm } = await groundGrid(grid, wgs84);
  expect([code, unitMm, pts[0]]).toEqual([32_632, 1000, { x: near(500_000), y: near(0), z: 5 }]);
  expect(pts[1].x - pts[0].x).toBeCloseTo(111.275, 1); // a thousandth of a degree at the equator, times 0.9996
});
