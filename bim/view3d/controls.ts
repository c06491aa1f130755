/// Moving the camera by hand. It turns about what lies under the pointer, slides so that this point
/// stays under the pointer, and zooms towards it. The camera never rolls: it looks from `camera.position`
/// to `target`, with up on top.
///
/// Which button does what is the person's setting; one finger turns, two slide and zoom. With the keys, arrows
/// turn, with Shift they slide, and plus and minus zoom. Whoever takes a press for something else stops the event
/// in the capturing phase.

import { type Box3, EventDispatcher, type PerspectiveCamera, Vector3 } from 'three';
import { dispose, type Dispose } from '../../base/dispose';
import { PadDetector } from '../../shell/input/pad-detector';
import { action3d, type Action3d, wheelAlwaysZoom, wheelFactor } from '../../shell/input/profile';

export interface ControlsWorld {
  /// The point of the model under a page point, or null when there is none.
  pointAt(x: number, y: number): Vector3 | null;
  /// What the camera must never lose.
  box: Box3;
}

interface Events {
  start: object; // the person begins to move the camera
  change: object;
  end: object;
}

const ARROWS: Record<string, [x: number, y: number]> = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] };
const KEY_TURN = Math.PI / 36; // by one press
const KEY_SLIDE = 40; // px
const SLACK = 3; // px a press may shake before it moves anything
const STEEPEST = Math.PI / 2 - 1e-3; // looking straight down leaves no sideways
const WHEEL_REST = 180; // ms without a wheel step that end a zoom
const DRAG_ZOOM = 1.01; // by one pixel
const IN_SIGHT = 0.25; // of half the view: how far the model always reaches into it
const up = new Vector3(0, 1, 0);

export class ViewControls extends EventDispatcher<Events> {
  enabled = true;
  readonly target = new Vector3();
  /// True while the last move was a jump (a wheel step) that the eye follows better when it is eased.
  jumped = false;

  private readonly fingers = new Map<number, { x: number; y: number }>();
  private press: { x: number; y: number; act: Action3d; moved: boolean; menu?: MouseEvent } | null = null;
  private anchor = new Vector3(); // what was under the pointer when the move began
  private wheelEnd: ReturnType<typeof setTimeout> | undefined;
  private wheelAt = { x: 0, y: 0 };
  private readonly pad = new PadDetector();
  private readonly stop: Dispose;

  constructor(
    private readonly camera: PerspectiveCamera,
    private readonly element: HTMLElement,
    private readonly world: ControlsWorld,
  ) {
    super();
    const on = <K extends keyof HTMLElementEventMap>(name: K, run: (event: HTMLElementEventMap[K]) => void) => {
      element.addEventListener(name, run, { passive: false });
      return () => element.removeEventListener(name, run);
    };
    this.stop = dispose(
      on('pointerdown', (event) => this.down(event)),
      on('pointermove', (event) => this.move(event)),
      on('pointerup', (event) => this.up(event)),
      on('pointercancel', (event) => this.up(event)),
      on('wheel', (event) => this.wheel(event)),
      on('keydown', (event) => this.key(event)),
      on('contextmenu', (event) => this.menu(event)),
    );
  }

  dispose(): void {
    clearTimeout(this.wheelEnd);
    this.stop();
  }

  /// Looks at the target again, after camera or target were set.
  update(): void {
    this.camera.lookAt(this.target);
    this.camera.updateMatrixWorld();
    this.dispatchEvent({ type: 'change' });
  }

  /// Turns the view about a point by two angles: round the vertical, and up or down.
  turn(around: number, over: number, pivot: Vector3): void {
    const away = this.camera.position.clone().sub(this.target);
    const steepness = Math.asin(Math.min(1, Math.max(-1, away.y / (away.length() || 1))));
    const lift = Math.min(STEEPEST, Math.max(-STEEPEST, steepness + over)) - steepness;
    const side = new Vector3(1, 0, 0).applyQuaternion(this.camera.quaternion);
    this.carry(() => {
      for (const point of [this.camera.position, this.target]) {
        point.sub(pivot).applyAxisAngle(side, -lift).applyAxisAngle(up, around).add(pivot);
      }
    });
  }

  /// Brings the camera nearer to a point by a factor, or away from it when the factor is above 1. Near a
  /// surface it goes on through it instead of creeping.
  zoom(factor: number, to: Vector3): void {
    const { position } = this.camera;
    const size = this.size();
    const way = to.clone().sub(position);
    const far = way.length() || 1;
    const step = factor < 1 ? Math.max(far * (1 - factor), size * 0.003) : far * (1 - factor);
    const deep = Math.max(position.distanceTo(this.target) * factor, size * 0.005);
    this.carry(() => {
      position.addScaledVector(way, step / far);
      this.target.copy(position).addScaledVector(this.ahead(), deep);
      this.hold();
    });
  }

