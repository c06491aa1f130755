/// Puts the drawing axes elsewhere: where they begin, where red runs, and on which side green lies. What is drawn then lies
/// along them, as in a wing of a house that stands at an angle.

import { t } from '../../shell/texts/i18n';
import { distance, EPS, sub, type Vec3 } from '../geometry/vec';
import { setAxes } from '../model/axes';
import { ClickTool } from './draw';
import type { Pointer } from './tool';

export class AxesTool extends ClickTool {
  override vcbLabel = '';
  private pts: Vec3[] = [];
  override get hint(): string {
    return t(`m3d.tool.axes_${this.pts.length}`);
  }

  override move(at: Pointer): void {
    this.at = at;
    const [o, x] = this.pts;
    const snap = this.T.snap(at, o ? { from: o } : {});
    this.show(snap, { shapes: o ? [{ points: [o, x ?? snap.p], kind: 'axis-x' }, ...(x ? [{ points: [o, snap.p], kind: 'axis-y' }] : [])] : [] });
  }

  protected override pickPoint(at: Pointer): void {
    const [o, x] = this.pts;
    const { p } = this.T.snap(at, o ? { from: o } : {});
    if (o && distance(o, p) <= EPS) return;
    this.busy = true;
    if (!x) {
      this.pts.push(p);
      return this.refresh();
    }
    this.T.step(t('m3d.undo.axes'), (_, model) => setAxes(model, o, sub(x, o), sub(p, o)));
    this.cancel();
    this.T.set('select');
  }

  override cancel(): void {
    [this.busy, this.pts] = [false, []];
  }
}
