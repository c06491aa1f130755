/// The ground floor of the 3D view: canvas, camera, light, colours of the page, and frames that are drawn
/// only when something changed. `Viewer3D` is one object in several files, each building on the one
/// before: stage, clipping, models, preview, appearance, picking, sectioning, walking, viewer.
///
/// Viewer space is metres with Y up; the IFC model's north (+Y) looks along -Z.

import {
  Box3,
  Color,
  Group,
  PCFShadowMap,
  PerspectiveCamera,
  Plane,
  Raycaster,
  Scene,
  SRGBColorSpace,
  Vector2,
  Vector3,
  WebGLRenderer,
  type WebGLRenderTarget,
} from 'three';
import { dispose, type Dispose } from '../../base/dispose';
import { ViewControls } from './controls';
import { Ground } from './ground';
import { Daylight } from './look/daylight';
import { cleanTime, DEFAULT_TIME, moodLight, type MoodLight, type SitePlace } from './look/looks3d';
import { TONES } from './materials';
import { levelHit, type PlaneHit } from './pick/plane-pick';
import { quickDraws } from './quick-draws';
import { between, closeTo, place, type Pose, poseOf } from './pose';
import { isDark, readTheme } from './theme';

export interface Bounds {
  min: readonly number[];
  max: readonly number[];
}

/// Where each standard view looks from. "side" is the right one, by its section's name.
const VIEWS: Record<string, [number, number, number]> = {
  iso: [0.64, 0.36, 0.86],
  top: [0, 1, 0],
  bottom: [0, -1, 0],
  front: [0, 0, 1],
  back: [0, 0, -1],
  right: [1, 0, 0],
  side: [1, 0, 0],
  left: [-1, 0, 0],
};
export type StandardView = 'iso' | 'top' | 'bottom' | 'front' | 'back' | 'right' | 'side' | 'left';

/// What a model without anything in it yet is looked at by: about the plot that its plan shows.
export const PLOT = new Box3(new Vector3(-2, 0, -10), new Vector3(10, 0, 2));

const FOV = 36; // degrees
const SLOW = 50; // ms for one frame
const PLAIN: Partial<MoodLight> = { color: [1, 1, 1], intensity: 1.6, sky: [1, 1, 1], hemi: 2.2 };
const EASE = 55; // ms in which an eased move covers two thirds of the rest of its way
const EASED = 600; // ms after which it is over, however few frames it got
const DAYLIGHT = 0.84; // of the mood's light: a white wall in full sun just stays below the white of the page

export class Stage {
  readonly canvas: HTMLCanvasElement & { viewer?: Stage };
  readonly renderer: WebGLRenderer;
  readonly scene = new Scene();
  /// Holds everything that stands in viewer space; others hang their own groups here.
  readonly root = new Group();
  readonly camera = new PerspectiveCamera(FOV, 1, 0.1, 2000);
  readonly controls: ViewControls;
  /// Round all shown models and what `extraBoxes` add.
  readonly box = new Box3();
  readonly extraBoxes: (() => Box3 | null | undefined)[] = [];
  colors = readTheme();
  time = DEFAULT_TIME;
  moodBg: Color | null = null;
  /// Where the model stands on the map, when it does.
  place: SitePlace | null = null;
  moving = false;
  /// A headset shows the scene, and the view on the page rests.
  immersed = false;
  /// The standard view that the camera still has; null once anything moved it.
  standing: StandardView | null = null;

  onUserMove?: () => void;
  onRender?: () => void;

  protected readonly ground = new Ground();
  protected readonly edgePixels = { value: 1 };
  private readonly daylight = new Daylight();
  private readonly cleanUp: Dispose;
  private frame = 0;
  private shadowsOld = true;
  private coarse = false;
  private slow = 0; // frames in a row that took too long
  private shown: Pose | null = null; // what the last frame showed, while a move is eased
  private lastFrame = 0;
  private easedFrom = 0; // when the move began

  private readonly sizes = new ResizeObserver(() => this.resize());

