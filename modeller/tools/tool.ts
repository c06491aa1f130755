/// What every tool of the modeller is made of. A tool gets the pointer, typed values and Escape from the controller,
/// and reaches the document, the view and the selection through its host.

import { Refusal } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import type { Camera } from '../../shell/view/camera';
import type { Def } from '../geometry/def';
import type { BrushKind } from '../geometry/sculpt';
import type { Item } from '../geometry/selection';
import { EPS, length, type Matrix, unit, type Vec3 } from '../geometry/vec';
import type { Light } from '../model/lights';
import type { Model, Step } from '../model/model';
import type { TypedValue } from '../units/typed-value';
import { formatLength } from '../units/units';
import type { Axes, Lock, Snap, SnapLine, SnapOptions } from '../view/infer';
import { isWithin, type PickScene, type Placed } from '../view/scene';

export interface Pointer {
  x: number; // px in the view
  y: number;
  time: number; // ms
  shift: boolean;
  ctrl: boolean;
  alt: boolean;
  dragging: boolean; // a button is held
  count: number; // 2 for a double click
  dragged: boolean; // on a release: the pointer moved since the press
}

/// What the view draws over the model for a tool.
export interface Overlay {
  snap?: Snap | null; // its marker and its word
  tip?: string; // beside the pointer
  note?: string; // below it
  lines?: SnapLine[];
  shapes?: { points: Vec3[]; closed?: boolean; kind?: string }[];
  rect?: { x0: number; y0: number; x1: number; y1: number; crossing: boolean };
  hover?: Item[];
  ghost?: { def: Def; m: Matrix }; // only the lines of it, somewhere in the world
  protractor?: { p: Vec3; n: Vec3; zero?: Vec3 };
}

/// The page's side of the tools.
export interface ToolHost {
  readonly model: Model;
  readonly cam: Camera;
  scene(): PickScene;
  sel: Item[];
  setSel(items: Item[]): void;
  path: number[];
  setPath(path: number[]): void;
  readonly units: string;
  readonly softDashed?: boolean; // soft and hidden edges are shown, and can be picked
  overlay(overlay: Overlay | null): void;
  vcb(label: string, value: string): void;
  tip(text: string): void;
  /// Asks for words; empty when there is no answer.
  askText(title: string, label: string, value?: string): Promise<string>;
  print(text: string, kind?: 'info' | 'bad' | 'done'): void;
  changed(cameraOnly?: boolean): void;
  toolSet(name: string): void;
}

export interface Context {
  def: Def;
  m: Matrix;
  inv: Matrix;
}

export interface CopyMade {
  delta?: Vec3;
  rot?: { c: Vec3; n: Vec3; a: number };
  src: Item[];
  sel: string; // signature of the copies
  made: { step: Step; path: string } | null; // the step that made them
}

/// A picture to paint with, in the size that it has on a face.
export interface Tile {
  id: string;
  width: number; // m
  height: number;
  avg?: string; // "#rrggbb"
}

/// The controller, as tools see it.
export interface ToolDesk {
  readonly host: ToolHost;
  lock: Lock | null;
  refEdge: { a: Vec3; b: Vec3 } | null;
  paintColor: string;
  picture: Tile | null; // in place of the colour
  bending: string | null; // the curve that the Curve tool shall show the points of
  placing: string; // the component that the Place tool has in hand
  lamp: Light['kind']; // that the Light tool places
  fit: boolean; // which takes the size of the face that it is put on
  brush: { kind: BrushKind; radius: number /* m; 0 suits the model */; strength: number };
  sides: { circle: number; polygon: number; arc: number };
  lastCopy: CopyMade | null;
  snapping: boolean;
  rotAxis: 'auto' | 'edge' | 'two'; // what a turn goes about: the face under the pointer, an edge, or a line between two points
  collide: boolean; // moving and pushing stop where they would touch something
  set(name: string): Tool;
  ctx(): Context;
  axes(): Axes;
  snap(at: Pointer, options?: Partial<SnapOptions> & { scene?: PickScene }): Snap;
  pickAt(at: Pointer, scene?: PickScene): Item | null;
  local(p: Vec3): Vec3;
  localDir(v: Vec3): Vec3;
  towardEye(p: Vec3): Vec3;
  /// Reads a typed value, in which names of the model may stand.
  read(text: string): TypedValue | null;
  /// Runs one step of the person. What is refused is said, and nothing changes.
  step<T>(label: string, work: (def: Def, model: Model) => T): T | undefined;
  /// Runs an edit that is a step of its own.
  run<T>(work: () => T): T | undefined;
}

