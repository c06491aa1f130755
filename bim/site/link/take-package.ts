/// Takes a site link package into the model, as one change: the ground, the plot, regions and roads, each found again by
/// the id that the link gives it. What a person keeps as it is here stays.

import { buildSurface, cropped, type Surface } from '../../../engines/terrain';
import { buildingLine } from '../limits/building-line';
import { placePlot, readPlot } from '../limits/plot';
import type { Reproject } from '../terrain/make-ground';
import { linkRegion, readRegions, removeRegions } from '../terrain/regions';
import { finishedSurface, placeTerrain, readTerrain } from '../terrain/terrain';
import { op, type Operation } from '../../write/operation';
import { together } from '../../write/together';
import type { ModelWriter } from '../../write/writer';
import { diff, taken, writeBookIn, type SiteBook } from './book';
import { coordinatesOf, frameOf, type LinkFrame } from './frame';
import { decodeMesh, type Hashed, type LinkData, type SitePackage } from './package';
import { placeRoad, readRoads } from './roads';
import { hereIn, regionKind } from './standing';

const meshIn = (frame: LinkFrame, record: LinkData['ground']['mesh']): { points: number[]; faces: number[] } => {
  const { pos, idx } = decodeMesh(record);
  const points: number[] = [];
  for (let i = 0; i < pos.length; i += 3) points.push(...frame.to([pos[i], pos[i + 1], pos[i + 2]]));
  return { points, faces: [...idx] };
};

export interface Taking {
  reproject?: Reproject | null;
  ours?: ReadonlySet<string>; // what is kept as it is here
}

/// The change with what it leaves out: regions that lie beside the ground, and a second ground or plot, as a model has one.
export function takePackage(w: ModelWriter, book: SiteBook, pkg: SitePackage, { reproject = null, ours = new Set() }: Taking = {}): { operation: Operation; left: string[] } {
  const frame = frameOf(w, coordinatesOf(book, pkg), reproject);
  const { added, changed, removed } = diff(book, pkg);
  const disputed = book.rows.filter(({ state }) => state === 'conflict').map(({ id }) => id);
  const fresh = new Set([...added, ...changed, ...disputed].filter((id) => !ours.has(id)));
  const operations: Operation[] = [];
  const left: string[] = [];
  const all = <K extends Hashed['kind']>(kind: K) => pkg.objects.filter((each): each is Extract<Hashed, { kind: K }> => each.kind === kind);
  const of = <K extends Hashed['kind']>(kind: K) => all(kind).filter(({ id }) => fresh.has(id));
  const first = <T extends Hashed>([one, ...more]: T[]): T | undefined => {
    left.push(...more.filter(({ id }) => fresh.has(id)).map(({ id, name }) => name || id));
    return one && fresh.has(one.id) ? one : undefined;
  };

  const terrain = readTerrain(w);
  let ground: Surface | null = terrain && finishedSurface(w, terrain);
  const land = first(all('ground'));
  if (land) {
    const { points, faces } = meshIn(frame, land.data.mesh);
    ground = buildSurface(points, { faces });
    operations.push(placeTerrain({ points, faces, source: 'link', unit: pkg.units, datum: frame.datum, offset: frame.offset, ...(terrain && { interval: terrain.interval, baseDepth: terrain.baseDepth }) }));
  }
  const plot = first(all('plot'));
  if (plot && plot.data.boundary.length > 2) {
    const known = readPlot(w);
    const points = frame.flat(plot.data.boundary);
    // setbacks belong to sides, which a new outline may not have
    const setback = known?.setbacks.every((each) => each === known.setbacks[0]) ? known.setbacks[0] : 0;
    operations.push(placePlot({ points, setback: buildingLine(points, points.map(() => setback)) ? setback : 0, height: known?.height }));
  }
  for (const { id, name, data } of of('region')) {
    const points = frame.flat(data.boundary);
    if (!ground || points.length < 3 || !cropped(ground, points)) left.push(name || id);
    else operations.push(linkRegion({ linkId: id, name, points, kind: regionKind(data.use), depth: data.depth * frame.unitMm }));
  }
  for (const { id, name, data } of of('road')) operations.push(placeRoad({ id, name: name || data.road, alignment: data.alignment, road: data.road || name, ...meshIn(frame, data.mesh) }));

  // the ground and the plot stay: the building stands on them
  const gone = new Set(removed.filter((id) => !ours.has(id)));
  const regions = readRegions(w).filter(({ linkId }) => gone.has(linkId)).map(({ guid }) => guid);
  if (regions.length) operations.push(removeRegions(regions));
  const roads = readRoads(w).filter(({ link }) => gone.has(link)).map(({ id }) => id);
  if (roads.length) operations.push(op((own) => void own.dropProduct(roads)));
  const noted = op((own) => ({ id: writeBookIn(own, taken(book, pkg, ours, hereIn(own, null))), ids: [] }));
  return { operation: together([...operations, noted]), left };
}
