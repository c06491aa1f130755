/*
 * Draws nothing: `render` ignores its arguments and returns false for every look.
 */
import type { PerspectiveCamera, Scene, WebGLRenderer } from 'three';
import type { Look } from './looks3d';
export class LookPass {
  constructor(private readonly renderer: WebGLRenderer) {}
  render(_scene: Scene, _camera: PerspectiveCamera, _look: Look): boolean {
    void this.renderer;
    return false;
  }
}
