/// A family in the hand. Doors and windows go to the tools of their kind, which know walls; everything else is placed with
/// every click until Escape, on what lies under the pointer.

import { BufferAttribute, BufferGeometry, EdgesGeometry, Matrix4 } from 'three';
import { turned, type Point } from '../../base/plane';
import { evaluateFamily, type FamilyRecipe } from '../../engines/family';
import { noLevels, startBuilding } from '../core/start-building';
import type { HalvynContext } from '../core/state';
import type { Placing } from '../edit/modify/placing-tool-ui';
import type { DrawKit } from '../plan/draw/kit';
import { createOptions } from '../plan/tools/options-ui';
import type { LibraryEntry } from '../walls/tools/library-openings';
import { baseItem } from '../write/library-item';
import { planLines } from './family-body';
import { familyMeshes } from './family-mesh';
import { baseOf, importFamily, placeFamily, placeFamilyOpening, rehostFamilyElements } from './family-ops';
import { evalCtx, familyFor, familyGroups, sizesOf, type SizeType } from './family-store';
import { grippedOf } from './grips';
import { categoryFor, hostingOf, HOST_MODES, readHost, resolveHost, storeyScene, type HostMode, type HostSurface } from './hosts';
import { starterRecipe } from './starters';

/// Takes a family into the hand. One to start from joins the model with its first use.
export async function takeFamily(app: HalvynContext, kit: () => DrawKit, key: string, size?: string): Promise<void> {
  // An empty string means that there are levels to place on. Otherwise the text that comes back is
  // shown as an error and nothing is taken into the hand.
  const missing = noLevels(app) ? await startBuilding(app) : '';
  if (missing) return app.status(missing, true);
  const groups = familyGroups(kit().writer());
  // A key that the model already holds is taken as it is. For one that it lacks, the key may
  // belong to a starter.
  const starter = groups.has(key) ? null : starterRecipe(key);
  if (!starter) return holdFamily(app, kit, key, size);
  // The model is searched by name because the starter's own key was not found in it. A starter
  // that was imported earlier is thus used again, and a second click does not add a second copy.
  // `own` stays undefined when the import is not committed, and then nothing is held.
  const known = [...groups.values()].find(({ name, fam }) => fam && name === starter.name);
  const own = known?.key ?? kit().commit(importFamily(starter), { label: starter.name, verb: app.t('model.verb.added') })?.keys[0];
  if (own) holdFamily(app, kit, own);
}

/// The size that was placed last, by family.
const last = new Map<string, string>();

/**
 * Puts a family of the model into the hand. Sizes are read afresh through `sizes()` at each use,
 * since a commit may have changed them while the tool is still active.
 */