  /// Moves the camera and keeps the model in sight: a move that would leave all of it behind is not made.
  private carry(move: () => void): void {
    const { position } = this.camera;
    const before = [position.clone(), this.target.clone()];
    move();
    if (!this.keepInSight()) {
      position.copy(before[0]);
      this.target.copy(before[1]);
    }
    this.update();
  }

  /// Slides the view until the part of the model's box that lies nearest to its middle is well inside it. False when the
  /// box lies behind the camera.
  private keepInSight(): boolean {
    const { camera, target, world: { box } } = this;
    if (box.isEmpty() || box.containsPoint(camera.position)) return true;
    camera.lookAt(target);
    const ahead = this.ahead();
    const least = this.size() * 1e-3;
    const half = Math.tan((camera.fov * Math.PI) / 360) * (1 - IN_SIGHT);
    for (let turn = 0; turn < 4; turn++) {
      // from the line of sight to the box and back again, both come to lie where they are nearest to each other
      const nearest = box.getCenter(new Vector3());
      let depth = 0;
      for (let step = 0; step < 12; step++) {
        depth = Math.max(0, nearest.sub(camera.position).dot(ahead));
        box.clampPoint(nearest.copy(camera.position).addScaledVector(ahead, depth), nearest);
      }
      const at = nearest.sub(camera.position).applyQuaternion(camera.quaternion.clone().invert());
      if (-at.z < least) return false;
      const over = (value: number, most: number) => Math.sign(value) * Math.max(0, Math.abs(value) - most);
      const by = new Vector3(over(at.x, -at.z * half * camera.aspect), over(at.y, -at.z * half), 0);
      if (by.length() < least) return true;
      by.applyQuaternion(camera.quaternion);
      camera.position.add(by);
      target.add(by);
    }
    return true;
  }

  private down(event: PointerEvent): void {
    if (!this.enabled) return;
    this.fingers.set(event.pointerId, { x: event.clientX, y: event.clientY });
    this.element.setPointerCapture(event.pointerId);
    if (this.fingers.size > 1) return this.begin('pan', ...this.middle());
    const act = event.pointerType === 'touch' ? 'turn' : action3d(event);
    if (!act) return;
    if (event.button === 1) event.preventDefault(); // no scrolling mark
    this.press = { x: event.clientX, y: event.clientY, act, moved: false };
  }

