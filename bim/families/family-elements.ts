/// Placed elements of families that sit in no wall: reading them, and giving them their shape.

import type { Point } from '../../base/plane';
import { instanceParams, instanceValues, type EvConnector, type FamilyRecipe, type Value, type Values } from '../../engines/family';
import { classesFor } from '../write/item-classes';
import { addElement } from '../write/elements';
import { refOf } from '../write/lines';
import { parsed, recordOf } from '../write/rows';
import type { ModelWriter } from '../write/writer';
import { connectionsOf, portsOfParts, writePorts } from '../services/runs/ports';
import { systemKind } from '../services/runs/systems';
import { representations } from './family-body';
import { built, elementsOfType, evalCtx, familyGroups, sizesOf, type SizeType } from './family-store';
import { categoryKeyOf, readHost, type HostRecord } from './hosts';

/**
 * One property, Values, holds the element's own values as JSON text. Its presence on an element,
 * together with instance parameters in the family, makes reshape build a shape of its own.
 */
export const INSTANCE_PSET = 'Orvane_FamilyInstance';
/**
 * Marks the ports that writeConnectors made. elementPorts filters by it, so ports without this set
 * are neither compared nor dropped here.
 */
export const CONNECTOR_PSET = 'Orvane_FamilyConnector';

export interface FamilyElement {
  id: number;
  guid: string;
  family: string; // key
  typeId: number;
  size: string;
  values: Record<string, Value>;
  instance: Record<string, Value>;
  storey: number | null;
  x: number; // mm in the storey's plan
  y: number;
  z: number;
  rot: number; // degrees
  category: string;
  host: HostRecord | null;
}

/**
 * An element's position relative to its storey, in mm and degrees. lp is the line of its
 * ObjectPlacement, which movePlacement needs to move it.
 */
export interface Standing {
  storey: number;
  lp: number;
  x: number;
  y: number;
  z: number;
  rot: number;
}

/// Where an element stands in its storey, or null.
export function standing(w: ModelWriter, id: number): Standing | null {
  // Null comes back if the element has no storey, or if it or the storey has no placement, as
  // there is then nothing to measure from.
  const storey = w.storeyOf(id);
  const lp = w.read.r(id, 'ObjectPlacement');
  const base = storey === null ? undefined : w.read.r(storey, 'ObjectPlacement');
  if (storey === null || lp === undefined || base === undefined) return null;
  const m = w.relMatrix(base, lp);
  // The matrix is stored by columns: 12 to 14 are the offset, 0 and 1 the turned x axis. An x axis
  // of (0, 1) gives atan2(1, 0), so 90 degrees; results run from -180 to 180.
  return { storey, lp, x: m[12], y: m[13], z: m[14], rot: (Math.atan2(m[1], m[0]) * 180) / Math.PI };
}

/**
 * An element without the set yields an empty text, which goes through the same parsing, so callers
 * needn't check for the set first.
 */
export function readInstance(w: ModelWriter, id: number, family: Pick<FamilyRecipe, 'params'>): Record<string, Value> {
  return instanceValues(family, recordOf(parsed(String(w.readPset(id, INSTANCE_PSET)?.Values ?? ''))) as Values);
}

export function readFamilyElements(w: ModelWriter): FamilyElement[] {
  const found: FamilyElement[] = [];
  for (const { key, fam } of familyGroups(w).values()) {
    // Groups whose recipe can't be had are passed over, and so are wall families, whose elements
    // are read as openings.
    if (!fam || fam.host === 'wall') continue;
    for (const size of sizesOf(w, key)) for (const id of elementsOfType(w, size.id)) found.push(elementOf(w, id, fam, size));
  }
  return found;
}

function elementOf(w: ModelWriter, id: number, family: FamilyRecipe, size: SizeType): FamilyElement {
  // An element that has no standing is still listed, at the storey's origin, so that it doesn't
  // vanish from the list.
  const { storey, x, y, z, rot } = standing(w, id) ?? { storey: w.storeyOf(id), x: 0, y: 0, z: 0, rot: 0 };
  return {
    id, guid: w.guidOf(id) ?? '', family: family.key, typeId: size.id, size: size.name, values: size.values, instance: readInstance(w, id, family),
    storey, x, y, z, rot, category: categoryKeyOf(family), host: readHost(w, id),
  };
}

export interface FamilyPlace {
  storey: number;
  at: Point;
  z: number;
  rot: number;
  guid?: string;
}

