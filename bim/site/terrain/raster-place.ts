/// Which part of a raster of heights lies round the building, and heights in degrees brought to metres.

import type { ModelWriter } from '../../write/writer';
import { mapUnitOf, readConversion, readModelCrs } from '../georef/georef-model';
import { byCode, crsFromEntry, loadCatalog, METRES_PER, transformer } from '../systems/crs';
import { surveyFromRaster, type Box, type TiffImage } from './raster';
import { crsFromPrj } from '../systems/crs-prj';
import { isLinear } from '../systems/system';
import type { Survey } from './survey';

const ROUND = 500; // m on each side of the model's place on the map

export async function groundRaster(w: ModelWriter, name: string, image: TiffImage): Promise<Survey> {
  await loadCatalog();
  return inMetres(await surveyFromRaster(name, image, async (code) => wantedPart(w, code)));
}

/// A grid of text says in a file beside it in which system it is.
export async function groundGrid(survey: Survey, prj: string): Promise<Survey> {
  await loadCatalog();
  const { crs } = crsFromPrj(prj);
  return inMetres({ ...survey, code: crs.code, unitMm: isLinear(crs.unit) ? METRES_PER[crs.unit] * 1000 : survey.unitMm });
}

/// Heights in degrees brought to the zone of the world's grid in which they lie.
function inMetres(survey: Survey): Survey {
  const entry = survey.code === null ? undefined : byCode(survey.code);
  if (!entry?.geographic || !survey.pts.length) return survey;
  const { x: lon, y: lat } = survey.pts[Math.floor(survey.pts.length / 2)];
  const zone = Math.min(60, Math.max(1, Math.floor((lon + 180) / 6) + 1));
  const code = (lat < 0 ? 32_700 : 32_600) + zone;
  const to = byCode(code);
  if (!to) return survey;
  const convert = transformer(crsFromEntry(entry), crsFromEntry(to));
  const pts = survey.pts.map(({ x, y, z }) => {
    const [e, n] = convert(x, y);
    return { x: e, y: n, z };
  });
  return { ...survey, pts, code, unitMm: 1000 };
}

/// Null where the model isn't on a map, or the raster doesn't say where it is: then all of it is taken.
function wantedPart(w: ModelWriter, code: number | null): Box | null {
  const stated = readConversion(w.api, w.mid);
  const own = byCode(readModelCrs(w)?.Code ?? String(stated?.fields.Name ?? '').replace(/^EPSG:/i, ''));
  const raster = byCode(code);
  if (!stated || !own || !raster) return null;
  const { Eastings: e, Northings: n } = stated.conv;
  const reach = ROUND / (mapUnitOf(w, stated) || METRES_PER.m);
  const convert = own.code === raster.code ? (x: number, y: number) => [x, y] as const : transformer(crsFromEntry(own), crsFromEntry(raster));
  const corners = [[-1, -1], [1, -1], [1, 1], [-1, 1]].map(([i, j]) => convert(e + i * reach, n + j * reach));
  if (!corners.flat().every(Number.isFinite)) return null;
  const [xs, ys] = [corners.map(([x]) => x), corners.map(([, y]) => y)];
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}