  constructor(protected host: HTMLElement) {
    this.renderer = new WebGLRenderer({ antialias: true, stencil: true, powerPreference: 'high-performance' });
    this.renderer.debug.checkShaderErrors = false; // asking would wait for the driver
    quickDraws(this.renderer);
    this.canvas = this.renderer.domElement;
    this.canvas.viewer = this;
    this.canvas.tabIndex = 0;
    this.canvas.style.cssText = 'position:absolute;inset:0;width:100%;height:100%;display:block;touch-action:none;outline:none';
    host.append(this.canvas);

    this.renderer.localClippingEnabled = true;
    this.renderer.shadowMap.enabled = true;
    this.renderer.shadowMap.type = PCFShadowMap;
    this.renderer.shadowMap.autoUpdate = false;
    this.scene.add(this.root, ...this.daylight.objects, this.ground.group);

    this.camera.position.fromArray(VIEWS.iso).multiplyScalar(20);
    this.controls = new ViewControls(this.camera, this.canvas, {
      pointAt: (x, y) => this.pointAt(x, y),
      box: this.box,
    });
    this.controls.update();
    this.controls.addEventListener('start', () => {
      this.moving = true;
      this.onUserMove?.();
    });
    this.controls.addEventListener('change', () => {
      this.standing = null;
      if (this.controls.jumped) this.ease();
      else this.shown = null;
      this.render();
    });
    this.controls.addEventListener('end', () => {
      this.moving = false;
      this.slow = 0;
      if (this.coarse) this.setCoarse(false);
      this.render();
    });

    // the wheel, clicked twice, brings everything back into sight
    this.canvas.addEventListener('mousedown', (event) => {
      if (event.button === 1 && event.detail === 2 && this.controls.enabled) this.frameBounds(this.box.isEmpty() ? null : { min: this.box.min.toArray(), max: this.box.max.toArray() });
    });

    this.sizes.observe(host);
    // the colour space of the page stands in an attribute of its root
    const theme = new MutationObserver(() => this.applyTheme());
    theme.observe(document.documentElement, { attributes: true, attributeFilter: ['data-space', 'class', 'style'] });
    const restored = () => this.renewShadows();
    this.canvas.addEventListener('webglcontextrestored', restored);
    this.cleanUp = dispose(
      () => this.sizes.disconnect(),
      () => theme.disconnect(),
      () => this.canvas.removeEventListener('webglcontextrestored', restored),
    );
  }

  dispose(): void {
    cancelAnimationFrame(this.frame);
    this.cleanUp();
    this.controls.dispose();
    this.ground.dispose();
    this.daylight.dispose();
    this.canvas.viewer = undefined;
    this.canvas.remove();
    this.renderer.dispose();
    this.renderer.forceContextLoss();
  }

  /// Asks for a frame. However often it is asked for, one is drawn.
  render(): void {
    this.frame ||= requestAnimationFrame((now) => {
      this.frame = 0;
      const restore = this.easeCamera(now);
      this.showFrame();
      restore?.();
    });
  }

  /// Draws one frame now. `force` is for a picture, which gets all that a resting view would show.
  draw(force = false): void {
    if (this.shadowsOld) {
      this.shadowsOld = false;
      this.renderer.shadowMap.needsUpdate = true;
    }
    const { camera } = this;
    this.withCamera(camera, this.renderer.getDrawingBufferSize(new Vector2()).y, () => this.paint(force));
  }

  /// Draws one frame for the headset. The renderer gives the camera the place of the head.
  drawImmersed(head: PerspectiveCamera): void {
    const { renderer } = this;
    if (this.shadowsOld) {
      this.shadowsOld = false;
      renderer.shadowMap.needsUpdate = true;
    }
    const [eye] = renderer.xr.getCamera().cameras;
    if (eye?.viewport) this.edgePixels.value = (eye.projectionMatrix.elements[5] * eye.viewport.w) / 2;
    // only now, so that pictures of the model are still taken from their own cameras
    renderer.xr.enabled = true;
    renderer.render(this.scene, head);
    renderer.xr.enabled = false;
  }

  /// Draws the scene from another camera into a target, plainly.
  drawFrom(camera: PerspectiveCamera, target: WebGLRenderTarget): void {
    const before = this.renderer.getRenderTarget();
    this.renderer.setRenderTarget(target);
    this.withCamera(camera, target.height, () => this.renderer.render(this.scene, camera));
    this.renderer.setRenderTarget(before);
  }

  private withCamera(camera: PerspectiveCamera, height: number, paint: () => void): void {
    this.edgePixels.value = height / (2 * Math.tan((camera.fov * Math.PI) / 360));
    const { near, far } = camera;
    this.tightenDepth(camera);
    paint();
    setDepth(camera, near, far);
  }

