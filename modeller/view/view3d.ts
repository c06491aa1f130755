/// The 3D view: the document through a renderer, and over it what tools and marks draw. It owns the camera and moves it
/// by the middle or right button and the wheel; presses of the left one are the tools'. Panes beside it show the model
/// from other cameras.

import {
  BufferGeometry, Camera as RenderCamera, Color, ConeGeometry, DirectionalLight, DoubleSide, BackSide, Float32BufferAttribute, FrontSide, Group, HemisphereLight, Mesh, MeshBasicMaterial, MeshLambertMaterial, Plane, PlaneGeometry, PointLight, Scene, ShadowMaterial, SpotLight, Vector3,
  WebGLRenderer,
} from 'three';
import { LineMaterial } from 'three/examples/jsm/lines/LineMaterial.js';
import { LineSegments2 } from 'three/examples/jsm/lines/LineSegments2.js';
import { LineSegmentsGeometry } from 'three/examples/jsm/lines/LineSegmentsGeometry.js';
import { dispose, type Dispose } from '../../base/dispose';
import { PadDetector } from '../../shell/input/pad-detector';
import { wheelAlwaysZoom, wheelFactor } from '../../shell/input/profile';
import { Camera, type SavedCamera, type Vec3 } from '../../shell/view/camera';
import { animateView, reducedMotion, type ViewRecord } from '../../shell/view/cube-geometry';
import type { Def } from '../geometry/def';
import { type Item, signature } from '../geometry/selection';
import { add, apply, applyDir, distance, IDENT, length, type Matrix, mmul, scale, sub } from '../geometry/vec';
import type { Model, Section, SectionBox } from '../model/model';
import { type SectionStyle, styleAt } from '../model/section-styles';
import { wayToSun } from '../model/sun';
import { boxFrame } from '../model/visibility';
import type { Overlay } from '../tools/tool';
import { beamCone } from './beams';
import { type Colours, readColours } from './colours';
import { drawnOf, forget } from './geometry';
import { drawOverlay } from './overlay';
import { capOf } from './caps';
import { type Chunk, chunksOf, dropChunk, isSmall, type Part } from './chunks';
import { Pictures } from './pictures';
import { boxLines, isSamePath, isWithin, PickScene, shapeOf } from './scene';
import { StereoPass, type StereoTone } from './stereo-pass';
import { type Eye, stereoEyes } from './stereo-view';
import { pictureRatio, viewImage } from './viewimage';

/**
 * Only 'shaded' has lamps and shadows. 'xray' lets one see through the faces, 'wire' leaves them
 * out, and 'plain' gives them all one front colour, without pictures.
 */
export type Mode = 'shaded' | 'xray' | 'wire' | 'plain';

export interface ViewStyle {
  mode: Mode;
  axes: boolean;
  section: boolean;
  shadows: boolean;
  stereo: boolean;
  unseen: boolean; // soft and hidden edges of the open group show dashed
}

/// A canvas beside the view, and how it shows the model.
export interface Pane {
  g: CanvasRenderingContext2D;
  camera(): SavedCamera;
  mode: Mode;
  shown?: string; // what it shows at present
}

/// What the view shows besides the document.
export interface ViewState {
  readonly sel: readonly Item[];
  readonly path: readonly number[];
  readonly units: string;
}

/**
 * The axes run this far to either side of the origin.
 */
const AXIS = 500; // m
const MOST_LAMPS = 8;
const EXPOSURE = 0.05; // of a lamp's candela, beside the sun
const PANES_EVERY = 80; // ms
const SHAPING = new Set(['sculpt', 'cage']); // tools under which a selection would only hide the shape
/**
 * Taken when the model has no sun of its own, or when no shadows are wanted. It is not of length
 * 1, but about 1.33.
 */
const SUN: Vec3 = [0.45, -0.75, 1]; // towards it

/**
 * Frames are drawn on demand: a change calls invalidate, which asks for one frame, and draw brings
 * everything up to date. What is costly is kept under a key of what it depends on (`built` for the
 * model, `capped` for the cuts, `picks` for pointing, `shown` for each pane) and made anew when
 * the key differs. Whatever else changes the look has to enter the key or empty it, as applyTheme
 * does. Selection, ghost and marks are made anew in each frame. Panes are rendered on the view's
 * own canvas, so the view is drawn last.
 */
export class View3D {
  readonly cam = new Camera();
  readonly canvas: HTMLCanvasElement;
  readonly marks: HTMLCanvasElement;
  readonly style: ViewStyle = { mode: 'shaded', axes: true, section: true, shadows: false, stereo: false, unseen: false };
  /// For two eyes: where they focus, for each metre to what the camera looks at, and how far they stand apart.
  readonly stereo: { depth: number; strength: number; tone: StereoTone } = { depth: 1, strength: 1, tone: 'colour' };
  panes: readonly Pane[] = [];
  colours: Colours = readColours();
  afterFrame: (() => void) | null = null;
  overlay: Overlay | null = null;
  private readonly renderer: WebGLRenderer;
  private readonly scene3 = new Scene();
  private readonly eye = new RenderCamera();
  /**
   * Holds the model in the view's own style. styledRoot puts another group here for a moment, so
   * that build fills that one instead.
   */
  private world = new Group();
  private readonly chosen = new Group();
  private readonly ghost = new Group();
  private readonly lamps = new Group();
  private readonly chunks: Record<'active' | 'others', Chunk[]> = { active: [], others: [] };
  private readonly caps = new Group();
  private capped = '';
  private readonly ground = new Group();
  private readonly sky = new HemisphereLight(0xffffff, 0xb9b4aa, 1.9);
  private readonly sun = new DirectionalLight(0xffffff, 1.4);
  private readonly floor = new Mesh(new PlaneGeometry(), new ShadowMaterial({ opacity: 0.2, depthWrite: false }));
  /**
   * A group is good only while its `gen` equals the view's; any rebuilding of the view makes them
   * all stale.
   */
  private readonly styles = new Map<Mode, { root: Group; gen: number }>(); // the model as panes show it
  private readonly other = new Camera();
  private stereoPass: StereoPass | null = null;
  private frame = 0;
  private later = 0;
  private panesAt = -Infinity; // ms
  private gen = 0; // of what was built
  private built = '';
  private drawn = new Set<Def>();
  private picks: { key: string; scene: PickScene } | null = null;
  private turning: (() => void) | null = null;
  /**
   * Until a picture is decoded, its faces get the plain front material. Emptying the key makes the
   * next frame build again, and then the material with the picture is found.
   */
  private readonly pictures = new Pictures(() => {
    this.built = '';
    this.invalidate();
  });
  private readonly pad = new PadDetector();
  private readonly stop: Dispose;
  private materials!: ReturnType<typeof makeMaterials>;

