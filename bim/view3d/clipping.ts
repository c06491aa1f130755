/// What the section cuts away, as the materials and the picks see it. All clipped materials point at one
/// list of planes, so moving a plane touches none of them.

import { type Material, Plane, Vector3 } from 'three';
import { patchShader } from './materials';
import { type ClipSpec, clipGlsl, specKey } from './section/section';
import { Stage } from './stage';

/// What the section keeps: the side of one plane, what lies inside all planes, or what lies inside every
/// plane of any one group.
export type ViewerSection = Plane | Plane[] | { planes: Plane[]; groups: number[][] };

const ON = -1e-6; // m: a point this close to a plane counts as kept

export class ClipStage extends Stage {
  readonly clip: Plane[] = [];
  clipSpec: ClipSpec | null = null;
  section: ViewerSection | null = null;

  /// Makes a material clipped by the section, or, with a spec, by planes of its own.
  clipped<T extends Material>(material: T, spec?: ClipSpec): T {
    if (!spec) material.clippingPlanes = this.clip;
    material.clipShadows = true;
    patchShader(material, {
      key: () => {
        const used = spec ?? this.clipSpec;
        return used ? specKey(used) : '';
      },
      apply: (shader) => {
        const used = spec ?? this.clipSpec;
        if (used) shader.fragmentShader = shader.fragmentShader.replace('#include <clipping_planes_fragment>', clipGlsl(used));
      },
    });
    return material;
  }

  /// Whether the section keeps a point in viewer space.
  keeps(point: Vector3 | readonly number[]): boolean {
    const { section } = this;
    if (!section) return true;
    const at = point instanceof Vector3 ? point : new Vector3().fromArray(point);
    const kept = (plane: Plane) => plane.distanceToPoint(at) >= ON;
    if (section instanceof Plane) return kept(section);
    if (Array.isArray(section)) return section.every(kept);
    return section.groups.some((group) => group.every((index) => kept(section.planes[index])));
  }
}
