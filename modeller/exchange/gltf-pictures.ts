/// The pictures in a glTF file that its materials show as their colour, as bytes to keep.

import type { Material, Mesh } from 'three';
import type { GLTF } from 'three/examples/jsm/loaders/GLTFLoader.js';
import { base64, fromBase64 } from '../../formats/dwg/bits/text';
import { imageType, type ModelImage } from '../model/images';

export interface MaterialPicture extends ModelImage {
  tc: number; // which of the places in the mesh's corners are meant
}

/**
 * Everything is optional, since the JSON comes from the file as it is and may lack or misname a
 * part.
 */
interface Json {
  materials?: { name?: string; pbrMetallicRoughness?: { baseColorTexture?: { index?: number; texCoord?: number } } }[];
  textures?: { source?: number }[];
  images?: { bufferView?: number; uri?: string; name?: string }[];
  bufferViews?: { buffer?: number; byteOffset?: number; byteLength?: number }[];
}

/// Notes at each material what it shows: null when that can't be kept.
export async function notePictures({ scene, parser }: GLTF): Promise<void> {
  const json = parser.json as Json;
  // Keeps the promise by the material's index, so several three materials made from one glTF
  // material read its picture once.
  const known = new Map<number, Promise<MaterialPicture | null | undefined>>();
  // Gives undefined when the material shows no picture, and null when it shows one that can't be
  // read or has a type that imageType doesn't know.
  const texOf = async (index: number): Promise<MaterialPicture | null | undefined> => {
    const material = json.materials?.[index];
    const texture = material?.pbrMetallicRoughness?.baseColorTexture;
    const image = Number.isInteger(texture?.index) ? json.images?.[json.textures?.[texture!.index!]?.source ?? -1] : undefined;
    if (!image) return undefined;
    const bytes = await bytesOf(image);
    const mime = bytes && imageType(bytes);
    return mime ? { name: (image.name || material!.name || 'texture').slice(0, 120), mime, data: base64(bytes), tc: Number.isInteger(texture!.texCoord) ? texture!.texCoord! : 0 } : null;
  };
  const bytesOf = async ({ bufferView, uri }: { bufferView?: number; uri?: string }): Promise<Uint8Array | null> => {
    if (Number.isInteger(bufferView)) {
      const view = json.bufferViews?.[bufferView!];
      const buffer = Number.isInteger(view?.buffer) && Number.isInteger(view?.byteLength) ? ((await parser.getDependency('buffer', view!.buffer!)) as ArrayBuffer | null) : null;
      const start = view?.byteOffset ?? 0;
      // The range is compared first because a Uint8Array beyond its buffer throws. A view of 10
      // bytes from 95 in a buffer of 100 would end at 105 and gives null.
      return buffer && start + view!.byteLength! <= buffer.byteLength ? new Uint8Array(buffer, start, view!.byteLength) : null;
    }
    // an address elsewhere is not fetched
    const held = /^data:image\/[a-z]+;base64,([A-Za-z0-9+/=\s]+)$/.exec(uri ?? '');
    return held && fromBase64(held[1].replace(/\s+/g, ''));
  };
  // Meshes often share materials, and one mesh may have a list of them; the set holds each once.
  const materials = new Set<Material>();
  scene.traverse((each) => {
    for (const material of [(each as Mesh).material ?? []].flat()) materials.add(material);
  });
  for (const material of materials) {
    const index = (parser.associations.get(material) as { materials?: number } | undefined)?.materials;
    // Materials that don't come from the file's list have no index.
    if (index === undefined) continue;
    if (!known.has(index)) known.set(index, texOf(index));
    const picture = await known.get(index);
    if (picture !== undefined) material.userData.picture = picture;
  }
}

/**
 * Needs notePictures to have finished. Null stands here both for no picture and for one that can't
 * be kept.
 */
export const pictureOf = (material: Material): MaterialPicture | null => (material.userData.picture as MaterialPicture | undefined) ?? null;
