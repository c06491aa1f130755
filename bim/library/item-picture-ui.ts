/// Pictures of items from files and models: their body, or their symbol where they have none.

import { h } from '../../shell/look/h';
import { boxMesh } from '../write/item-frames';
import { bodyBox } from '../write/library-item';
import { previewSvg } from '../write/library-picture';
import { solidPicture, type Pictured } from './pictures-ui';
import type { HeldItem } from './placed';

const PLAIN = [0.82, 0.83, 0.85];

export function itemPicture(held: HeldItem): Element {
  // Handed over as a function, so that solidPicture decides when the meshes are worked out.
  if (held.item.body) return solidPicture(() => picturedItem(held));
  const picture = h('span', { class: 'library-symbol', 'aria-hidden': 'true' });
  picture.innerHTML = previewSvg(held.item); // escapes what comes from files
  return picture;
}

export function picturedItem({ item, faces, colour }: HeldItem): Pictured | null {
  const box = bodyBox(item.body);
  if (!item.body || !box) return null;
  const body = item.body.type === 'mesh' ? item.body : boxMesh(item.body);
  // Colours per triangle come first, then the one colour of the item, then plain grey.
  const colours = faces?.colours ?? [colour?.rgb ?? PLAIN];
  // One mesh for each colour, all on the same positions. Three indices make a triangle, so i / 3
  // rounded down is its number: indices 3 to 5 belong to triangle 1, and are kept if its entry in
  // of is this colour.
  const meshes = colours.map((rgb, at) => ({ pos: body.positions, idx: faces ? body.indices.filter((_, i) => faces.of[Math.floor(i / 3)] === at) : body.indices, rgb, alpha: 1 }));
  return { meshes, box: [box.x, box.y, box.z, box.x + box.w, box.y + box.d, box.z + box.h], from: { yaw: -30, pitch: 26 } };
}
