/// The plot and what limits the building on it: setbacks from its sides, building lines, a greatest height. The plot's own
/// figures stand on the site; every building line is an annotation that other programs show too, also the one that
/// follows from the setbacks. They are kept in the site's axes and read in the world's, in millimetres.

import { distance, perimeterOf, polygonArea, type Point, type Polygon } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { I4, invert, pointThrough, type Matrix } from '../../ifc/geometry/math';
import { siteOf as buildingsHolder } from '../../edit/buildings/buildings';
import { op } from '../../write/operation';
import { fieldRows, flag, length, ownSet, points, readFields, text } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { addToSite, markedWith, siteOf } from '../terrain/marked';
import { siteMap } from '../terrain/ground-body';
import { buildingLine } from './building-line';

export const PLOT_PSET = 'Orvane_Site';
export const LINE_PSET = 'Orvane_SiteConstraint';

const PLOT = {
  points: points('Points'),
  setbacks: text('Setbacks'), // one a side, in the file's unit
  height: length('MaxHeight', 0), // above the ground; 0 for none
};
const LINE = {
  kind: text('Kind'),
  points: points('Path'),
  closed: flag('Closed'),
  derived: flag('Derived'),
};

const KIND = 'buildingline'; // servitudes stand beside them

export interface Plot {
  id: number; // of the site
  guid: string;
  points: Point[];
  setbacks: number[]; // one a side
  height: number;
}

export interface BuildingLine {
  id: number;
  guid: string;
  name: string;
  points: Point[];
  closed: boolean;
  derived: boolean; // from the setbacks
}

export const moved = (m: Matrix, list: Polygon): Point[] => list.map(pointThrough(m));
export const fromSite = (w: ModelWriter): Matrix => invert(siteMap(w)) ?? I4;

export function readPlot(w: ModelWriter): Plot | null {
  const id = siteOf(w);
  const set = id === null ? null : ownSet(w, id, PLOT_PSET);
  if (id === null || !set) return null;
  const { points: outline, setbacks, height } = readFields(set, PLOT);
  if (outline.length < 3) return null;
  const stored = setbacks.split(';').filter(Boolean).map((each) => Number(each) * w.unitMm);
  const fits = stored.length === outline.length && stored.every((each) => each >= 0);
  return { id, guid: w.guidOf(id) ?? '', points: moved(fromSite(w), outline), setbacks: fits ? stored : outline.map(() => 0), height };
}

export function readBuildingLines(w: ModelWriter): BuildingLine[] {
  return markedWith(w, LINE_PSET, 'IFCANNOTATION').flatMap((id) => {
    const set = ownSet(w, id, LINE_PSET);
    if (!set) return [];
    const { kind, points: line, closed, derived } = readFields(set, LINE);
    return kind !== KIND || line.length < 2 ? [] : [{ id, guid: w.guidOf(id) ?? '', name: w.read.str(w.read.a(id, 'Name')) ?? '', points: moved(fromSite(w), line), closed, derived }];
  });
}

function writeLine(w: ModelWriter, id: number, line: Pick<BuildingLine, 'points' | 'closed' | 'derived'>): void {
  const own = moved(siteMap(w), line.points);
  w.setShape(id, [w.rep('annotation', 'Annotation', 'GeometricCurveSet', [w.make('IFCGEOMETRICCURVESET', [w.H(w.polyline2(own, line.closed))])])]);
  w.upsertPset(id, LINE_PSET, fieldRows(w, LINE, { ...line, kind: KIND, points: own }));
}

const addLine = (w: ModelWriter, line: Pick<BuildingLine, 'points' | 'closed' | 'derived'>): number => {
  const { id } = addToSite(w, { className: 'IFCANNOTATION', name: t('plot.line'), objectType: 'BuildingLine', predefined: 'USERDEFINED' });
  writeLine(w, id, line);
  return id;
};

/// Writes the plot and the building line that its setbacks leave.
function writePlot(w: ModelWriter, { id, points: outline, setbacks, height }: Omit<Plot, 'guid'>): void {
  const set = setbacks.some((each) => each > 0);
  const line = set ? (buildingLine(outline, setbacks) ?? refuse('plot.err.fold')) : null;
  w.upsertPset(id, PLOT_PSET, fieldRows(w, PLOT, { points: moved(siteMap(w), outline), setbacks: set ? setbacks.map((each) => w.round(w.u(each), 6)).join(';') : '', height }));
  const [known, ...more] = readBuildingLines(w).filter(({ derived }) => derived);
  const gone = line ? more : [known, ...more].filter(Boolean);
  if (gone.length) w.dropProduct(gone.map((each) => each.id));
  if (!line) return;
  const drawn = { points: line, closed: true, derived: true };
  if (known) writeLine(w, known.id, drawn);
  else addLine(w, drawn);
}