  protected paint(_force: boolean): void {
    this.renderer.render(this.scene, this.camera);
  }

  /// Draws with a depth range as tight as the view allows: the edge lines rely on it.
  private tightenDepth(camera: PerspectiveCamera): void {
    if (this.box.isEmpty()) return;
    camera.updateMatrixWorld();
    const ahead = camera.getWorldDirection(new Vector3());
    let first = Infinity;
    let last = 0;
    for (const corner of corners(this.box)) {
      const depth = corner.sub(camera.position).dot(ahead);
      first = Math.min(first, depth);
      last = Math.max(last, depth);
    }
    // the ground at the lower edge of the view is often nearer than the model
    const edge = new Vector3(0, -Math.tan((camera.fov * Math.PI) / 360), -1).applyQuaternion(camera.quaternion);
    const height = camera.position.y - this.ground.level;
    if (height > 0 && edge.y < 0) first = Math.min(first, height / -edge.y);
    const ground = this.box.getSize(new Vector3()).length() * 3;
    const closest = Math.max(0.01, Math.min(camera.near, camera.position.distanceTo(this.controls.target) / 50));
    setDepth(camera, Math.max(closest, first * 0.8), Math.max(last * 1.1, 1) + ground);
  }

  /// Something that casts a shadow changed.
  protected renewShadows(): void {
    this.shadowsOld = true;
    this.render();
  }

  /// Puts the view into another element.
  moveTo(host: HTMLElement): void {
    this.sizes.disconnect();
    this.host = host;
    host.append(this.canvas);
    this.sizes.observe(host);
    this.resize();
  }

  resize(): void {
    if (this.immersed) return;
    const width = Math.max(1, this.host.clientWidth);
    const height = Math.max(1, this.host.clientHeight);
    const ratio = Math.min(devicePixelRatio || 1, 2) * (this.coarse ? 0.5 : 1);
    const before = this.renderer.getSize(new Vector2());
    // a canvas that is given its size again waits for all frames under way
    if (before.x === width && before.y === height && this.renderer.getPixelRatio() === ratio) return this.render();
    this.renderer.setDrawingBufferSize(width, height, ratio);
    const { aspect } = this.camera;
    this.camera.aspect = width / height;
    this.camera.updateProjectionMatrix();
    // the model stays framed until the person moves the camera
    if (this.standing && Math.abs(aspect - this.camera.aspect) > 0.01) {
      const { position, target } = this.fitted(this.standing, this.camera.aspect);
      this.camera.position.copy(position);
      this.controls.target.copy(target);
      this.camera.lookAt(target);
      this.shown = null;
    }
    // the browser clears a resized canvas, so it is drawn before it can be seen
    this.showFrame();
  }

  /// Reads the page's colours and repaints.
  applyTheme(): void {
    this.colors = readTheme();
    this.ground.paint(this.colors.ink, isDark(this.colors));
    this.applyLight();
    this.render();
  }

  /// Lights the scene for an hour of the day.
  setTime(hour: unknown): void {
    this.time = cleanTime(hour);
    this.applyLight();
    this.render();
  }

  /// The sun as the view lights it.
  sunInfo(): { elevation: number; azimuth: number; placed: boolean; lat: number } {
    const { elevation, azimuth } = this.mood();
    return { elevation, azimuth, placed: !!this.place, lat: this.place?.lat ?? 48 };
  }

  /// Some looks need the daylight whole, whatever the page.
  protected get fullLight(): boolean {
    return false;
  }

  private mood(): MoodLight {
    const mood = moodLight(this.time, this.place?.lat, undefined, this.place?.turn);
    // the plain view is lit plainly wherever the building stands
    return this.time === DEFAULT_TIME ? { ...mood, ...PLAIN } : mood;
  }

  protected applyLight(): void {
    const mood = this.mood();
    const dark = isDark(this.colors);
    this.moodBg = this.time === DEFAULT_TIME ? null : new Color().setRGB(...mood.background, SRGBColorSpace);
    // the page takes the sky's tint; on a dark one a bright sky would glare
    this.moodBg?.lerp(this.colors.bg, dark ? (mood.night ? 0.4 : 0.88) : mood.night ? 0 : 0.45);
    this.scene.background = this.moodBg ?? this.colors.bg;
    // and dims the daylight, so that the model doesn't glare on it either
    this.daylight.shine(mood, this.fullLight || mood.night || !dark ? DAYLIGHT : DAYLIGHT * 0.48);
    TONES.lift.value = mood.night ? 0 : dark ? 0.9 : 0.6;
    TONES.least.value = dark ? 0.045 : 0.008;
    this.aimSun();
  }

