/// The storeys of one open model as the plan draws them from meshes: cut once, then brought up to date element
/// by element. The few storeys looked at last are kept, so that going back to one shows it at once.

import { runInSlices, type Steps } from '../../../base/slices';
import { fmtArea, type DisplayUnit } from '../../../shell/units/display';
import type { ModelEntry } from '../../core/state';
import type { Touched } from '../../model/touched';
import type { Level } from '../../model/levels';
import { nextTurn } from '../../ifc/api';
import { invert, mul, scaling, type Matrix } from '../../ifc/geometry/math';
import { ModelWriter } from '../../write/writer';
import { labelPoint } from '../../../base/loops';
import type { RoomOutline } from '../cut/rooms-cut';
import { viewerToPlan } from '../cut/plane-cut';
import { StoreyCut } from '../cut/storey-cut';
import { readSwing, swingSymbol, type Swing } from './door-swings';
import { linesOf } from './mesh-lines';
import { RoomOutlines, spaceTexts } from './room-outlines';
import type { PlanScene, SceneRoom, SceneSymbol } from './scene';
import { classHidden, type ViewRange } from './view-range';

interface Kept {
  cut: StoreyCut;
  matrix: Matrix; // the storey's place in the world
  left: ReadonlySet<number>; // keys drawn elsewhere or hidden
  stale: Set<number>; // changed since it was last looked at
  ready: boolean;
  building: Promise<boolean>;
  swings: Map<number, { cut: object; symbol: SceneSymbol | null }>;
}

export interface MeshScene extends Pick<PlanScene, 'cut' | 'below' | 'above' | 'symbols' | 'rooms'> {
  ready: boolean; // everything is in it
}

const KEPT = 4; // storeys
const MAT: Matrix = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1]; // Z up to Y up

/// Takes the viewer's coordinates into the model's, in millimetres.
export function viewerToModel({ api, mid, unitMm }: Pick<ModelWriter, 'api' | 'mid' | 'unitMm'>): Matrix {
  const toWorld = mul(api.GetCoordinationMatrix(mid), mul(MAT, scaling(unitMm / 1000)));
  return mul(scaling(unitMm), invert(toWorld) ?? scaling(1));
}

export class StoreyPlans {
  private readonly kept = new Map<string, Kept>();
  private readonly swings = new Map<number, Swing | null>(); // by line id
  private readonly outlines: RoomOutlines;

  constructor(private readonly entry: ModelEntry) {
    this.outlines = new RoomOutlines(entry);
  }

  writer(): ModelWriter {
    return new ModelWriter(this.entry.editor.W, this.entry.ifc.api, this.entry.ifc.mid);
  }

  /// Whether a storey is still being cut.
  get cutting(): boolean {
    return [...this.kept.values()].some(({ ready }) => !ready);
  }

  /// After an edit. Nothing is cut before somebody looks.
  changed(touched: Touched): void {
    const { drawn, gone, storeys, everything } = touched;
    this.outlines.changed(touched);
    for (const id of [...drawn, ...gone]) this.swings.delete(id);
    if (everything) return this.drop();
    const { keyBase } = this.entry.model;
    const w = storeys ? this.writer() : null;
    for (const [name, kept] of this.kept) {
      const level = Number(name.split('|')[0]);
      const moved = w && (!w.file.has(level) || w.storeyWorld(level).some((value, i) => value !== kept.matrix[i]));
      if (moved || !kept.ready) {
        kept.cut.drop();
        this.kept.delete(name);
        continue;
      }
      for (const id of [...drawn, ...gone]) kept.stale.add(keyBase + id);
    }
  }

  drop(): void {
    for (const { cut } of this.kept.values()) cut.drop();
    this.kept.clear();
  }

  /// Cuts one element again, as after an edit: the first real one then meets warm code.
  rehearse(): void {
    const kept = [...this.kept.values()].findLast(({ ready }) => ready);
    const cut = [...(kept?.cut.elements.values() ?? [])].filter(({ loops }) => loops.length);
    if (cut.length) kept!.cut.update(new Set([cut[cut.length >> 1].key]));
  }

  /// What the meshes give to a storey's scene now. `more` is called when further parts are there.
  scene(level: Level, range: ViewRange, own: ReadonlySet<number>, units: DisplayUnit, more: () => void): MeshScene {
    const kept = this.storey(level, range, own, more);
    const { model } = this.entry;
    const scene: MeshScene = { cut: [], below: [], above: [], symbols: [], rooms: [], ready: kept.ready };
    for (const element of kept.cut.elements.values()) {
      const cls = model.classOf.get(element.key - model.keyBase) ?? '';
      const lines = linesOf(element, cls);
      const swing = lines.cut && cls.startsWith('IfcDoor') ? this.swing(kept, element) : null;
      if (swing) scene.symbols.push(swing);
      else if (lines.cut) scene.cut.push(lines.cut);
      if (lines.below) scene.below.push(lines.below);
    }
    scene.rooms = this.roomsScene(level, range, units).filter(({ key }) => !kept.left.has(Number(key)));
    return scene;
  }

