/// Reading a ground from a file, and saving it for the civil engineers.

import { clampDetail, DETAILS } from '../../../engines/terrain';
import { boxOf, type Point } from '../../../base/plane';
import { openDialog } from '../../../shell/dialogs/dialog';
import { resolveUnit } from '../../../shell/dialogs/unit-question';
import type { HostFile } from '../../../shell/files/host-file';
import { t } from '../../../shell/texts/i18n';
import type { HalvynContext } from '../../core/state';
import { getDisplayUnits, isMetric, lenMark } from '../../core/units';
import { readLevels } from '../../model/levels';
import type { DrawKit } from '../../plan/draw/kit';
import type { ModelWriter } from '../../write/writer';
import { loopsOf } from '../../walls/loops/kept-loops';
import { foreignCode, groundSpec, placeOf, within, withoutStrays, type Reproject } from './make-ground';
import type { TiffImage } from './raster';
import { POINT_FILES, readIfcSurfaces, surveyFromDrawing, surveyFromGrid, surveyFromText, type Survey, type SurveySurface } from './survey';
import { existingSurface, finishedSurface, FT, placeTerrain, readTerrain, type Terrain } from './terrain';

/**
 * Turns a chosen file into the model's terrain, and writes the terrain out again as LandXML. A
 * reader picked by the file's ending yields a survey of one common shape. That survey then loses
 * its strays, gets a unit in millimetres, is moved into the model's coordinate system where both
 * are known, and goes in with a single commit. Reading, questions and placing share one error
 * handler, which puts the reason in the status line and answers false. A closed question also
 * gives false, but without a message.
 */
const CLOUDS = ['.las', '.laz', '.e57', '.ply', '.pcd'];
const ENDINGS = [...POINT_FILES, '.dxf', '.dwg', ...CLOUDS, '.asc', '.tif', '.tiff', '.xml', '.landxml', '.ifc'];

const DETAIL_KEY = 'halvyn.terrain.detail';
/**
 * Null until a detail is set on this page. From then on it wins over the stored value, so a choice
 * holds even where storing throws.
 */
let chosen: number | null = null;
export function groundDetail(): number {
  if (chosen !== null) return chosen;
  try {
    return clampDetail(localStorage.getItem(DETAIL_KEY) ?? DETAILS[1]);
  } catch {
    return DETAILS[1]; // a private window keeps nothing
  }
}
export function setGroundDetail(value: number): void {
  chosen = clampDetail(value);
  try {
    localStorage.setItem(DETAIL_KEY, String(chosen));
  } catch {
    // it holds for this page
  }
}

/**
 * Millimetres per unit. The ids are both the choices offered and the keys by which the answer is
 * looked up.
 */
const UNITS: readonly (readonly [id: string, mm: number])[] = [['m', 1000], ['mm', 1], ['cm', 10], ['ft', 304.8]];

/// Asks for a file and makes the ground from it. False when nothing came of it.
export async function groundFromFile(app: HalvynContext, kit: DrawKit): Promise<boolean> {
  const files = await app.host.openFile([{ description: t('res.terrain'), extensions: [...ENDINGS, '.prj'] }], true);
  // The first file that is no .prj is the ground, and further ones are ignored. A .prj on its own,
  // or an empty choice, ends here without a message.
  const file = files.find(({ name }) => !/\.prj$/i.test(name));
  if (!file) return false;
  kit.status(t('res.tr.reading', { name: file.name }));
  try {
    const read = await readGroundFile(file, kit, files.find(({ name }) => /\.prj$/i.test(name)));
    const survey = read && withoutStrays(read);
    if (!survey) {
      kit.status('');
      return false;
    }
    // Points and line vertices count alike, as the ground is made from both: two points and a line
    // of two vertices pass. Fewer than three span no triangle.
    if (survey.pts.length + survey.lines.flat().length < 3) {
      kit.status(t('res.err.noground', { name: file.name }), true);
      return false;
    }
    const unitMm = survey.unitMm ?? (await groundUnit(file, survey));
    if (unitMm === null) {
      kit.status('');
      return false;
    }
    // The await matters: without it, a rejection in makeGround would slip past the catch below.
    // The difference of the two counts is the number of strays.
    return await makeGround(kit, survey, unitMm, countOf(read) - countOf(survey));
  } catch (error) {
    console.error(`The ground of ${file.name} could not be read.`, error);
    kit.status(t('res.err.readground', { why: error instanceof Error ? error.message : String(error) }), true);
    return false;
  }
}

const countOf = ({ pts, lines }: Pick<Survey, 'pts' | 'lines'>) => lines.reduce((sum, { length }) => sum + length, pts.length);

async function groundUnit(file: HostFile, { pts, lines }: Survey): Promise<number | null> {
  const { x0, x1, y0, y1 } = boxOf([...pts, ...lines.flat()].map(({ x, y }): Point => [x, y]));
  // a site of 100 km is one in millimetres
  const suggest = Math.max(x1 - x0, y1 - y0) > 20_000 ? 'mm' : isMetric(getDisplayUnits()) ? 'm' : 'ft';
  const answer = await resolveUnit({ file: file.name, format: /\.(\w+)$/.exec(file.name)?.[1].toUpperCase() ?? '', choices: UNITS.map(([id]) => id), suggest });
  // A closed question has no unit, finds no entry and so gives null, which ends the import
  // quietly.
  return UNITS.find(([id]) => id === answer?.unit)?.[1] ?? null;
}

