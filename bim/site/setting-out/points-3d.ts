/// The points of a surveyor in the 3D view, in the colours of how they were built, with lines to where their shots lie.

import { BufferAttribute, BufferGeometry, Color, Group, LineBasicMaterial, LineSegments, Points } from 'three';
import type { Dispose } from '../../../base/dispose';
import type { Vec3 } from '../../ifc/geometry/math';
import { dotMaterial } from '../../view3d/materials';
import type { Viewer3D } from '../../view3d/viewer';

export type PointLook = 'design' | 'ok' | 'off' | 'missing';
const COLOURS: Record<PointLook, readonly [r: number, g: number, b: number]> = { design: [0.12, 0.28, 0.78], ok: [0.09, 0.44, 0.23], off: [0.7, 0.07, 0.18], missing: [0.45, 0.47, 0.5] };
const SIZE = 11; // px

export interface Dot {
  at: Vec3; // in the viewer's metres
  look: PointLook;
  to?: Vec3; // where it was built
}

export function pointLayer(viewer: Viewer3D): { show(dots: readonly Dot[]): void; dispose: Dispose } {
  const group = new Group();
  viewer.scene.add(group);
  // Each `show` builds new geometries and materials, so the old ones are disposed here first.
  // Taking the objects out of the group would not by itself free what three.js holds for them on
  // the graphics card.
  const clear = () => {
    for (const object of [...group.children] as (Points | LineSegments)[]) {
      object.geometry.dispose();
      (object.material as LineBasicMaterial).dispose();
    }
    group.clear();
  };
  // The positions go in as one flat run of floats, three to a vertex: two places become six
  // numbers.
  const placed = (places: readonly Vec3[]) => new BufferGeometry().setAttribute('position', new BufferAttribute(Float32Array.from(places.flat()), 3));
  return {
    show(dots) {
      clear();
      for (const [look, rgb] of Object.entries(COLOURS)) {
        const own = dots.filter((dot) => dot.look === look);
        if (!own.length) continue;
        const color = new Color().setRGB(...rgb, 'srgb');
        // LineSegments reads its vertices in pairs, so a dot without `to` must add nothing. Three
        // dots of which two were built give four vertices and two lines.
        const ways = own.flatMap(({ at, to }) => (to ? [at, to] : []));
        // Without the depth test the lines show through walls and slabs. Their order of 9 puts
        // them under the dots, which have 10.
        if (ways.length) group.add(Object.assign(new LineSegments(placed(ways), new LineBasicMaterial({ color, depthTest: false, transparent: true })), { renderOrder: 9, frustumCulled: false }));
        const material = dotMaterial();
        material.color.copy(color);
        // `dotSize` needs one number for each vertex, so its length follows the number of dots and
        // not of coordinates.
        const geometry = placed(own.map(({ at }) => at)).setAttribute('dotSize', new BufferAttribute(new Float32Array(own.length).fill(SIZE), 1));
        group.add(Object.assign(new Points(geometry, material), { renderOrder: 10, frustumCulled: false }));
      }
      viewer.render();
    },
    dispose() {
      clear();
      group.removeFromParent();
      viewer.render();
    },
  };
}