  /// A right button that slides the model opens no menu. Some systems ask for the menu when the button goes down, others
  /// when it is lifted; here it always opens on the lift, when it is known that nothing slid.
  private menu(event: MouseEvent): void {
    const { press } = this;
    if (!press) return;
    if (press.moved) return event.preventDefault();
    if (!this.fingers.size || !(event.buttons & 2)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    press.menu = event;
  }

  private move(event: PointerEvent): void {
    const finger = this.fingers.get(event.pointerId);
    if (!finger || !this.press || !this.enabled) return;
    const spread = this.spread();
    finger.x = event.clientX;
    finger.y = event.clientY;
    const [x, y] = this.middle();
    const dx = x - this.press.x;
    const dy = y - this.press.y;
    if (!this.press.moved) {
      if (Math.hypot(dx, dy) < SLACK) return;
      this.begin(this.press.act, this.press.x, this.press.y);
    }
    const { press } = this;
    press.x = x;
    press.y = y;
    this.jumped = false;
    const height = this.element.clientHeight || 1;
    if (press.act === 'turn') {
      this.turn((-dx / height) * 1.6 * Math.PI, (dy / height) * 1.6 * Math.PI, this.anchor);
      return;
    }
    if (press.act === 'zoom') {
      this.zoom(DRAG_ZOOM ** dy, this.anchor);
      return;
    }
    if (this.fingers.size > 1 && spread > 0) this.zoom(spread / (this.spread() || spread), this.anchor);
    this.slide(dx, dy);
  }

  private up(event: PointerEvent): void {
    if (!this.fingers.delete(event.pointerId)) return;
    const { press } = this;
    if (this.fingers.size) {
      // the finger that stays goes on from where it is
      if (press) [press.x, press.y] = this.middle();
      return;
    }
    if (press?.moved) this.dispatchEvent({ type: 'end' });
    else if (press?.menu && event.type === 'pointerup') {
      this.press = null;
      const { clientX, clientY, ctrlKey, shiftKey, altKey, metaKey } = press.menu;
      this.element.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, button: 2, clientX, clientY, ctrlKey, shiftKey, altKey, metaKey }));
      return;
    }
    // where the menu is asked for after the lift, that comes next
    setTimeout(() => {
      if (this.press === press) this.press = null;
    });
  }

  private wheel(event: WheelEvent): void {
    if (!this.enabled) return;
    event.preventDefault();
    const { clientX: x, clientY: y } = event;
    const ongoing = this.wheelEnd !== undefined;
    if (!ongoing || Math.hypot(x - this.wheelAt.x, y - this.wheelAt.y) > SLACK) this.aim(x, y);
    this.wheelAt = { x, y };
    if (!ongoing) this.dispatchEvent({ type: 'start' });
    clearTimeout(this.wheelEnd);
    this.wheelEnd = setTimeout(() => {
      this.wheelEnd = undefined;
      this.dispatchEvent({ type: 'end' });
    }, WHEEL_REST);

    const lines = event.deltaMode === 1 ? 33 : event.deltaMode === 2 ? 100 : 1;
    if (this.pad.isSwipe(event) && !wheelAlwaysZoom()) {
      this.jumped = false;
      this.slide(-event.deltaX, -event.deltaY);
      return;
    }
    // a pinch arrives as a wheel with Ctrl, in much smaller steps
    const steps = Math.max(-3, Math.min(3, (event.deltaY * lines * (event.ctrlKey ? 8 : 1)) / 100));
    this.jumped = Math.abs(steps) > 0.3;
    this.zoom(wheelFactor() ** steps, this.anchor);
  }

  private key(event: KeyboardEvent): void {
    const way = ARROWS[event.key];
    const zoom = '+='.includes(event.key) ? -1 : event.key === '-' ? 1 : 0;
    if (!this.enabled || event.ctrlKey || event.metaKey || event.altKey || !(way || zoom)) return;
    event.preventDefault();
    const { left, top, width, height } = this.element.getBoundingClientRect();
    this.aim(left + width / 2, top + height / 2);
    this.dispatchEvent({ type: 'start' });
    this.jumped = true;
    if (zoom) this.zoom(wheelFactor() ** zoom, this.anchor);
    else if (event.shiftKey) this.slide(-way[0] * KEY_SLIDE, -way[1] * KEY_SLIDE);
    else this.turn(way[0] * KEY_TURN, -way[1] * KEY_TURN, this.anchor);
    this.dispatchEvent({ type: 'end' });
  }

  private begin(act: Action3d, x: number, y: number): void {
    const moving = this.press?.moved;
    this.press = { x, y, act, moved: true };
    this.aim(x, y);
    if (!moving) this.dispatchEvent({ type: 'start' });
  }

  /// Takes the point under the pointer as anchor and brings the target to its depth, so that how fast the
  /// view slides and how near it may come follow what the person looks at.
  private aim(x: number, y: number): void {
    const { position } = this.camera;
    const ahead = this.ahead();
    const found = this.world.pointAt(x, y);
    const { box } = this.world;
    if (found) this.anchor.copy(found);
    else if (this.press?.act === 'turn' && !box.isEmpty()) box.getCenter(this.anchor);
    else this.anchor.copy(this.at(x, y, position.distanceTo(this.target)));
    const depth = this.anchor.clone().sub(position).dot(ahead);
    if (depth > 0) this.target.copy(position).addScaledVector(ahead, depth);
  }

  /// Moves the view so that the anchor follows the pointer.
  private slide(dx: number, dy: number): void {
    const depth = Math.max(this.anchor.clone().sub(this.camera.position).dot(this.ahead()), this.camera.near);
    const metres = (2 * depth * Math.tan((this.camera.fov * Math.PI) / 360)) / (this.element.clientHeight || 1);
    const by = new Vector3(-dx * metres, dy * metres, 0).applyQuaternion(this.camera.quaternion);
    this.carry(() => {
      this.camera.position.add(by);
      this.target.add(by);
      this.hold();
    });
  }

  /// Keeps the model within reach: the target stays near its box, and the camera within some lengths of it.
  private hold(): void {
    const { box } = this.world;
    if (box.isEmpty()) return;
    const size = this.size();
    const near = box.clone().expandByScalar(size);
    const back = near.clampPoint(this.target, new Vector3()).sub(this.target);
    this.target.add(back);
    this.camera.position.add(back);
    const away = this.camera.position.clone().sub(this.target);
    if (away.length() > size * 8) this.camera.position.copy(this.target).add(away.setLength(size * 8));
  }

  private size(): number {
    const { box } = this.world;
    return box.isEmpty() ? 10 : Math.max(box.getSize(new Vector3()).length(), 0.5);
  }

  private ahead(): Vector3 {
    return new Vector3(0, 0, -1).applyQuaternion(this.camera.quaternion);
  }

  /// The point under a page point at a depth.
  private at(x: number, y: number, depth: number): Vector3 {
    const { left, top, width, height } = this.element.getBoundingClientRect();
    const half = Math.tan((this.camera.fov * Math.PI) / 360);
    const right = (((x - left) / (width || 1)) * 2 - 1) * half * this.camera.aspect;
    const high = (1 - ((y - top) / (height || 1)) * 2) * half;
    return new Vector3(right * depth, high * depth, -depth).applyQuaternion(this.camera.quaternion).add(this.camera.position);
  }

  private middle(): [number, number] {
    let x = 0;
    let y = 0;
    for (const finger of this.fingers.values()) {
      x += finger.x / this.fingers.size;
      y += finger.y / this.fingers.size;
    }
    return [x, y];
  }

  private spread(): number {
    const [a, b] = [...this.fingers.values()];
    return b ? Math.hypot(a.x - b.x, a.y - b.y) : 0;
  }
}
