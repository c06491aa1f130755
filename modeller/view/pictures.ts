/// The model's pictures as the renderer and the interface take them. They are decoded when first asked for.

import { type Material, MeshLambertMaterial, type MeshLambertMaterialParameters, RepeatWrapping, SRGBColorSpace, Texture } from 'three';
import { fromBase64 } from '../../formats/dwg/bits/text';
import type { ModelImage } from '../model/images';

export const decode = ({ data, mime }: ModelImage, options?: ImageBitmapOptions): Promise<ImageBitmap> => createImageBitmap(new Blob([fromBase64(data) as Uint8Array<ArrayBuffer>], { type: mime }), options);

export class Pictures {
  private readonly made = new Map<ModelImage, { texture: Texture | null; looks: Map<string, Material> }>();

  constructor(private readonly ready: () => void) {}

  /// A material that shows the picture, or null until it is decoded.
  material(image: ModelImage, kind: string, how: MeshLambertMaterialParameters): Material | null {
    let own = this.made.get(image);
    if (!own) {
      this.made.set(image, (own = { texture: null, looks: new Map() }));
      void this.load(image);
    }
    if (!own.texture) return null;
    // what is cut out of a picture is open
    if (!own.looks.has(kind)) own.looks.set(kind, new MeshLambertMaterial({ map: own.texture, alphaTest: 0.5, ...how }));
    return own.looks.get(kind)!;
  }

  private async load(image: ModelImage): Promise<void> {
    // the renderer can't turn what is decoded already
    const bitmap = await decode(image, { imageOrientation: 'flipY' }).catch(() => null);
    const own = this.made.get(image);
    if (!bitmap || !own) return; // its mean colour stays
    own.texture = new Texture(bitmap);
    Object.assign(own.texture, { flipY: false, colorSpace: SRGBColorSpace, wrapS: RepeatWrapping, wrapT: RepeatWrapping, anisotropy: 8, needsUpdate: true });
    this.ready();
  }

  /// Gives back what belongs to other models.
  keepOnly(images: Iterable<ModelImage>): void {
    const left = new Set(images);
    for (const [image, { texture, looks }] of this.made) {
      if (left.has(image)) continue;
      texture?.dispose();
      for (const look of looks.values()) look.dispose();
      this.made.delete(image);
    }
  }
}
