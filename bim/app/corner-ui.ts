/// What stands in the corners of a 3D view: the cube to turn the model by, and the model's axes.

import { Quaternion, Vector3 } from 'three';
import type { Dispose } from '../../base/dispose';
import { t } from '../../shell/texts/i18n';
import { mountViewCube } from '../view3d/view-cube-ui';
import type { Viewer3D } from '../view3d/viewer';
import './corner.css';

const LENGTH = 17; // px
const LEAST = 200; // px of height
// the model's own axes: the view has the height on y
const AXES = [
  ['x', new Vector3(1, 0, 0)],
  ['y', new Vector3(0, 0, -1)],
  ['z', new Vector3(0, 1, 0)],
] as const;

export interface Corner {
  update(): void;
  stop: Dispose;
}

export function addCorner(host: HTMLElement, { view, stop }: { view: Viewer3D; stop?: Dispose }): Corner {
  const uncube = mountViewCube(view, host, t);
  const icon = svg('svg', { class: 'axis-icon', viewBox: '-26 -26 52 52', 'aria-hidden': 'true' });
  const axes = AXES.map(([name, direction]) => {
    const line = svg('line', { class: name });
    const label = svg('text', { class: name });
    label.textContent = name.toUpperCase();
    icon.append(line, label);
    return { direction, line, label };
  });
  host.append(icon);
  // a low view has room for the cube only
  const room = new ResizeObserver(([{ contentRect }]) => (icon.style.display = contentRect.height < LEAST ? 'none' : ''));
  room.observe(host);
  const shown = new Quaternion(0, 0, 0, 0);
  const update = () => {
    if (shown.equals(view.camera.quaternion)) return;
    const back = shown.copy(view.camera.quaternion).clone().invert();
    for (const { direction, line, label } of axes) {
      const { x, y } = direction.clone().applyQuaternion(back);
      line.setAttribute('x2', String(x * LENGTH));
      line.setAttribute('y2', String(-y * LENGTH));
      label.setAttribute('x', String(x * (LENGTH + 6)));
      label.setAttribute('y', String(-y * (LENGTH + 6)));
      // one that points at the eye has no room for its name
      label.style.display = Math.hypot(x, y) < 0.25 ? 'none' : '';
    }
  };
  view.afterFrame.add(update);
  update();
  return {
    update,
    stop() {
      view.afterFrame.delete(update);
      room.disconnect();
      uncube();
      icon.remove();
      stop?.();
    },
  };
}

function svg(name: string, attributes: Record<string, string>): SVGElement {
  const node = document.createElementNS('http://www.w3.org/2000/svg', name);
  for (const [key, value] of Object.entries(attributes)) node.setAttribute(key, value);
  return node;
}