/// Stands an element of a size on a storey.
export function addFamilyElement(w: ModelWriter, family: FamilyRecipe, size: SizeType, { storey, at, z, rot, guid }: FamilyPlace): number {
  // The empty predefined type comes first so that one from the family's own ifc record replaces
  // it.
  const { occ } = classesFor({ ifc: { predefined: '', ...family.ifc }, category: '' }, w.schema, w.file.schema);
  const { id } = addElement(w, { className: occ, storey, name: family.name, objectType: family.name, at, z, angle: rot, guid });
  w.relateType(id, size.id);
  reshape(w, id, family, size);
  return id;
}

/// Gives an element the shape of its size, or one of its own where its own values ask for it.
export function reshape(w: ModelWriter, id: number, family: FamilyRecipe, size: SizeType): void {
  // Both conditions count: a leftover set on an element whose family no longer has instance
  // parameters doesn't give it a shape of its own.
  const own = instanceParams(family).length > 0 && !!w.readPset(id, INSTANCE_PSET);
  // Own values lie over those of the size: a size with Height 750 and an own Height of 900 builds
  // at 900.
  const values = { ...size.values, ...(own ? readInstance(w, id, family) : {}) };
  if (own) w.setShape(id, representations(w, built(family, values, evalCtx(w)), family));
  else if (!shows(w, id, size.id)) {
    const line = w.touch(id);
    // Read before the line is written again, because afterwards nothing here leads to the old
    // representation. It is dropped last, once the element no longer points to it.
    const old = refOf(line.Representation);
    const shape = w.shapeFor(size.id);
    w.write({ ...line, Representation: shape === null ? null : w.H(shape) });
    if (old !== null) w.dropTree(old);
  }
  // Also runs for a family without connectors while the element still has ports from earlier; the
  // empty list then removes them.
  if (family.connectors || elementPorts(w, id).length) writeConnectors(w, id, family.connectors ? built(family, values, evalCtx(w)).connectors : []);
}

/// Whether an element shows the shapes of a type and nothing else.
function shows(w: ModelWriter, id: number, type: number): boolean {
  const maps = new Set(w.read.refs(w.read.a(type, 'RepresentationMaps')));
  const shapes = w.read.refs(w.read.a(w.read.r(id, 'Representation'), 'Representations'));
  const sources = shapes.flatMap((shape) => w.read.refs(w.read.a(shape, 'Items'))).map((item) => w.read.r(item, 'MappingSource'));
  // Counts must match and each item must map a shape of this type. An item built for the element
  // itself has no MappingSource and fails. A type without maps and an element without shapes
  // agree, at 0 and 0.
  return sources.length === maps.size && sources.every((map) => map !== undefined && maps.has(map));
}

// Connectors

export const elementPorts = (w: ModelWriter, id: number): number[] => portsOfParts(w, [id]).filter((port) => w.file.has(port) && w.readPset(port, CONNECTOR_PSET));

const FLOWS = { in: 'SINK', out: 'SOURCE', both: 'SOURCEANDSINK' } as const;
const OUT = { x: 0, y: 1, z: 2 } as const;

/// Writes the ports of an element again where they differ from its family's connectors.
function writeConnectors(w: ModelWriter, id: number, connectors: readonly EvConnector[]): void {
  const old = elementPorts(w, id);
  // The whole list goes as one text on each port, so a change to one connector, even just its
  // position at another size, rewrites the element's ports together.
  const wanted = JSON.stringify(connectors);
  if (old.length === connectors.length && old.every((port) => w.readPset(port, CONNECTOR_PSET)?.From === wanted)) return;
  // Connections go before the ports that they refer to. The ports written afterwards start
  // unconnected.
  for (const port of old) for (const relation of connectionsOf(w, port)) w.remove(relation);
  if (old.length) w.dropProduct(old);
  for (const connector of connectors) {
    const { domain, system, dir, flow, at, size, name } = connector;
    const out: [number, number, number] = [0, 0, 0];
    // dir is a sign and an axis letter: "-z" picks index 2 and gives [0, 0, -1].
    out[OUT[dir[1] as keyof typeof OUT]] = dir.startsWith('-') ? -1 : 1;
    // The flow passed here is provisional; the write that follows puts the connector's own
    // direction and name on the port.
    const [port] = writePorts(w, id, [{ p: at, out, flow: 'SINK' }], { kind: domain, type: systemKind(domain, system)?.type ?? 'NOTDEFINED' });
    w.write({ ...w.touch(port), Name: w.L(name), FlowDirection: w.E(FLOWS[flow]) });
    // The measure type demands a value above zero, so a size of 0 is stored as 1 mm.
    w.relate(port, w.pset(CONNECTOR_PSET, [['System', 'IFCIDENTIFIER', system], ['Size', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(Math.max(size, 1)))], ['From', 'IFCTEXT', wanted]]));
  }
}
