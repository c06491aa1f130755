/// An element of a building that Halvyn sent to be reshaped: its shape as faces to push and pull, and the way back.

import { decodeMesh, localMesh, type Mesh } from '../../formats/partlink/mesh';
import { isLink, makeUpdate, type PartPackage } from '../../formats/partlink/update';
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

export interface Part extends PartPackage {
  rev?: number; // returned last
}

/// The part that a link names, or null when none arrives in time.
export async function takePart(store: PartStore, link: string): Promise<Part | null> {
  if (!isLink(link)) return null;
  for (let waited = 0; waited <= PATIENCE; waited += STEP) {
    const part = (await store.get('package', link)) as Part | null;
    if (part) return part;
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

export function openPart(model: Model, part: Part): void {
  model.reset();
  facesFrom(model.root, decodeMesh(part.mesh));
  if (!part.around?.length) return;
  for (const { name, mesh } of part.around) {
    const def = model.newDef('group');
    facesFrom(def, decodeMesh(mesh));
    model.root.insts.set(nid(model.root), { def: def.id, m: ident(), name, folder: AROUND, color: PALE });
  }
  model.folders = [{ id: AROUND, name: t('wexlan.part.around'), shut: true, locked: true }];
}

/// Sends the model as it is back to where the part came from.
export async function returnPart(store: PartStore, model: Model, part: Part): Promise<void> {
  const isPart = ([first]: readonly number[]) => first === undefined || model.root.insts.get(first)?.folder !== AROUND;
  const mesh = localMesh(flatTris(model, model.root, IDENT, isPart).flatMap(({ p }) => p.flat().map((metres) => metres * MM)));
  part.rev = (part.rev ?? 0) + 1;
  await store.put('update', part.link, makeUpdate({ link: part.link, rev: part.rev, mesh, baseHash: part.hash, from: { app: 'Wexlan', part: part.name, file: part.file } }));
  await store.put('package', part.link, part);
}