export class Tool {
  busy = false;
  modal = false; // begun by a key: when it ends, Select is in hand again
  lockable = false;
  vcbLabel = ''; // of the value that can be typed; without one there is no box
  gripped = false; // shows grips before the pointer moves
  /// Where the last line ran, for Shift to hold it.
  lastDir: Vec3 | null = null;
  lastKind: Lock['kind'] = 'parallel';
  protected at: Pointer | null = null;

  constructor(
    readonly T: ToolDesk,
    readonly name: string,
  ) {}

  get h(): ToolHost {
    return this.T.host;
  }
  get hint(): string {
    return '';
  }
  /// Definitions that a preview edits.
  get scope(): string[] {
    return [this.T.ctx().def.id];
  }

  /// Begins about a point without the clicks that choose one. False when the tool can't.
  startAt(_c: Vec3, _at: Pointer): boolean {
    return false;
  }

  down(_at: Pointer): void {}
  move(_at: Pointer): void {}
  up(_at: Pointer): void {}
  /// True when the tool used the key.
  key(_key: string, _down: boolean): boolean {
    return false;
  }
  /// False when the tool can't use the value.
  value(_value: TypedValue, _text: string): boolean | void {
    return false;
  }
  /// A text that only this tool understands, such as "24s" or "4;3".
  rawValue(_text: string): boolean {
    return false;
  }
  cancel(): void {
    this.busy = false;
  }
  /// One step back instead of all. True when there was one.
  escapeStep(): boolean {
    return false;
  }
  /// Takes back the last part of what is under way and goes on from there. True when there was one.
  stepBack(): boolean {
    return this.escapeStep();
  }
  /// After a lock came or went, or a modifier key changed.
  relock(): void {
    if (this.at) this.move(this.at);
  }

  protected fmt(m: number): string {
    return formatLength(m, this.h.units);
  }
  /// What stands in the way of something that stopped.
  protected stoppedBy(by: Placed | undefined): string {
    const { model, path } = this.h;
    if (!by) return '';
    const name = by.path.length > path.length || !isWithin(path, by.path) ? model.placementAt(by.path.slice(0, isWithin(by.path, path) ? path.length + 1 : 1)) : null;
    return t('m3d.tool.stopped_touching', { name: name ? name.inst.name || model.def(name.inst.def)?.name || t('m3d.tool.touch_object') : t('m3d.tool.touch_loose') });
  }
  /// Where a typed length goes: to the pointer, or along the axis that is held while that hasn't moved.
  protected wayTo(v: Vec3): Vec3 {
    const { lock } = this.T;
    if (length(v) > EPS) return unit(v);
    if (!lock || lock.kind === 'plane') throw new Refusal('m3d.tool.which_way');
    return unit(lock.dir);
  }
  /// Says why there is no face to work on under the pointer.
  protected noFace(at: Pointer, why: string): void {
    const { cam } = this.h;
    this.h.print(t(this.h.scene().hit(cam.ray(at.x, at.y)) ? 'm3d.tool.open_first' : why));
  }
  protected refresh(): void {
    this.h.tip(this.hint);
  }
  /// Shows a snapped point and remembers its direction for Shift.
  protected show(snap: Snap | null, more: Overlay = {}): void {
    const line = snap?.lines?.[0];
    if (line) {
      const [dx, dy, dz] = [line.b[0] - line.a[0], line.b[1] - line.a[1], line.b[2] - line.a[2]];
      const size = Math.hypot(dx, dy, dz);
      if (size > 1e-9 && !this.T.lock) [this.lastDir, this.lastKind] = [[dx / size, dy / size, dz / size], line.kind];
    }
    this.h.overlay({ snap, ...more });
  }
}