  constructor(
    private readonly host: HTMLElement,
    private readonly model: Model,
    private readonly state: ViewState,
  ) {
    this.renderer = new WebGLRenderer({ antialias: true, powerPreference: 'high-performance' });
    this.canvas = this.renderer.domElement;
    this.canvas.className = 'wexlan-canvas';
    this.canvas.tabIndex = 0;
    this.marks = document.createElement('canvas');
    this.marks.className = 'wexlan-marks';
    host.append(this.canvas, this.marks);
    // The matrices of these two are written by hand. With automatic updates three.js would
    // overwrite them from position, rotation and scale, which stay at their defaults here.
    this.ground.matrixAutoUpdate = this.eye.matrixAutoUpdate = this.eye.matrixWorldAutoUpdate = false;
    this.scene3.add(this.ground, this.world, this.caps, this.chosen, this.ghost, this.lamps, this.sky, this.sun);
    this.sun.position.set(...SUN);
    this.renderer.shadowMap.enabled = true;
    this.sun.shadow.mapSize.set(2048, 2048);
    this.floor.receiveShadow = true;
    this.scene3.add(this.floor, this.sun.target);
    // A hemisphere light takes its upward direction from its position. By default that is y, but
    // in this model z is up.
    this.sky.position.set(0, 0, 1);
    // Has to come before the first resize, as that draws at once and needs the materials made
    // here.
    this.applyTheme();
    const sizes = new ResizeObserver(() => this.resize());
    sizes.observe(host);
    const theme = new MutationObserver(() => this.applyTheme());
    theme.observe(document.documentElement, { attributes: true, attributeFilter: ['data-space'] });
    this.stop = dispose(() => sizes.disconnect(), () => theme.disconnect(), this.navigate());
    this.resize();
  }

  dispose(): void {
    // The waiting frame and timer go first, so that neither draws with a renderer that is gone.
    cancelAnimationFrame(this.frame);
    clearTimeout(this.later);
    this.stereoPass?.dispose();
    this.stop();
    for (const def of this.drawn) forget(def);
    for (const chunk of Object.values(this.chunks).flat()) dropChunk(chunk);
    this.renderer.dispose();
    this.renderer.forceContextLoss();
    this.canvas.remove();
    this.marks.remove();
  }

  applyTheme(): void {
    this.colours = readColours();
    this.materials = makeMaterials(this.colours);
    this.scene3.background = new Color(this.colours.bg);
    this.floor.material.opacity = this.colours.dark ? 0.6 : 0.2;
    // light edges show on white faces, too, where these are dimmed
    const dim = this.colours.dark ? 0.6 : 1;
    [this.sky.intensity, this.sun.intensity] = [1.9 * dim, 1.4 * dim];
    this.ground.clear();
    const { red, green, blue } = this.colours;
    ([[red, [1, 0, 0]], [green, [0, 1, 0]], [blue, [0, 0, 1]]] as const).forEach(([color, way]) => {
      for (const side of [1, -1]) {
        const end = scale(way, side * AXIS);
        // in pieces, as a line that runs through the eye is cut where it begins
        const points = [0, 0.002, 0.01, 0.05, 0.2, 1].map((k) => scale(end, k));
        // Joins each point to the one before it: `i` counts from 0 in the sliced list, so
        // points[i] is the predecessor of p. With 500 m the pieces run 0 to 1, 1 to 5, 5 to 25, 25
        // to 100 and 100 to 500 m.
        const geometry = new LineSegmentsGeometry().setPositions(points.slice(1).flatMap((p, i) => [...points[i], ...p]));
        this.ground.add(new LineSegments2(geometry, new LineMaterial({ color, linewidth: side > 0 ? 1.4 : 1, transparent: true, opacity: side > 0 ? 0.9 : 0.3, depthWrite: false, clipping: false })));
      }
    });
    // The materials are new objects, while the model and the caps still hold the old ones. Without
    // the empty keys the caps would keep them, as `capped` knows the theme only as dark or light.
    this.built = this.capped = '';
    this.invalidate();
  }

  private resize(): void {
    const { clientWidth: w, clientHeight: h } = this.host;
    // A host that is not laid out has no size. The old one is kept until the observer reports a
    // real one.
    if (!w || !h) return;
    const ratio = Math.min(2, devicePixelRatio || 1);
    this.renderer.setPixelRatio(ratio);
    this.renderer.setSize(w, h, false);
    // The marks have as many real pixels as the renderer's canvas, up to two per CSS pixel in each
    // direction; drawMarks scales back, so that tools draw in CSS pixels.
    [this.marks.width, this.marks.height] = [Math.round(w * ratio), Math.round(h * ratio)];
    this.cam.setSize(w, h);
    // at once, or the view would blink
    this.draw();
  }

