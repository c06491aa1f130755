/// Shows both eyes' pictures in one, for red and cyan glasses: the left eye's in red, the right one's in green and blue.

import { type Camera as RenderCamera, HalfFloatType, Matrix3, type Scene, ShaderMaterial, Vector2, WebGLRenderTarget, type WebGLRenderer } from 'three';
import { FullScreenQuad } from 'three/examples/jsm/postprocessing/Pass.js';
import type { Eye, StereoPair } from './stereo-view';

export type StereoTone = 'colour' | 'grey';

/// What the left and the right picture give to red, green and blue, row by row. Those for colour are the least-squares
/// ones of E. Dubois, "A projection method to generate anaglyph stereo images" (2001).
const MIX: Readonly<Record<StereoTone, readonly [left: number[], right: number[]]>> = {
  colour: [
    [0.4561, 0.500484, 0.176381, -0.0400822, -0.0378246, -0.0157589, -0.0152161, -0.0205971, -0.00546856],
    [-0.0434706, -0.0879388, -0.00155529, 0.378476, 0.73364, -0.0184503, -0.0721527, -0.112961, 1.2264],
  ],
  grey: [
    [0.2126, 0.7152, 0.0722, 0, 0, 0, 0, 0, 0],
    [0, 0, 0, 0.2126, 0.7152, 0.0722, 0.2126, 0.7152, 0.0722],
  ],
};

export class StereoPass {
  private readonly targets = [0, 1].map(() => new WebGLRenderTarget(1, 1, { type: HalfFloatType, samples: 4 }));
  private readonly mix = new ShaderMaterial({
    uniforms: { left: { value: this.targets[0].texture }, right: { value: this.targets[1].texture }, ofLeft: { value: new Matrix3() }, ofRight: { value: new Matrix3() } },
    vertexShader: 'varying vec2 at; void main() { at = uv; gl_Position = vec4(position.xy, 0.0, 1.0); }',
    fragmentShader: `
      uniform sampler2D left; uniform sampler2D right; uniform mat3 ofLeft; uniform mat3 ofRight; varying vec2 at;
      void main() {
        gl_FragColor = vec4(clamp(ofLeft * texture2D(left, at).rgb + ofRight * texture2D(right, at).rgb, 0.0, 1.0), 1.0);
        #include <colorspace_fragment>
      }`,
    depthTest: false,
    depthWrite: false,
  });
  private readonly quad = new FullScreenQuad(this.mix);

  constructor(private readonly renderer: WebGLRenderer) {}

  /// `aim` points the renderer's camera as an eye does.
  render(scene: Scene, camera: RenderCamera, { left, right }: StereoPair, tone: StereoTone, aim: (eye: Eye) => void): void {
    const { x, y } = this.renderer.getDrawingBufferSize(new Vector2());
    [left, right].forEach((eye, i) => {
      this.targets[i].setSize(x, y);
      aim(eye);
      this.renderer.setRenderTarget(this.targets[i]);
      this.renderer.render(scene, camera);
    });
    this.renderer.setRenderTarget(null);
    const [ofLeft, ofRight] = MIX[tone];
    this.mix.uniforms.ofLeft.value.set(...ofLeft);
    this.mix.uniforms.ofRight.value.set(...ofRight);
    this.quad.render(this.renderer);
  }

  dispose(): void {
    for (const target of this.targets) target.dispose();
    this.mix.dispose();
    this.quad.dispose();
  }
}
