/// Shows a drawing in 3D: its lines, faces and texts from any side, in perspective or parallel, cut by a plane
/// where the section panel says so. The scene is scaled so that the drawing measures 100 units, with Z up.

import {
  AmbientLight,
  BufferAttribute,
  BufferGeometry,
  CanvasTexture,
  Color,
  DirectionalLight,
  DoubleSide,
  LineBasicMaterial,
  LineSegments,
  type Material,
  Mesh,
  MeshBasicMaterial,
  MeshLambertMaterial,
  PerspectiveCamera,
  Plane,
  Raycaster,
  Scene,
  Vector3,
  WebGLRenderer,
} from 'three';
import { luminance, mix, readable } from '../../shell/drawing/colours';
import { FARTHEST, within } from '../../shell/drawing/compiled';
import { action3d, type Action3d, wheelFactor } from '../../shell/input/profile';
import type { SectionAxis, SectionSpec } from '../view3d/section/sectioning';
import { Camera, type Vec3, VIEWS } from '../../shell/view/camera';
import type { Paint, Run, Scene3d, TextLine } from './scene3d';
import { TextPages } from './text-pages';

export { VIEWS };

/**
 * The longest side of the drawing's bounds is brought to this length, so a drawing 50000 long gets
 * a scale of 0.002.
 */
const SCENE = 100;
/// The coordinate that each section cuts across, and whether it keeps the side above the plane.
const SECTION: Readonly<Record<SectionAxis, readonly [axis: 0 | 1 | 2, above: boolean]>> = { top: [2, false], front: [1, true], side: [0, false] };

/**
 * What is kept about an object of the scene so that it can be recoloured, hidden and picked later.
 * The colour is the drawing's own, before the theme turns it into a shown one, and texts count as
 * lines here because they take the colour of lines.
 */
interface Drawn {
  object: (LineSegments | Mesh) & { material: Material & { color: Color } };
  color: string;
  layer: string;
  kind: 'line' | 'face';
  /**
   * Pairs of a first vertex and the entity that owns the vertices from there up to the next pair,
   * in rising order. With [0, 7] and [6, 9], vertices 0 to 5 belong to entity 7 and the rest to 9.
   */
  runs: readonly Run[];
}

const REACH = 5; // px round the pointer in which a line is caught
const STILL = 4; // px that the pointer may move in a click

/**
 * The maths of looking is done by cam, which changes at once; the three.js camera only receives
 * its matrices when a frame is drawn. Geometry is in scene coordinates, while entities, sections
 * and screenOf speak in drawing units, so center and scale join the two.
 */
export class DrawingView3D {
  readonly cam = new Camera();
  readonly camera = new PerspectiveCamera();
  readonly objects: Drawn[] = [];
  box: { min: Vec3; max: Vec3 } | null = null;
  colors = { bg: '#f3f6f8', ink: '#17202b', pick: '#2f6fd6' };
  dark = false;
  frames = 0;
  onRender?: () => void;
  onClick?: (x: number, y: number) => void;
  units = '';

  private readonly renderer: WebGLRenderer;
  private readonly scene = new Scene();
  /**
   * Kept apart from objects so that hit finds real faces and never a line or the quad of a text.
   */
  private readonly faces: Mesh[] = [];
  private readonly frame = new LineSegments(new BufferGeometry(), new LineBasicMaterial());
  private readonly stop = new AbortController();
  private center: Vec3 = [0, 0, 0];
  private scale = 1;
  private marked: Drawn['object'][] = []; // copies of the picked entity's shapes, drawn over it
  /**
   * The id of the requested frame, or 0 when none is due.
   */
  private waiting = 0;

  constructor(readonly canvas: HTMLCanvasElement) {
    this.renderer = new WebGLRenderer({ canvas, antialias: true });
    this.renderer.setPixelRatio(globalThis.devicePixelRatio || 1);
    // The matrices come straight from cam. With automatic updates three.js would rebuild them from
    // the camera's position and rotation, which are not set here.
    this.camera.matrixAutoUpdate = false;
    this.frame.visible = false;
    // faces that look upwards have their own colour, the others are a little darker each in its way
    const sun = new DirectionalLight(0xffffff, Math.PI * 0.5);
    sun.position.set(0.5, -0.9, 1.2);
    this.scene.add(this.frame, new AmbientLight(0xffffff, Math.PI * 0.62), sun);
    this.followPointer();
  }

