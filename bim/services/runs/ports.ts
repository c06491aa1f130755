/// Ports in the file: where pieces of services are joined. From IFC4 on a port is nested under its element, before
/// that a relation of its own ties it.

import type { Vector } from '../../../base/plane-frame';
import type { ModelWriter } from '../../write/writer';
import { ownerOf } from '../run-ends';
import type { PortPlace } from './layout';
import type { RunKind } from './systems';

/// A port to join, in its storey's plan.
export interface Joint {
  id: number;
  p: Vector;
  part: number;
}

export interface PortKind {
  kind: RunKind | 'carrier';
  type: string; // IFC distribution system type
}

export function portsOfParts(w: ModelWriter, parts: readonly number[]): number[] {
  return parts.flatMap((part) => [
    ...w.relationsOf(part, 'IFCRELNESTS', 'RelatingObject').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects'))).filter((id) => w.file.type(id) === 'IFCDISTRIBUTIONPORT'),
    ...w.relationsOf(part, 'IFCRELCONNECTSPORTTOELEMENT', 'RelatedElement').flatMap((relation) => w.read.r(relation, 'RelatingPort') ?? []),
  ]);
}

export const portOwner = ownerOf;

export const connectionsOf = (w: ModelWriter, port: number): number[] => ['RelatingPort', 'RelatedPort'].flatMap((side) => w.relationsOf(port, 'IFCRELCONNECTSPORTS', side));

/// The port's point in its storey's plan, or null: the placements of the part and the storey coincide.
export function portAt(w: ModelWriter, id: number): Vector | null {
  const location = w.read.r(w.read.r(w.read.r(id, 'ObjectPlacement'), 'RelativePlacement'), 'Location');
  if (location === undefined) return null;
  const [x, y, z = 0] = w.read.point(location);
  return [x, y, z].every(Number.isFinite) ? [x * w.unitMm, y * w.unitMm, z * w.unitMm] : null;
}

const TYPES: Record<RunKind | 'carrier', string> = { pipe: 'PIPE', duct: 'DUCT', carrier: 'CABLECARRIER' };

/// `kind` says what flows, for all of them or for each.
export function writePorts(w: ModelWriter, part: number, places: readonly PortPlace[], kind: PortKind | ((place: PortPlace, i: number) => PortKind)): number[] {
  const placement = w.read.r(part, 'ObjectPlacement');
  const ports = places.map((place, i) => {
    const { p, out, flow, name = `Port ${i + 1}` } = place;
    const what = typeof kind === 'function' ? kind(place, i) : kind;
    return w.makeNamed('IFCDISTRIBUTIONPORT', {
      GlobalId: w.guid(),
      OwnerHistory: w.ownerHistory(),
      Name: w.L(name),
      ObjectPlacement: w.H(w.make('IFCLOCALPLACEMENT', placement === undefined ? null : w.H(placement), w.H(axisOf(w, p, out)))),
      FlowDirection: w.E(flow),
      ...(w.v4 && { PredefinedType: w.E(TYPES[what.kind]), SystemType: w.E(what.type) }),
    });
  });
  if (!ports.length) return ports;
  if (w.v4) {
    const [nests] = w.relationsOf(part, 'IFCRELNESTS', 'RelatingObject').filter((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')).every((id) => w.file.type(id) === 'IFCDISTRIBUTIONPORT'));
    if (nests === undefined) w.makeNamed('IFCRELNESTS', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingObject: w.H(part), RelatedObjects: ports.map((id) => w.H(id)) });
    else w.append(nests, 'RelatedObjects', ...ports);
  }
  else for (const id of ports) w.makeNamed('IFCRELCONNECTSPORTTOELEMENT', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingPort: w.H(id), RelatedElement: w.H(part) });
  return ports;
}

/// Puts a part's ports where they are now and frees those that moved. It gives these.
export function movePorts(w: ModelWriter, ports: readonly number[], places: readonly PortPlace[]): number[] {
  return ports.filter((port, i) => {
    const { p, out, flow } = places[i];
    const old = portAt(w, port);
    if (w.read.enm(w.read.a(port, 'FlowDirection')) !== flow) w.write({ ...w.touch(port), FlowDirection: w.E(flow) });
    const placement = w.read.r(port, 'ObjectPlacement');
    if (placement === undefined) return false;
    const line = w.touch(placement);
    const axis = w.read.r(placement, 'RelativePlacement');
    w.write({ ...line, RelativePlacement: w.H(axisOf(w, p, out)) });
    if (axis !== undefined) w.dropTree(axis);
    if (old && Math.hypot(old[0] - p[0], old[1] - p[1], old[2] - p[2]) < TOUCHING / 2) return false;
    for (const relation of connectionsOf(w, port)) w.remove(relation);
    return true;
  });
}

const axisOf = (w: ModelWriter, p: Vector, out: Vector) => w.axisFrame(p, out, Math.abs(out[2]) > 0.9 ? [1, 0, 0] : [-out[1], out[0], 0]);

export const TOUCHING = 0.6; // mm

/// Joins ports that touch, each once and never two of one part. It gives how many.
export function linkTouching(w: ModelWriter, fresh: readonly Joint[], others: readonly Joint[]): number {
  const cells = new Map<string, Joint[]>();
  for (const port of [...fresh, ...others]) {
    const key = port.p.map(Math.round).join();
    const there = cells.get(key);
    if (there) there.push(port);
    else cells.set(key, [port]);
  }
  const joined = new Set<number>();
  const near = [-1, 0, 1];
  let count = 0;
  for (const port of fresh) {
    if (joined.has(port.id)) continue;
    const [x, y, z] = port.p.map(Math.round);
    const around = near.flatMap((i) => near.flatMap((j) => near.flatMap((k) => cells.get([x + i, y + j, z + k].join()) ?? [])));
    const other = around.find(({ id, part, p }) => part !== port.part && !joined.has(id) && Math.hypot(p[0] - port.p[0], p[1] - port.p[1], p[2] - port.p[2]) < TOUCHING);
    if (!other) continue;
    joined.add(port.id).add(other.id);
    w.makeNamed('IFCRELCONNECTSPORTS', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingPort: w.H(port.id), RelatedPort: w.H(other.id) });
    count++;
  }
  return count;
}
