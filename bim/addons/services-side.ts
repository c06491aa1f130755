/// Pipes, ducts and connections of the open model, as add-ons read and draw them.

import { unit } from '../../base/plane-frame';
import type { ElementId, HalvynMep, NewPort, NewRun, ServicePort, ServiceRun } from '../../shell/addons/api';
import type { OwnAddon } from '../../shell/addons/loader';
import { portsAt, readEquipment } from '../services/equipment/equipment';
import { readFixturePorts } from '../services/fixtures/ports-in-file';
import { kindOf } from '../services/run-ends';
import { writePorts } from '../services/runs/ports';
import { okInstruments, sectionOf } from '../services/runs/run';
import { placeRunIn, runDefaults, setRunSizes } from '../services/runs/run-ops';
import { findRun, readRuns, RUN_DEFAULTS, writeDef } from '../services/runs/store';
import { systemKind } from '../services/runs/systems';
import { op, refuse, type Operation, type OpResult } from '../write/operation';
import { ModelWriter } from '../write/writer';

const MOST_CHANGES = 500;
const MOST_PORTS = 32;
const PORT_PSET = 'Pset_DistributionPortTypePipe';

export type Commit = <R extends OpResult & object>(own: OwnAddon, label: string, operation: Operation<R>) => Promise<R>;

/**
 * Reading takes a writer from `w` at the time of each call. The three methods that change runs
 * hand an operation to `commit` and write with the writer it receives, while `addPorts` writes at
 * once with the writer that the add-on passes in.
 */
export function servicesSide(w: () => ModelWriter, commit: Commit) {
  return {
    runs(): ServiceRun[] {
      const writer = w();
      return readRuns(writer).map((run) => {
        const { id, guid, storey, kind, system, points, mat, cls, size, shape, flex, insulation, slope, flow, valves, instruments, parts } = run;
        // Width, height and shape mean something for ducts only; a pipe gets null for them,
        // whatever its record holds.
        const duct = kind === 'duct';
        // Copied in depth, so that an add-on which alters points, valves or parts changes its own
        // copy and not what was read.
        return structuredClone({
          guid, id, storey: writer.guidOf(storey), kind, system, points: points as ServiceRun['points'], mat, cls, size,
          shape: duct ? shape : null, w: duct ? run.w : null, h: duct ? run.h : null, flex, insulation, slope, flow, valves, instruments, parts,
        });
      });
    },
    ports(): ServicePort[] {
      const writer = w();
      // A port without a storey, or on one without a guid, gets an empty text, since the add-on
      // expects a string.
      const level = (id: number | null) => (id === null ? '' : (writer.guidOf(id) ?? ''));
      // A direction other than 'out' is told as SINK, here and for the other ports below.
      const equipment = readEquipment(writer).flatMap((piece) =>
        portsAt(piece).map(({ name, kind, system, direction, size, nominal = '', at, axis }): ServicePort => ({
          ownerGuid: piece.guid, portName: name, storey: level(piece.storey), role: 'equipment', kind, system, nominal, size, flow: direction === 'out' ? 'SOURCE' : 'SINK', at: triple(at), out: triple(axis),
        })),
      );
      const others = readFixturePorts(writer).map(({ id, owner, ownerGuid, storey, name, domain, system, flow, p, dir, size, nominal }): ServicePort => {
        // A diameter stated in the file goes before the size that was read. It is in units of the
        // file: 0.05 with a `unitMm` of 1000 becomes 50. Ports without an id of their own have no
        // property set to ask.
        const stated = id ? writer.readPset(id, PORT_PSET)?.OuterDiameter : null;
        return {
          ownerGuid, portName: name, storey: level(storey), role: kindOf(writer, owner) === 'equipment' ? 'equipment' : 'run', kind: domain, system,
          nominal: nominal ?? (id ? writer.read.str(writer.read.a(id, 'Description')) : '') ?? '',
          size: typeof stated === 'number' ? stated * writer.unitMm : size,
          flow: flow === 'out' ? 'SOURCE' : 'SINK', at: triple(p), out: triple(dir),
        };
      });
      return [...equipment, ...others];
    },

    async placeRun(own: OwnAddon, given: NewRun): Promise<{ guid: string }> {
      // A missing argument becomes an empty object, so that it meets the message below and not an
      // error of destructuring.
      const { storey, kind = 'pipe', system, points, label = 'run' } = given ?? {};
      const line = Array.isArray(points) ? points.map((p) => triple(p)) : [];
      // `Number.isFinite` converts nothing, so a coordinate given as the text "3" is refused too.
      // Points that are no array have become an empty line and fail by its length.
      if (typeof storey !== 'string' || !['pipe', 'duct'].includes(kind) || line.length < 2 || !line.flat().every(Number.isFinite)) throw new Error('mep.placeRun: ({ storey, kind, system, points: [[x, y, z], …] })');
      if (!systemKind(kind, system)) throw new Error(`mep.placeRun: there is no ${kind} system "${system}"`);
      const { made } = await commit(own, String(label).slice(0, 200), op((writer) => {
        // Later parts win: the general defaults, then those for the kind, system and size, then
        // what the add-on states of the section. The points come last.
        const run = { ...RUN_DEFAULTS, ...runDefaults(kind, system, given.size), system, slope: 0, kind, ...sectionGiven(given), points: line };
        // The section is checked before anything is placed, so a size that gives none refuses the
        // whole operation.
        return sectionOf(run) ? placeRunIn(writer, { ...run, ends: [null, null], storey }) : refuse('mep.err.size');
      }));
      return { guid: [...made.keys()][0] };
    },
    async setRunSizes(own: OwnAddon, changes: Parameters<HalvynMep['setRunSizes']>[0]): Promise<{ n: number }> {
      if (!Array.isArray(changes) || !changes.length || changes.length > MOST_CHANGES) throw new Error('mep.setRunSizes: 1 to 500 changes [{ guid, size }]');
      // Entries without a guid or a size are dropped, and it is an error only when none is left.
      // Of three changes with one lacking its size, two are made and `n` is 2.
      const kept = (changes as typeof changes).flatMap((each) => (each?.guid && each.size ? [{ guid: String(each.guid), size: String(each.size) }] : []));
      if (!kept.length) throw new Error('mep.setRunSizes: every change needs a guid and a size');
      await commit(own, `${own.manifest.name}: ${kept.length} run size${kept.length > 1 ? 's' : ''}`, setRunSizes(kept));
      return { n: kept.length };
    },
    async setRunInstruments(own: OwnAddon, changes: Parameters<HalvynMep['setRunInstruments']>[0]): Promise<{ n: number }> {
      if (!Array.isArray(changes)) throw new Error('mep.setRunInstruments: [{ guid, instruments }]');
      // Ducts and unknown guids fall out here. When no pipe is left the method returns before
      // `commit`, so no empty step is made.
      const pipes = (changes as typeof changes).filter((each) => findRun(w(), String(each?.guid))?.kind === 'pipe');
      if (!pipes.length) return { n: 0 };
      await commit(own, `${own.manifest.name}: ${pipes.length} run instruments`, op((writer) => {
        for (const { guid, instruments } of pipes) {
          // Looked up again with the writer of the operation, because the run found above came
          // from another writer and an earlier moment.
          const run = findRun(writer, guid);
          if (run) writeDef(writer, run.id, { ...run, instruments: okInstruments(instruments), instrumentsSet: true });
        }
      }));
      return { n: pipes.length };
    },
    addPorts,
  };
}