  invalidate(): void {
    // However often this is called before the next frame, one request is made, as a request's
    // number is never 0. It is set back before drawing, so that a call made while drawing gets a
    // frame of its own.
    this.frame ||= requestAnimationFrame(() => {
      this.frame = 0;
      this.draw();
    });
  }

  /// What can be pointed at, as the document stands.
  pickScene(): PickScene {
    // Building the scene walks all placements, so it is kept until the model's version changes.
    // Section and section box are read when it is made, so it also relies on the version for
    // these.
    const key = `${this.model.version}`;
    if (this.picks?.key !== key) this.picks = { key, scene: new PickScene(this.model) };
    return this.picks.scene;
  }

  // ---- a frame

  draw(): void {
    const { cam, model } = this;
    const box = model.box();
    const centre = box ? scale(add(box.min, box.max), 0.5) : ([0, 0, 0] as const);
    // The radius is measured around the camera's target, not around the model: half the box's
    // diagonal plus the way from its centre to the target. A diagonal of 10 m and a target 12 m
    // off give 5 + 12 = 17. An empty model counts as 5.
    reach(cam, Math.max(box ? distance(box.min, box.max) / 2 : 5, 1) + distance(centre, cam.target));
    const { path } = this.state;
    const key = [model.version, path.join(), this.style.mode, this.style.unseen, this.colours.dark].join('|');
    // The key is stored after building, so a build that throws is tried again in the next frame.
    if (key !== this.built) this.build();
    this.built = key;
    this.choose();
    // Keeps the dashes equally long on the screen at any zoom. Their sizes count in pixels, but
    // distances along the lines are in metres: with a pixel of 0.01 m the scale is 100, and a dash
    // of 5 covers 0.05 m.
    this.materials.edgeDashed.dashScale = 1 / cam.pixelSize();
    this.haunt();
    this.ground.visible = this.style.axes;
    this.ground.matrix.fromArray((model.axesM ?? IDENT) as number[]);
    // As the matrix isn't updated automatically, three.js has to be told that the one in the world
    // is out of date.
    this.ground.matrixWorldNeedsUpdate = true;
    const { section } = model;
    // The section plane and the six sides of the section box are treated alike from here on. Each
    // has its normal towards what is cut away.
    const cuts = [section, ...boxPlanes(model.cutBox)].filter((each) => each !== null);
    this.cap(this.style.section ? cuts : []);
    // three.js keeps what lies in front of a plane, so the normal is turned round. A cut at z = 2
    // with its normal up becomes -z + 2.000001 >= 0: z = 1 stays and z = 3 goes. The small surplus
    // keeps faces that lie exactly in the cut.
    this.renderer.clippingPlanes = this.style.section ? cuts.map(({ p, n }) => new Plane(new Vector3(...n).negate(), n[0] * p[0] + n[1] * p[1] + n[2] * p[2] + 1e-6)) : [];
    this.shade(box);
    // Comes after the cuts and shadows, which the panes share, and before the scene, which covers
    // what the panes left on the canvas.
    this.drawPanes();
    this.drawScene();
    this.drawMarks();
    this.afterFrame?.();
  }

  /// Points the renderer's camera.
  private readonly aim = ({ view, proj }: Eye): void => {
    this.eye.matrixWorldInverse.fromArray(view);
    // The renderer needs both directions, and its own update of the camera is switched off, so
    // each inverse is made here.
    this.eye.matrixWorld.copy(this.eye.matrixWorldInverse).invert();
    this.eye.projectionMatrix.fromArray(proj);
    this.eye.projectionMatrixInverse.copy(this.eye.projectionMatrix).invert();
  };

  private drawScene(): void {
    const { cam, scene3, eye, stereo } = this;
    // a parallel view has no eyes
    if (this.style.stereo && cam.persp) {
      // The window follows the camera: at 6 m from the target and a depth of 1 it stands 6 m away,
      // and with a strength of 1 the eyes are 6 / 30 = 0.2 m apart. Zooming in brings them
      // together in proportion, so the impression of depth holds at any scale.
      const focus = cam.distance * (stereo.depth > 0 ? stereo.depth : 1);
      const pair = stereoEyes(cam, { eye: (focus / 30) * stereo.strength, focus });
      return (this.stereoPass ??= new StereoPass(this.renderer)).render(scene3, eye, pair, stereo.tone, this.aim);
    }
    this.aim({ view: cam.view(), proj: cam.proj() });
    this.renderer.render(scene3, eye);
  }

  // ---- panes

  /// Brings the panes up to date, as often as eyes can use it while something is dragged.
  private drawPanes(): void {
    if (!this.panes.length) return;
    const { gen, capped, floor, model, state, style } = this;
    // What all panes depend on. Hover is missing on purpose, as it is taken off before they are
    // drawn; otherwise each movement of the pointer would redraw them.
    const scene = [gen, capped, signature(state.sel), style.axes, floor.visible, JSON.stringify([model.sun, model.axesM])].join('|');
    const keyOf = ({ g: { canvas }, mode, camera }: Pane) => [scene, mode, canvas.width, canvas.height, JSON.stringify(camera())].join('|');
    const due = this.panes.filter((pane) => pane.g.canvas.width > 1 && pane.g.canvas.height > 1 && pane.shown !== keyOf(pane));
    if (!due.length) return;
    // If the last round was 30 ms ago, 50 ms are left to wait. One timer then asks for a frame, so
    // the last state of a drag reaches the panes even when nothing else is drawn afterwards.
    const wait = this.panesAt + PANES_EVERY - performance.now();
    if (wait > 0) {
      this.later ||= setTimeout(() => {
        this.later = 0;
        this.invalidate();
      }, wait) as unknown as number;
      return;
    }
    this.panesAt = performance.now();
    for (const pane of due) pane.shown = keyOf(pane);
    // The lit items are part of the 3D scene, so they have to be taken out for the panes and put
    // back before the view itself is drawn.
    const before = this.overlay;
    if (before?.hover) {
      this.overlay = null;
      this.choose();
    }
    for (const { g, camera, mode } of due) this.renderPaneTo(camera(), g, mode);
    if (before?.hover) {
      this.overlay = before;
      this.choose();
    }
  }