/// `prj` tells the coordinate system of a grid, when it was chosen along.
async function readGroundFile(file: HostFile, kit: DrawKit, prj?: HostFile): Promise<Survey | null> {
  const { name } = file;
  const ending = /\.\w+$/.exec(name)?.[0].toLowerCase() ?? '';
  // Clouds and TIFFs are handed over as a File, before the whole content is read into memory for
  // the other formats below.
  if (CLOUDS.includes(ending)) return surveyFromCloud(await file.file(), name);
  if (ending === '.tif' || ending === '.tiff') {
    const [{ fromBlob }, { groundRaster }] = await Promise.all([import('geotiff'), import('./raster-place')]);
    return groundRaster(kit.writer(), name, (await (await fromBlob(await file.file())).getImage()) as TiffImage);
  }
  const bytes = await file.bytes();
  // Decoded only when called, so that the binary DWG and the IFC bytes never pass through a text
  // decoder.
  const text = () => new TextDecoder().decode(bytes);
  if (ending === '.dxf') {
    const { readDxfModel } = await import('../../../formats/dxf/read');
    return surveyFromDrawing(name, readDxfModel(text()));
  }
  if (ending === '.dwg') {
    const { readDwgAsync } = await import('../../../shell/drawing/read/read-dwg');
    return surveyFromDrawing(name, await readDwgAsync(bytes));
  }
  if (ending === '.ifc') {
    const engine = await import('../../ifc/engine');
    const api = new engine.IfcAPI();
    await api.Init({ booleanKernel: false });
    const surface = await choose(readIfcSurfaces(api, bytes));
    // Null from a closed question is passed on. The surface counts as millimetres, so no unit is
    // asked for.
    return surface && { ...surface, source: 'ifc', unitMm: 1, code: null };
  }
  if (ending === '.asc') {
    const survey = surveyFromGrid(name, text());
    // The .prj is used for this format alone; beside other files it has no effect.
    return prj ? (await import('./raster-place')).groundGrid(survey, await prj.text()) : survey;
  }
  if (ending === '.xml' || ending === '.landxml') {
    const { readLandXml } = await import('./landxml');
    const { surfaces, unitMm, code } = readLandXml(text());
    const surface = await choose(surfaces);
    return surface && { ...surface, source: 'landxml', unitMm, code };
  }
  // Whatever has no branch above ends up here as text, a name without an ending included.
  return surveyFromText(name, text());
}

/// The ground points of a scan where it tells them apart, else all.
async function surveyFromCloud(file: File, name: string): Promise<Survey> {
  const { loadCloud, readCloudInfo } = await import('../../../formats/clouds/read');
  const info = await readCloudInfo(file);
  const { n, origin, pos, cls, unit } = await loadCloud(file, info, { budget: 1_000_000 });
  const GROUND = 2;
  // One point of the ground class is enough to drop all others. Without classes `known` is false,
  // and the loop never looks into `cls`.
  const known = !!cls?.includes(GROUND);
  const pts = [];
  // Positions are three numbers per point, relative to the origin: with an origin x of 500,000 and
  // a stored 12.5, the point lies at 500,012.5.
  for (let i = 0; i < n; i++) if (!known || cls![i] === GROUND) pts.push({ x: origin[0] + pos[3 * i], y: origin[1] + pos[3 * i + 1], z: origin[2] + pos[3 * i + 2] });
  // Null makes the caller ask for the unit. A stated unit is feet if it starts with "ft",
  // otherwise metres.
  return { name, pts, faces: [], lines: [], source: 'cloud', unitMm: info.unstated?.includes('unit') ? null : unit.startsWith('ft') ? 304.8 : 1000, code: info.code ?? null };
}

/// One of several surfaces; null when the question was closed. A file with none gives an empty one.
async function choose(surfaces: readonly SurveySurface[]): Promise<SurveySurface | null> {
  // The empty surface leads to the message that the file holds no ground, whereas null would end
  // without a word.
  if (surfaces.length < 2) return surfaces[0] ?? { name: '', pts: [], faces: [], lines: [] };
  // Each id is the surface's index, taken before the buttons are reversed, so their order on
  // screen doesn't change which surface is meant.
  const dialog = openDialog({
    title: t('res.lx.choose'),
    size: 'small',
    buttons: [{ id: 'cancel', label: t('shell.cancel') }, ...surfaces.map(({ name, pts, lines }, i) => ({ id: String(i), label: t('res.lx.option', { name, n: (pts.length || lines.flat().length).toLocaleString('en') }) })).toReversed()],
  });
  // "cancel" becomes NaN and finds nothing. A dialog closed without an answer needs the explicit
  // NaN, as Number(null) is 0 and would pick the first surface.
  return surfaces[Number((await dialog.closed) ?? NaN)] ?? null;
}

