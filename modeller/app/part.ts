/// An element of a building that Halvyn sent to be reshaped: its shape as faces to push and pull, and the way back.

import { decodeMesh, localMesh, type Mesh } from '../../formats/partlink/mesh';
import type { PartSolid } from '../../formats/partlink/solid';
import { isLink, makeUpdate, type PartPackage, readRef } from '../../formats/partlink/update';
import type { PartStore } from '../../shell/files/part-links';
import { t } from '../../shell/texts/i18n';
import { addFaces } from '../exchange/flat-faces';
import { flatTris } from '../exchange/triangles';
import { type Def, nid, vAdd } from '../geometry/def';
import { ident, IDENT } from '../geometry/vec';
import type { Model } from '../model/model';

const MM = 1000; // in a metre
const PATIENCE = 5000; // ms in which the sender has stored it
const STEP = 150;
const PALE = '#d8dadd';

/// The part that a link names, or null when none arrives in time.
export async function takePart(store: PartStore, link: string): Promise<PartPackage | null> {
  if (!isLink(link)) return null;
  for (let waited = 0; waited <= PATIENCE; waited += STEP) {
    const part = (await store.get('package', link)) as PartPackage | null;
    const source = readRef(part?.source);
    if (part && source) return { ...part, source, context: part.context ?? [] };
    await new Promise((done) => setTimeout(done, STEP));
  }
  return null;
}

/// Makes faces of a mesh: triangles that lie in one plane are one.
export function facesFrom(def: Def, { positions, indices }: Mesh): void {
  const names = Array.from({ length: positions.length / 3 }, (_, i) => vAdd(def, [positions[i * 3] / MM, positions[i * 3 + 1] / MM, positions[i * 3 + 2] / MM]));
  const corner = (at: number) => names[indices[at]];
  addFaces(def, Array.from({ length: indices.length / 3 }, (_, i) => ({ loop: [corner(i * 3), corner(i * 3 + 1), corner(i * 3 + 2)] })));
}

const AROUND = 'F1'; // the folder of what stands near the part

export function openPart(model: Model, part: PartPackage): void {
  model.reset();
  facesFrom(model.root, decodeMesh(part.mesh));
  if (!part.context.length) return;
  for (const { name, mesh } of part.context) {
    const def = model.newDef('group');
    facesFrom(def, decodeMesh(mesh));
    model.root.insts.set(nid(model.root), { def: def.id, m: ident(), name, folder: AROUND, color: PALE });
  }
  model.folders = [{ id: AROUND, name: t('wexlan.part.around'), shut: true, locked: true }];
}

/// Sends the model as it is back to where the part came from. `exactly` finds the solid that its mesh is.
export async function returnPart(store: PartStore, model: Model, { source }: PartPackage, exactly?: (mesh: Mesh) => Promise<PartSolid | null>): Promise<void> {
  const isPart = ([first]: readonly number[]) => first === undefined || model.root.insts.get(first)?.folder !== AROUND;
  const mesh = localMesh(flatTris(model, model.root, IDENT, isPart).flatMap(({ p }) => p.flat().map((metres) => metres * MM)));
  const { link, hash: baseHash, name: part, file } = source;
  // the same part may be open in two windows, or have been sent again meanwhile
  const kept = (await store.get('package', link)) as PartPackage | null;
  source.rev = Math.max(source.rev, readRef(kept?.source)?.rev ?? 0) + 1;
  const solid = await exactly?.(mesh).catch(() => null);
  await store.put('update', link, makeUpdate({ link, rev: source.rev, mesh, solid, baseHash, from: { app: 'Wexlan', part, file } }));
  if (kept) await store.put('package', link, { ...kept, source: { ...kept.source, rev: source.rev } });
}