  /// Shows a scene in the place of the one before.
  open(scene: Scene3d, units: string): void {
    this.clear();
    this.units = units;
    // The bounds come first, because geometry and toScene need the centre and scale that are
    // derived from them.
    const [min, max] = boundsOf(scene);
    if (Number.isFinite(min[0])) {
      // A drawing that is a single point has an extent of 0, and the 1 keeps the division finite.
      const extent = Math.max(max[0] - min[0], max[1] - min[1], max[2] - min[2]) || 1;
      this.scale = SCENE / extent;
      this.center = [(min[0] + max[0]) / 2, (min[1] + max[1]) / 2, (min[2] + max[2]) / 2];
      this.box = { min: this.toScene(min), max: this.toScene(max) };
    } else this.box = null;
    for (const { points, runs, ...paint } of scene.faces.values()) {
      // The polygon offset pushes faces slightly back in depth, so that edges lying exactly on
      // them do not flicker through.
      const mesh = new Mesh(this.geometry(points), new MeshLambertMaterial({ flatShading: true, side: DoubleSide, polygonOffset: true, polygonOffsetFactor: 1, polygonOffsetUnits: 1 }));
      this.faces.push(mesh);
      this.add(mesh, paint, 'face', runs);
    }
    for (const { points, runs, ...paint } of scene.lines.values()) this.add(new LineSegments(this.geometry(points), new LineBasicMaterial()), paint, 'line', runs);
    this.addTexts(scene.texts);
    // Materials are made without a colour, so the theme has to be applied after the last object
    // has been added.
    this.applyTheme();
    this.resize();
    this.standard('iso');
  }

  private add(object: LineSegments | Mesh, paint: Paint, kind: Drawn['kind'], runs: readonly Run[]): void {
    this.objects.push({ object: object as Drawn['object'], ...paint, kind, runs });
    this.scene.add(object);
  }

  /**
   * Points are a flat list of x, y, z, hence i % 3 for the axis. The centre is taken off in double
   * precision before the value is stored in 32 bits: near 5000000 a 32-bit number moves in steps
   * of 0.5, which would make fine details jump.
   */
  private geometry(points: readonly number[]): BufferGeometry {
    const positions = new Float32Array(points.length);
    for (let i = 0; i < points.length; i++) positions[i] = (within(points[i]) - this.center[i % 3]) * this.scale;
    return new BufferGeometry().setAttribute('position', new BufferAttribute(positions, 3));
  }

  /// Texts of one colour on one page are one object.
  private addTexts(texts: readonly TextLine[]): void {
    const pages = new TextPages();
    const groups = new Map<string, { paint: Paint; page: number; points: number[]; uv: number[]; runs: Run[] }>();
    for (const { s, at, u, v, ha, va, paint, entity } of texts) {
      const place = pages.place(s);
      // An object has one texture, one material colour and one visible flag, so page, colour and
      // layer must agree within a group.
      const key = `${place.page} ${paint.color} ${paint.layer}`;
      let group = groups.get(key);
      if (!group) groups.set(key, (group = { paint, page: place.page, points: [], uv: [], runs: [] }));
      // The run is noted before the six vertices of the text are added, so the second text of a
      // group starts at vertex 6.
      group.runs.push([group.points.length / 3, entity]);
      // The shift along u that brings the insertion point to the left end, the middle or the right
      // end: a width of 4 with ha 1 starts at -2. Values outside the list count as 0.
      const left = [0, -place.width / 2, -place.width][ha] ?? 0;
      const up = [0, 0.28, -0.5, -1][va] ?? 0;
      // Goes a along u and b along v from the insertion point, so a turned or tilted text stays in
      // its own plane.
      const corner = (a: number, b: number) => [at.x + u.x * a + v.x * b, at.y + u.y * a + v.y * b, at.z + u.z * a + v.z * b];
      const [low, high, right] = [up - place.descent, up + place.ascent, left + place.width];
      const [a, b, c, d] = [corner(left, low), corner(right, low), corner(right, high), corner(left, high)];
      // Two triangles, a b c and a c d. The texture coordinates below follow the same order and
      // have to change with it.
      group.points.push(...a, ...b, ...c, ...a, ...c, ...d);
      const { u0, v0, u1, v1 } = place;
      group.uv.push(u0, v0, u1, v0, u1, v1, u0, v0, u1, v1, u0, v1);
    }
    const textures = pages.canvases.map((canvas) => {
      const texture = new CanvasTexture(canvas);
      texture.anisotropy = this.renderer.capabilities.getMaxAnisotropy(); // texts mostly lie flat, seen at a slant
      return texture;
    });
    for (const { paint, page, points, uv, runs } of groups.values()) {
      const geometry = this.geometry(points).setAttribute('uv', new BufferAttribute(Float32Array.from(uv), 2));
      // Without depthWrite off, the transparent parts of a quad would hide what is drawn behind
      // them later.
      this.add(new Mesh(geometry, new MeshBasicMaterial({ map: textures[page], transparent: true, depthWrite: false, side: DoubleSide })), paint, 'line', runs);
    }
  }

