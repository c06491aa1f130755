/// The map on the ground of the 3D view. It is painted before everything else and takes no part in the depth of the
/// scene, so that it reaches as far as it likes and nothing flickers where a floor lies on it. From below it isn't there.

import { BufferAttribute, BufferGeometry, CanvasTexture, CustomBlending, Mesh, OneFactor, ShaderMaterial, SRGBColorSpace, type Vector3, ZeroFactor } from 'three';
import { isDark } from '../../view3d/theme';
import type { Viewer3D } from '../../view3d/viewer';

const vertexShader = `
  varying vec2 vUv;
  void main() {
    vUv = uv;
    gl_Position = projectionMatrix * viewMatrix * vec4( position, 1.0 );
    gl_Position.z = 0.0; // whatever is before the eye is drawn, near or far
  }`;

const fragmentShader = `
  uniform sampler2D map;
  uniform float strength;
  varying vec2 vUv;
  void main() {
    vec4 color = texture2D( map, vUv );
    float fade = 1.0 - smoothstep( 0.75, 1.0, length( vUv - 0.5 ) * 2.0 );
    gl_FragColor = vec4( color.rgb, color.a * fade * strength );
    #include <colorspace_fragment>
  }`;

const STRENGTH = { light: 0.85, dark: 0.33 };

export class MapGround {
  private readonly geometry = new BufferGeometry();
  private readonly material = new ShaderMaterial({
    vertexShader,
    fragmentShader,
    uniforms: { map: { value: null }, strength: { value: 1 } },
    blending: CustomBlending, // among the solid things all the same, which come first
    blendSrcAlpha: ZeroFactor, // the canvas stays opaque
    blendDstAlpha: OneFactor,
    depthTest: false,
    depthWrite: false,
  });
  private readonly mesh = new Mesh(this.geometry, this.material);
  private texture: CanvasTexture<OffscreenCanvas> | null = null;

  constructor(private readonly viewer: Viewer3D) {
    this.geometry.setAttribute('uv', new BufferAttribute(new Float32Array([0, 1, 1, 1, 1, 0, 0, 0]), 2));
    this.geometry.setIndex([0, 3, 2, 0, 2, 1]);
    this.mesh.name = 'map';
    this.mesh.renderOrder = -10;
    this.mesh.frustumCulled = false;
    this.mesh.visible = false;
    this.mesh.onBeforeRender = () => {
      this.material.uniforms.strength.value = viewer.look === 'ink' ? 0 : STRENGTH[isDark(viewer.colors) ? 'dark' : 'light'];
    };
    viewer.scene.add(this.mesh);
  }

  /// Takes a picture, always the same canvas.
  paint(picture: OffscreenCanvas): void {
    const size = `${picture.width} ${picture.height}`;
    if (this.texture?.userData.size === size) this.texture.needsUpdate = true;
    else {
      this.texture?.dispose();
      this.texture = new CanvasTexture(picture);
      this.texture.colorSpace = SRGBColorSpace;
      this.texture.anisotropy = this.viewer.renderer.capabilities.getMaxAnisotropy();
      this.texture.userData = { size };
      this.material.uniforms.map.value = this.texture;
    }
  }

  /// Lays the picture down. Its corners come from the top left one clockwise.
  show(corners: readonly Vector3[]): void {
    this.geometry.setAttribute('position', new BufferAttribute(new Float32Array(corners.flatMap((corner) => corner.toArray())), 3));
    this.mesh.visible = true;
    this.viewer.render();
  }

  hide(): void {
    if (!this.mesh.visible) return;
    this.mesh.visible = false;
    this.viewer.render();
  }

  dispose(): void {
    this.hide();
    this.mesh.removeFromParent();
    this.geometry.dispose();
    this.texture?.dispose();
    this.material.dispose();
  }
}
