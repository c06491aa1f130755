/// Places lamps: on a ceiling, a wall or anywhere, where they shine away from the face.

import { t } from '../../shell/texts/i18n';
import { add, dot, scale, sub, type Vec3 } from '../geometry/vec';
import { cleanLight } from '../model/lights';
import type { Snap } from '../view/infer';
import { type Pointer, Tool, type ToolDesk } from './tool';

const OFF = 0.02; // m from the face, so that the lamp lights it

/// Where a lamp hangs at a snapped point, and which way it shines.
export function lampAt({ host: { cam } }: ToolDesk, { p, face }: Snap): { p: Vec3; dir: Vec3 } {
  if (!face) return { p, dir: [0, 0, -1] };
  const n = dot(face.n, sub(cam.eye, face.p)) < 0 ? scale(face.n, -1) : face.n;
  return { p: add(p, n, OFF), dir: n };
}

export class LightTool extends Tool {
  override get hint(): string {
    return t('m3d.tool.light');
  }

  override move(at: Pointer): void {
    this.at = at;
    this.show(this.T.snap(at));
  }

  override down(at: Pointer): void {
    const light = cleanLight({ ...lampAt(this.T, this.T.snap(at)), kind: this.T.lamp });
    const id = this.T.step(t('m3d.undo.light'), (_, model) => {
      const own = model.nextId++;
      model.lights.set(own, light!);
      return own;
    });
    if (id) this.h.setSel([{ t: 'l', id }]);
  }
}
