/// The 3D view of the open models. One object, in files by subject, each building on the one before:
/// stage (camera, light, frames), clipping, models, preview, appearance, picking, section, walking, exploding.

import { ExplodeStage } from './explode/exploding';

export class Viewer3D extends ExplodeStage {
  constructor(host: HTMLElement) {
    super(host);
    this.applyTheme();
    this.relist();
    this.resize();
    this.warmUp();
  }
}

declare module '../core/state' {
  interface State {
    viewer: Viewer3D;
  }
}
