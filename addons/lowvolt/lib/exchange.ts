/// The project as an exchange document and back, and what is taken of a document that arrives.

import { clean, diff, merge, type Carried, type Document, type Item } from '../../../formats/elecx/elecx';
import { cleanProject, type Project } from './model';
import { parsePoints } from './devices';
import { fieldsOf, num } from './values';

export const LOWVOLT_FIELDS: Carried = {
  sources: ['name', 'kind', 'volts', 'phases', 'earthing', 'kva', 'ukPct'],
  panels: ['name', 'tag', 'fedFrom'],
  circuits: ['panel', 'number', 'name', 'poles', 'phase', 'feeds', 'device.kind', 'device.ratingA', 'device.curve', 'loads'],
  cables: ['material', 'insulation', 'sizeMm2', 'peMm2', 'lengthM', 'parallel'],
  loads: ['name', 'kind', 'watts', 'pf', 'qty'],
};

/**
 * A `table` device goes out as `other` and comes back as `table`.
 */
const OUT = { mcb: 'mcb', relay: 'relay', table: 'other' } as const;
/**
 * Takes more names than `OUT` gives. A kind that isn't listed yields undefined, and `cleanDevice`
 * then falls back on `mcb`.
 */
const IN: Record<string, string> = { mcb: 'mcb', breaker: 'mcb', relay: 'relay', fuse: 'table', other: 'table' };

/**
 * Derived from the circuit and not drawn at random, so the same cable has the same id in each
 * document and can be matched: circuit `c1` gives `c1:cable`.
 */
const cableId = (circuit: string, id: string | null) => id ?? `${circuit}:cable`;

/**
 * `fedFrom` isn't stored in the project but found from the first circuit that feeds the board; it
 * is empty for a board that none feeds. Curve points leave as pairs of numbers, which
 * `cleanDevice` turns into lines again.
 */
export function toDocument(project: Project, at = ''): Document {
  const { source, boards, circuits, loads, routes } = project;
  return clean({
    origin: { app: 'halvyn', tool: 'lowvolt', file: '', at },
    sources: [source],
    panels: boards.map((board) => ({ ...board, fedFrom: circuits.find(({ feeds }) => feeds === board.id)?.board ?? '' })),
    circuits: circuits.map(({ board, cable, device, ...circuit }) => ({ ...circuit, panel: board, cable: cableId(circuit.id, cable.id), device: { ...device, kind: OUT[device.kind], points: parsePoints(device.points).points, pointsMin: parsePoints(device.pointsMin).points } })),
    cables: circuits.map(({ id, cable }) => ({ ...cable, id: cableId(id, cable.id) })),
    loads,
    ext: { lowvolt: { routes } },
  });
}

/**
 * Starts from `project`, so settings, tables and routes, which aren't read here, stay as they are.
 * Circuits of a panel that the document lacks are left out.
 */
export function fromDocument(doc: Document, project: Project): Project {
  const cables = new Map(doc.cables.map((cable) => [cable.id, cable]));
  const board = (id: unknown) => doc.panels.some((panel) => panel.id === id);
  return cleanProject({
    ...project,
    source: doc.sources[0] ?? project.source,
    boards: doc.panels,
    circuits: doc.circuits.filter(({ panel }) => board(panel)).map((circuit: Item) => {
      const device = fieldsOf(circuit.device);
      // The second lookup finds the cable by its derived id where the circuit names none or an
      // unknown one.
      return { ...circuit, board: circuit.panel, device: { ...device, kind: IN[String(device.kind)] }, cable: cables.get(String(circuit.cable ?? '')) ?? cables.get(cableId(circuit.id, null)) };
    }),
    loads: doc.loads.map((load) => ({ ...load, watts: num(load.watts, 0) })),
  });
}

export interface Taken {
  project: Project;
  /**
   * Added and changed records, plus one if the routes changed; 0 means that `project` is the one
   * passed in.
   */
  n: number;
  left: number; // records that the other side no longer has; only the person removes them
  from: string;
}

/// `carried` are the fields that the sender knows; what it doesn't know stays as it was entered here.
export function applyLive(project: Project, doc: Document, from: string, carried: Carried): Taken {
  // Both sides have to be in the form of a document before they can be compared.
  const own = toDocument(project);
  const only = doc.origin.tool === 'lowvolt' ? null : carried;
  const changes = diff(own, doc, only);
  // Removals are never picked; they are only counted in `left`, and `dropMissing` carries them out
  // on request.
  const picks = new Set(changes.filter(({ change }) => change !== 'removed').map(({ kind, id }) => `${kind}:${id}`));
  let next = picks.size ? fromDocument(merge(own, doc, picks, only), project) : project;
  let n = picks.size;
  // Routes travel in `ext`, beside the records that were compared above, so they are compared here
  // as JSON text, and only if the document comes from this same tool.
  const routes = only ? undefined : fieldsOf(fieldsOf(doc.ext).lowvolt).routes;
  if (routes && JSON.stringify(routes) !== JSON.stringify(project.routes)) {
    next = cleanProject({ ...next, routes });
    n++;
  }
  return { project: next, n, left: changes.filter(({ change }) => change === 'removed').length, from };
}

/// Without what the other side no longer has.
export function dropMissing(project: Project, doc: Document): Project {
  const kept = (kind: 'panels' | 'circuits' | 'loads') => new Set(doc[kind].map(({ id }) => id));
  const [panels, circuits, loads] = [kept('panels'), kept('circuits'), kept('loads')];
  // The cleaner then takes the dropped loads out of the circuits and empties `feeds` where the
  // board is gone.
  return cleanProject({ ...project, boards: project.boards.filter(({ id }) => panels.has(id)), circuits: project.circuits.filter(({ id }) => circuits.has(id)), loads: project.loads.filter(({ id }) => loads.has(id)) });
}
