/// The 3D view of the open models. One object, in files by subject, each building on the one before:
/// stage (camera, light, frames), clipping, models, preview, appearance, picking, section, walking.

import { WalkStage } from './walk/walking';

export class Viewer3D extends WalkStage {
  constructor(host: HTMLElement) {
    super(host);
    this.applyTheme();
    this.relist();
    this.resize();
  }
}