/// From the coordinate system of a survey into the model's, where they differ and are known. `fit` says how exactly
/// the two fit together where that matters.
export async function reprojectionOf(w: ModelWriter, survey: Pick<Survey, 'code'>): Promise<{ reproject: Reproject; fit: string } | null> {
  const codes = foreignCode(w, survey);
  if (!codes) return null;
  const [{ byCode, loadCatalog, transformer }, { shiftProblems }] = await Promise.all([import('../systems/crs'), import('../georef/crs-georef')]);
  // The catalogue has to be loaded before codes are looked up in it. If either code is unknown,
  // the result is null and makeGround takes the coordinates as they are.
  await loadCatalog();
  const [from, to] = [byCode(codes.from), byCode(codes.to)];
  if (!from || !to) return null;
  const problem = shiftProblems(from, to).find(({ severity }) => severity !== 'note');
  return { reproject: transformer(from, to), fit: problem?.text ?? '' };
}

/// `far` counts the points that were left out, as they lie far from all others.
async function makeGround(kit: DrawKit, read: Survey, unitMm: number, far: number): Promise<boolean> {
  const w = kit.writer();
  const { reproject = null, fit = '' } = (await reprojectionOf(w, read)) ?? {};
  const survey = reproject ? within(read, reproject) : read;
  if (!survey) {
    kit.status(t('res.err.outside', { name: read.name }), true);
    return false;
  }
  // Counts only loose points that fell away in the reprojection, not vertices of lines.
  const lost = read.pts.length - survey.pts.length;
  const place = placeOf(w, survey, unitMm, middleOfBuilding(kit), reproject);
  // Has to be read before the commit, which puts the new ground in place of the old.
  const shaped = readTerrain(w)?.brush;
  const spec = groundSpec(survey, place, unitMm, groundDetail(), isMetric(kit.units) ? 500 : FT);
  if (!kit.commit(placeTerrain(spec), { label: t('res.terrain'), verb: t('model.verb.placed') })) return false;
  // A fresh writer is taken here, so that the note tells of the ground just placed. Empty parts
  // are filtered out before joining.
  const said = [shaped ? t('res.tr.unshaped') : '', far ? t('res.tr.stray', { n: far }) : '', place.how === 'map' ? fit : '', thinNote(readTerrain(kit.writer()), kit)]; // the end of a long line is cut off
  if (place.how === 'moved') said.push(t('res.tr.moved', { height: lenMark(place.datum, isMetric(kit.units) ? 'm' : 'ftdec') }));
  if (place.how === 'map') said.push(t('res.tr.onmap'));
  if (lost) said.push(t('res.tr.lost', { n: lost }));
  kit.status(said.filter(Boolean).join(' '));
  return true;
}

function middleOfBuilding(kit: DrawKit): Point {
  const w = kit.writer();
  for (const { id } of readLevels(w)) {
    // The first level with an outline decides, by its first outline; levels without one are passed
    // over.
    const [outline] = loopsOf(w, id).outlines;
    if (!outline) continue;
    const m = w.storeyWorld(id);
    const [x, y] = outline.centroid;
    // The storey's matrix is stored by columns, with the shift in 12 and 13. On an unturned storey
    // shifted by (1000, 2000), a centroid at (3000, 4000) gives (4000, 6000).
    return [m[0] * x + m[4] * y + m[12], m[1] * x + m[5] * y + m[13]];
  }
  return [0, 0];
}

/// What became of the points of a survey; empty where the ground is no survey's.
export function thinNote(terrain: Terrain | null, { units }: Pick<DrawKit, 'units'>): string {
  if (!terrain?.read) return '';
  const count = (n: number) => n.toLocaleString('en');
  const { read, kept, thinRms, thinMax } = terrain;
  if (kept >= read) return t('res.tr.kept.all', { n: count(kept) });
  return t('res.tr.thinned', { kept: count(kept), read: count(read), rms: lenMark(thinRms, units), max: lenMark(thinMax, units) });
}

export async function exportLandXml(app: HalvynContext, kit: DrawKit): Promise<void> {
  const w = kit.writer();
  const terrain = readTerrain(w);
  if (!terrain) return kit.status(t('res.err.noterrain'), true);
  const { landXml } = await import('./landxml');
  // "House.ifc" gives "House". No open model, or a name that is nothing but the ending, gives
  // "model".
  const base = (app.cur()?.name ?? '').replace(/\.ifc$/i, '') || 'model';
  const surfaces = [['res.tr.existing', existingSurface(terrain)], ['res.tr.finished', finishedSurface(w, terrain)]] as const;
  const text = landXml(surfaces.map(([name, surface]) => ({ name: t(name), ...surface.toMesh() })), { project: base, unit: isMetric(kit.units) ? 'm' : 'ft' });
  // Success is reported only when the host confirms the download.
  if (await app.host.download(text, `${base} terrain.xml`, 'application/xml')) kit.status(t('res.tr.xmldone'));
  return undefined;
}
