/// Trays and conduits as a graph that cables go through. A cable ends at the element whose tag or name it gives, and gets
/// there from the nearest carrier.

import { conduitFill, lengthOf, project, routeCables, trayFill, type Cable, type CableRoute, type CarrierGraph, type CarrierSegment } from '../../../engines/flow';
import { parseCsv, readCsvCell } from '../../../base/csv';
import type { Vector } from '../../../base/plane-frame';
import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import { ownSet } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { conduitOd, CONDUIT_SIZES } from '../runs/run-ops';
import { pipeRow } from '../runs/run';
import { readNetwork, type NetPiece } from './network-in-model';

/**
 * Keeps a typed cable list in a property set on the project, turns such text into cables and works
 * out how full trays and conduits get. The check runs one way: the names at the cables' ends go
 * into the graph, which is cut where those elements lie; routes are sought through it; then cables
 * are gathered by run and measured against the run's section. Coordinates and positions along a
 * piece are in mm, while segment lengths in the graph are in m.
 */
const CABLES_PSET = 'Orvane_CableList';

/// The list of cables as it was typed or pasted; it is kept on the project.
export function cableList(w: ModelWriter): string {
  // A model without a project, a project without the set and a set without the text all read as an
  // empty list.
  const [project] = w.index.ofType('IFCPROJECT');
  return (project !== undefined && ownSet(w, project, CABLES_PSET)?.text('Cables')) || '';
}

export const saveCableList = (text: string) =>
  op((w) => {
    // The list has nowhere else to live, so without a project the operation refuses before it
    // writes.
    const project = w.index.ofType('IFCPROJECT')[0] ?? refuse('vent.err.noproject');
    w.upsertPset(project, CABLES_PSET, [['Cables', 'IFCTEXT', text]]);
    return { id: project, ids: [project] };
  });

const REACH = 3000; // mm from a carrier to what its cables feed

/// Walls of thin-walled conduits (ANSI C80.3), mm; rigid ones are as steel pipe.
const EMT_WALL: Record<string, number> = { '1/2': 1.07, '3/4': 1.25, '1': 1.45, '1-1/4': 1.65, '1-1/2': 1.65, '2': 1.65, '2-1/2': 1.83, '3': 1.83, '3-1/2': 2.11, '4': 2.11 };
/**
 * Inner diameter in mm. An empty type counts as EMT, where the wall comes off twice: size 1/2
 * loses 2 × 1.07 = 2.14 mm of its outer diameter. Other types use the steel pipe row, in inches,
 * times 25.4. A size found in no table gives 0.
 */
export const conduitId = (type: string, size: string): number => {
  if (type && type !== 'emt') return (pipeRow('steel', '40', size)?.id ?? 0) * 25.4;
  return (conduitOd('emt', size) ?? 0) - 2 * (Object.hasOwn(EMT_WALL, size) ? EMT_WALL[size] : 0);
};

export function carrierGraph(w: ModelWriter, names: ReadonlySet<string>): CarrierGraph & { pieces: NetPiece[] } {
  // The system goes in front of the node names so that a tray and a conduit never share a node by
  // chance; they meet only through the links made below. These copies are also the keys of the
  // cuts map, so the same objects must be used to the end.
  const pieces = ['tray', 'conduit'].flatMap((system) => readNetwork(w, 'duct', system).pieces.map((piece) => ({ ...piece, a: `${system} ${piece.a}`, b: `${system} ${piece.b}` })));
  const nodeOf = new Map<string, string>();
  const wanted = new Map([...names].map((name) => [name.toLowerCase(), name]));
  const cuts = new Map<NetPiece, { s: number; node: string }[]>();
  // a conduit that begins beside a tray takes its cables on
  const ends = pieces.flatMap((piece) => [{ node: piece.a, p: piece.verts[0] }, { node: piece.b, p: piece.verts[piece.verts.length - 1] }]);
  // Gives the distance d and the position s along the closest piece, or undefined when there are
  // no pieces.
  const nearest = (p: Vector, among: readonly NetPiece[]) => among.map((piece) => ({ piece, ...project(piece.verts, p) })).sort((a, b) => a.d - b.d)[0];
  const links: CarrierSegment[] = [];
  const system = ({ run }: NetPiece) => run.run.system;
  for (const { node, p } of ends.filter((end) => end.node.startsWith('conduit'))) {
    const near = nearest([p[0], p[1], p[2]], pieces.filter((piece) => system(piece) === 'tray'));
    // Conduit ends more than 500 mm from a tray stay unconnected to it.
    if (!near || near.d > 500) continue;
    const cut = `cut ${node}`;
    cuts.set(near.piece, [...(cuts.get(near.piece) ?? []), { s: near.s, node: cut }]);
    // The empty run marks a link as no real carrier, and carrierFills passes over it.
    links.push({ id: `link ${node}`, a: node, b: cut, length: near.d / 1000, run: '' });
  }
  if (wanted.size && pieces.length) {
    for (const id of candidates(w)) {
      const words = ['Tag', 'Name'].map((key) => w.read.str(w.read.a(id, key)) ?? '');
      // Case is ignored, and the tag is tried before the name. The first element placed near
      // enough to a carrier keeps the name; later ones with the same name are skipped.
      const found = words.map((word) => wanted.get(word.toLowerCase())).find((word) => word !== undefined);
      const place = w.read.r(id, 'ObjectPlacement');
      if (found === undefined || nodeOf.has(found) || place === undefined) continue;
      const m = w.read.placement(place);
      const near = nearest([m[12] * w.unitMm, m[13] * w.unitMm, m[14] * w.unitMm], pieces);
      if (!near || near.d > REACH) continue;
      // The cable's end is a node on the carrier itself, so the gap to the element, up to REACH,
      // adds nothing to the length.
      const node = `end ${found}`;
      cuts.set(near.piece, [...(cuts.get(near.piece) ?? []), { s: near.s, node }]);
      nodeOf.set(found, node);
    }
  }
  const segs = pieces.flatMap((piece): CarrierSegment[] => {
    const long = lengthOf(piece.verts) * 1000;
    // Stops must rise along the piece, or lengths would come out negative. A 10000 mm piece with
    // one cut at 4000 has stops 0, 4000 and 10000, which make segments of 4 m and 6 m.
    const stops = [{ s: 0, node: piece.a }, ...(cuts.get(piece) ?? []).sort((a, b) => a.s - b.s), { s: long, node: piece.b }];
    return stops.slice(1).map(({ s, node }, i) => ({ id: `${piece.id} ${i}`, a: stops[i].node, b: node, length: (s - stops[i].s) / 1000, run: piece.run.run.guid }));
  });
  return { segs: [...segs, ...links], nodeOf, pieces };
}

