/// Takes a site link package into the model, as one change: the ground, the plot, regions and roads, each found again by
/// the id that the link gives it.

import { buildSurface, cropped, type Surface } from '../../../engines/terrain';
import type { Point } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import { readConversion } from '../georef/georef-model';
import { buildingLine } from '../limits/building-line';
import { placePlot, readPlot } from '../limits/plot';
import { placeOf, type Reproject } from '../terrain/make-ground';
import { addToSite, markedWith } from '../terrain/marked';
import { linkRegion, readRegions, REGION_KINDS, removeRegions } from '../terrain/regions';
import { finishedSurface, placeTerrain, readTerrain, setGroundBody, siteMap } from '../terrain/terrain';
import { apply } from '../../ifc/geometry/math';
import { op, type Operation } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import { together } from '../../write/together';
import type { ModelWriter } from '../../write/writer';
import { diff, taken, writeBook, type SiteBook } from './book';
import { decodeMesh, UNITS, type Hashed, type LinkData, type SitePackage } from './package';

type Spot = [x: number, y: number, z: number];

export interface LinkFrame {
  to(p: Spot): Spot; // from the package into the world, mm
  unitMm: number;
  offset: Point; // mm taken off in the plan
  datum: number; // of the package's heights, in its unit
}

/// A model that knows its place on the map holds the package there. Any other has its zero at the link's origin.
export function frameOf(w: ModelWriter, { units, origin: own, crs, objects }: SitePackage, { meta }: SiteBook, reproject: Reproject | null = null): LinkFrame {
  const origin = meta.link ? meta.origin : own;
  const unitMm = UNITS[units];
  if (readConversion(w.api, w.mid)) {
    const middle = { x: origin.x, y: origin.y, z: origin.z };
    const survey = { name: '', pts: [middle], faces: [], lines: [], source: 'link', unitMm, code: crs?.code ?? null };
    const { to, how } = placeOf(w, survey, unitMm, [0, 0], reproject);
    if (how === 'map' && objects.length) {
      return {
        to([x, y, z]) {
          const p = to({ x, y, z });
          return [p.x, p.y, p.z];
        },
        unitMm, offset: [0, 0], datum: 0,
      };
    }
  }
  return { to: ([x, y, z]) => [(x - origin.x) * unitMm, (y - origin.y) * unitMm, (z - origin.z) * unitMm], unitMm, offset: [origin.x * unitMm, origin.y * unitMm], datum: origin.z };
}

const meshIn = (frame: LinkFrame, record: LinkData['ground']['mesh']): { points: number[]; faces: number[] } => {
  const { pos, idx } = decodeMesh(record);
  const points: number[] = [];
  for (let i = 0; i < pos.length; i += 3) points.push(...frame.to([pos[i], pos[i + 1], pos[i + 2]]));
  return { points, faces: [...idx] };
};

const flat = (frame: LinkFrame, ring: readonly Point[]): Point[] => ring.map(([x, y]) => frame.to([x, y, frame.datum]).slice(0, 2) as Point);

