/// Bringing the parts of a storey's runs into step with their definitions. The storey is laid out as a whole, and what
/// each part was last written from tells which have changed: only these are written. A changed part keeps its element,
/// and with it its GlobalId, its classification and whatever else hangs on it, as long as a part of its class stands
/// in its place.

import type { Vector } from '../../../base/plane-frame';
import { t } from '../../../shell/texts/i18n';
import { predefinedType } from '../../write/elements';
import { shapeKey } from '../../write/own-sets';
import type { ModelWriter } from '../../write/writer';
import { bodyOf } from './bodies';
import { planLayout, portsOf, type Part, type RunLayout } from './layout';
import { connectionsOf, linkTouching, movePorts, portAt, portsOfParts, writePorts, type Joint } from './ports';
import { partGuid } from './part-guid';
import type { Run, RunSection } from './run';
import { readRuns, writeKeys } from './store';
import { isCarrier, systemKind, type RunKind } from './systems';
import { assign, dropEmptySystems, readSystems, systemForKey, unassign } from './systems-in-file';
import { products, valveClass } from './valves';

/// Free ports of other elements on a storey that runs may join, in its plan. Equipment adds its own.
export const otherPorts: ((w: ModelWriter, storey: number) => Joint[])[] = [];

/// What else follows a written part: types, families, spools.
export const partSteps: ((w: ModelWriter, id: number, part: Part, run: Run, sec: RunSection) => void)[] = [];

export function regenMep(w: ModelWriter, storey: number): void {
  const runs = readRuns(w, storey);
  const layouts = planLayout(runs);
  const gone: number[] = [];
  const fresh = new Set<number>(); // parts with ports to join
  const placed = new Map<string, { run: Run; layout: RunLayout; ids: number[] }>();
  for (const run of runs) {
    const layout = layouts.get(run.guid);
    const parts = layout?.parts ?? [];
    const keys = parts.map((part) => keyOf(part, run, layout!.sec));
    const ids = keys.length === run.keys.length && run.parts.length === keys.length && keys.every((key, i) => key === run.keys[i]) ? run.parts : rewrite(w, run, layout, keys, gone, fresh);
    if (layout) placed.set(run.guid, { run, layout, ids });
  }
  if (gone.length) w.dropProduct([...portsOfParts(w, gone), ...gone]);
  if (fresh.size) join(w, storey, [...placed.values()], fresh);
  dropEmptySystems(w);
}

/// Equal while a part looks the same and belongs to the same system.
function keyOf(part: Part, { system }: Run, sec: RunSection): string {
  const own = ({ round, shape, flex, w, h, wall }: RunSection) => [round, shape, !!flex, w, h, wall ?? 0];
  const rest = Object.entries(part).map(([name, value]) => (name === 'from' || name === 'to' || name === 'branch' ? own(value as RunSection) : name === 'valve' ? [part.kind === 'valve' && part.valve.kind, part.kind === 'valve' && part.valve.fam, part.kind === 'valve' && products.of(part.valve.fam)?.stamp] : isDirection(name) ? (value as Vector).map((x) => x * 100) : value));
  return shapeKey(system, own(sec), sec.label, rest);
}
// lengths are compared to a hundredth of a millimetre, directions to a ten-thousandth
const isDirection = (name: string) => ['d', 'd1', 'd2', 'n', 'wd', 'bd', 'bwd'].includes(name);

