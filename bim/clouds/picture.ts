/// The picture of a cloud in the 3D view. Its points are drawn into a target of their own, once for each place of the
/// camera: a first part of them at once, and all of them in portions while the view rests. The scene then only takes
/// over colours and depths, so that however many points there are, a frame in which nothing moved costs next to
/// nothing. Beside each colour stands the number of the point, from which the pointer's point is found.

import {
  BufferAttribute,
  BufferGeometry,
  Color,
  DepthTexture,
  Mesh,
  type PerspectiveCamera,
  type Points,
  Scene,
  ShaderMaterial,
  Vector2,
  Vector4,
  type WebGLRenderer,
  WebGLRenderTarget,
} from 'three';
import { Pace } from './pace';

export interface PictureParts {
  renderer: WebGLRenderer;
  camera: PerspectiveCamera; // of the view; others are drawn aside
  points: Points;
  n: number;
  /// Makes the points as wide as they must be when only so many of them are drawn.
  spread(count: number, pixels: number): void;
  /// Names everything but the camera that the picture depends on.
  state(): string;
  rests(): boolean;
}

interface Plate {
  target: WebGLRenderTarget;
  view: string; // what it shows
  drawn: number; // the points on it
  aim: number; // how many it is to have
  lens: Vector2; // what its depths were made with
}

const MOVING = 16; // ms of points in a frame of a moving view
const RESTING = 30; // in one of a resting view
const SOON = 700; // ms after which a resting view gets finer
const ASIDE = 200; // ms for a view that is drawn once

const vertexShader = 'void main() { gl_Position = vec4( position.xy, 0.0, 1.0 ); }';

const fragmentShader = `
  uniform sampler2D colors;
  uniform sampler2D depths;
  uniform vec4 view;
  uniform vec2 lens;
  uniform vec2 sceneLens;
  uniform float reach;
  float distanceAt( vec2 at ) {
    float depth = texture2D( depths, at ).x;
    return depth >= 1.0 ? 0.0 : lens.y / ( depth * 2.0 - 1.0 + lens.x );
  }
  void main() {
    vec2 at = ( gl_FragCoord.xy - view.xy ) / view.zw;
    float away = distanceAt( at );
    vec3 rgb = texture2D( colors, at ).rgb;
    // After Boucheny, "Interactive scientific visualization of large datasets", 2009: what lies behind its
    // neighbours on the screen is darker, by the ratio of their depths
    float sum = 0.0;
    vec4 round = vec4( 0.0 ); // colours and number of the neighbours that stand well in front
    float nearest = 1e9;
    for ( int i = 0; i < 8; i ++ ) {
      vec2 there = at + reach * vec2( cos( float( i ) * 0.7854 ), sin( float( i ) * 0.7854 ) ) / view.zw;
      float other = distanceAt( there );
      if ( other <= 0.0 ) continue;
      if ( away > 0.0 ) sum += min( 0.2, max( 0.0, log2( away / other ) ) );
      if ( away <= 0.0 || other < away * 0.985 ) {
        round += vec4( texture2D( colors, there ).rgb, 1.0 );
        nearest = min( nearest, other );
      }
    }
    // a gap between the points of a surface is closed by those round it
    if ( round.w > 4.5 ) {
      rgb = round.rgb / round.w;
      away = nearest;
      sum = 0.0;
    }
    if ( away <= 0.0 ) discard;
    rgb = mix( pow( ( rgb + 0.055 ) / 1.055, vec3( 2.4 ) ), rgb / 12.92, vec3( lessThanEqual( rgb, vec3( 0.04045 ) ) ) );
    gl_FragColor = vec4( rgb * mix( 0.3, 1.0, exp( - sum * 10.0 ) ), 1.0 );
    gl_FragDepth = clamp( 0.5 + 0.5 * ( sceneLens.y / away - sceneLens.x ), 0.0, 1.0 );
    #include <colorspace_fragment>
  }`;

export class CloudPicture {
  /// What stands in the scene for the points.
  readonly mesh: Mesh<BufferGeometry, ShaderMaterial>;
  private readonly scene = new Scene();
  private readonly pace = new Pace();
  private front: Plate | null = null;
  private back: Plate | null = null; // the finer one that is being made
  private aside: Plate | null = null;
  private fresh = 0; // points drawn since the last frame was timed
  private warm = false; // the points are on the graphics card
  private timing = false;