  protected aimSun(): void {
    this.daylight.aim(this.mood(), this.box);
    this.renewShadows();
  }

  /// Called after each frame with the camera as it was shown.
  readonly afterFrame = new Set<() => void>();

  private showFrame(): void {
    if (this.immersed) return;
    if (this.moving && !this.coarse) this.timeFrame();
    this.draw();
    for (const each of this.afterFrame) each();
    this.onRender?.();
  }

  /// A view that moves in steps is drawn in fewer pixels until it rests.
  private timeFrame(): void {
    const start = performance.now();
    requestAnimationFrame(() => {
      this.slow = performance.now() - start > SLOW ? this.slow + 1 : 0;
      if (this.slow >= 3 && this.moving && !this.coarse) this.setCoarse(true);
    });
  }

  private setCoarse(coarse: boolean): void {
    this.coarse = coarse;
    this.resize();
  }

  /// Looks from a direction at what the camera looks at now.
  lookFrom(direction: readonly number[]): void {
    this.onUserMove?.();
    this.ease();
    const { camera, controls } = this;
    const distance = camera.position.distanceTo(controls.target);
    camera.position.fromArray(direction).setLength(distance).add(controls.target);
    controls.jumped = true;
    controls.update();
  }

  /// Moves the camera to a standard view of the whole scene.
  view(name: StandardView | string): void {
    if (!Object.hasOwn(VIEWS, name)) return;
    // a saved view may have brought a lens of its own; a walk keeps its lens
    if (this.controls.enabled) this.camera.fov = FOV;
    const { position, target } = this.fitted(name as StandardView, this.camera.aspect);
    this.onUserMove?.();
    this.ease();
    this.camera.updateProjectionMatrix();
    this.camera.position.copy(position);
    this.controls.target.copy(target);
    this.controls.jumped = true;
    this.controls.update();
    this.standing = name as StandardView;
  }

  /// The camera place from which a standard view just shows the scene.
  fitted(name: StandardView, aspect: number): { position: Vector3; target: Vector3 } {
    const back = new Vector3().fromArray(VIEWS[name]).normalize();
    const box = this.box.isEmpty() ? PLOT : this.box;
    const side = back.x || back.z ? new Vector3(back.z, 0, -back.x).normalize() : new Vector3(1, 0, 0);
    const over = back.clone().cross(side);
    const high = Math.tan((this.camera.fov * Math.PI) / 360) * 0.86;
    const points = corners(box);
    // each side of the view is a plane that some corner touches; the eye is where opposite ones meet
    const least = (axis: Vector3, slope: number) => {
      const reach = (sign: number) => Math.max(...points.map((point) => sign * point.dot(axis) + slope * point.dot(back)));
      return (reach(1) + reach(-1)) / (2 * slope);
    };
    const middle = box.getCenter(new Vector3()).dot(back);
    const depth = Math.max(least(side, high * aspect), least(over, high), middle + 0.5);
    // and from there both margins are as wide
    const centred = (axis: Vector3) => {
      const slopes = (at: number) => points.map((point) => (point.dot(axis) - at) / (depth - point.dot(back)));
      let low = Math.min(...points.map((point) => point.dot(axis)));
      let most = Math.max(...points.map((point) => point.dot(axis)));
      for (let step = 0; step < 30; step++) {
        const at = (low + most) / 2;
        const seen = slopes(at);
        if (Math.max(...seen) + Math.min(...seen) > 0) low = at;
        else most = at;
      }
      return (low + most) / 2;
    };
    const target = back.clone().multiplyScalar(middle).addScaledVector(side, centred(side)).addScaledVector(over, centred(over));
    return { position: target.clone().addScaledVector(back, depth - middle), target };
  }