  /// Draws the model from another camera, without marks. The view itself has to be drawn after it.
  renderPaneTo(json: SavedCamera, g: CanvasRenderingContext2D, mode: Mode = this.style.mode): void {
    const { canvas, other, renderer, world } = this;
    const [w, h] = [g.canvas.width, g.canvas.height];
    // A pane larger than the canvas is rendered smaller and stretched: for 1600 × 800 on a canvas
    // of 800 × 800, k is 0.5 and the picture is made at 800 × 400. The camera still gets the
    // pane's full size, so the proportions hold.
    const k = Math.min(1, canvas.width / w, canvas.height / h);
    const [pw, ph] = [Math.max(1, Math.floor(w * k)), Math.max(1, Math.floor(h * k))];
    other.set(json);
    other.setSize(w, h);
    // The view's radius plus the way between the two targets is enough to reach the whole model
    // from the other target, too.
    reach(other, this.cam.sceneRadius + distance(this.cam.target, other.target));
    const root = this.styledRoot(mode);
    const ratio = renderer.getPixelRatio();
    if (root !== world) this.scene3.add(root);
    world.visible = root === world;
    // The viewport counts from the bottom and in CSS pixels, drawImage from the top and in real
    // ones. For ph = 400 on a canvas 1000 high with ratio 2, it starts at 300, which is 600 real
    // pixels up, so the picture fills the top 400 rows.
    renderer.setViewport(0, (canvas.height - ph) / ratio, pw / ratio, ph / ratio);
    try {
      this.aim({ view: other.view(), proj: other.proj() });
      renderer.render(this.scene3, this.eye);
      // Has to follow in the same turn as the rendering: WebGL may empty its canvas once the
      // browser has shown it.
      g.drawImage(canvas, 0, 0, pw, ph, 0, 0, w, h);
    } finally {
      // Also after an error, or the view would go on with a foreign model, its own hidden, or in a
      // corner of the canvas.
      if (root !== world) this.scene3.remove(root);
      world.visible = true;
      renderer.setViewport(0, 0, canvas.width / ratio, canvas.height / ratio);
    }
  }

  /// The model in another style, made anew when the model was.
  private styledRoot(mode: Mode): Group {
    if (mode === this.style.mode) return this.world;
    const kept = this.styles.get(mode);
    if (kept?.gen === this.gen) return kept.root;
    // build writes to this.world in the mode of this.style, so both are exchanged while it runs.
    // It also raises `gen`, which is set back: the view's own group did not change, and groups
    // kept for further modes would otherwise count as stale.
    const [{ world, gen }, own] = [this, this.style.mode];
    const root = new Group();
    try {
      [this.world, this.style.mode] = [root, mode];
      this.build();
    } finally {
      [this.world, this.style.mode, this.gen] = [world, own, gen];
    }
    this.styles.set(mode, { root, gen });
    return root;
  }

  /// Fills what the cuts go through, anew when they or the model changed.
  private cap(cuts: readonly Section[]): void {
    const { model, materials, style } = this;
    // Without cuts the key is empty, as it is at the start, so a view without sections returns
    // here at once.
    const key = cuts.length ? [model.version, JSON.stringify(cuts), style.mode, this.colours.dark].join('|') : '';
    if (key === this.capped) return;
    this.capped = key;
    for (const each of this.caps.children) (each as Mesh).geometry.dispose();
    this.caps.clear();
    const box = model.box();
    if (!cuts.length || !box) return;
    // A tolerance that grows with the model: 0.0003 for a diagonal of 10 m, and at least 0.00001.
    const hair = Math.max(1e-5, distance(box.min, box.max) * 3e-5);
    // Collects by style over all placements and cuts, so that there is one mesh and one set of
    // lines per style, however many things are cut. Null stands for those without a style, which
    // get the theme's materials.
    const looks = new Map<SectionStyle | null, { fill: number[]; lines: number[] }>();
    model.walkShown((def, m, path) => {
      for (const cut of cuts) {
        const found = capOf({ def, m }, cut, hair);
        if (!found.lines.length) continue;
        const look = styleAt(model, path);
        const all = looks.get(look) ?? { fill: [], lines: [] };
        looks.set(look, all);
        // One by one, as spreading a very long list into the arguments of push can exceed the
        // engine's limit.
        for (const value of found.fill) all.fill.push(value);
        for (const value of found.lines) all.lines.push(value);
      }
    });
    for (const [look, { fill, lines }] of looks) {
      const { cap, capEdge } = look ? capMaterials(look.fill, look.outline, look.weight) : materials;
      const geometry = new BufferGeometry();
      geometry.setAttribute('position', new Float32BufferAttribute(fill, 3));
      if (fill.length && style.mode !== 'wire') this.caps.add(new Mesh(geometry, cap));
      this.caps.add(new LineSegments2(new LineSegmentsGeometry().setPositions(lines), capEdge));
    }
    for (const each of this.caps.children) each.frustumCulled = false;
  }

