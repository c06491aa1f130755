/// The scene of a storey, or of a view of drawings: what the model's meshes give, what tools add, and what the view
/// makes of both.

import type { DisplayUnit } from '../../../shell/units/display';
import type { ModelEntry } from '../../core/state';
import type { Level } from '../../model/levels';
import { applyDisplayToScene, type Shown } from './display';
import { Materials } from './materials';
import { placeNames } from './room-names';
import { emptyScene, type PlanScene } from './scene';
import { StoreyPlans } from './storey-plans';
import { readTrueNorth } from './true-north';
import type { ViewRange } from './view-range';

export interface SceneWishes {
  range: ViewRange;
  own: ReadonlySet<number>; // keys that tools draw themselves
  units: DisplayUnit;
  add(scene: PlanScene): void;
  hides(gone: Set<number | string>): void; // adds what disappears with the elements that the view hides
  more(): void; // parts that took longer have come
}

const DRAFTING_SCALE = 10;
const SHEET = { x: 148.5, y: 105 }; // mm, half of what an empty drafting view shows

export class ModelScenes {
  readonly meshes: StoreyPlans;
  readonly materials = new Materials();

  constructor(private readonly entry: ModelEntry) {
    this.meshes = new StoreyPlans(entry);
  }

  scene(level: Level, { range, own, units, add, hides, more }: SceneWishes): PlanScene {
    const { cut, crop = null, scale = 100, detail = 'medium', turn = 0 } = range;
    const { meshes } = this;
    const { ready: _, ...drawn } = meshes.scene(level, range, own, units, more);
    const scene: PlanScene = { ...emptyScene(), ...drawn, cutZ: cut, crop, scale, detail, turn, materials: this.materials.list };
    if (turn) scene.north = this.northHere(level.id);
    add(scene);
    if (range.hiddenClasses.size || range.hiddenGuids.size) {
      const gone = new Set<number | string>(meshes.hiddenKeys(range));
      hides(gone);
      for (const name of ['walls', 'through', 'cut', 'below', 'above', 'symbols', 'rooms', 'dims'] as const) {
        Object.assign(scene, { [name]: (scene[name] as { key: number | string }[]).filter(({ key }) => !gone.has(key)) });
      }
    }
    scene.rooms = placeNames(scene);
    const shown = range.display ? applyDisplayToScene(scene, range.display, this.shownAs) : scene;
    return range.drawn?.(shown) ?? shown;
  }

  /// Where true north is in the axes of a storey.
  private northHere(level: number): [number, number] {
    const w = this.meshes.writer();
    const [x, y] = readTrueNorth(w).north;
    const m = w.storeyWorld(level);
    return [m[0] * x + m[1] * y, m[4] * x + m[5] * y];
  }

  /// What an item of the scene stands for, by which the view's own display settings find it.
  private readonly shownAs = (item: object): Shown | null => {
    const { guid, key } = item as { guid?: string; key?: unknown };
    const { model, ifc } = this.entry;
    const id = typeof key === 'number' ? key - model.keyBase : 0;
    const name = model.classOf.get(id);
    return name ? { guid: guid ?? String(ifc.api.file(ifc.mid).attr(id, 'GlobalId')), category: name.replace(/(Standard|Elemented)Case$/, '') } : null;
  };
}

/// A view that holds drawings only, and nothing of the model.
export function draftingScene({ cut, scale = DRAFTING_SCALE }: ViewRange): PlanScene {
  const [x, y] = [SHEET.x * scale, SHEET.y * scale];
  return { ...emptyScene(), cutZ: cut, scale, detail: 'fine', draftingView: true, emptyBounds: { x0: -x, y0: -y, x1: x, y1: y } };
}