/**
 * Two coordinates are enough: a missing z becomes 0, so [5, 7] gives [5, 7, 0]. Numbers after the
 * third are dropped.
 */
const triple = ([x, y, z = 0]: readonly number[]): [number, number, number] => [x, y, z];

/// What the add-on says of the section, without what it leaves out.
function sectionGiven({ mat, cls, size, shape, w, h }: NewRun) {
  // A key with the value undefined would still overwrite a default when the objects are spread
  // together, so such keys are taken out. Null stays in.
  return Object.fromEntries(Object.entries({ mat, cls, size, shape, w, h }).filter(([, value]) => value !== undefined));
}

/// Other programs and the pipe tool find the ports in the file: the size as a property of each, its name in words.
function addPorts(given: unknown, element: ElementId, ports: readonly NewPort[]): number[] {
  if (!(given instanceof ModelWriter) || !given.journal) throw new Error('mep.addPorts: call it inside model.write(label, (w) => …) with that w');
  if (!Array.isArray(ports) || !ports.length || ports.length > MOST_PORTS) throw new Error('mep.addPorts: 1 to 32 ports');
  const w = given;
  // A text is taken for a guid and looked up, a number for the id of the element itself.
  const owner = typeof element === 'string' ? w.productByGuid(element) : element;
  if (owner === null || !w.read.is(owner, 'IFCELEMENT')) throw new Error(`mep.addPorts: there is no element "${element}"`);
  // All ports are checked before the first is written, so one bad port throws while the file is
  // still untouched by this call. A kind other than 'duct' becomes 'pipe'.
  const clean = (ports as readonly NewPort[]).map((port) => {
    const out = Array.isArray(port.axis) ? unit(triple(port.axis as number[])) : null;
    if (![port.x, port.y, port.z].every(Number.isFinite) || !out) throw new Error('mep.addPorts: every port needs x, y, z and an axis');
    return { ...port, kind: port.kind === 'duct' ? ('duct' as const) : ('pipe' as const), out };
  });
  // Relies on the ids coming back in the order of `clean`, as the loop below pairs them by index.
  // A system that is not known for its kind is written as NOTDEFINED, and 'both' goes in as SINK
  // until the loop sets it right.
  const made = writePorts(w, owner, clean.map(({ name, x, y, z, out, direction }) => ({ name: String(name), p: [x, y, z], out, flow: direction === 'out' ? 'SOURCE' : 'SINK' })), (_, i) => ({ kind: clean[i].kind, type: systemKind(clean[i].kind, clean[i].system)?.type ?? 'NOTDEFINED' }));
  for (const [i, id] of made.entries()) {
    const { direction, nominal, size, kind } = clean[i];
    // Direction and name go into one write, and a port that needs neither is not written again.
    if (direction === 'both' || nominal) w.write({ ...w.touch(id), ...(direction === 'both' && { FlowDirection: w.E('SOURCEANDSINK') }), ...(nominal && { Description: w.L(String(nominal)) }) });
    // The way back of what `ports` reads: 50 with a `unitMm` of 1000 is stored as 0.05. The
    // measure allows only values above zero, so other sizes are left out, and ducts get no
    // diameter.
    if (kind === 'pipe' && size && size > 0) w.upsertPset(id, PORT_PSET, [['OuterDiameter', 'IFCPOSITIVELENGTHMEASURE', size / w.unitMm]]);
  }
  return made;
}