  /// The sun's shadows on the model and on the ground below it.
  private shade(box: { min: Vec3; max: Vec3 } | null): void {
    const wanted = this.style.shadows && this.style.mode === 'shaded' && !!box;
    // Null means that the sun is down. The plain direction is taken when no shadows are wanted or
    // no sun is set, so the light then stays on.
    const way = wanted && this.model.sun ? wayToSun(this.model.sun) : SUN;
    const on = wanted && way !== null;
    this.floor.visible = this.sun.castShadow = on;
    this.sun.visible = way !== null; // at night only the sky gives light
    if (!on) return;
    const centre = scale(add(box.min, box.max), 0.5);
    // The whole diagonal, twice what is needed around the centre, so the shadow camera takes in
    // the model from any side. The light stands at least two reaches away in the plain direction
    // (about 2.66), well within the range of 0.1 to 6.
    const reach = Math.max(0.1, distance(box.min, box.max));
    this.sun.target.position.set(...centre);
    this.sun.position.set(...add(centre, way, reach * 2));
    const { camera } = this.sun.shadow;
    Object.assign(camera, { left: -reach, right: reach, top: reach, bottom: -reach, near: reach * 0.1, far: reach * 6 });
    // three.js doesn't notice changes to the camera's fields by itself.
    camera.updateProjectionMatrix();
    // Grows with the model because a texel of the shadow map does: the same 2048 of them cover a
    // wider area.
    this.sun.shadow.normalBias = reach * 0.0015;
    // a hair below, so that faces on the ground stay whole
    this.floor.position.set(centre[0], centre[1], Math.min(0, box.min[2]) - reach * 0.0005);
    this.floor.scale.setScalar(reach * 8);
  }

  private build(): void {
    const { model, materials, colours } = this;
    const { mode } = this.style;
    // Tells the panes and their kept groups that what they show is old.
    this.gen++;
    // Only the dashed lines belong to this group alone. The other geometries are kept by
    // definition or chunk and used again, so disposing of them here would take them from others.
    for (const each of this.world.children) if (each.userData.own) (each as Mesh).geometry.dispose();
    this.world.clear();
    const now = new Set<Def>();
    const small: { active: Part[]; others: Part[] } = { active: [], others: [] };
    const show = ({ faces, edges }: { faces: BufferGeometry | null; edges: LineSegmentsGeometry | null }, active: boolean, m?: Matrix) => {
      const put = (object: Mesh | LineSegments2) => {
        object.matrixAutoUpdate = false;
        if (m) object.matrix.fromArray(m as number[]);
        object.frustumCulled = false;
        // LineSegments2 is itself a Mesh, so it has to be excluded by name, or the edges would
        // cast shadows, too.
        object.castShadow = object.receiveShadow = object instanceof Mesh && !(object instanceof LineSegments2);
        this.world.add(object);
      };
      if (faces && mode !== 'wire') {
        // What lies outside the open group is seen through, like everything in 'xray'.
        const seen = mode === 'xray' || !active;
        const front = seen ? materials.frontSeen : materials.front;
        const ids = (faces.userData.pictures ?? []) as string[];
        // Faces with a picture take over the front material's settings, so they lie as deep and
        // are as transparent as those beside them.
        const { polygonOffset, polygonOffsetFactor, polygonOffsetUnits, clipShadows, transparent, opacity, depthWrite } = front;
        const picture = (id: string) => {
          const image = mode === 'plain' ? undefined : model.images.get(id);
          return (image && this.pictures.material(image, String(seen), { polygonOffset, polygonOffsetFactor, polygonOffsetUnits, clipShadows, transparent, opacity, depthWrite })) ?? front;
        };
        // Slot 0 is for faces without a picture, and the picture at place i of the list has slot i
        // + 1. The order has to agree with the groups in the geometry. A picture that is missing
        // or not yet decoded falls back to the front material but keeps its slot.
        put(new Mesh(faces, ids.length ? [front, ...ids.map(picture)] : front));
        // The same geometry once more for the back sides, as these have a colour of their own.
        put(new Mesh(faces, seen ? materials.backSeen : materials.back));
      }
      if (edges) put(new LineSegments2(edges, active ? materials.edge : materials.edgeFaint));
    };
    model.walkShown((def, m, path, color) => {
      now.add(def);
      // With nothing open the path is empty, and every placement lies within it.
      const active = isWithin(path, this.state.path);
      if (this.style.unseen && isSamePath(path, this.state.path)) this.dash(def, m);
      const plain = mode === 'plain' ? colours.front : (color ?? colours.front);
      // Small definitions are gathered and drawn together in chunks, which saves draw calls. Their
      // matrix goes into the chunk, so show gets none for it.
      if (isSmall(def)) small[active ? 'active' : 'others'].push({ def, rev: def.rev, m, plain });
      else show(drawnOf(def, plain), active, m);
    });
    for (const kind of ['active', 'others'] as const) {
      // The chunks of the last build are handed in again, so those that still hold can be used
      // further.
      this.chunks[kind] = chunksOf(small[kind], this.chunks[kind]);
      for (const chunk of this.chunks[kind]) show(chunk, kind === 'active');
    }
    // Only after the walk is it known which definitions no longer appear anywhere.
    for (const def of this.drawn) if (!now.has(def)) forget(def);
    this.drawn = now;
    this.pictures.keepOnly(model.images.values());
    this.light3();
  }