  /**
   * Buffers and textures on the graphics card are not freed by garbage collection, so they are
   * disposed by hand. The marked copies have geometries of their own and go first.
   */
  private clear(): void {
    this.highlight(null);
    for (const { object } of this.objects.splice(0)) {
      this.scene.remove(object);
      object.geometry.dispose();
      if (object.material instanceof MeshBasicMaterial) object.material.map?.dispose();
      object.material.dispose();
    }
    this.faces.length = 0;
  }

  dispose(): void {
    this.stop.abort();
    cancelAnimationFrame(this.waiting);
    this.clear();
    this.renderer.dispose();
  }

  /**
   * The same shift and scale as in geometry: with a centre of 100 and a scale of 0.5, a coordinate
   * of 140 becomes 20.
   */
  toScene(point: Vec3): Vec3 {
    return [0, 1, 2].map((i) => (point[i] - this.center[i]) * this.scale) as unknown as Vec3;
  }

  applyTheme(): void {
    const style = getComputedStyle(this.canvas);
    const color = (name: string, missing: string) => style.getPropertyValue(name).trim() || missing;
    this.colors = { bg: color('--sheet', '#f3f6f8'), ink: color('--ink', '#17202b'), pick: color('--layer-blue', '#2f6fd6') };
    this.dark = luminance(this.colors.bg) < 0.4;
    this.scene.background = new Color(this.colors.bg);
    this.frame.material.color.set(this.colors.pick);
    for (const { object, color, kind } of this.objects) object.material.color.set(this.color(color, kind));
    for (const { material } of this.marked) material.color.set(this.colors.pick);
    this.render();
  }

  /// The colour in which a drawing colour is shown. Faces are paler, so that their edges read against them.
  color(color: string, kind: 'line' | 'face'): string {
    // The word ink stands for the theme's own text colour rather than a fixed one, so such lines
    // turn with the theme and such faces become a neutral grey.
    if (color === 'ink') return kind === 'line' ? this.colors.ink : this.dark ? '#9aa4b0' : '#c3cad2';
    const shown = readable(color, this.dark);
    return kind === 'face' ? mix(shown, this.colors.bg, 0.3) : shown;
  }

  /// Leaves out what is on some layers.
  hide(layers: ReadonlySet<string>): void {
    // The set is the full list and not a change to it: layers that are not in it show again.
    // Objects made by a later open start visible, so a caller has to hide again after opening.
    for (const { object, layer } of this.objects) object.visible = !layers.has(layer);
    this.render();
  }

