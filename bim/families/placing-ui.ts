/// A family in the hand. Doors and windows go to the tools of their kind, which know walls; everything else is placed with
/// every click until Escape, on what lies under the pointer.

import { BufferAttribute, BufferGeometry, EdgesGeometry, Matrix4 } from 'three';
import type { Point } from '../../base/plane';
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
import { baseOf, importFamily, placeFamily, placeFamilyOpening } from './family-ops';
import { evalCtx, familyFor, familyGroups, sizesOf, type SizeType } from './family-store';
import { categoryFor, hostingOf, HOST_MODES, resolveHost, storeyScene, type HostMode, type HostSurface } from './hosts';
import { starterRecipe } from './starters';

/// Takes a family into the hand. One to start from joins the model with its first use.
export async function takeFamily(app: HalvynContext, kit: () => DrawKit, key: string, size?: string): Promise<void> {
  const missing = noLevels(app) ? await startBuilding(app) : '';
  if (missing) return app.status(missing, true);
  const groups = familyGroups(kit().writer());
  const starter = groups.has(key) ? null : starterRecipe(key);
  if (!starter) return holdFamily(app, kit, key, size);
  const known = [...groups.values()].find(({ name, fam }) => fam && name === starter.name);
  const own = known?.key ?? kit().commit(importFamily(starter), { label: starter.name, verb: app.t('model.verb.added') })?.keys[0];
  if (own) holdFamily(app, kit, own);
}

/// The size that was placed last, by family.
const last = new Map<string, string>();

function holdFamily(app: HalvynContext, kit: () => DrawKit, key: string, wanted?: string): void {
  const { t } = app;
  const family = familyFor(kit().writer(), key);
  if (!family) return;
  const sizes = () => sizesOf(kit().writer(), key);
  const size = (): SizeType | undefined => {
    const all = sizes();
    return all.find(({ guid }) => guid === (wanted ?? last.get(key))) ?? all[0];
  };
  const first = size();
  if (family.host === 'wall') return void app.ST.modelUi?.placeLibrary(openingEntry(family, first));

  let mode = hostingOf(family) as HostMode;
  const { prefer, height } = categoryFor(family);
  let scene: { of: string; surfaces: HostSurface[] } | null = null;
  const surfaces = () => {
    const { S, writer } = kit();
    const w = writer();
    const of = `${S.level} ${w.file.version}`;
    if (scene?.of !== of) scene = { of, surfaces: storeyScene(w, S.level) };
    return scene.surfaces;
  };
  const resolve = (p: Point, turn: number) => resolveHost(mode === 'level' || mode === 'free' ? [] : surfaces(), p, mode, { prefer, height, turn });

  const options = createOptions(kit, () => {
    const all = sizes();
    const named = all.length ? all.map(({ guid, name }) => [guid, name] as const) : [['', t('fam.size.default')] as const];
    return [
      { kind: 'choice', id: 'size', label: t('fam.size'), choices: named, value: size()?.guid ?? '', set: (value) => (last.set(key, (wanted = value)), start()) },
      { kind: 'choice', id: 'host', label: t('fam.host'), tip: t('fam.host.tip'), choices: HOST_MODES.map((each) => [each, t(`fam.host.${each}`)]), value: mode, set: (value) => void (mode = value as HostMode) },
    ];
  });

  const put = (p: Point, turn: number): boolean => {
    const { commit, level, S, kb } = kit();
    if (!level) return (app.status(t('place.err.nolevel'), true), false);
    const made = commit(placeFamily({ storey: level.guid, family: key, typeGuid: size()?.guid, x: p[0], y: p[1], rot: turn, hosting: { mode } }), { label: family.name, verb: t('model.verb.placed') });
    if (!made) return false;
    S.reselect = () => [kb + made.id!];
    options.refresh();
    return true;
  };
  const start = () => {
    const w = kit().writer();
    const ev = evaluateFamily(family, size()?.values ?? {}, evalCtx(w));
    const lines = planLines(ev, family);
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

export function edgesOf(ev: ReturnType<typeof evaluateFamily>): Placing['edges'] {
  if (!ev.ok) return [];
  return familyMeshes(ev).map(({ pos, idx }) => {
    const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(Float32Array.from(pos), 3)).setIndex([...(idx as ArrayLike<number> & Iterable<number>)]);
    return { positions: new EdgesGeometry(geometry, 30).getAttribute('position').array as Float32Array, matrix: new Matrix4() };
  });
}

/// A door or window of a family as the tools of their kind hold it.
export function openingEntry(family: FamilyRecipe, size: SizeType | undefined): LibraryEntry {
  const values = size?.values ?? Object.fromEntries(family.params.map((param) => [param.key, param.value]));
  const [width, height] = [Number(values.Width), Number(values.Height)];
  return {
    item: { ...baseItem(family.name), kind: family.kind, body: { type: 'box', x: 0, y: -20, z: 0, w: width, d: 40, h: height } },
    library: 'family',
    stretch: ['x', 'z'],
    typeKey: baseOf(family),
    place: ({ wall, offset, sill, face, hand, ...spec }) => placeFamilyOpening({ wall, offset, sill, face, hand, family: family.key, values: { ...values, Width: spec.width, Height: spec.height } }),
  };
}