  /// The lamps that are lit, as many as a picture can take, and the beams of spots.
  private light3(): void {
    // The group holds lamps, their targets and beams; only the beams have a geometry.
    for (const each of this.lamps.children) (each as Mesh).geometry?.dispose();
    this.lamps.clear();
    const { beams, lights } = this.model;
    const lit = this.style.mode === 'shaded' ? [...lights.values()].filter(({ on }) => on).slice(0, MOST_LAMPS) : [];
    for (const { kind, p, dir, color, lumens, angle } of lit) {
      // A point lamp spreads its light over the full sphere: 800 lumens make 800 / 12.57 = 63.7
      // candela, and 3.18 after the exposure. Spots and areas count double.
      const candela = (lumens / (4 * Math.PI)) * EXPOSURE * (kind === 'point' ? 1 : 2);
      if (kind === 'point') {
        const light = new PointLight(color, candela);
        light.position.set(...p);
        this.lamps.add(light);
        continue;
      }
      // The angle is the full opening in degrees, but three.js wants half of it in radians: 60
      // becomes 60 × π / 360, which is 30 degrees. An area lamp opens to about 82 degrees to each
      // side and fades all the way from its middle.
      const light = new SpotLight(color, candela, 0, kind === 'area' ? Math.PI / 2.2 : (angle * Math.PI) / 360, kind === 'area' ? 1 : 0.35);
      light.position.set(...p);
      light.target.position.set(...add(p, dir));
      // The target has to be in the scene, too, or its place in the world would not be updated and
      // the spot would point to the origin.
      this.lamps.add(light, light.target);
    }
    for (const light of beams ? lit : []) {
      // The ray begins 1 mm in front of the lamp, so that a surface the lamp sits on doesn't end
      // the beam. The millimetre is added again to the length; without a hit, null is handed on.
      const hit = this.pickScene().hit({ o: add(light.p, light.dir, 1e-3), d: light.dir });
      const cone = beamCone(light, hit && hit.t + 1e-3, beams!.cap);
      if (!cone) continue;
      const mesh = new Mesh(new ConeGeometry(cone.radius, cone.length, 40, 1, true), new MeshBasicMaterial({ color: cone.color, transparent: true, opacity: Math.min(0.16, 0.08 / cone.half), side: DoubleSide, depthWrite: false }));
      // the cone's tip stands up, half its length from its middle
      mesh.position.set(...add(cone.apex, cone.axis, cone.length / 2));
      // The geometry's tip points along y and has to face back to the lamp, against the beam's
      // axis.
      mesh.quaternion.setFromUnitVectors(new Vector3(0, 1, 0), new Vector3(...cone.axis).negate());
      this.lamps.add(mesh);
    }
  }

  private dash(def: Def, m: Matrix): void {
    // The points are put into the world here, so the object needs no matrix.
    const lines = [...def.edges.values()].flatMap(({ a, b, soft, hidden }) => (soft || hidden ? [...apply(m, def.verts.get(a)!), ...apply(m, def.verts.get(b)!)] : []));
    if (!lines.length) return;
    // Without distances along the lines there would be no dashes.
    const object = new LineSegments2(new LineSegmentsGeometry().setPositions(lines), this.materials.edgeDashed).computeLineDistances();
    object.frustumCulled = false;
    object.userData.own = true; // and no other definition's
    this.world.add(object);
  }

  /// Selection and what the pointer lights.
  private choose(): void {
    for (const each of this.chosen.children) (each as Mesh).geometry.dispose();
    this.chosen.clear();
    // under a brush the shape itself is what counts
    const sel = SHAPING.has(this.canvas.dataset.tool ?? '') ? [] : this.state.sel;
    // The selection and the hover go through the same method and differ by their materials.
    this.light(sel, this.materials.selFace, this.materials.selEdge);
    // What is selected already isn't lit a second time, as the two transparent colours would add
    // up.
    const hover = this.overlay?.hover?.filter((item) => !sel.some((other) => other.t === item.t && other.id === item.id));
    if (hover?.length) this.light(hover, this.materials.hotFace, this.materials.hotEdge);
  }

  /// The lines of what follows the pointer and is too heavy to be drawn whole.
  private haunt(): void {
    // Nothing is disposed of here: the edges come from drawnOf, as those of the model do, and are
    // still in use.
    this.ghost.clear();
    const ghost = this.overlay?.ghost;
    if (!ghost) return;
    this.model.walk((def, m) => {
      const { edges } = drawnOf(def, this.colours.front);
      if (!edges) return;
      const lines = new LineSegments2(edges, this.materials.edge);
      lines.matrixAutoUpdate = lines.frustumCulled = false;
      lines.matrix.fromArray(m as number[]);
      this.ghost.add(lines);
    }, ghost.def, ghost.m);
  }

  private light(items: readonly Item[], face: MeshBasicMaterial, edge: LineMaterial): void {
    // The items are numbers within the open group's definition, so they mean nothing when its path
    // no longer leads anywhere.
    const open = this.model.context(this.state.path);
    if (!open || !items.length) return;
    const { def, m } = open;
    const [tris, lines]: [number[], number[]] = [[], []];
    const segment = (a: Vec3, b: Vec3) => lines.push(...a, ...b);
    const of = (kind: Item['t']) => new Set(items.filter((item) => item.t === kind).map(({ id }) => id));
    const [faces, edges] = [of('f'), of('e')];
    // Goes through the triangles once for all the faces, and takes them from the shape that
    // picking uses, so what lights up is what can be hit.
    if (faces.size) for (const each of shapeOf(def).tris) if (faces.has(each.face)) for (const p of each.points) tris.push(...apply(m, p));
    for (const id of edges) {
      // An edge that was deleted while still selected is passed over.
      const each = def.edges.get(id);
      if (each) segment(apply(m, def.verts.get(each.a)!), apply(m, def.verts.get(each.b)!));
    }
    for (const id of of('i')) {
      const inst = def.insts.get(id);
      const own = inst && this.model.def(inst.def);
      if (!own) continue;
      // The placement's own matrix acts first, then that of the open group.
      const at = mmul(m, inst.m);
      this.model.walk((each, world) => {
        for (const { a, b, soft, hidden } of each.edges.values()) if (!soft && !hidden) segment(apply(world, each.verts.get(a)!), apply(world, each.verts.get(b)!));
      }, own, at);
      // The box is taken in the component's own axes and then placed, so it turns with the
      // component.
      boxLines(this.model.bbox(own), at).forEach(([a, b]) => segment(a, b));
    }
    if (tris.length) {
      const geometry = new BufferGeometry();
      geometry.setAttribute('position', new Float32BufferAttribute(tris, 3));
      this.chosen.add(new Mesh(geometry, face));
    }
    if (lines.length) this.chosen.add(new LineSegments2(new LineSegmentsGeometry().setPositions(lines), edge));
    for (const each of this.chosen.children) each.frustumCulled = false;
  }