  constructor(private readonly parts: PictureParts) {
    this.scene.add(parts.points);
    const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(Float32Array.of(-1, -1, 0, 3, -1, 0, -1, 3, 0), 3));
    const uniforms = { colors: { value: null }, depths: { value: null }, view: { value: new Vector4() }, lens: { value: new Vector2() }, sceneLens: { value: new Vector2() }, reach: { value: 2 } };
    this.mesh = new Mesh(geometry, new ShaderMaterial({ vertexShader, fragmentShader, uniforms }));
    this.mesh.frustumCulled = false;
    this.mesh.renderOrder = 5;
    const view = new Vector4();
    this.mesh.onBeforeRender = (renderer, _scene, camera) => {
      renderer.getCurrentViewport(view);
      const plate = this.plateFor(camera as PerspectiveCamera, view.z, view.w);
      const { elements } = camera.projectionMatrix;
      uniforms.view.value.copy(view);
      uniforms.sceneLens.value.set(elements[10], elements[14]);
      uniforms.reach.value = 1.5 * renderer.getPixelRatio();
      uniforms.lens.value.copy(plate.lens);
      Object.assign(uniforms.colors, { value: plate.target.textures[0] });
      Object.assign(uniforms.depths, { value: plate.target.depthTexture });
      this.mesh.material.uniformsNeedUpdate = true;
    };
  }

  /// Whether a resting view has all points.
  get complete(): boolean {
    return !!this.front && this.front.drawn >= this.parts.n;
  }

  /// The numbers of the points in a square of the canvas, row by row from below; all ones where there is none.
  numbers(x: number, y: number, side: number, width: number, height: number): Uint32Array {
    const { renderer, camera } = this.parts;
    const { target } = this.plateFor(camera, width, height, false);
    const bytes = new Uint8Array(side * side * 4).fill(255);
    renderer.readRenderTargetPixels(target, x, y, side, side, bytes, undefined, 1);
    return new Uint32Array(bytes.buffer);
  }

  /// Times the frame that was just handed over: the graphics card works on it long after.
  time(ended: () => void): void {
    const points = this.fresh;
    this.fresh = 0;
    if (this.timing) return;
    if (!points) return ended();
    this.timing = true;
    const gl = this.parts.renderer.getContext() as WebGL2RenderingContext;
    const start = performance.now();
    const sync = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
    gl.flush();
    const look = () => {
      if (sync && !gl.isContextLost() && gl.getSyncParameter(sync, gl.SYNC_STATUS) !== gl.SIGNALED) return void requestAnimationFrame(look);
      gl.deleteSync(sync);
      if (this.warm) this.pace.took(points, performance.now() - start);
      this.warm = true;
      this.timing = false;
      ended();
    };
    requestAnimationFrame(look);
  }

  dispose(): void {
    for (const plate of [this.front, this.back, this.aside]) plate?.target.dispose();
    this.front = this.back = this.aside = null;
    this.mesh.removeFromParent();
    this.mesh.geometry.dispose();
    this.mesh.material.dispose();
    this.parts.renderer.renderLists.dispose(); // they hold what was drawn last
  }

  private plateFor(camera: PerspectiveCamera, width: number, height: number, finer = true): Plate {
    const { n, rests } = this.parts;
    const { elements: lens } = camera.projectionMatrix; // its depths change with what else is shown
    const view = [width, height, lens[0], lens[5], lens[8], lens[9], ...camera.matrixWorld.elements, this.parts.state()].join();
    if (camera !== this.parts.camera) {
      this.aside = this.plate(this.aside, width, height);
      this.begin(this.aside, view, this.pace.within(ASIDE));
      this.draw(this.aside, camera, n);
      return this.aside;
    }
    const { front } = this;
    if (front?.view !== view) {
      this.front = this.plate(front, width, height);
      this.begin(this.front, view, this.pace.within(MOVING));
      this.draw(this.front, camera, n);
      return this.front;
    }
    if (!finer || front.drawn >= n || !rests()) return front;
    const back = (this.back = this.plate(this.back, width, height));
    if (back.view !== view) this.begin(back, view, Math.max(front.drawn * 3, this.pace.within(SOON)));
    this.draw(back, camera, this.pace.within(RESTING));
    if (back.drawn < back.aim) return front;
    front.view = '';
    [this.front, this.back] = [back, front];
    return back;
  }

  /// A plate of a size: the one given where it fits.
  private plate(old: Plate | null, width: number, height: number): Plate {
    if (old?.target.width === width && old.target.height === height) return old;
    old?.target.dispose();
    const target = new WebGLRenderTarget(width, height, { count: 2, depthTexture: new DepthTexture(width, height) });
    return { target, view: '', drawn: 0, aim: 0, lens: new Vector2() };
  }

  private begin(plate: Plate, view: string, aim: number): void {
    Object.assign(plate, { view, drawn: 0, aim: Math.min(this.parts.n, aim) });
  }

  /// Draws up to so many more points on a plate.
  private draw(plate: Plate, camera: PerspectiveCamera, most: number): void {
    const { renderer, points, spread } = this.parts;
    const { target, drawn, aim } = plate;
    const count = Math.min(most, aim - drawn);
    const { elements } = camera.projectionMatrix;
    points.geometry.setDrawRange(drawn, count);
    spread(aim, (elements[5] * target.height) / 2);
    const before = { target: renderer.getRenderTarget(), color: renderer.getClearColor(new Color()), alpha: renderer.getClearAlpha(), clears: renderer.autoClear, shadows: renderer.shadowMap.needsUpdate };
    renderer.setRenderTarget(target);
    renderer.setClearColor(0xffffff, 1);
    renderer.autoClear = !drawn;
    // portions of one plate must agree in their depths
    const own = drawn ? camera.projectionMatrix.clone() : null;
    if (own) [elements[10], elements[14]] = plate.lens;
    renderer.render(this.scene, camera);
    if (own) camera.projectionMatrix.copy(own);
    renderer.autoClear = before.clears;
    renderer.setRenderTarget(before.target);
    renderer.setClearColor(before.color, before.alpha);
    renderer.shadowMap.needsUpdate = before.shadows;
    if (!drawn) plate.lens.set(elements[10], elements[14]);
    plate.drawn += count;
    this.fresh += count;
  }
}
