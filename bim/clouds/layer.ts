/// One point cloud in the 3D view. The graphics card draws it, cuts it by the crop box and the slab, and finds the
/// point under the pointer; the points themselves are never touched once they are there.

import { BufferAttribute, BufferGeometry, GLSL3, type Material, Matrix4, type Object3D, type PerspectiveCamera, Points, ShaderMaterial, Vector3, type WebGLRenderer } from 'three';
import type { LoadedCloud } from '../../formats/clouds/cloud';
import { apply, invert, mul, type Matrix, type Vec3 } from '../ifc/geometry/math';
import { CloudPicture } from './picture';

/// A crop box as the card takes it.
export interface LayerCrop {
  toBox: Matrix; // from viewer space to the box's own axes, its middle at 0
  half: readonly number[];
  hide: boolean; // hides the points inside instead of those outside
}

export interface LayerParts {
  renderer: WebGLRenderer;
  camera: PerspectiveCamera;
  parent: Object3D; // stands in viewer space, unmoved
  render?: () => void;
  patch?: <T extends Material>(material: T) => T; // the view's own changes of a material
  rests?: () => boolean; // the camera stands still
}

const GREY = 200;
const REACH = 9; // px round the pointer within which a point is found
const SIDE = REACH * 2 + 1;
const NONE = 0xffffffff;

const vertexShader = `
  #include <common>
  #include <clipping_planes_pars_vertex>
  in vec3 rgb;
  uniform float uSize;
  uniform float uScale;
  uniform float uSpacing;
  uniform float uPixels;
  uniform vec3 uSliceN;
  uniform float uSliceAt;
  uniform float uSliceHalf;
  uniform mat4 uCropM;
  uniform vec3 uCropHalf;
  uniform int uCropMode;
  flat out vec3 vColor;
  flat out float vSize;
  flat out uint vIndex;
  void main() {
    vec4 mvPosition = modelViewMatrix * vec4( position, 1.0 );
    gl_Position = projectionMatrix * mvPosition;
    #include <clipping_planes_vertex>
    // as wide as the points lie apart, but never less than a dot
    gl_PointSize = max( 1.0, uScale * clamp( uSpacing * uPixels / max( gl_Position.w, 1e-4 ), uSize, uSize * 16.0 ) );
    vSize = gl_PointSize;
    vColor = rgb;
    vIndex = uint( gl_VertexID );
    bool kept = uSliceHalf < 0.0 || abs( dot( ( modelMatrix * vec4( position, 1.0 ) ).xyz, uSliceN ) - uSliceAt ) <= uSliceHalf;
    if ( uCropMode > 0 ) {
      vec3 at = abs( ( uCropM * vec4( position, 1.0 ) ).xyz );
      kept = kept && ( all( lessThanEqual( at, uCropHalf ) ) == ( uCropMode == 1 ) );
    }
    if ( !kept ) gl_Position = vec4( 2.0, 2.0, 2.0, 1.0 );
  }`;

const fragmentShader = `
  #include <common>
  #include <clipping_planes_pars_fragment>
  flat in vec3 vColor;
  flat in float vSize;
  flat in uint vIndex;
  layout( location = 0 ) out vec4 color;
  layout( location = 1 ) out vec4 number;
  void main() {
    #include <clipping_planes_fragment>
    vec2 away = gl_PointCoord - 0.5;
    if ( vSize > 3.0 && dot( away, away ) > 0.25 ) discard;
    color = vec4( vColor, 1.0 );
    number = vec4( uvec4( vIndex, vIndex >> 8, vIndex >> 16, vIndex >> 24 ) & 255u ) / 255.0;
  }`;

export class CloudLayer {
  cloud: LoadedCloud | null = null;
  points: Points<BufferGeometry, ShaderMaterial> | null = null;
  geometry: BufferGeometry | null = null;
  picture: CloudPicture | null = null;
  crop: LayerCrop | null = null;
  matrix: Matrix = [];

  readonly uniforms = {
    uSize: { value: 2 }, // px, the least width of a point
    uScale: { value: 1 },
    uSpacing: { value: 0.01 }, // m that a point must be wide to close the surface
    uPixels: { value: 1 }, // that a metre takes at a depth of one
    uSliceN: { value: new Vector3(0, 0, 1) },
    uSliceAt: { value: 0 },
    uSliceHalf: { value: -1 }, // below 0 there is no slab
    uCropM: { value: new Matrix4() },
    uCropHalf: { value: new Vector3(1, 1, 1) },
    uCropMode: { value: 0 }, // 1 shows the points inside, 2 those outside
  };

  private readonly render: () => void;
  private painted = 0; // times that the colours changed

  constructor(private readonly parts: LayerParts) {
    this.render = parts.render ?? (() => {});
  }

