/// Small things far apart, like the signals along a railway, would vanish in a view of all of them. As long as the view
/// is that wide, each shows as a dot.

import { Box3, BufferGeometry, type Color, Points, PointsMaterial, Vector3 } from 'three';
import { HIDDEN, type States } from '../model/visibility';
import type { ModelLayer } from './layers';

const APART = 150; // times the largest element that the whole has to measure
const WIDE = 40; // times the largest element that the view has to be away
const DOT = 4; // px
const NOWHERE = new Vector3(0, -1e9, 0); // beyond what any view shows

export class Specks {
  readonly points = new Points(new BufferGeometry(), new PointsMaterial({ size: DOT, sizeAttenuation: false }));
  private away = Infinity;
  private dots = new Map<number, { at: number; middle: Vector3 }>(); // by element key

  constructor() {
    this.points.visible = false;
    this.points.frustumCulled = false;
  }

  /// Finds the elements anew. A model with anything large in it has no dots, which shows at once.
  fit(layers: readonly ModelLayer[], whole: Box3, states: States): void {
    const size = whole.isEmpty() ? 0 : whole.getSize(new Vector3()).length();
    const found = size ? smallOnes(layers, size / APART) : null;
    this.away = found?.boxes.size ? found.largest * WIDE : Infinity;
    this.dots = new Map([...(found?.boxes ?? [])].map(([key, box], at) => [key, { at, middle: box.getCenter(new Vector3()) }]));
    this.points.geometry.dispose();
    this.points.geometry = new BufferGeometry().setFromPoints([...this.dots.values()].map(({ middle }) => middle));
    this.change(this.dots.keys(), states);
  }

  /// Follows elements that were hidden or came back.
  change(keys: Iterable<number>, states: States): void {
    const { position } = this.points.geometry.attributes;
    for (const key of keys) {
      const dot = this.dots.get(key);
      if (!dot) continue;
      const { x, y, z } = states.state(key) === HIDDEN ? NOWHERE : dot.middle;
      position.setXYZ(dot.at, x, y, z).needsUpdate = true;
    }
  }

  /// `distance` is how far the eye is from what it looks at.
  follow(distance: number): void {
    this.points.visible = distance > this.away;
  }

  paint(color: Color): void {
    this.points.material.color.copy(color);
  }

  dispose(): void {
    this.points.geometry.dispose();
    this.points.material.dispose();
  }
}

/// The boxes of all elements, unless one is larger than `most`.
function smallOnes(layers: readonly ModelLayer[], most: number): { boxes: Map<number, Box3>; largest: number } | null {
  const boxes = new Map<number, Box3>();
  const corner = new Vector3();
  let largest = 0;
  for (const { group, meshes } of layers) {
    if (!group.visible) continue;
    for (const { userData } of meshes) {
      if (userData.space) continue;
      const { positions, elems } = userData.batch;
      for (let run = 0; run < elems.ids.length; run++) {
        const key = elems.ids[run];
        const box = boxes.get(key) ?? new Box3();
        boxes.set(key, box);
        for (let at = elems.v0[run] * 3, end = at + elems.vn[run] * 3; at < end; at += 3) box.expandByPoint(corner.fromArray(positions, at).applyMatrix4(group.matrix));
        largest = Math.max(largest, box.getSize(corner).length());
        if (largest > most) return null;
      }
    }
  }
  return { boxes, largest };
}