  private drawMarks(g: CanvasRenderingContext2D = this.marks.getContext('2d')!, ratio = this.marks.width / this.cam.w): void {
    const own = g.canvas === this.marks; // a picture shows neither the selection nor the pointer
    g.setTransform(ratio, 0, 0, ratio, 0, 0);
    // Another canvas isn't cleared, so the marks are added to what it holds.
    if (own) g.clearRect(0, 0, this.cam.w, this.cam.h);
    drawOverlay(g, { cam: this.cam, model: this.model, colours: this.colours, overlay: own ? this.overlay : null, units: this.state.units, sel: own ? this.state.sel : [], section: this.style.section });
  }

  /// The sizes in which the view can be drawn, as scales of the present one.
  pictureSizes(): { scale: number; width: number; height: number }[] {
    const { w, h } = this.cam;
    const sizes = [1, 2, 4].map((scale) => {
      const ratio = pictureRatio(this.renderer.getPixelRatio(), scale, w, h);
      return { scale, width: Math.floor(w * ratio), height: Math.floor(h * ratio) };
    });
    // The ratio may have been limited, so a larger scale that brings no wider picture is left out,
    // as is one beyond the largest texture. The index still fits `sizes`, as filter hands over
    // places in the whole list.
    return sizes.filter(({ width, height }, i) => (!i || width > sizes[i - 1].width) && Math.max(width, height) <= this.renderer.capabilities.maxTextureSize);
  }

  /// A picture of the view with its marks, but without what is selected.
  async picture(type = 'image/png', scale = 1, quality?: number): Promise<Blob> {
    // The first rendering is without the selection, each later one with it. The flag is set on the
    // group, so it holds although draw fills that group anew.
    let taken = false;
    const render = () => {
      this.chosen.visible = taken;
      taken = true;
      this.draw();
    };
    return viewImage({ renderer: this.renderer, render, scale, type, quality, drawOverlay: (g, ratio) => this.drawMarks(g, ratio) });
  }

  // ---- the camera

  view(): ViewRecord {
    // The camera's z axis points from the target back to the eye, so the view's direction is its
    // opposite.
    const { y, z } = this.cam.axes();
    return { dir: scale(z, -1), up: y };
  }

  private look({ dir, up }: ViewRecord): void {
    const { cam } = this;
    const away = cam.distance;
    // Moves the eye around the target and keeps their distance, so turning doesn't zoom.
    cam.eye = sub(cam.target, scale(dir, away));
    // Looking straight up or down, z can't tell which way is up in the picture, so it has to be
    // given. That holds within about 2.6 degrees of the vertical; elsewhere undefined leaves it to
    // the camera.
    cam.up = Math.abs(dir[2]) > 0.999 ? up : undefined;
    this.invalidate();
  }

  /// Turns to a view, smoothly where people want that, about the middle of the model.
  turnTo(view: ViewRecord, animate = true): void {
    // Stops a turn that is still running, as both would move the camera.
    this.turning?.();
    const box = this.model.box();
    const { cam } = this;
    if (animate && box) {
      const centre = scale(add(box.min, box.max), 0.5);
      const { z } = cam.axes();
      // the model stays as large as it is
      const depth = Math.max(length(sub(box.max, box.min)) * 0.6, (cam.eye[0] - centre[0]) * z[0] + (cam.eye[1] - centre[1]) * z[1] + (cam.eye[2] - centre[2]) * z[2]);
      // The target moves to the middle of the model, and the eye goes in front of it at the depth
      // it had along its line of sight. An eye 20 m before the centre stays at 20; one only 3 m
      // before a model with a diagonal of 10 goes back to 6, so that it doesn't turn inside it.
      [cam.target, cam.eye] = [centre, add(centre, z, depth)];
    }
    this.turning = animateView(this.view(), view, (each) => this.look(each), { ms: animate && !reducedMotion() ? 420 : 0 });
  }

  fit(direction?: Vec3): void {
    this.turning?.();
    this.cam.up = undefined;
    this.cam.fit(this.model.box(), direction);
    this.invalidate();
  }

  /// Whether any of some points lies within the picture.
  shows(points: readonly Vec3[]): boolean {
    const vp = this.cam.viewProj();
    return points.some((p) => {
      // A point that can't be projected counts as outside, as -1 fails the test below.
      const [x, y] = this.cam.project(p, vp) ?? [-1, -1];
      return x >= 0 && y >= 0 && x <= this.cam.w && y <= this.cam.h;
    });
  }

  private pivotAt(x: number, y: number): Vec3 | null {
    return this.pickScene().hit(this.cam.ray(x, y))?.p ?? null;
  }

  private moved(): void {
    const { cam } = this;
    // Once a drag has tilted the view away from the vertical, the given up is dropped and z is up
    // again. The limit is the same as in look.
    if (cam.up && Math.abs(cam.axes().z[2]) < 0.999) cam.up = undefined;
    this.invalidate();
  }

