/// Sky and sun over the models. The sun's shadow just covers them, however large they are.

import { type Box3, DirectionalLight, HemisphereLight, type Object3D, Vector3 } from 'three';
import type { MoodLight } from './looks3d';

const TEXELS = 2048; // of the shadow, along each side

export class Daylight {
  private readonly sky = new HemisphereLight();
  private readonly sun = new DirectionalLight();
  readonly objects: Object3D[] = [this.sky, this.sun, this.sun.target];

  constructor() {
    const { sun } = this;
    sun.castShadow = true;
    sun.shadow.mapSize.set(TEXELS, TEXELS);
    sun.shadow.radius = 2.5;
    sun.shadow.intensity = 0.75;
    sun.shadow.bias = -2e-4;
  }

  shine({ sky, ground, hemi, color, intensity }: MoodLight, strength: number): void {
    this.sky.color.setRGB(...sky);
    this.sky.groundColor.setRGB(...ground);
    this.sky.intensity = hemi * strength;
    this.sun.color.setRGB(...color);
    this.sun.intensity = intensity * strength;
  }

  /// Puts the sun, or the moon at night, in its place over a box.
  aim({ elevation, azimuth, moon }: MoodLight, box: Box3): void {
    const { sun } = this;
    const height = ((moon?.elevation ?? elevation) * Math.PI) / 180;
    const round = ((moon?.azimuth ?? azimuth) * Math.PI) / 180;
    const radius = box.isEmpty() ? 10 : box.getSize(new Vector3()).length() / 2;
    box.getCenter(sun.target.position);
    sun.position
      .set(Math.sin(round) * Math.cos(height), Math.sin(height), -Math.cos(round) * Math.cos(height))
      .multiplyScalar(radius * 2)
      .add(sun.target.position);
    sun.target.updateMatrixWorld();
    const { camera } = sun.shadow;
    camera.left = camera.bottom = -radius;
    camera.right = camera.top = radius;
    camera.near = radius * 0.5;
    camera.far = radius * 4;
    camera.updateProjectionMatrix();
    sun.shadow.normalBias = (radius * 4) / TEXELS;
  }

  dispose(): void {
    this.sun.dispose();
  }
}
