/// The walls in the plan editor: it reads their records, joins and draws them with what stands in them, and tells
/// other tools of them.

import type { Dispose } from '../../../base/dispose';
import { distance, ringOf } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext, ModelEntry } from '../../core/state';
import type { Level } from '../../model/levels';
import { nextTurn } from '../../ifc/api';
import { onAidsChange } from '../../plan/draw/aids';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { addMembers } from '../../plan/draw/surface';
import type { SceneView } from '../../plan/draw/kit';
import type { SnapLine } from '../../plan/snap/segments';
import type { PlanScene } from '../../plan/scene/scene';
import type { Hold } from '../hold';
import { loopsOf } from '../loops/kept-loops';
import type { Outline } from '../outlines';
import { planOutline } from '../shapes/heights';
import type { SurfaceCache } from '../shapes/surfaces';
import { keepWallChoices, readWallChoices } from '../tools/wall-settings';
import type { Wall } from '../wall';
import { liveHolds } from '../wall-holds';
import { wallType } from '../wall-types';
import './kit';
import { openingPicture } from './opening-pictures';
import { wallDimensions } from './wall-dimensions';
import { isCut, WallPictures } from './wall-pictures';
import { WallRecords } from './wall-records';

const TOUCHING = 1; // mm by which a wall from below must rise into a storey
const [ruler] = iconNames('ruler-measure');

export function wallsInPlan(app: HalvynContext, kit: () => DrawKit): { extension: DrawExtension; dispose: Dispose } {
  const { ST, t } = app;
  const { S } = kit();
  const choices = readWallChoices();
  let entry: ModelEntry | null = null;
  let records: WallRecords | null = null;
  let known = true; // the records have all walls, or are being read
  let pictures = new Map<number, WallPictures>(); // by storey
  let held: { version: number; holds: readonly Hold[] } | null = null;

  addMembers(S, {
    wallFrom: choices.from,
    dims: choices.dims === 'all',
    outlines: new Map<string, Outline>(),
    get loops() {
      return kit().loopsOf(S.level);
    },
  });
  const showLengths = (all: boolean) => {
    if (all === S.dims) return;
    S.dims = all;
    kit().buildScene();
  };

  const drawWalls = (scene: PlanScene, { level, range }: SceneView) => {
    const { cut } = range;
    const { kb, units, writer } = kit();
    const walls = records!.on(level.id);
    let pictured = pictures.get(level.id);
    if (!pictured) pictures.set(level.id, (pictured = new WallPictures()));
    pictured.update(walls);
    const surfaces: SurfaceCache = {};
    scene.walls.push(...pictured.draw(kb, cut, (wall) => records!.openingsIn(wall), (wall, outline) => planOutline(writer(), wall, outline, cut, surfaces)));
    for (const wall of walls) {
      if (isCut(wall, cut)) {
        for (const opening of records!.openingsIn(wall)) if (!opening.foreign) scene.symbols.push(...openingPicture(opening, wall, kb, cut));
      } else if (wall.baseOffset >= cut && range.kind !== 'rcp') {
        // what hangs overhead shows dashed, since it catches the pointer too
        const outline = pictured.outlines.get(wall.guid);
        if (outline) scene.above.push({ key: kb + wall.id, segs: ringOf(outline) });
      }
    }
    if (S.dims) scene.dims.push(...wallDimensions(walls, S.wallFrom, units));
    if (level.id === S.level) S.outlines = pictured.outlines;
  };

  const extension: DrawExtension = {
    tools: [],
    members: {
      get wallRecords() {
        return records;
      },
      get holds() {
        if (!entry) return [];
        const w = kit().writer();
        if (held?.version !== w.file.version) held = { version: w.file.version, holds: liveHolds(w) };
        return held!.holds;
      },
      get wallsHere() {
        return kit().wallsOn(S.level);
      },
      wallsOn: (level: number) => records?.on(level) ?? [],
      openingsIn: (wall: Wall) => records?.openingsIn(wall) ?? [],
      projectWallType: (key: string) => wallType(key, kit().writer()),
      loopsOf: (level: number) => (ST.editor && entry === app.cur() && S.levels.some(({ id }) => id === level) ? loopsOf(ST.editor, level) : null),
      snapBeside(p, event, wall) {
        const ends = [wall.a, wall.b];
        const joined = ({ a, b }: Wall) => [a, b].some((end) => ends.some((own) => distance(own, end) <= 1));
        return kit().snapTo(p, event, kit().wallsHere.filter((each) => each.guid !== wall.guid && !joined(each)));
      },
    } satisfies Partial<DrawKit>,
    aid: {
      id: 'dims', label: t('plan.aid.dims'), tip: t('plan.aid.dims.tip'), icon: ruler,
      pressed: () => S.dims,
      toggle() {
        keepWallChoices({ dims: S.dims ? 'selected' : 'all' });
        showLengths(!S.dims);
      },
    },
    turned(now) {
      entry = now;
      records = now && new WallRecords(now);
      pictures = new Map();
      held = null;
      known = false;
    },
    readModel(touched, change) {
      if (!records) return;
      if (touched && !records.change(touched, change)) known = false;
      if (known) return;
      known = true;
      return records.load(S.level, nextTurn, () => kit().cameLater());
    },
    warm: () => void kit().loopsOf(S.level), // which an edit then only brings up to date
    ownKeys(keys, keyBase, { level, range }) {
      if (records) drawnByRecords(records, keys, keyBase, { level, cut: range.cut, levels: S.levels });
    },
    scene(scene, view) {
      if (records && view) drawWalls(scene, view);
    },
    /// A wall goes with its length and all that stands in it.
    hides(gone) {
      const { kb } = kit();
      for (const wall of records?.all ?? []) {
        if (!gone.has(kb + wall.id)) continue;
        gone.add(`length:${wall.guid}`);
        for (const { id } of records!.openingsIn(wall)) gone.add(kb + id);
      }
    },
    /// Walls catch with their axes and with their outlines as they are joined, so that corners are where they show.
    catches: () =>
      (records?.on(S.level) ?? []).flatMap((wall): SnapLine[] => {
        const { a, b, bulge, guid } = wall;
        const outline = S.outlines.get(guid);
        if (bulge || !outline) return [wall];
        return [{ a, b, guid }, ...outline.map((p, i) => ({ a: p, b: outline[(i + 1) % outline.length], guid }))];
      }),
  };
  return { extension, dispose: onAidsChange(() => showLengths(readWallChoices().dims === 'all')) };
}

/// Adds the keys of walls, doors and windows that need not be drawn from their bodies: there are pictures of them, or
/// the view doesn't see them. Low walls, and those that rise through from another storey, have none.
export function drawnByRecords(records: WallRecords, keys: Set<number>, keyBase: number, { level, cut, levels }: { level: Level; cut: number; levels: readonly Level[] }): void {
  const elevation = new Map(levels.map((each) => [each.id, each.elevation]));
  for (const wall of records.all) {
    const low = (elevation.get(wall.storey) ?? 0) - level.elevation + wall.baseOffset;
    const pictured = wall.storey === level.id && isCut(wall, cut);
    // how far a wall goes up to a roof, its body knows
    if (!pictured && low < cut && (low + wall.height > TOUCHING || (wall.shape?.attachTop && low < 0))) continue;
    if (!wall.foreign) keys.add(keyBase + wall.id);
    for (const { id, foreign, sill, height } of records.openingsIn(wall)) if (!foreign && (!pictured || sill + height > cut)) keys.add(keyBase + id);
  }
}
