/// After an edit: what the application knows of the open model (classes, storeys) and what the 3D view shows
/// of it follow the file.

import type { EditorChange } from '../model/editor';
import type { LoadedModel } from '../model/types';
import type { Viewer3D } from '../view3d/viewer';
import { remesh } from './remesh';
import type { ModelEntry } from '../core/state';
import { type Touched, touchedBy } from '../model/touched';

/**
 * Made anew at each call, since `followEdit` and `followStoreys` write into the sets they are
 * given.
 */
const nothing = (): Touched => ({ drawn: new Set(), gone: new Set(), moved: new Set(), storeys: false, everything: false });

/// Without a change, nobody knows what was touched, and everything is drawn anew.
export async function followEdit(viewer: Viewer3D, entry: ModelEntry, change: EditorChange | undefined): Promise<Touched> {
  // a change without a journal of its own leaves every shape as it is
  if (change && !change.journal) return nothing();
  const { ifc } = entry;
  // With a change, its journal tells what was touched. Without one, the empty answer is marked as
  // `everything`, and the next lines fill `drawn` with the products that the geometry lists.
  const touched = change ? touchedBy(ifc.api, ifc.mid, change) : nothing();
  if (!change) touched.everything = true;
  if (touched.everything) touched.drawn = new Set(ifc.api.geometry(ifc.mid).products());
  // The storeys come before the question whether there is anything to draw, because an element
  // that only changed its storey gets into `drawn` here.
  await followStoreys(entry, touched);
  if (touched.everything || touched.drawn.size || touched.gone.size) {
    followClasses(entry, touched);
    await remesh(viewer, entry, touched);
  }
  return touched;
}

async function followStoreys({ ifc, model }: ModelEntry, { drawn, moved, storeys, everything }: Touched): Promise<void> {
  const file = ifc.api.file(ifc.mid);
  const shaped = (id: number) => file.has(id) && file.schema.isA(file.type(id)!, 'IFCPRODUCT');
  if (storeys || everything) {
    // The old map is kept before the new one takes its place in the model. Going through the keys
    // of both finds elements that gained a storey as well as those that lost theirs.
    const before = model.storeyOf;
    const found = await ifc.spatial();
    Object.assign(model, { storeys: found.storeys, storeyOf: found.storeyOf } satisfies Partial<LoadedModel>);
    for (const id of new Set([...before.keys(), ...found.storeyOf.keys()])) if (before.get(id) !== found.storeyOf.get(id) && shaped(id)) drawn.add(id);
    return;
  }
  const parts = ['IFCRELAGGREGATES', 'IFCRELNESTS'].filter((name) => file.schema.has(name)).map((name) => ({
    below: file.inverse(name, 'RelatingObject'),
    above: file.inverse(name, 'RelatedObjects'),
  }));
  const contained = file.inverse('IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatedElements');
  const refs = (id: number, name: string) => [file.attr(id, name) ?? null].flat().flatMap((value) => (typeof value === 'object' && value !== null && 'ref' in value ? value.ref : []));
  // Climbs from an element to its storey: containment in a spatial structure goes first, then the
  // whole that it is a part or a nested piece of. A part of a stair in storey 7 goes part, stair,
  // 7. After 50 steps it gives up, so relations that run in a circle end as no storey.
  const storeyOf = (id: number) => {
    for (let at: number | undefined = id, steps = 0; at !== undefined && steps < 50; steps++) {
      if (file.type(at) === 'IFCBUILDINGSTOREY') return at;
      const relation: number | undefined = contained.get(at)?.[0];
      const whole: number | undefined = parts.flatMap(({ above }) => above.get(at!) ?? [])[0];
      at = relation !== undefined ? refs(relation, 'RelatingStructure')[0] : whole !== undefined ? refs(whole, 'RelatingObject')[0] : undefined;
    }
    return undefined;
  };
  const open = [...moved];
  const seen = new Set(open);
  // Parts get their storey through their whole, so the parts of a moved element are looked at too,
  // each once thanks to `seen`.
  while (open.length) {
    const id = open.pop()!;
    const storey = storeyOf(id);
    if (storey !== model.storeyOf.get(id) && shaped(id)) drawn.add(id);
    if (storey === undefined) model.storeyOf.delete(id);
    else model.storeyOf.set(id, storey);
    for (const { below } of parts) for (const relation of below.get(id) ?? []) for (const part of refs(relation, 'RelatedObjects')) if (!seen.has(part) && seen.add(part)) open.push(part);
  }
}

function followClasses({ ifc, model }: ModelEntry, { drawn, gone }: Touched): void {
  const file = ifc.api.file(ifc.mid);
  const { schema } = file;
  for (const id of [...drawn, ...gone]) {
    const type = file.type(id);
    // Openings are elements in the schema as well, but they only cut others and must not be
    // counted. An id that has no type any more leaves `classOf`.
    const thing = type && (schema.isA(type, 'IFCELEMENT') || schema.isA(type, 'IFCSPACE')) && !schema.isA(type, 'IFCFEATUREELEMENTSUBTRACTION');
    if (thing) model.classOf.set(id, schema.entity(type)!.name);
    else model.classOf.delete(id);
  }
  const counts = new Map<string, number>();
  for (const cls of model.classOf.values()) counts.set(cls, (counts.get(cls) ?? 0) + 1);
  // The most frequent class comes first, and equal counts go by name: 12 walls, then 4 doors
  // before 4 windows.
  model.types = [...counts].map(([name, count]) => ({ name, count })).sort((a, b) => b.count - a.count || (a.name < b.name ? -1 : 1));
}