  /// A storey's rooms with their names and areas.
  roomsScene(level: Level, { cut }: Pick<ViewRange, 'cut'>, units: DisplayUnit): SceneRoom[] {
    return Array.from(this.rooms(level, cut), ([key, { poly, holes, area }]) => {
      const { number, name } = spaceTexts(this.entry, key - this.entry.model.keyBase);
      return { key, poly, holes, at: labelPoint(poly, holes), label: [name || number, fmtArea(area, units)] };
    });
  }

  /// The outlines of a storey's rooms by their element keys.
  rooms(level: Level, cut: number): ReadonlyMap<number, RoomOutline> {
    const w = this.writer();
    return this.outlines.of(w, level.id, viewerToPlan(viewerToModel(w), w.storeyWorld(level.id)), cut);
  }

  /// Completes when the storey is cut.
  async whole(level: Level, range: ViewRange, own: ReadonlySet<number>): Promise<void> {
    await this.storey(level, range, own, () => {}).building;
  }

  private storey(level: Level, range: ViewRange, own: ReadonlySet<number>, more: () => void): Kept {
    const left = new Set(own);
    // no ceiling has trees
    const hidden = range.kind === 'rcp' ? { ...range, hiddenClasses: new Set([...range.hiddenClasses, 'IfcGeographicElement']) } : range;
    if (hidden.hiddenClasses.size || hidden.hiddenGuids.size) for (const key of this.hiddenKeys(hidden)) left.add(key);
    const name = [level.id, range.kind ?? 'plan', range.cut, range.bottom - range.depth, range.top].join('|');
    let kept = this.kept.get(name);
    this.kept.delete(name);
    if (!kept) kept = this.begin(level, range, left, more);
    else if (kept.ready) this.follow(kept, left);
    this.kept.set(name, kept); // as the newest
    for (const [old, { cut }] of this.kept) {
      if (this.kept.size <= KEPT) break;
      cut.drop();
      this.kept.delete(old);
    }
    return kept;
  }

  private begin(level: Level, range: ViewRange, left: Set<number>, more: () => void): Kept {
    const w = this.writer();
    const matrix = w.storeyWorld(level.id);
    const down = viewerToPlan(viewerToModel(w), matrix);
    // a ceiling plan is a plan of the storey standing on its head
    const cut = range.kind === 'rcp'
      ? { cut: -range.cut, bottom: -(range.top ?? level.height), toPlan: mul(scaling(1, 1, -1), down) }
      : { cut: range.cut, bottom: range.bottom - range.depth, toPlan: down };
    const kept: Kept = {
      cut: new StoreyCut(this.entry.model, cut, (key) => kept.left.has(key)),
      matrix, left, stale: new Set(), ready: false, building: Promise.resolve(false), swings: new Map(),
    };
    // not before the storey is kept: an empty one is cut at once
    kept.building = nextTurn().then(() => kept.cut.build(nextTurn, more)).then((whole) => {
      kept.ready = whole;
      if (whole) more();
      return whole;
    });
    return kept;
  }

  /// Draws the doors' swings ahead of a scene, in slices.
  ahead(pause: () => Promise<unknown>): Promise<void> {
    return runInSlices(this.readSwings(), pause, 8);
  }

  private *readSwings(): Steps<void> {
    const { model } = this.entry;
    for (const kept of this.kept.values()) {
      for (const element of kept.cut.elements.values()) {
        const cls = model.classOf.get(element.key - model.keyBase) ?? '';
        if (!cls.startsWith('IfcDoor') || !linesOf(element, cls).cut) continue;
        this.swing(kept, element);
        yield;
        if (!this.kept.size) return; // closed meanwhile
      }
    }
  }

  private follow(kept: Kept, left: Set<number>): void {
    for (const key of left) if (!kept.left.has(key)) kept.stale.add(key);
    for (const key of kept.left) if (!left.has(key)) kept.stale.add(key);
    kept.left = left;
    if (!kept.stale.size) return;
    kept.cut.update(kept.stale);
    kept.stale.clear();
  }

  private swing(kept: Kept, element: Parameters<typeof swingSymbol>[0]): SceneSymbol | null {
    const known = kept.swings.get(element.key);
    if (known?.cut === element.loops) return known.symbol;
    const id = element.key - this.entry.model.keyBase;
    const w = this.writer();
    let swing = this.swings.get(id);
    if (swing === undefined) this.swings.set(id, (swing = readSwing(w, id)));
    const symbol = swing && swingSymbol(element, swing, kept.matrix, w.guidOf(id) ?? '');
    kept.swings.set(element.key, { cut: element.loops, symbol });
    return symbol;
  }

  /// The elements that a view hides, by class or one by one.
  hiddenKeys({ hiddenClasses, hiddenGuids }: ViewRange): number[] {
    const { model } = this.entry;
    const keys: number[] = [];
    const w = this.writer();
    const classes = new Map<string, boolean>();
    for (const [id, cls] of model.classOf) {
      let byClass = classes.get(cls);
      if (byClass === undefined) classes.set(cls, (byClass = classHidden(hiddenClasses, cls)));
      if (byClass || (hiddenGuids.size && hiddenGuids.has(w.guidOf(id) ?? ''))) keys.push(model.keyBase + id);
    }
    return keys;
  }
}