/// The model's site; one is made under the project, round its buildings, where there is none.
export function ensureSite(w: ModelWriter): number {
  const known = siteOf(w);
  if (known !== null) return known;
  const { id: project, rel } = buildingsHolder(w);
  if (project === null || rel === null) refuse('plot.err.nosite');
  const globalId = w.gid();
  const site = w.makeNamed('IFCSITE', { GlobalId: globalId, OwnerHistory: w.ownerHistory(), Name: w.L(t('plot.site')), ObjectPlacement: w.H(w.placeAt(null, 0, 0, 0)), CompositionType: w.E('ELEMENT') });
  w.noteGuid(globalId, site);
  w.write({ ...w.touch(rel), RelatingObject: w.H(site) });
  w.joinRelation('IFCRELAGGREGATES', 'RelatedObjects', site, 'RelatingObject', project);
  return site;
}

/// Gives the site its outline, with the same setback from every side. One that it has makes way.
export const placePlot = ({ points: outline, setback = 0, height = 0 }: { points: readonly Point[]; setback?: number; height?: number }) =>
  op((w) => {
    const id = ensureSite(w);
    if (outline.length < 3 || Math.abs(polygonArea(outline)) < 1e6) refuse('plot.err.outline');
    writePlot(w, { id, points: [...outline], setbacks: outline.map(() => setback), height });
    return { id, ids: [id] };
  });

export const changePlot = ({ points: outline, setbacks, height }: { points?: readonly Point[]; setbacks?: readonly number[]; height?: number }) =>
  op((w) => {
    const plot = readPlot(w) ?? refuse('model.err.gone');
    if (setbacks && (setbacks.length !== plot.points.length || setbacks.some((each) => !(each >= 0 && each < 1e7)))) refuse('model.err.length');
    if (outline && outline.length !== plot.points.length) refuse('plot.err.outline');
    writePlot(w, { ...plot, ...(outline && { points: [...outline] }), ...(setbacks && { setbacks: [...setbacks] }), ...(height !== undefined && { height: Math.max(0, height) }) });
    return { id: plot.id, ids: [plot.id] };
  });

/// Takes the outline and its setbacks from the site, which stays.
export const removePlot = () =>
  op((w) => {
    const site = siteOf(w);
    const derived = readBuildingLines(w).filter((line) => line.derived);
    if (derived.length) w.dropProduct(derived.map(({ id }) => id));
    if (site !== null && ownSet(w, site, PLOT_PSET)) w.upsertPset(site, PLOT_PSET, fieldRows(w, PLOT, { points: [], setbacks: '', height: 0 }));
    return { id: null, ids: [] };
  });

const SAME = 0.5; // mm

export const placeBuildingLine = (drawn: readonly Point[]) =>
  op((w) => {
    ensureSite(w);
    const closed = drawn.length > 3 && distance(drawn[0], drawn[drawn.length - 1]) < SAME;
    const line = closed ? drawn.slice(0, -1) : [...drawn];
    if (line.length < 2 || perimeterOf(line) < 20) refuse('plot.err.line');
    const id = addLine(w, { points: line, closed, derived: false });
    return { id, ids: [id] };
  });

export const reshapeBuildingLine = (guid: string, line: readonly Point[]) =>
  op((w) => {
    const known = readBuildingLines(w).find((each) => each.guid === guid && !each.derived) ?? refuse('model.err.gone');
    writeLine(w, known.id, { ...known, points: [...line] });
    return { id: known.id, ids: [known.id] };
  });

/// Takes building lines elsewhere; one that follows from the setbacks stays with its plot.
export function moveBuildingLinesIn(w: ModelWriter, ids: ReadonlySet<number>, to: (p: Point) => Point): void {
  for (const line of readBuildingLines(w)) if (ids.has(line.id) && !line.derived) writeLine(w, line.id, { ...line, points: line.points.map(to) });
}

/// Takes building lines away. Without the one that follows from them, the setbacks go too.
export const removeBuildingLines = (guids: readonly string[]) =>
  op((w) => {
    const gone = readBuildingLines(w).filter(({ guid }) => guids.includes(guid));
    const plot = gone.some(({ derived }) => derived) ? readPlot(w) : null;
    if (plot) writePlot(w, { ...plot, setbacks: plot.points.map(() => 0) });
    const drawn = gone.filter(({ derived }) => !derived || !plot);
    if (drawn.length) w.dropProduct(drawn.map(({ id }) => id));
    return { id: null, ids: [] };
  });