function rewrite(w: ModelWriter, run: Run, layout: RunLayout | undefined, keys: readonly string[], gone: number[], fresh: Set<number>): number[] {
  const parts = layout?.parts ?? [];
  const classes = parts.map((part) => classOf(w, part, run));
  const known = new Map(run.parts.map((id, i) => [id, run.keys[i] ?? '']));
  const ids: (number | null)[] = parts.map(() => null);
  const left = new Set(run.parts.filter((id) => w.file.has(id)));
  // those that look the same, then those of the same class in their order
  const take = (i: number, fits: (id: number) => boolean) => {
    if (ids[i] !== null) return false;
    for (const id of left) {
      if (!fits(id)) continue;
      ids[i] = id;
      left.delete(id);
      return true;
    }
    return false;
  };
  const same = new Set([...parts.keys()].filter((i) => take(i, (id) => known.get(id) === keys[i])));
  for (const i of parts.keys()) take(i, (id) => w.file.type(id) === classes[i].name && portsOfParts(w, [id]).length === portsOf(parts[i]).length);
  gone.push(...left);

  const system = systemForKey(w, run.kind, run.system);
  const added: number[] = [];
  const written = parts.map((part, i) => {
    if (same.has(i)) return ids[i]!;
    const id = ids[i] ?? makePart(w, run, part, classes[i], layout!.sec.label);
    const { type, items } = bodyOf(w, part, layout!.sec);
    w.setShape(id, [w.rep('body', 'Body', type, items)]);
    paint(w, items, run);
    const places = portsOf(part);
    if (ids[i] === null) {
      writePorts(w, id, places, { kind: isCarrier(run.system) ? 'carrier' : run.kind, type: systemKind(run.kind, run.system)?.type ?? 'NOTDEFINED' });
      added.push(id);
      fresh.add(id);
    } else {
      refresh(w, id, classes[i], layout!.sec.label);
      if (movePorts(w, portsOfParts(w, [id]), places).length) fresh.add(id);
      if (!w.relationsOf(id, 'IFCRELASSIGNSTOGROUP', 'RelatedObjects').some((relation) => w.read.r(relation, 'RelatingGroup') === system)) {
        unassign(w, id);
        added.push(id);
      }
    }
    for (const step of partSteps) step(w, id, part, run, layout!.sec);
    return id;
  });
  assign(w, system, added);
  aggregate(w, run, written);
  writeKeys(w, run.id, keys);
  return written;
}

interface PartClass {
  name: string;
  predefined: string;
}

/// What a part is in IFC. Before IFC4 a general class stands for all of them.
function classOf(w: ModelWriter, part: Part, { kind, system }: Pick<Run, 'kind' | 'system'>): PartClass {
  const carrier = isCarrier(system);
  const family = carrier ? 'IFCCABLECARRIER' : kind === 'pipe' ? 'IFCPIPE' : 'IFCDUCT';
  if (part.kind === 'valve') {
    const found = valveClass(part.valve.kind, part.valve.fam);
    return w.v4 ? found : { name: 'IFCFLOWCONTROLLER', predefined: '' };
  }
  if (part.kind === 'segment') {
    const predefined = carrier ? (system === 'tray' ? 'CABLETRAYSEGMENT' : 'CONDUITSEGMENT') : 'RIGIDSEGMENT';
    return w.v4 ? { name: `${family}SEGMENT`, predefined } : { name: 'IFCFLOWSEGMENT', predefined: '' };
  }
  const words = carrier ? { bend: 'BEND', tee: 'TEE', reducer: 'REDUCER' } : { bend: 'BEND', tee: 'JUNCTION', reducer: 'TRANSITION' };
  return w.v4 ? { name: `${family}FITTING`, predefined: words[part.kind] } : { name: 'IFCFLOWFITTING', predefined: '' };
}

function makePart(w: ModelWriter, run: Run, part: Part, { name, predefined }: PartClass, label: string): number {
  const at = w.read.r(run.storey, 'ObjectPlacement');
  const guid = w.gid(partGuid(w, run.guid));
  const id = w.makeNamed(name, {
    GlobalId: guid,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(nameOf(part, run)),
    ObjectType: w.L(label),
    ObjectPlacement: w.H(w.placeAt(at ?? null, 0, 0, 0)),
    PredefinedType: predefined ? predefinedType(w, name, predefined) : null,
  });
  w.noteGuid(guid, id);
  return id;
}

const nameOf = (part: Part, { kind, system }: Run) =>
  (part.kind === 'valve' && products.of(part.valve.fam)?.name) ||
  t(part.kind === 'valve' ? `mep.valve.${part.valve.kind}` : part.kind === 'segment' ? `mep.run.${isCarrier(system) ? system : kind}` : `mep.part.${part.kind}`);