/// Elements that cables can end at: whatever services feed.
const candidates = (w: ModelWriter): number[] =>
  [...new Set([...w.index.ofType('IFCRELCONTAINEDINSPATIALSTRUCTURE')].flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedElements'))))].filter((id) => w.read.is(id, 'IFCDISTRIBUTIONELEMENT'));

export interface CarrierRow {
  run: string;
  label: string;
  cables: string[];
  pct: number;
  limitPct: number;
  ok: boolean;
  bigger: string; // the conduit that would take them
}

/**
 * Only runs that some routed cable passes get a row; cables without a route load nothing.
 */
export function carrierFills(graph: { pieces: readonly NetPiece[] }, cables: readonly Cable[], routes: ReadonlyMap<string, CableRoute>): CarrierRow[] {
  const through = new Map<string, Cable[]>();
  for (const cable of cables) {
    const route = routes.get(cable.tag);
    for (const { run } of route?.found ? route.runs : []) if (run) through.set(run, [...(through.get(run) ?? []), cable]);
  }
  return [...through].flatMap(([guid, own]): CarrierRow[] => {
    const piece = graph.pieces.find(({ run }) => run.run.guid === guid);
    if (!piece) return [];
    const { run, sec } = piece.run;
    const row = { run: guid, cables: own.map(({ tag }) => tag), bigger: '' };
    if (run.system === 'tray') return [{ ...row, label: sec.label, ...trayFill({ widthMm: sec.w, depthMm: sec.h, cables: own }) }];
    const fill = conduitFill({ idMm: conduitId(run.mat, run.size), cables: own });
    // Takes the first listed size that passes with the same cables. It stays empty both when the
    // present size is enough and when no size is.
    const bigger = fill.ok ? '' : (CONDUIT_SIZES.find((size) => conduitFill({ idMm: conduitId(run.mat, size), cables: own }).ok) ?? '');
    return [{ ...row, label: `${run.size}"`, pct: fill.pct, limitPct: fill.limitPct, ok: fill.ok, bigger }];
  });
}

/**
 * Headings match by their beginning, in any case, except the count: it must match whole, or "name"
 * would be taken for "n".
 */
const COLUMNS: [keyof Cable, RegExp][] = [['tag', /^(tag|cable|name)/i], ['circuit', /^circuit/i], ['type', /^type/i], ['size', /^size/i], ['odMm', /^(od|diameter|ø)/i], ['n', /^(n|count|number)$/i], ['from', /^from/i], ['to', /^to/i]];

/// A pasted or imported list of cables. Bad rows are told by their line, the others are kept.
export function readCables(text: string): { cables: Cable[]; errors: number[] } {
  const first = text.trimStart().split('\n')[0] ?? '';
  // Tab and semicolon are tried before the comma, since lists parted by them may hold decimal
  // commas: "12,5" is then read as 12.5.
  const separator = ['\t', ';', ','].find((mark) => first.includes(mark)) ?? ',';
  const [heading = [], ...rows] = parseCsv(text, separator);
  const at = COLUMNS.map(([key, pattern]) => [key, heading.findIndex((cell) => pattern.test(cell.trim()))] as const);
  const cables: Cable[] = [];
  const errors: number[] = [];
  for (const [i, row] of rows.entries()) {
    const cell = (key: keyof Cable) => readCsvCell(row[at.find(([each]) => each === key)![1]] ?? '').trim();
    // An empty count means one cable. An empty diameter becomes NaN, which fails the test below
    // and rejects the row.
    const number = (key: 'odMm' | 'n') => (cell(key) ? Number(separator === ',' ? cell(key) : cell(key).replace(',', '.')) : key === 'n' ? 1 : NaN);
    const cable: Cable = { tag: cell('tag'), circuit: cell('circuit'), type: cell('type'), size: cell('size'), odMm: number('odMm'), n: number('n'), from: cell('from'), to: cell('to') };
    // Of rows with the same tag the first is kept, and the later ones are reported as errors.
    if (cable.tag && cable.odMm > 0 && cable.n! >= 1 && !cables.some(({ tag }) => tag === cable.tag)) cables.push(cable);
    else errors.push(i + 2);
  }
  return { cables, errors };
}

export function checkCarriers(w: ModelWriter, cables: readonly Cable[]): { rows: CarrierRow[]; routes: Map<string, CableRoute> } {
  const graph = carrierGraph(w, new Set(cables.flatMap(({ from, to }) => [from, to])));
  const routes = routeCables(graph, cables);
  return { rows: carrierFills(graph, cables, routes), routes };
}