function holdFamily(app: HalvynContext, kit: () => DrawKit, key: string, wanted?: string): void {
  const { t } = app;
  const family = familyFor(kit().writer(), key);
  if (!family) return;
  const sizes = () => sizesOf(kit().writer(), key);
  const size = (): SizeType | undefined => {
    const all = sizes();
    // The size asked for wins over the one used last. If that size is gone from the model the
    // first one steps in, and a family without sizes gives undefined.
    return all.find(({ guid }) => guid === (wanted ?? last.get(key))) ?? all[0];
  };
  const first = size();
  // Wall openings leave here with their entry for the opening tools, so nothing below deals with
  // them.
  if (family.host === 'wall') return void app.ST.modelUi?.placeLibrary(openingEntry(family, first));

  let mode = hostingOf(family) as HostMode;
  const { prefer, height } = categoryFor(family);
  // The surfaces are kept for as long as level and file version stay the same, because `fit` asks
  // for them again with each point that it is given. A change of either one makes a new key and a
  // new scene.
  let scene: { of: string; surfaces: HostSurface[] } | null = null;
  const surfaces = () => {
    const { S, writer } = kit();
    const w = writer();
    const of = `${S.level} ${w.file.version}`;
    if (scene?.of !== of) scene = { of, surfaces: storeyScene(w, S.level) };
    return scene.surfaces;
  };
  // The modes level and free get an empty list, which spares building the scene for them.
  const resolve = (p: Point, turn: number) => resolveHost(mode === 'level' || mode === 'free' ? [] : surfaces(), p, mode, { prefer, height, turn });

  const options = createOptions(kit, () => {
    const all = sizes();
    // A family without sizes shows a single default choice with an empty guid, which matches the
    // `?? ''` of the value below.
    const named = all.length ? all.map(({ guid, name }) => [guid, name] as const) : [['', t('fam.size.default')] as const];
    // Choosing a size starts the placing again, because the outline depends on the values of the
    // size. Choosing a host needs no restart: `resolve` and `put` read `mode` when they are
    // called.
    return [
      { kind: 'choice', id: 'size', label: t('fam.size'), choices: named, value: size()?.guid ?? '', set: (value) => (last.set(key, (wanted = value)), start()) },
      { kind: 'choice', id: 'host', label: t('fam.host'), tip: t('fam.host.tip'), choices: HOST_MODES.map((each) => [each, t(`fam.host.${each}`)]), value: mode, set: (value) => void (mode = value as HostMode) },
    ];
  });

  // Returns whether something was placed. Without a level, or when the commit gives nothing, it
  // returns false and leaves selection and options as they were.
  const put = (p: Point, turn: number): boolean => {
    const { commit, level, S, kb } = kit();
    if (!level) return (app.status(t('place.err.nolevel'), true), false);
    const made = commit(placeFamily({ storey: level.guid, family: key, typeGuid: size()?.guid, x: p[0], y: p[1], rot: turn, hosting: { mode } }), { label: family.name, verb: t('model.verb.placed') });
    if (!made) return false;
    S.reselect = () => [kb + made.id!];
    options.refresh();
    return true;
  };
  // Evaluates the family at the current size and hands its outline and edges to the placing tool.
  // It runs once at the beginning and again for each newly chosen size.
  const start = () => {
    const w = kit().writer();
    const ev = evaluateFamily(family, size()?.values ?? {}, evalCtx(w));
    const lines = planLines(ev, family);
    // Gives one flat list per line, four numbers to a segment. A closed line of 4 points wraps
    // round by the modulo to 4 segments, 16 numbers; an open one gives 3 segments, 12 numbers.
    const segs = lines.map(({ pts, closed }) => (closed ? pts.map((p, i) => [...p, ...pts[(i + 1) % pts.length]]) : pts.slice(1).map((p, i) => [...pts[i], ...p])).flat());
    const placing: Placing = {
      label: family.name,
      icon: 'components',
      hint: t('fam.place.hint'),
      ghosts: [{ segs, arcs: [] }],
      edges: edgesOf(ev),
      from: [0, 0],
      options: options.element,
      fit: (p, turn) => {
        const { x, y, rot } = resolve(p, turn);
        return { p: [x, y], turn: rot };
      },
      put,
    };
    options.refresh();
    kit().ask('startPlacing', placing);
  };
  start();
}

