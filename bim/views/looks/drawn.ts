/// What a view's own settings make of its drawing: which phases it shows and how, what it leaves out or pales because
/// it carries no load, the pens it gives, and the hand that draws it. The records are read once for each state of the
/// model.

import type { ModelEntry } from '../../core/state';
import type { PlanScene, SceneHand, ScenePen } from '../../plan/scene/scene';
import { ModelWriter } from '../../write/writer';
import type { ProjectedView } from '../drawings/project-view';
import { handContext, type ProjectHands } from './hand-views';
import { sceneHand } from './hand-tracer';
import { HOSTED, hostWallOf, readOne, typeDefaults, type TypeDefaults } from './load-bearing';
import { effectiveHand, penFor, readViewPens, type EffectiveHand, type PenItem, type PenOverride } from './pens';
import { phasedElements, phaseShows, type Phase } from './phases';
import { applyStructure, applyStructureView, sortScene, structureMode, type StructureView } from './structure-view';
import { typeKeyOf } from './type-keys';

/// How a view is asked for.
export interface Asked {
  key: string; // under which what is drawn on it is kept
  phase: string; // which phases it shows; empty for all
  scale: number;
}

/// What existing elements and those that go are drawn with once a model has phases. New ones keep the drawing's pen.
const PHASE_PENS: Partial<Record<Phase, ScenePen>> = {
  existing: { w: 1, dash: 'solid', color: 'ink-3' },
  demolish: { w: 1, dash: 'dashed', color: 'layer-red' },
};
/// Not what is built: it shows in every view.
const ALWAYS = /^Ifc(Annotation|Grid|Space|VirtualElement|Opening)/;

export class DrawnLooks {
  private readonly w: ModelWriter;
  readonly hands: ProjectHands;
  private readonly pens: ReadonlyMap<string, PenOverride[]>;
  readonly phased: ReadonlyMap<number, Phase>; // by line id, those that say so themselves
  private readonly phases = new Map<number, Phase | undefined>(); // with those that follow another element
  private defaults: TypeDefaults | null = null;
  private readonly carrying = new Map<number, boolean>(); // with the parts of what carries load
  private readonly typeKeys = new Map<number, string>();

  constructor(private readonly entry: ModelEntry) {
    const { editor, ifc } = entry;
    this.w = new ModelWriter(editor.W, ifc.api, ifc.mid);
    this.hands = handContext(this.w);
    this.pens = readViewPens(this.w);
    this.phased = phasedElements(this.w);
  }

  handOf(key: string): EffectiveHand | null {
    return effectiveHand(key, this.hands);
  }

  pensOf(key: string): readonly PenOverride[] {
    return this.pens.get(key) ?? [];
  }

  // Plans

  scene(scene: PlanScene, { key, phase }: Asked): PlanScene {
    const { keyBase } = this.entry.model;
    let next = scene;
    if (phase) next = sortScene(next, (item) => this.inPhase(Number(item.key) - keyBase, phase));
    const mode = structureMode(this.w, key);
    if (mode !== 'off') next = applyStructure(next, mode, { has: (each) => typeof each === 'number' && this.carries(each - keyBase) });
    const pens = this.pensOf(key);
    if (this.phased.size || pens.length) next = this.withPens(next, pens);
    const hand = this.handOf(key);
    const drawn = hand && sceneHand(hand, scene.scale);
    return drawn ? { ...next, hand: drawn } : next;
  }

  private withPens(scene: PlanScene, pens: readonly PenOverride[]): PlanScene {
    const { keyBase } = this.entry.model;
    const next = { ...scene };
    for (const name of ['walls', 'through', 'cut', 'below', 'above', 'symbols'] as const) {
      const marked = (scene[name] as { key: number | string }[]).map((item) => {
        const id = typeof item.key === 'number' ? item.key - keyBase : 0;
        if (!this.isBuilt(id)) return item;
        return markedWith(item, this.phaseOf(id), this.penOf(id, pens));
      });
      Object.assign(next, { [name]: marked });
    }
    const [dimension, drafting] = ['dimension', 'drafting'].map((kind) => penFor(pens, { kind }));
    if (dimension) next.dims = scene.dims.map((item) => markedWith(item, undefined, dimension));
    if (drafting) next.drafting = scene.drafting.map((item) => markedWith(item, undefined, drafting));
    return next;
  }

  // Elevations and sections

  /// The keys of elements that a view leaves out, so that they hide nothing behind them.
  leftOut({ key, phase }: Asked): Set<number> {
    const { classOf, keyBase } = this.entry.model;
    const structure = structureMode(this.w, key) === 'hide';
    const left = new Set<number>();
    if (!structure && !phase) return left;
    for (const id of classOf.keys()) if ((structure && !this.carries(id)) || this.inPhase(id, phase) === 'hide') left.add(keyBase + id);
    return left;
  }

