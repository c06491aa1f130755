/// All that is known of one open model for its plans, and the scenes made of it. What an edit doesn't touch stays
/// as it is.

import type { DisplayUnit } from '../../../shell/units/display';
import type { ModelEntry } from '../../core/state';
import type { Level } from '../../model/levels';
import { applyDisplayToScene, type Shown } from '../../plan/scene/display';
import { readTrueNorth } from '../../plan/scene/true-north';
import type { Outline } from '../outlines';
import { planOutline } from '../shapes/heights';
import type { SurfaceCache } from '../shapes/surfaces';
import type { MeasureLine } from '../square';
import { Materials } from './materials';
import { WallRecords } from './wall-records';
import { openingPicture } from './opening-pictures';
import { placeNames } from '../../plan/scene/room-names';
import { emptyScene, type PlanScene } from '../../plan/scene/scene';
import { StoreyPlans } from '../../plan/scene/storey-plans';
import type { ViewRange } from '../../plan/scene/view-range';
import { wallDimensions } from './wall-dimensions';
import { isCut, WallPictures } from './wall-pictures';

export interface SceneWishes {
  range: ViewRange;
  own: ReadonlySet<number>; // keys that the plan draws itself
  units: DisplayUnit;
  lengths?: MeasureLine; // every wall's, measured there
  add(scene: PlanScene): void;
  more(): void; // parts that took longer have come
}

const DRAFTING_SCALE = 10;
const TOUCHING = 1; // mm by which a wall from below must rise into a storey
const SHEET = { x: 148.5, y: 105 }; // mm, half of what an empty drafting view shows

export class ModelPlans {
  readonly meshes: StoreyPlans;
  readonly records: WallRecords;
  readonly materials = new Materials();
  private readonly pictures = new Map<number, WallPictures>(); // by storey

  constructor(private readonly entry: ModelEntry) {
    this.meshes = new StoreyPlans(entry);
    this.records = new WallRecords(entry);
  }

  /// Of the walls of a storey that was drawn, by GlobalId.
  outlines(level: number): Map<string, Outline> {
    return this.pictures.get(level)?.outlines ?? new Map<string, Outline>();
  }

  /// The keys of walls, doors and windows that a storey's plan need not draw from their bodies: it has pictures of
  /// them, or doesn't see them. Low walls, and those that rise through from another storey, have none.
  drawnByRecords(level: number, cut: number, elevation: (storey: number) => number): Set<number> {
    const { keyBase } = this.entry.model;
    const keys = new Set<number>();
    for (const wall of this.records.all) {
      const low = elevation(wall.storey) - elevation(level) + wall.baseOffset;
      const pictured = wall.storey === level && isCut(wall, cut);
      if (!pictured && low < cut && low + wall.height > TOUCHING) continue;
      if (!wall.foreign) keys.add(keyBase + wall.id);
      for (const { id, foreign, sill, height } of this.records.openingsIn(wall)) if (!foreign && (!pictured || sill + height > cut)) keys.add(keyBase + id);
    }
    return keys;
  }

  scene(level: Level, { range, own, units, lengths, add, more }: SceneWishes): PlanScene {
    const { cut, crop = null, scale = 100, detail = 'medium', turn = 0 } = range;
    const { records, meshes } = this;
    const { keyBase } = this.entry.model;
    const { ready: _, ...drawn } = meshes.scene(level, range, own, units, more);
    const walls = records.on(level.id);
    let pictures = this.pictures.get(level.id);
    if (!pictures) this.pictures.set(level.id, (pictures = new WallPictures()));
    pictures.update(walls);
    const surfaces: SurfaceCache = {};
    const scene: PlanScene = {
      ...emptyScene(), ...drawn, cutZ: cut, crop, scale, detail, turn,
      walls: pictures.draw(keyBase, cut, (wall) => records.openingsIn(wall), (wall, outline) => planOutline(meshes.writer(), wall, outline, cut, surfaces)),
      materials: this.materials.list,
    };
    for (const wall of walls) {
      if (isCut(wall, cut)) {
        for (const opening of records.openingsIn(wall)) if (!opening.foreign) scene.symbols.push(...openingPicture(opening, wall, keyBase, cut));
      } else if (wall.baseOffset >= cut && range.kind !== 'rcp') {
        // what hangs overhead shows dashed, since it catches the pointer too
        const outline = pictures.outlines.get(wall.guid);
        if (outline) scene.above.push({ key: keyBase + wall.id, segs: outline.flatMap((p, i) => [...p, ...outline[(i + 1) % outline.length]]) });
      }
    }
    if (lengths) scene.dims.push(...wallDimensions(walls, lengths, units));
    if (turn) scene.north = this.northHere(level.id);
    add(scene);
    if (range.hiddenClasses.size || range.hiddenGuids.size) this.leaveOut(scene, new Set(meshes.hiddenKeys(range)));
    scene.rooms = placeNames(scene);
    const shown = this.displayShown(scene, range);
    return range.drawn?.(shown) ?? shown;
  }

  /// Takes what the view hides out of the pictures too, a wall with its length and all that stands in it.
  private leaveOut(scene: PlanScene, hidden: ReadonlySet<number>): void {
    const { keyBase } = this.entry.model;
    const gone = new Set<number | string>(hidden);
    for (const wall of this.records.all) {
      if (!hidden.has(keyBase + wall.id)) continue;
      gone.add(`length:${wall.guid}`);
      for (const { id } of this.records.openingsIn(wall)) gone.add(keyBase + id);
    }
    for (const name of ['walls', 'through', 'cut', 'below', 'above', 'symbols', 'rooms', 'dims'] as const) {
      Object.assign(scene, { [name]: (scene[name] as { key: number | string }[]).filter(({ key }) => !gone.has(key)) });
    }
  }

  /// Where true north is in the axes of a storey.
  northHere(level: number): [number, number] {
    const w = this.meshes.writer();
    const [x, y] = readTrueNorth(w).north;
    const m = w.storeyWorld(level);
    return [m[0] * x + m[1] * y, m[4] * x + m[5] * y];
  }

  /// The scene as the view's own settings show its elements.
  private displayShown(scene: PlanScene, { display }: ViewRange): PlanScene {
    return display ? applyDisplayToScene(scene, display, this.shownAs) : scene;
  }

  /// What an item of the scene stands for, by which the view's own display settings find it.
  private readonly shownAs = (item: object): Shown | null => {
    const { guid, opening, key } = item as { guid?: string; opening?: string; key?: unknown };
    if (guid) return { guid, category: opening === 'door' ? 'IfcDoor' : opening === 'window' ? 'IfcWindow' : 'IfcWall' };
    const { model, ifc } = this.entry;
    const id = typeof key === 'number' ? key - model.keyBase : 0;
    const name = model.classOf.get(id);
    return name ? { guid: String(ifc.api.file(ifc.mid).attr(id, 'GlobalId')), category: name.replace(/(Standard|Elemented)Case$/, '') } : null;
  };
}

/// A view that holds drawings only, and nothing of the model.
export function draftingScene({ cut, scale = DRAFTING_SCALE }: ViewRange): PlanScene {
  const [x, y] = [SHEET.x * scale, SHEET.y * scale];
  return { ...emptyScene(), cutZ: cut, scale, detail: 'fine', draftingView: true, emptyBounds: { x0: -x, y0: -y, x1: x, y1: y } };
}