/// The change with what it leaves out: regions that lie beside the ground.
export function takePackage(w: ModelWriter, book: SiteBook, pkg: SitePackage, reproject: Reproject | null = null): { operation: Operation; left: string[] } {
  const frame = frameOf(w, pkg, book, reproject);
  const { added, changed, removed } = diff(book, pkg);
  const fresh = new Set([...added, ...changed]);
  const operations: Operation[] = [];
  const left: string[] = [];
  const of = <K extends Hashed['kind']>(kind: K) => pkg.objects.filter((each): each is Extract<Hashed, { kind: K }> => each.kind === kind && fresh.has(each.id));

  const terrain = readTerrain(w);
  let ground: Surface | null = terrain && finishedSurface(w, terrain);
  const [land] = of('ground');
  if (land) {
    const { points, faces } = meshIn(frame, land.data.mesh);
    ground = buildSurface(points, { faces });
    operations.push(placeTerrain({ points, faces, source: 'link', unit: pkg.units, datum: frame.datum, offset: frame.offset, ...(terrain && { interval: terrain.interval, baseDepth: terrain.baseDepth }) }));
  }
  const [plot] = of('plot');
  if (plot && plot.data.boundary.length > 2) {
    const known = readPlot(w);
    const points = flat(frame, plot.data.boundary);
    // setbacks belong to sides, which a new outline may not have
    const setback = known?.setbacks.every((each) => each === known.setbacks[0]) ? known.setbacks[0] : 0;
    operations.push(placePlot({ points, setback: buildingLine(points, points.map(() => setback)) ? setback : 0, height: known?.height }));
  }
  for (const { id, name, data } of of('region')) {
    const points = flat(frame, data.ring);
    if (!ground || points.length < 3 || !cropped(ground, points)) left.push(name || id);
    else operations.push(linkRegion({ linkId: id, name, points, kind: REGION_KINDS.find((kind) => kind === data.use) ?? 'other', depth: data.depth * frame.unitMm }));
  }
  for (const { id, name, data } of of('road')) operations.push(placeRoad({ id, name: name || data.road, alignment: data.alignment, road: data.road || name, ...meshIn(frame, data.mesh) }));

  // the ground and the plot stay: the building stands on them
  const regions = readRegions(w).filter(({ linkId }) => removed.includes(linkId)).map(({ guid }) => guid);
  if (regions.length) operations.push(removeRegions(regions));
  const roads = readRoads(w).filter(({ link }) => removed.includes(link)).map(({ id }) => id);
  if (roads.length) operations.push(op((own) => void own.dropProduct(roads)));
  return { operation: together([...operations, writeBook(taken(book, pkg))]), left };
}

// ---- roads

const ROAD_PSET = 'Orvane_LinkedRoad';
const GROUP_PSET = 'Orvane_RoadGroup';
const ASPHALT = [0.45, 0.46, 0.48];

export const readRoads = (w: ModelWriter): { id: number; link: string }[] =>
  markedWith(w, ROAD_PSET, 'IFCGEOGRAPHICELEMENT').map((id) => ({ id, link: ownSet(w, id, ROAD_PSET)?.text('LinkId') ?? '' }));

/// A road that came before is made again under the same GlobalId.
const placeRoad = ({ id: link, name, alignment, road, points, faces }: { id: string; name: string; alignment: string; road: string; points: number[]; faces: number[] }) =>
  op((w) => {
    const known = readRoads(w).find((each) => each.link === link);
    const guid = known && (w.guidOf(known.id) ?? undefined);
    if (known) w.dropProduct([known.id]);
    const { id } = addToSite(w, { className: 'IFCGEOGRAPHICELEMENT', name: name || t('sl.road'), guid, objectType: 'Road', predefined: 'USERDEFINED' });
    const toSite = siteMap(w);
    const corners = Array.from({ length: points.length / 3 }, (_, i) => apply(toSite, points[3 * i], points[3 * i + 1], points[3 * i + 2]).map((mm) => w.round(w.u(mm), 3)));
    const CoordIndex = Array.from({ length: faces.length / 3 }, (_, i) => [faces[3 * i] + 1, faces[3 * i + 1] + 1, faces[3 * i + 2] + 1]);
    if (CoordIndex.length) {
      const list = w.makeNamed('IFCCARTESIANPOINTLIST3D', { CoordList: corners });
      setGroundBody(w, id, w.makeNamed('IFCTRIANGULATEDFACESET', { Coordinates: w.H(list), Closed: w.T('IFCBOOLEAN', false), CoordIndex }), 'Road', ASPHALT);
    }
    w.upsertPset(id, ROAD_PSET, [['LinkId', 'IFCIDENTIFIER', link]]);
    if (alignment) groupUnder(w, alignment, road, id);
    return { id, ids: [id] };
  });

/// The parts of one road stand in one group.
function groupUnder(w: ModelWriter, alignment: string, name: string, element: number): void {
  const known = w.index.ofType('IFCGROUP').find((id) => ownSet(w, id, GROUP_PSET)?.text('AlignmentId') === alignment);
  const group = known ?? w.makeNamed('IFCGROUP', { GlobalId: w.gid(), OwnerHistory: w.ownerHistory(), Name: w.L(name), ObjectType: w.L('Road') });
  if (known === undefined) w.upsertPset(group, GROUP_PSET, [['AlignmentId', 'IFCLABEL', alignment]]);
  w.joinRelation('IFCRELASSIGNSTOGROUP', 'RelatedObjects', element, 'RelatingGroup', group);
}