/// A part that stays the element that it was says its new size; a name that somebody gave it stays.
function refresh(w: ModelWriter, id: number, { name, predefined }: PartClass, label: string): void {
  const word = predefined ? predefinedType(w, name, predefined) : null;
  const same = w.read.str(w.read.a(id, 'ObjectType')) === label && (!word || w.read.enm(w.read.a(id, 'PredefinedType')) === word.value);
  if (!same) w.write({ ...w.touch(id), ObjectType: w.L(label), ...(word && { PredefinedType: word }) });
}

function aggregate(w: ModelWriter, run: Run, parts: readonly number[]): void {
  const [relation] = w.relationsOf(run.id, 'IFCRELAGGREGATES', 'RelatingObject');
  const RelatedObjects = parts.map((id) => w.H(id));
  if (relation === undefined) {
    if (parts.length) w.makeNamed('IFCRELAGGREGATES', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), RelatingObject: w.H(run.id), RelatedObjects });
  } else if (!parts.length) w.remove(relation);
  else if (parts.some((id, i) => id !== run.parts[i]) || parts.length !== run.parts.length) w.write({ ...w.touch(relation), RelatedObjects });
}

/// Parts are coloured by their system.
function paint(w: ModelWriter, items: readonly number[], { kind, system }: { kind: RunKind; system: string }): void {
  const own = readSystems(w).find(({ key }) => key === `${kind}:${system}`)?.color;
  const given = /^#[0-9a-f]{6}$/i.test(own ?? '') ? [1, 3, 5].map((at) => parseInt(own!.slice(at, at + 2), 16)) : systemKind(kind, system)?.color;
  if (!given) return;
  const style = w.surfaceStyle(`Orvane ${kind} ${system}${own ? ` ${own.toLowerCase()}` : ''}`, given.map((value) => w.round(value / 255, 3)));
  for (const item of items) w.styleItem(item, style);
}

/// Joins free ports of other elements to the open ends of the storey's runs that they touch.
export function joinPorts(w: ModelWriter, storey: number, ports: readonly Joint[]): number {
  if (!ports.length) return 0;
  const ends = readRuns(w, storey).flatMap(({ parts }) =>
    [...new Set([parts[0], parts.at(-1)])].flatMap((part) =>
      part === undefined ? [] : portsOfParts(w, [part]).flatMap((id): Joint[] => {
        const p = connectionsOf(w, id).length ? null : portAt(w, id);
        return p ? [{ id, p, part }] : [];
      }),
    ),
  );
  return linkTouching(w, ports, ends);
}

/// Joins the ports of written parts to whatever free ones they touch. Where a part's ports are is known from the
/// layout, so only those near a written one are looked up in the file.
function join(w: ModelWriter, storey: number, runs: readonly { run: Run; layout: RunLayout; ids: number[] }[], fresh: ReadonlySet<number>): void {
  const key = (p: Vector) => p.map((value) => Math.round(value / 2)).join();
  const near = [-1, 0, 1];
  const wanted = new Set<string>();
  const joints = (part: Part, id: number): Joint[] => {
    const places = portsOf(part);
    return portsOfParts(w, [id]).flatMap((port, i) => (places[i] && !connectionsOf(w, port).length ? [{ id: port, p: places[i].p, part: id }] : []));
  };
  const own: Joint[] = [];
  for (const { layout, ids } of runs) {
    for (const [i, part] of layout.parts.entries()) {
      if (!fresh.has(ids[i])) continue;
      own.push(...joints(part, ids[i]));
      for (const { p } of portsOf(part)) {
        const [x, y, z] = p.map((value) => Math.round(value / 2));
        for (const a of near) for (const b of near) for (const c of near) wanted.add([x + a, y + b, z + c].join());
      }
    }
  }
  const others: Joint[] = [];
  for (const { layout, ids } of runs) {
    for (const [i, part] of layout.parts.entries()) if (!fresh.has(ids[i]) && portsOf(part).some(({ p }) => wanted.has(key(p)))) others.push(...joints(part, ids[i]));
  }
  for (const free of otherPorts) others.push(...free(w, storey).filter(({ p }) => wanted.has(key(p))));
  linkTouching(w, own, others);
}