  /// Those that were left out are not in the view any more.
  view(view: ProjectedView, { key, phase, scale }: Asked): DrawnView {
    const { keyBase } = this.entry.model;
    const mode = structureMode(this.w, key);
    const pens = this.pensOf(key);
    const hand = this.handOf(key);
    const keys = [...new Set([...view.lines.map((line) => line[4]), ...view.cuts.map((cut) => cut.key)])];
    const strong = keys.filter((each) => (mode !== 'fade' || this.carries(each - keyBase)) && (!phase || this.inPhase(each - keyBase, phase) === 'show'));
    const shown = strong.length < keys.length ? applyStructureView(view, 'fade', new Set(strong)) : view;
    return {
      ...shown,
      look: {
        hand: hand ? sceneHand(hand, scale) : undefined,
        ...((pens.length || this.phased.size) && { penOf: (each) => this.penOf(each - keyBase, pens), goes: (each) => this.phaseOf(each - keyBase) === 'demolish' }),
      },
    };
  }

  // Elements

  private isBuilt(id: number): boolean {
    const cls = this.entry.model.classOf.get(id);
    return !!cls && !ALWAYS.test(cls);
  }

  private inPhase(id: number, phase: string) {
    return this.isBuilt(id) ? phaseShows(this.phaseOf(id), phase) : 'show';
  }

  /// What an element is a part of, or the wall that it sits in.
  private wholeOf(id: number): number | null {
    const { w } = this;
    if (HOSTED.includes(w.file.type(id) ?? '')) return hostWallOf(w, id);
    for (const relation of w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatedObjects')) {
      const whole = w.read.r(relation, 'RelatingObject');
      if (whole !== undefined && this.entry.model.classOf.has(whole)) return whole;
    }
    return null;
  }

  /// A door follows its wall, and a part the element it belongs to, unless it has a phase itself.
  private phaseOf(id: number): Phase | undefined {
    if (!this.phased.size) return undefined;
    if (!this.phases.has(id)) {
      this.phases.set(id, this.phased.get(id)); // so that parts of each other end
      const whole = this.phased.has(id) ? null : this.wholeOf(id);
      if (whole !== null) this.phases.set(id, this.phaseOf(whole));
    }
    return this.phases.get(id);
  }

  /// As `structureSet` has it, asked only of what shows; a part also follows what it belongs to.
  private carries(id: number): boolean {
    if (!this.isBuilt(id)) return true;
    let known = this.carrying.get(id);
    if (known === undefined) {
      this.defaults ??= typeDefaults(this.w);
      const own = readOne(this.w, id, this.defaults)?.value ?? null;
      this.carrying.set(id, !!own); // so that parts of each other end
      const whole = own === null ? this.wholeOf(id) : null;
      known = own ?? (whole !== null && this.entry.model.classOf.has(whole) && this.carries(whole));
      this.carrying.set(id, known);
    }
    return known;
  }

  private penOf(id: number, pens: readonly PenOverride[]): ScenePen | null {
    const own = pens.length ? penFor(pens, this.itemOf(id, pens)) : null;
    if (own) return own;
    const phase = this.phaseOf(id);
    return (phase && PHASE_PENS[phase]) ?? null;
  }

  private itemOf(id: number, pens: readonly PenOverride[]): PenItem {
    const cls = this.entry.model.classOf.get(id) ?? '';
    const [, kind = ''] = /^Ifc(Wall|Door|Window)/.exec(cls) ?? [];
    const by = (scope: string) => pens.some((pen) => pen.scope.by === scope);
    return { kind: kind.toLowerCase(), cls, typeKey: by('type') ? this.typeKeyOf(id) : undefined, guid: by('element') ? (this.w.guidOf(id) ?? '') : undefined };
  }

  private typeKeyOf(id: number): string {
    let key = this.typeKeys.get(id);
    if (key === undefined) this.typeKeys.set(id, (key = typeKeyOf(this.w, id)));
    return key;
  }
}

/// How a drawn view's lines look, beyond what they show.
export interface DrawingLook {
  hand?: SceneHand;
  penOf?(key: number, cut?: boolean): ScenePen | null;
  goes?(key: number): boolean; // is to be demolished: its cut is an outline without a hatch
}

export type DrawnView = StructureView & { look?: DrawingLook };

/// The same marks on the same record give the same record again.
const made = new WeakMap<object, { name: string; item: object }>();
function markedWith<T extends object>(item: T, phase: Phase | undefined, pen: ScenePen | null): T {
  if (!phase && !pen) return item;
  const name = `${phase} ${pen?.w} ${pen?.dash} ${pen?.color}`;
  const before = made.get(item);
  if (before?.name === name) return before.item as T;
  const next = { ...item, ...(phase && { phase }), ...(pen && { pen }) };
  made.set(item, { name, item: next });
  return next;
}