  /// Moves the camera so that a box in viewer space fills the view; it keeps looking the same way.
  frameBounds(bounds: Bounds | null | undefined): boolean {
    if (!bounds) return false;
    this.onUserMove?.();
    const { camera, controls } = this;
    const box = new Box3(new Vector3().fromArray(bounds.min), new Vector3().fromArray(bounds.max));
    const centre = box.getCenter(new Vector3());
    const radius = Math.max(box.getSize(new Vector3()).length() / 2, 0.25);
    // a view narrower than tall is filled sideways first
    const upright = (camera.fov * Math.PI) / 360;
    const half = Math.min(upright, Math.atan(Math.tan(upright) * camera.aspect));
    const distance = (radius / Math.sin(half)) * 1.1;
    const away = camera.position.clone().sub(controls.target);
    if (!away.length()) away.fromArray(VIEWS.iso);
    this.ease();
    camera.position.copy(centre).add(away.setLength(distance));
    controls.target.copy(centre);
    setDepth(camera, Math.max(distance / 1000, 0.01), Math.max(camera.far, distance * 20));
    controls.jumped = true;
    controls.update();
    return true;
  }

  /// The page point of a point in viewer space, or null when it lies behind the camera.
  project(point: readonly number[] | Vector3): { x: number; y: number } | null {
    const at = point instanceof Vector3 ? point.clone() : new Vector3().fromArray(point);
    at.applyMatrix4(this.camera.matrixWorldInverse);
    if (at.z >= 0) return null;
    at.applyMatrix4(this.camera.projectionMatrix);
    if (!Number.isFinite(at.x) || !Number.isFinite(at.y)) return null;
    const { left, top, width, height } = this.canvas.getBoundingClientRect();
    return { x: left + ((at.x + 1) / 2) * width, y: top + ((1 - at.y) / 2) * height };
  }

  sceneRay(x: number, y: number): { o: [number, number, number]; d: [number, number, number] } {
    this.camera.updateMatrixWorld();
    const { origin, direction } = this.rayAt(x, y).ray;
    return { o: origin.toArray(), d: direction.toArray() };
  }

  /// Where the pointer meets the level plane at a height.
  planePoint(x: number, y: number, height: number): Vector3 | null {
    return this.rayAt(x, y).ray.intersectPlane(new Plane(new Vector3(0, 1, 0), -height), new Vector3());
  }

  planeHit(x: number, y: number, height: number): PlaneHit {
    const { origin, direction } = this.rayAt(x, y).ray;
    return levelHit(origin.toArray(), direction.toArray(), height);
  }

  protected rayAt(x: number, y: number, caster = new Raycaster()): Raycaster {
    const { left, top, width, height } = this.canvas.getBoundingClientRect();
    caster.setFromCamera(new Vector2(((x - left) / width) * 2 - 1, -((y - top) / height) * 2 + 1), this.camera);
    return caster;
  }

  /// What the camera turns about; the floors above know the models.
  protected pointAt(_x: number, _y: number): Vector3 | null {
    return null;
  }

  /// The next change of the camera is shown as a short move. The camera itself is there at once.
  protected ease(): void {
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return;
    this.easedFrom = performance.now();
    this.shown ??= poseOf(this.camera, this.controls.target);
  }

  /// Puts the camera on its eased way for this frame; gives what puts it back.
  private easeCamera(now: number): (() => void) | undefined {
    const elapsed = Math.min(now - this.lastFrame, 50);
    this.lastFrame = now;
    if (!this.shown) return undefined;
    const end = poseOf(this.camera, this.controls.target);
    this.shown = between(this.shown, end, 1 - Math.exp(-elapsed / EASE));
    if (closeTo(this.shown, end) || now - this.easedFrom > EASED) {
      this.shown = null;
      return undefined;
    }
    const position = this.camera.position.clone();
    const quaternion = this.camera.quaternion.clone();
    place(this.camera, this.shown);
    this.render();
    return () => {
      this.camera.position.copy(position);
      this.camera.quaternion.copy(quaternion);
      this.camera.updateMatrixWorld();
    };
  }
}

function setDepth(camera: PerspectiveCamera, near: number, far: number): void {
  camera.near = near;
  camera.far = far;
  camera.updateProjectionMatrix();
}

export function corners({ min, max }: Box3): Vector3[] {
  return Array.from({ length: 8 }, (_, i) => new Vector3(i & 1 ? max.x : min.x, i & 2 ? max.y : min.y, i & 4 ? max.z : min.z));
}