  /// Middle and right button: turn, with Shift slide, with Ctrl zoom.
  private navigate(): Dispose {
    const { cam, canvas } = this;
    let drag: { x: number; y: number; x0: number; y0: number; pivot: Vec3 | null; moved: boolean } | null = null;
    const at = (event: MouseEvent) => {
      const box = canvas.getBoundingClientRect();
      return { x: event.clientX - box.left, y: event.clientY - box.top };
    };
    const stop = new AbortController();
    // The signal removes all listeners at once. They are not passive, as the browser would ignore
    // preventDefault on the wheel and scroll the page.
    const on = <K extends keyof HTMLElementEventMap>(name: K, run: (event: HTMLElementEventMap[K]) => void) => canvas.addEventListener(name, run, { signal: stop.signal, passive: false });
    on('pointerdown', (event) => {
      if (event.button === 0 || drag) return;
      event.preventDefault();
      this.turning?.();
      canvas.setPointerCapture(event.pointerId);
      const { x, y } = at(event);
      // The point under the pointer is looked up once per drag, so the movement keeps to the same
      // one even when the pointer leaves it.
      drag = { x, y, x0: x, y0: y, pivot: this.pivotAt(x, y), moved: false };
    });
    on('pointermove', (event) => {
      if (!drag) return;
      const { x, y } = at(event);
      // Less than 3 pixels counts as a click. The start isn't moved along meanwhile, so the first
      // real step contains the whole way.
      if (!drag.moved && Math.hypot(x - drag.x0, y - drag.y0) < 3) return;
      const [dx, dy] = [x - drag.x, y - drag.y];
      if (event.shiftKey) cam.pan(dx, dy, drag.pivot);
      else if (event.ctrlKey) cam.zoomAt(Math.exp(0.01 * dy), drag.x0, drag.y0, drag.pivot);
      else cam.orbit(dx, dy, drag.pivot);
      Object.assign(drag, { x, y, moved: true });
      this.moved();
    });
    const end = (event: PointerEvent) => {
      // Left on the canvas after the button is up, so that a handler that runs later can tell a
      // drag from a click.
      if (drag && event.button !== 0) canvas.dataset.dragged = drag.moved ? 'yes' : '';
      if (event.button !== 0) drag = null;
    };
    on('pointerup', end);
    on('pointercancel', end);
    on('wheel', (event) => {
      event.preventDefault();
      this.turning?.();
      const { x, y } = at(event);
      const pivot = this.pivotAt(x, y);
      if (!wheelAlwaysZoom() && this.pad.isSwipe(event)) cam.pan(-event.deltaX, -event.deltaY, pivot);
      else {
        // Brings the units together: 100 pixels, 3 lines, or 25 with Ctrl make one notch. A delta
        // of 120 pixels is 1.2 notches; one of 900 would be 9 and is held to 4, so that a single
        // event can't throw the camera far off.
        const notches = event.ctrlKey ? event.deltaY / 25 : event.deltaMode ? event.deltaY / 3 : event.deltaY / 100;
        cam.zoomAt(wheelFactor() ** Math.max(-4, Math.min(4, notches)), x, y, pivot);
      }
      this.moved();
    });
    return () => stop.abort();
  }
}

/// Lets a camera see the model, and the axes also where they run before it.
function reach(cam: Camera, radius: number): void {
  cam.clip(radius);
  // At 20 m from the target, what is 2 m before the eye is still drawn, even if the model's radius
  // alone would allow a farther limit.
  cam.near = Math.min(cam.near, cam.distance / 10);
}

function boxPlanes(box: SectionBox | null): Section[] {
  if (!box) return [];
  const frame = boxFrame(box);
  // Two opposite corners are enough: each lies on three of the six sides. Those through the
  // largest corner look along the axes, those through the smallest against them, so all normals
  // point out of the box.
  const [p, q] = [apply(frame, box.max), apply(frame, box.min)];
  return ([[1, 0, 0], [0, 1, 0], [0, 0, 1]] as const).map((axis) => applyDir(frame, axis)).flatMap((n) => [{ p, n }, { p: q, n: scale(n, -1) }]);
}

/**
 * The outline lies in the plane of the fill, so it is drawn nearer by the offset; otherwise the
 * two would flicker.
 */
const capMaterials = (fill: string, outline: string, linewidth: number) => ({
  cap: new MeshBasicMaterial({ color: fill, side: DoubleSide }),
  capEdge: new LineMaterial({ color: outline, linewidth, polygonOffset: true, polygonOffsetFactor: -4, polygonOffsetUnits: -4 }),
});

function makeMaterials(c: Colours) {
  // faces a hair behind, so that the edges on them show whole
  const behind = { polygonOffset: true, polygonOffsetFactor: 1, polygonOffsetUnits: 1, clipShadows: true };
  // As they don't write their depth, transparent faces don't hide what is drawn after them.
  const seen = { transparent: true, opacity: 0.35, depthWrite: false };
  // Marks on faces have to win against the faces themselves, which are pushed back by 1. These
  // come forward by 1, and the lines below by 4, so they stay above both.
  const before = { polygonOffset: true, polygonOffsetFactor: -1, polygonOffsetUnits: -1 };
  const nearer = { polygonOffset: true, polygonOffsetFactor: -4, polygonOffsetUnits: -4 };
  return {
    front: new MeshLambertMaterial({ vertexColors: true, side: FrontSide, ...behind }),
    back: new MeshLambertMaterial({ color: c.back, side: BackSide, ...behind }),
    frontSeen: new MeshLambertMaterial({ vertexColors: true, side: FrontSide, ...behind, ...seen }),
    backSeen: new MeshLambertMaterial({ color: c.back, side: BackSide, ...behind, ...seen }),
    ...capMaterials(c.cap, c.ink, 2.4),
    edge: new LineMaterial({ color: c.ink, linewidth: 1.2 }),
    edgeDashed: new LineMaterial({ color: c.ink2, linewidth: 1, dashed: true, dashSize: 5, gapSize: 4, ...nearer }),
    edgeFaint: new LineMaterial({ color: c.ink2, linewidth: 1, transparent: true, opacity: 0.4 }),
    selFace: new MeshBasicMaterial({ color: c.sel, side: DoubleSide, transparent: true, opacity: 0.35, depthWrite: false, ...before }),
    selEdge: new LineMaterial({ color: c.sel, linewidth: 2.6, ...nearer }),
    hotFace: new MeshBasicMaterial({ color: c.sel, side: DoubleSide, transparent: true, opacity: 0.14, depthWrite: false, ...before }),
    hotEdge: new LineMaterial({ color: c.sel, linewidth: 2, transparent: true, opacity: 0.6, ...nearer }),
  };
}