/// Takes placed elements into the hand, to put them on another host. They keep their distance from one another.
export function rehostPicked(app: HalvynContext, kit: () => DrawKit, guids: readonly string[]): void {
  const { t } = app;
  const w = kit().writer();
  // An element for which no grip is found drops out of the preview. The first that remains sets
  // mode, height and anchor for all of them.
  const on = guids.flatMap((guid) => grippedOf(w, w.productByGuid(guid) ?? 0) ?? []);
  const [first] = on;
  if (!first) return;
  const { S } = kit();
  const usual = readHost(w, first.id)?.mode ?? (hostingOf(first.family) as HostMode);
  // Level would make `fit` return null for any point, so an element that stood on its level starts
  // with face instead.
  let mode: HostMode = usual === 'level' ? 'face' : usual;
  const scene = storeyScene(w, S.level);
  const { prefer } = categoryFor(first.family);
  // A function, because the mode can change while the elements are in the hand.
  const height = () => (mode === 'vertical' ? UPRIGHT : first.at.z);
  const options = createOptions(kit, () => [
    { kind: 'choice', id: 'host', label: t('fam.host'), tip: t('fam.host.tip'), choices: HOST_MODES.map((each) => [each, t(`fam.host.${each}`)]), value: mode, set: (value) => void (mode = value as HostMode) },
  ]);
  const segs = on.flatMap(({ family, values, ctx, at }) =>
    planLines(evaluateFamily(family, values, ctx), family).map(({ pts, closed }) => {
      // The outline is turned and moved to where the element stands now. That keeps the distances
      // between several elements in the preview.
      const placed = pts.map((p): Point => {
        const [x, y] = turned(p, (at.rot * Math.PI) / 180);
        return [at.x + x, at.y + y];
      });
      // For i = 0, `at(-1)` is the last point, so a closed line begins with its closing segment
      // and an open one skips it.
      return placed.flatMap((p, i) => (i || closed ? [...placed.at(i - 1)!, ...p] : []));
    }));
  options.refresh();
  kit().ask('startPlacing', {
    label: on.length > 1 ? t('fam.placed', { n: on.length }) : first.family.name,
    icon: 'components',
    hint: t('fam.host.pick.hint'),
    ghosts: [{ segs, arcs: [] }],
    edges: [],
    from: [first.at.x, first.at.y],
    turns: false,
    options: options.element,
    // The ghosts are drawn with their present rotation already in them, so what is returned is the
    // difference. If the first element stands at 90° and the host wants 180°, the turn is 90°.
    // Null means that no host was found for the point or that the mode needs none.
    fit(p, turn) {
      if (mode === 'level' || mode === 'free') return null;
      const { x, y, rot, record } = resolveHost(scene, p, mode, { prefer, height: height(), turn: first.at.rot + turn });
      return record ? { p: [x, y], turn: rot - first.at.rot } : null;
    },
    // Once the change is committed the select tool comes back, so one pick is put down once. A
    // refused commit keeps the elements in the hand.
    put(p) {
      const done = kit().commit(rehostFamilyElements(guids, { mode, point: p, prefer }), { label: first.family.name, verb: t('model.verb.moved'), select: on.map(({ id }) => kit().kb + id) });
      if (done) kit().setTool('select');
      return !!done;
    },
  } satisfies Placing);
}
const UPRIGHT = 1200; // mm at which things hang on a wall that stood elsewhere

/**
 * Lines for the preview in space. An evaluation that failed gives none. The threshold of 30
 * degrees drops the edges between nearly flat neighbouring triangles, so the triangulation does
 * not show. The matrix is the identity, which leaves the positions in the family's own
 * coordinates.
 */
export function edgesOf(ev: ReturnType<typeof evaluateFamily>): Placing['edges'] {
  if (!ev.ok) return [];
  return familyMeshes(ev).map(({ pos, idx }) => {
    const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(Float32Array.from(pos), 3)).setIndex([...(idx as ArrayLike<number> & Iterable<number>)]);
    return { positions: new EdgesGeometry(geometry, 30).getAttribute('position').array as Float32Array, matrix: new Matrix4() };
  });
}

/// A door or window of a family as the tools of their kind hold it.
export function openingEntry(family: FamilyRecipe, size: SizeType | undefined): LibraryEntry {
  // Without a size the defaults of the parameters are used. The family must have Width and Height,
  // as the box below is built from them; it reaches from -20 to 20 mm across the wall line.
  const values = size?.values ?? Object.fromEntries(family.params.map((param) => [param.key, param.value]));
  const [width, height] = [Number(values.Width), Number(values.Height)];
  return {
    item: { ...baseItem(family.name), kind: family.kind, body: { type: 'box', x: 0, y: -20, z: 0, w: width, d: 40, h: height } },
    library: 'family',
    stretch: ['x', 'z'],
    typeKey: baseOf(family),
    // The tool may have stretched the opening, so its width and height go over those of the size.
    // A size of 900 that was drawn 1000 wide is placed with Width 1000, its other values
    // unchanged.
    place: ({ wall, offset, sill, face, hand, ...spec }) => placeFamilyOpening({ wall, offset, sill, face, hand, family: family.key, values: { ...values, Width: spec.width, Height: spec.height } }),
  };
}
