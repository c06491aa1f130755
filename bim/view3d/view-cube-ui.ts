/// The cube in the corner of the 3D view. It turns with the model, and its faces, edges and corners are
/// the 26 directions to look from.

import { Quaternion, Vector3 } from 'three';
import { dispose, type Dispose } from '../../base/dispose';
import type { Translate } from '../../base/texts';
import { icon } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { Stage } from './stage';
import './view-cube.css';

const SIZE = 76; // px
/**
 * Turned corner-on, the cube reaches 21 × √3 ≈ 36.4 px from its middle, which still fits the 38 px
 * to the edge of the frame.
 */
const HALF = 21; // px, half the cube's edge
const RIM = 0.6; // where a face ends and its edges begin

interface Side {
  name: string;
  out: Vector3;
  right: Vector3; // as its label reads
  up: Vector3;
}

const side = (name: string, out: number[], right: number[], up: number[]): Side => ({
  name,
  out: new Vector3().fromArray(out),
  right: new Vector3().fromArray(right),
  up: new Vector3().fromArray(up),
});
/**
 * For each side, right × up gives out, so no label is mirrored. The name also completes the text
 * key `view3d.<name>`, so the two must change together.
 */
const SIDES = [
  side('front', [0, 0, 1], [1, 0, 0], [0, 1, 0]),
  side('right', [1, 0, 0], [0, 0, -1], [0, 1, 0]),
  side('back', [0, 0, -1], [-1, 0, 0], [0, 1, 0]),
  side('left', [-1, 0, 0], [0, 0, 1], [0, 1, 0]),
  side('top', [0, 1, 0], [1, 0, 0], [0, 0, -1]),
  side('bottom', [0, -1, 0], [1, 0, 0], [0, 0, 1]),
];

/**
 * Builds the drawing once, then only moves its points after a frame. The returned Dispose must be
 * called, or the stage keeps running the hook on removed nodes.
 */
export function mountViewCube(view: Stage, host: HTMLElement, t: Translate): Dispose {
  const frame = svg('svg', { class: 'view-cube', viewBox: `${-SIZE / 2} ${-SIZE / 2} ${SIZE} ${SIZE}`, role: 'group', 'aria-label': t('view3d.cube') });
  const parts: { node: SVGElement; direction: Vector3 }[] = [];
  const sides = SIDES.map((each) => {
    const group = svg('g', {});
    const square = svg('polygon', { class: 'side' });
    const label = svg('text', { y: '.17' });
    label.textContent = t(`view3d.${each.name}`);
    // a long word in some language still fits its face
    if ((label.textContent?.length ?? 0) > 6) label.setAttribute('textLength', '1.7');
    group.append(square);
    const cells = [-1, 0, 1].flatMap((v) =>
      [-1, 0, 1].map((u) => {
        // The face's normal plus a step of -1, 0 or 1 along each of its axes. Front with u = 1, v
        // = 0 gives (1, 0, 1), and so does right with u = -1, so both cells look from the same
        // edge.
        const direction = each.out.clone().addScaledVector(each.right, u).addScaledVector(each.up, v);
        const node = svg('polygon', { class: 'part' });
        // Only the middle cell of a face takes the keyboard focus; edges and corners answer to the
        // pointer alone.
        if (!u && !v) {
          for (const [name, value] of [['tabindex', '0'], ['role', 'button'], ['aria-label', label.textContent ?? '']]) node.setAttribute(name, value);
        }
        node.onclick = () => view.lookFrom(direction.toArray());
        node.onkeydown = (event) => {
          if (event.key !== 'Enter' && event.key !== ' ') return;
          // Keeps the space key from scrolling the page as well.
          event.preventDefault();
          view.lookFrom(direction.toArray());
        };
        // an edge or corner lights up on all its faces
        const light = (on: boolean) => {
          // Exact comparison works because the directions are sums of whole numbers. The list is
          // read when the pointer enters, by which time it holds the cells of all six sides.
          for (const part of parts) if (part.direction.equals(direction)) part.node.classList.toggle('under', on);
        };
        node.onpointerenter = () => light(true);
        node.onpointerleave = () => light(false);
        parts.push({ node, direction });
        group.append(node);
        return { node, u, v };
      }),
    );
    group.append(label);
    frame.append(group);
    return { ...each, group, square, label, cells };
  });

  const home = h('button', { class: 'icon-button small view-cube-home', type: 'button', 'data-tip': t('view3d.home'), 'aria-label': t('view3d.home'), onclick: () => view.view('iso') }, icon('home'));
  // No rotation equals an all-zero quaternion, so the first turn is sure to draw.
  const shown = new Quaternion(0, 0, 0, 0);
  const turn = () => {
    // a walk has the camera to itself
    frame.style.display = home.style.display = view.controls.enabled ? '' : 'none';
    // Comes after the display switch, so that the cube hides and returns even while the camera
    // stands still.
    if (shown.equals(view.camera.quaternion)) return;
    shown.copy(view.camera.quaternion);
    // The inverse of the camera's turn takes model axes into view space, where x is right, y is up
    // and z points at the viewer.
    const back = shown.clone().invert();
    for (const { out, right, up, group, square, label, cells } of sides) {
      const [n, r, u] = [out, right, up].map((axis) => axis.clone().applyQuaternion(back).multiplyScalar(HALF));
      // Shows just the sides that face the viewer by more than 0.84 px of depth. Such sides of a
      // cube never overlap, so they need no sorting.
      group.style.display = n.z > HALF * 0.04 ? '' : 'none';
      // Takes face coordinates from -1 to 1 to frame pixels; y is negated because SVG counts it
      // downwards.
      const at = (a: number, b: number) => `${n.x + r.x * a + u.x * b},${-(n.y + r.y * a + u.y * b)}`;
      const quad = (a0: number, b0: number, a1: number, b1: number) => [at(a0, b0), at(a1, b0), at(a1, b1), at(a0, b1)].join(' ');
      square.setAttribute('points', quad(-1, -1, 1, 1));
      // Lays the text in the plane of the face, with half a face as its unit: a textLength of 1.7
      // fills 1.7 of the 2 units across.
      label.setAttribute('transform', `matrix(${r.x} ${-r.y} ${-u.x} ${u.y} ${n.x} ${-n.y})`);
      const ends = [-1, -RIM, RIM, 1];
      // Cell index -1 spans -1 to -0.6, 0 spans -0.6 to 0.6, and 1 spans 0.6 to 1.
      for (const cell of cells) cell.node.setAttribute('points', quad(ends[cell.u + 1], ends[cell.v + 1], ends[cell.u + 2], ends[cell.v + 2]));
    }
  };
  host.append(frame, home);
  view.afterFrame.add(turn);
  turn();
  return dispose(
    () => view.afterFrame.delete(turn),
    () => frame.remove(),
    () => home.remove(),
  );
}

function svg(name: string, attributes: Record<string, string>): SVGElement {
  const node = document.createElementNS('http://www.w3.org/2000/svg', name);
  for (const [key, value] of Object.entries(attributes)) node.setAttribute(key, value);
  return node;
}