  set(cloud: LoadedCloud, matrix: Matrix, colors: Uint8Array = new Uint8Array(cloud.n * 3).fill(GREY)): void {
    this.dispose();
    const { renderer, camera, parent, patch = (material) => material, rests = () => true } = this.parts;
    const { uniforms } = this;
    this.cloud = cloud;
    this.geometry = new BufferGeometry();
    this.geometry.setAttribute('position', new BufferAttribute(cloud.pos, 3));
    this.geometry.setAttribute('rgb', new BufferAttribute(colors, 3, true));
    const material = patch(new ShaderMaterial({ vertexShader, fragmentShader, uniforms, clipping: true, glslVersion: GLSL3 }));
    const points = (this.points = new Points(this.geometry, material));
    points.matrixAutoUpdate = false;
    points.frustumCulled = false;
    const wide = widthOf(cloud);
    let cut = material.customProgramCacheKey(); // a section of several boxes is part of the shader
    this.picture = new CloudPicture({
      renderer,
      camera,
      points,
      n: cloud.n,
      rests,
      spread: (count, pixels) => {
        const metre = Math.hypot(this.matrix[0], this.matrix[1], this.matrix[2]);
        uniforms.uSpacing.value = wide * metre * Math.sqrt(cloud.n / count);
        uniforms.uPixels.value = pixels;
        if (cut !== (cut = material.customProgramCacheKey())) material.needsUpdate = true;
      },
      state: () => {
        const { uScale, uSliceN, uSliceAt, uSliceHalf, uCropM, uCropHalf, uCropMode } = uniforms;
        const planes = (material.clippingPlanes ?? []).flatMap(({ normal, constant }) => [...normal, constant]);
        const slab = uSliceHalf.value < 0 ? [] : [...uSliceN.value, uSliceAt.value, uSliceHalf.value];
        const crop = uCropMode.value ? [uCropMode.value, ...uCropHalf.value, ...uCropM.value.elements] : [];
        return [this.painted, uScale.value, ...this.matrix, 'cut', ...planes, material.customProgramCacheKey(), 'slab', ...slab, 'crop', ...crop].join();
      },
    });
    this.picture.mesh.userData.cloud = true;
    parent.add(this.picture.mesh);
    this.setMatrix(matrix);
  }

  setMatrix(matrix: Matrix): void {
    this.matrix = matrix;
    this.points?.matrix.fromArray([...matrix]);
    this.points?.updateMatrixWorld(true);
    this.applyCrop();
    this.render();
  }

  setColors(colors: Uint8Array): void {
    const rgb = this.geometry?.getAttribute('rgb') as BufferAttribute | undefined;
    if (!rgb) return;
    rgb.array = colors;
    rgb.needsUpdate = true;
    this.painted++;
    this.render();
  }

  applyCrop(): void {
    const { crop, points, matrix, uniforms } = this;
    uniforms.uCropMode.value = 0;
    if (!crop || !points) return;
    uniforms.uCropM.value.fromArray(mul(crop.toBox, matrix));
    uniforms.uCropHalf.value.fromArray([...crop.half]);
    uniforms.uCropMode.value = crop.hide ? 2 : 1;
  }

  /// The points seen within a few pixels of a place of the canvas (device pixels from its upper left corner), each
  /// with how far from it it is seen.
  pick(x: number, y: number, width: number, height: number): { index: number; away: number }[] {
    if (!this.picture || !this.cloud || width < SIDE || height < SIDE) return [];
    const left = Math.max(0, Math.min(Math.round(x) - REACH, width - SIDE));
    const low = Math.max(0, Math.min(Math.round(height - y) - REACH, height - SIDE));
    const found = new Map<number, number>();
    this.picture.numbers(left, low, SIDE, width, height).forEach((index, at) => {
      if (index === NONE || index >= this.cloud!.n) return;
      const away = Math.hypot(left + (at % SIDE) + 0.5 - x, low + Math.floor(at / SIDE) + 0.5 - (height - y));
      if (away <= REACH && !(found.get(index)! <= away)) found.set(index, away);
    });
    return [...found].map(([index, away]) => ({ index, away }));
  }

  /// A point of the cloud in viewer space.
  pointAt(index: number): Vec3 {
    const { pos } = this.cloud!;
    return apply(this.matrix, pos[index * 3], pos[index * 3 + 1], pos[index * 3 + 2]);
  }

  /// A point of viewer space in the file's own coordinates.
  toFile(point: readonly number[]): Vec3 | null {
    const back = invert(this.matrix);
    if (!back || !this.cloud) return null;
    const { origin } = this.cloud;
    const [x, y, z] = apply(back, point[0], point[1], point[2]);
    return [x + origin[0], y + origin[1], z + origin[2]];
  }

  dispose(): void {
    this.picture?.dispose();
    this.points?.material.dispose();
    this.geometry?.dispose();
    this.cloud = this.points = this.geometry = this.picture = null;
    this.render();
  }
}

const SAMPLE = 1500;
const CLOSED = 2.2; // strewn dots of this many times their distance leave hardly a gap

/// How wide the points must be to close the scanned surfaces, in the cloud's unit. Of m points strewn over a surface,
/// each has its nearest neighbour at half the root of the surface's share of it, in the middle.
function widthOf({ n, pos }: LoadedCloud): number {
  const m = Math.min(n, SAMPLE);
  const nearest = new Float64Array(m).fill(Infinity);
  for (let a = 0; a < m; a++) {
    for (let b = a + 1; b < m; b++) {
      const away = (pos[a * 3] - pos[b * 3]) ** 2 + (pos[a * 3 + 1] - pos[b * 3 + 1]) ** 2 + (pos[a * 3 + 2] - pos[b * 3 + 2]) ** 2;
      if (away < nearest[a]) nearest[a] = away;
      if (away < nearest[b]) nearest[b] = away;
    }
  }
  const middle = Math.sqrt(nearest.sort()[m >> 1]);
  return Number.isFinite(middle) && middle > 0 ? CLOSED * 2 * middle * Math.sqrt(m / n) : 0.01;
}