  /// Draws an entity in the colour of what is picked, over everything else.
  highlight(entity: number | null): void {
    for (const object of this.marked.splice(0)) {
      this.scene.remove(object);
      object.geometry.dispose();
      object.material.dispose();
    }
    for (const { object, kind, runs } of entity === null ? [] : this.objects) {
      const { array, count } = object.geometry.getAttribute('position');
      // Cuts the entity's runs out of the shared buffer, three numbers to a vertex; the last run
      // ends at the vertex count. With runs at 0 and 6 in 12 vertices, the second gives numbers 18
      // to 35.
      const parts = runs.flatMap(([from, own], i) => (own === entity ? [array.slice(from * 3, (runs[i + 1]?.[0] ?? count) * 3)] : []));
      if (!parts.length) continue;
      const points = new Float32Array(parts.reduce((sum, part) => sum + part.length, 0));
      // The accumulator is the place to write the next part at.
      parts.reduce((at, part) => (points.set(part, at), at + part.length), 0);
      const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(points, 3));
      // Without a depth test nothing in front can cover the copy. Being transparent puts it in the
      // pass after the solid objects, and renderOrder 1 puts it after the texts, which are
      // transparent too.
      const look = { color: this.colors.pick, depthTest: false, transparent: true };
      const copy = object instanceof Mesh ? new Mesh(geometry, new MeshBasicMaterial({ ...look, opacity: kind === 'face' ? 0.45 : 0.3, side: DoubleSide })) : new LineSegments(geometry, new LineBasicMaterial(look));
      copy.renderOrder = 1;
      this.marked.push(copy as Drawn['object']);
      this.scene.add(copy);
    }
    this.render();
  }

  /// Draws at the next frame.
  render(): void {
    // Many calls before a frame lead to one drawing. The id is cleared before draw, so a render
    // asked for by onRender gets a new frame.
    this.waiting ||= requestAnimationFrame(() => {
      this.waiting = 0;
      if (this.canvas.clientWidth) this.draw();
    });
  }

  draw(): void {
    const { cam, camera, box } = this;
    // Half the diagonal is the radius of a ball round the box, so it holds from whatever side one
    // looks: a flat box of 100 by 100 gives about 70.7.
    if (box) cam.clip(Math.hypot(box.max[0] - box.min[0], box.max[1] - box.min[1], box.max[2] - box.min[2]) / 2);
    // fromArray reads column by column, so view and proj have to deliver their numbers in that
    // order. The other matrices are derived from these two, because lights, clipping and the
    // renderer read them as well.
    camera.matrixWorldInverse.fromArray(cam.view());
    camera.matrixWorld.copy(camera.matrixWorldInverse).invert();
    camera.matrix.copy(camera.matrixWorld);
    camera.projectionMatrix.fromArray(cam.proj());
    camera.projectionMatrixInverse.copy(camera.projectionMatrix).invert();
    this.renderer.render(this.scene, camera);
    this.frames++;
    this.onRender?.();
  }

  resize(): void {
    // At least 1, because a hidden canvas measures 0 and pick divides by the height.
    const [w, h] = [Math.max(1, this.canvas.clientWidth), Math.max(1, this.canvas.clientHeight)];
    [this.cam.w, this.cam.h] = [w, h];
    // The false leaves the CSS size alone; the layout decides it and the drawing buffer follows.
    this.renderer.setSize(w, h, false);
    this.render();
  }

  /// Looks from a side: a name out of `VIEWS`.
  standard(name: string): void {
    // Unknown names do nothing, and hasOwn keeps inherited ones such as toString from passing.
    if (!Object.hasOwn(VIEWS, name)) return;
    this.cam.fit(this.box, VIEWS[name]);
    this.render();
  }
  /// The same, as the section panel calls it.
  view(name: string): void {
    this.standard(name);
  }
  setPersp(on: boolean): void {
    this.cam.persp = on;
    this.render();
  }
  extents(): void {
    this.cam.fit(this.box);
    this.render();
  }

  /// The first point of a face under a px of the canvas, in scene coordinates.
  hit(x: number, y: number): Vec3 | null {
    if (!this.faces.length) return null;
    const { o, d } = this.cam.ray(x, y);
    const ray = new Raycaster(new Vector3(...o), new Vector3(...d));
    const planes = this.renderer.clippingPlanes;
    // A Raycaster does not look at the visible flag, so hidden layers are left out by hand.
    const shown = this.faces.filter(({ visible }) => visible);
    // Hits come sorted by distance, so the first that passes is the nearest. Clipping affects
    // drawing alone, therefore points on the side cut away have to be skipped here.
    const found = ray.intersectObjects(shown, false).find(({ point }) => planes.every((plane) => plane.distanceToPoint(point) >= 0));
    return found ? found.point.toArray() : null;
  }

  /// The entity under a px of the canvas: a line within reach, unless a face hides it.
  pick(x: number, y: number): number | null {
    const { o, d } = this.cam.ray(x, y);
    const ray = new Raycaster(new Vector3(...o), new Vector3(...d));
    // The reach in px turned into scene units at the camera's distance. With a distance of 100,
    // tan 0.5 and a height of 500, a px is 0.2 units and the reach is 1.
    ray.params.Line.threshold = (2 * this.cam.distance * this.cam.tan * REACH) / this.cam.h;
    const planes = this.renderer.clippingPlanes;
    const shown = new Map(this.objects.filter(({ object }) => object.visible).map((each) => [each.object as unknown, each]));
    const found = ray.intersectObjects([...shown.keys()] as Drawn['object'][], false).filter(({ point }) => planes.every((plane) => plane.distanceToPoint(point) >= 0));
    const face = found.find(({ object }) => object instanceof Mesh);
    // An edge on a face can be hit slightly behind it, so a line may lie up to two thresholds
    // further: with a face at 80 and a threshold of 1, a line at 82 still wins. Text quads are
    // meshes and count as faces here.
    const near = (face?.distance ?? Infinity) + ray.params.Line.threshold * 2;
    const hit = found.find(({ object, distance }) => object instanceof LineSegments && distance <= near) ?? face;
    if (!hit) return null;
    // A line reports its first vertex, a mesh the number of its triangle: triangle 4 starts at
    // vertex 12. The owner is then the last run that begins at or before that vertex.
    const at = hit.index ?? (hit.faceIndex ?? 0) * 3;
    return shown.get(hit.object)?.runs.findLast(([from]) => from <= at)?.[1] ?? null;
  }

  /// Where a point of the drawing is on the canvas.
  screenOf(point: Vec3): { x: number; y: number } {
    // Uses the matrices of the last drawn frame, so it matches what is on the screen. applyMatrix4
    // divides by w, which leaves -1 to 1 on both axes: x 0.5 on a canvas 800 wide becomes 600.
    const p = new Vector3(...this.toScene(point)).applyMatrix4(this.camera.matrixWorldInverse).applyMatrix4(this.camera.projectionMatrix);
    return { x: ((p.x + 1) / 2) * this.cam.w, y: ((1 - p.y) / 2) * this.cam.h };
  }

  // ---- section

  /// How far a section can be moved, in drawing units.
  sectionRange(axis: SectionAxis): [number, number] {
    const [i] = SECTION[axis];
    return [0, this.box ? (this.box.max[i] - this.box.min[i]) / this.scale : 0];
  }

  setSection(spec: SectionSpec | null): void {
    const { box } = this;
    // Without a box, or with a spec that names no axis, any earlier cut is taken away.
    const shown = spec && 'axis' in spec && box ? spec : null;
    this.frame.visible = !!shown;
    if (!shown || !box) {
      this.renderer.clippingPlanes = [];
      return this.render();
    }
    const [i, above] = SECTION[shown.axis];
    const most = this.sectionRange(shown.axis)[1];
    // The offset counts from the low side of the box, is held within the range and defaults to the
    // middle. With a low side of -50, a scale of 0.5 and an offset of 50, the cut lies at -25.
    const at = box.min[i] + Math.min(most, Math.max(0, shown.offset ?? most / 2)) * this.scale;
    // The plane keeps the side its normal points to, and flip swaps it: front keeps larger Y
    // values, and smaller ones when flipped.
    const normal = new Vector3().setComponent(i, above !== !!shown.flip ? 1 : -1);
    // The planes of the renderer cut everything, including the frame that lies exactly in the
    // plane. The small addition keeps the frame and faces at the cut from being lost to rounding.
    this.renderer.clippingPlanes = [new Plane(normal, -normal.getComponent(i) * at + 1e-4)];
    // the edge of the cut, a little wider than the drawing
    const [a, b] = [0, 1, 2].filter((axis) => axis !== i);
    const rim = SCENE * 0.02;
    const corner = (right: boolean, up: boolean) => {
      const point = new Vector3().setComponent(i, at);
      point.setComponent(a, right ? box.max[a] + rim : box.min[a] - rim);
      return point.setComponent(b, up ? box.max[b] + rim : box.min[b] - rim);
    };
    const [p, q, r, s] = [corner(false, false), corner(true, false), corner(true, true), corner(false, true)];
    this.frame.geometry.dispose();
    // Line segments take points in pairs, so each corner is named twice to close the rectangle.
    this.frame.geometry = new BufferGeometry().setFromPoints([p, q, q, r, r, s, s, p]);
    this.render();
  }

  // ---- mouse and fingers

  private followPointer(): void {
    const { canvas, cam } = this;
    const { signal } = this.stop;
    // The pointers that are down with their last position; two entries mean two fingers.
    const held = new Map<number, { x: number; y: number }>();
    let what: Action3d | null = null;
    let pivot: Vec3 | undefined;
    let pressed: { x: number; y: number } | null = null; // where a click began that may still be one
    const at = (event: MouseEvent) => {
      const { left, top } = canvas.getBoundingClientRect();
      return { x: event.clientX - left, y: event.clientY - top };
    };
    canvas.addEventListener('pointerdown', (event) => {
      const point = at(event);
      // Only the main button of the first pointer can start a click; a second finger ends the
      // chance of one.
      pressed = event.button === 0 && !held.size ? point : null;
      held.set(event.pointerId, point);
      what = event.pointerType === 'touch' ? 'turn' : action3d(event);
      // A turn goes round the face point under the pointer if there is one; otherwise orbit gets
      // no pivot.
      pivot = (what === 'turn' && this.hit(point.x, point.y)) || undefined;
      // The drag goes on when the pointer leaves the canvas.
      canvas.setPointerCapture(event.pointerId);
      if (event.button === 1) event.preventDefault();
    }, { signal });
    canvas.addEventListener('pointermove', (event) => {
      const before = held.get(event.pointerId);
      if (!before) return;
      const now = at(event);
      // Until the pointer has gone further than STILL nothing moves and the held position stays,
      // so the first step then covers the whole distance.
      if (pressed && Math.hypot(now.x - pressed.x, now.y - pressed.y) > STILL) pressed = null;
      if (pressed) return;
      const [dx, dy] = [now.x - before.x, now.y - before.y];
      const other = [...held].find(([id]) => id !== event.pointerId)?.[1];
      if (other) {
        // Each finger sends its own moves, so each counts for half: two fingers that both go 10 px
        // pan by 10.
        cam.pan(dx / 2, dy / 2);
        const spread = (point: { x: number; y: number }) => Math.hypot(point.x - other.x, point.y - other.y) || 1;
        // Fingers that part from 100 to 125 px give a factor of 0.8, round the middle between
        // them.
        cam.zoomAt(spread(before) / spread(now), (now.x + other.x) / 2, (now.y + other.y) / 2);
      } else if (what === 'turn') cam.orbit(dx, dy, pivot);
      else if (what === 'pan') cam.pan(dx, dy);
      else if (what === 'zoom') cam.zoomAt(1.01 ** dy, cam.w / 2, cam.h / 2);
      held.set(event.pointerId, now);
      this.render();
    }, { signal });
    // A cancelled pointer is let go like a lifted one, but is no click.
    for (const name of ['pointerup', 'pointercancel'] as const) canvas.addEventListener(name, (event) => {
      held.delete(event.pointerId);
      if (pressed && name === 'pointerup') this.onClick?.(pressed.x, pressed.y);
      pressed = null;
    }, { signal });
    canvas.addEventListener('contextmenu', (event) => event.preventDefault(), { signal });
    canvas.addEventListener('wheel', (event) => {
      event.preventDefault();
      const { x, y } = at(event);
      // Browsers report a pinch on a trackpad as a wheel with ctrlKey, in small amounts that are
      // taken in proportion. Other turns count as 1 to 3 steps: a deltaY of 250 gives 2.5 and one
      // of 53 gives 1.
      const steps = event.ctrlKey ? event.deltaY / 40 : Math.sign(event.deltaY) * Math.min(3, Math.max(1, Math.abs(event.deltaY) / 100));
      cam.zoomAt(wheelFactor() ** steps, x, y, this.hit(x, y));
      this.render();
    }, { signal, passive: false });
  }
}

/**
 * Texts count with their insertion point alone. If no coordinate is usable, the bounds stay
 * infinite, which open checks for.
 */
function boundsOf({ lines, faces, texts }: Scene3d): [Vec3, Vec3] {
  const [min, max] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
  const see = (value: number, i: number) => {
    // Written as a negation so that NaN is refused too, since every comparison with NaN is false.
    if (!(Math.abs(value) < FARTHEST)) return;
    if (value < min[i]) min[i] = value;
    if (value > max[i]) max[i] = value;
  };
  for (const { points } of [...lines.values(), ...faces.values()]) for (let i = 0; i < points.length; i++) see(points[i], i % 3);
  for (const { at } of texts) [at.x, at.y, at.z].forEach(see);
  return [min as unknown as Vec3, max as unknown as Vec3];
}
