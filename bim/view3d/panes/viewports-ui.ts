/// Four viewports: the live 3D view in one pane, and beside it three still pictures of the same scene from
/// the standard sides. Pressing a picture makes its pane the live one. The pictures follow the live view's
/// frames, but no faster than they can be afforded.

import { PerspectiveCamera, SRGBColorSpace, Vector3, WebGLRenderTarget } from 'three';
import type { Translate } from '../../../base/texts';
import { h } from '../../../shell/look/h';
import type { Stage, StandardView } from '../stage';
import { targetPicture } from '../target-picture';
import './viewports.css';

const PANES: StandardView[] = ['top', 'iso', 'front', 'right'];
const HOME = 1; // the pane that starts with the view's own camera
const EVERY = 250; // ms between two paintings of the other panes
const LOOK = 500; // ms between two looks whether the 3D view is on the page

interface CameraState {
  position: Vector3;
  target: Vector3;
}

interface Pane {
  i: number;
  box: HTMLElement;
  canvas: HTMLCanvasElement;
  context: CanvasRenderingContext2D | null;
}

export class FourViewports {
  wanted: 'four' | 'single' = 'single';
  shown = false;
  view: Stage | null = null;
  active = HOME;
  onBegin?: (view: Stage) => void;
  onEnd?: (view: Stage) => void;

  private home: CameraState | null = null;
  private saved: CameraState[] = [];
  private panes: Pane[] = [];
  private frame: HTMLElement | null = null;
  private rt: WebGLRenderTarget | null = null;
  private last = 0;
  private trail: ReturnType<typeof setTimeout> | undefined;
  private poll: ReturnType<typeof setInterval> | undefined;
  private readonly painted = () => this.drawOthers();

  /// `stage` is the element of the 3D view, `viewer` gives the view once there is one.
  constructor(
    private readonly stage: HTMLElement,
    private readonly viewer: () => Stage | null,
    private readonly t: Translate,
  ) {}

  set(mode: string): void {
    clearInterval(this.poll);
    this.wanted = mode === 'four' ? 'four' : 'single';
    if (this.wanted === 'single') return this.end();
    this.poll = setInterval(() => this.check(), LOOK);
    this.check();
  }

  private check(): void {
    const view = this.viewer();
    const visible = !!view && this.stage.offsetWidth > 0 && this.stage.offsetHeight > 0;
    if (visible && !this.shown) this.begin(view);
    else if (!visible && this.shown) this.end();
  }

  begin(view: Stage): void {
    this.view = view;
    this.home = stateOf(view);
    this.saved = PANES.map((name, i) => (i === HOME ? this.home! : view.fitted(name, view.camera.aspect)));
    this.active = HOME;
    this.shown = true;
    this.panes = PANES.map((name, i) => {
      const canvas = h('canvas');
      const label = this.t(`view3d.${name}`);
      const button = h('button', { type: 'button', 'aria-label': this.t('ui.vp.activate', { view: label }), onclick: () => this.activate(i) }, canvas);
      return { i, box: h('div', { class: 'viewport' }, button, h('span', null, label)), canvas, context: canvas.getContext('2d') };
    });
    this.frame = h('div', { class: 'viewports' }, ...this.panes.map((pane) => pane.box));
    this.stage.append(this.frame);
    this.stage.classList.add('four-viewports');
    this.onBegin?.(view);
    view.afterFrame.add(this.painted);
    this.show();
    setTimeout(() => this.drawOthers(true));
  }

  activate(i: number): void {
    const { view } = this;
    if (!view || !this.shown || i === this.active) return;
    this.saved[this.active] = stateOf(view);
    this.active = i;
    apply(view, this.saved[i]);
    this.show();
    this.drawOthers(true);
  }

  private show(): void {
    for (const { i, box } of this.panes) box.classList.toggle('active', i === this.active);
    this.place(this.panes[this.active].box);
  }

  /// Puts the live view into an element, with the cube and the axes that belong to it.
  private place(host: HTMLElement): void {
    this.view?.moveTo(host);
    host.append(...this.stage.querySelectorAll('.view-cube, .view-cube-home, .axis-icon'));
  }

  /// Ends them. `restore` gives the view the camera it had at the start; whoever sets a camera passes false.
  end(restore = true): void {
    const { view } = this;
    if (!this.shown || !view) return;
    this.shown = false;
    clearTimeout(this.trail);
    this.trail = undefined;
    view.afterFrame.delete(this.painted);
    this.onEnd?.(view);
    if (restore && this.active !== HOME && this.home) apply(view, this.home);
    this.active = HOME;
    this.place(this.stage);
    this.frame?.remove();
    this.stage.classList.remove('four-viewports');
    this.rt?.dispose();
    this.rt = null;
    this.view = null;
  }

  drawOthers(force = false): void {
    if (!this.shown) return;
    const passed = performance.now() - this.last;
    if (!force && passed < EVERY) {
      this.trail ??= setTimeout(() => {
        this.trail = undefined;
        this.drawOthers(true);
      }, EVERY - passed + 10);
      return;
    }
    this.last = performance.now();
    for (const pane of this.panes) {
      if (pane.i === this.active) continue;
      try {
        this.paint(pane);
      } catch (error) {
        console.warn(`views: ${PANES[pane.i]}: ${error instanceof Error ? error.message : String(error)}`);
      }
    }
  }

  paint({ i, box, canvas, context }: Pane): void {
    const { view } = this;
    if (!view || !context) return;
    const width = Math.max(1, Math.round(box.clientWidth));
    const height = Math.max(1, Math.round(box.clientHeight));
    if (this.rt?.width !== width || this.rt.height !== height) {
      this.rt?.dispose();
      this.rt = new WebGLRenderTarget(width, height, { samples: 4, stencilBuffer: true, colorSpace: SRGBColorSpace });
    }
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    const camera = new PerspectiveCamera(view.camera.fov, width / height, view.camera.near, view.camera.far);
    camera.position.copy(this.saved[i].position);
    camera.lookAt(this.saved[i].target);
    view.drawFrom(camera, this.rt);
    context.putImageData(targetPicture(view.renderer, this.rt), 0, 0);
  }
}

function stateOf({ camera, controls }: Stage): CameraState {
  return { position: camera.position.clone(), target: controls.target.clone() };
}

function apply({ camera, controls }: Stage, { position, target }: CameraState): void {
  camera.position.copy(position);
  controls.target.copy(target);
  controls.update();
}
