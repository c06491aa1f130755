/// Fences in the plan: drawing them, setting gates, dragging their corners and bending their pieces.

import { arcMid, bulgeThrough } from '../../../base/arcs';
import { distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { libraryPlaces } from '../../core/library-service';
import type { HalvynContext, SectionContent } from '../../core/state';
import { fmtArea, fmtLen, lenMark, unitMark } from '../../core/units';
import { wordsOf } from '../../core/words-of';
import { I4, invert, pointThrough } from '../../ifc/geometry/math';
import { listOnline, loadOnline, type OnlineEntry } from '../../library/online';
import { readLevels } from '../../model/levels';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { ColumnAbout, Schedules } from '../../plan/schedules/schedules';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import type { OwnKind } from '../../plan/tools/owned-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { spotTool } from '../../plan/tools/spot-tool-ui';
import { parsed } from '../../write/rows';
import { lineTool } from '../line-tool-ui';
import type { Ground } from '../terrain/ground-here-ui';
import { toWorld } from '../terrain/ground-tools-ui';
import { groundAt } from '../terrain/terrain';
import { FENCE_DEFAULTS, FENCE_SLOPES, FENCE_STYLES, fenceParts, fencePlan, layFence, lineOf, nearestOnFence, piecesOf, pointAt, withoutCorner, type Fence, type FenceLayout, type FencePart } from './fence-layout';
import { fenceTypeOf, type FenceType } from './fence-types';
import { changeFence, FENCE_PSET, fenceFaults, placeFence, readFences, removeFences, type FenceInModel } from './fences';

const [fenceIcon, gateIcon] = iconNames('fence', 'door');

/**
 * The tool objects below use these same two names, and `takeFenceType` hands the first to
 * `setTool`, so a rename has to reach them all.
 */
export const FENCE_TOOLS = ['fence', 'fencegate'];

export const fenceKinds: OwnKind[] = [{ kind: 'fence', className: 'IFCRAILING', pset: FENCE_PSET, label: 'fence.name', remove: removeFences }];

/**
 * Here `pts` are in plan coordinates, not in the world's, and `layout` is laid on flat ground at
 * height 0. Lengths and posts can be read from it, but its heights say nothing of the terrain.
 */
type Shown = FenceInModel & { layout: FenceLayout };

export interface FencesHere {
  shown: boolean; // on this level
  fences: Shown[]; // in the plan
}

/**
 * Brings each fence from the world into the plan once, so that drawing, picking and grips share
 * one frame. What is written back has to go through `toWorld` first.
 */
export const fencesHere = (kit: () => DrawKit, ground: Ground) =>
  reading(
    kit,
    (w, level): FencesHere => {
      const toPlan = invert(w.storeyWorld(level)) ?? I4;
      // With a terrain the fences show wherever the ground does; without one they show on the
      // first level that `readLevels` gives.
      return {
        shown: ground().terrain ? ground().shown : readLevels(w)[0]?.id === level,
        fences: readFences(w).map((fence) => {
          // Only the corners need moving: gates are distances along the fence and bulges are
          // ratios, and neither changes when the plan is turned or shifted.
          const there = { ...fence, pts: fence.pts.map(pointThrough(toPlan)) };
          return { ...there, layout: layFence(there, () => 0) };
        }),
      };
    },
    { shown: false, fences: [] },
  );

export function fencePicture(kit: () => DrawKit, here: () => FencesHere, working: () => boolean): DrawExtension {
  return {
    tools: [],
    schedules: () => fenceSchedule(kit()),
    // The key is the base plus the fence's id, just as `scene` and `picked` build it. All three
    // must agree, or a drawn fence could not be found again from its selection.
    ownKeys(keys, keyBase) {
      for (const { id } of here().fences) keys.add(keyBase + id);
    },
    scene(scene) {
      // While `working()` holds, fences are drawn on levels that would otherwise hide them, but
      // still in plan views only.
      if (!(here().shown || working()) || kit().S.kind !== 'plan') return;
      for (const { id, layout } of here().fences) {
        const { lines, posts, swings, leaves } = fencePlan(layout);
        // Posts and swings are drawn but are not in `pickLines`, so picking goes by the run of the
        // fence and the gate leaves.
        scene.symbols.push({ key: kit().kb + id, ground: true, lines: [...lines, ...leaves], thin: posts, arcs: swings, pickLines: [...lines, ...leaves], pen: { w: 1.1, dash: 'solid', color: 'ink' } });
      }
    },
  };
}

/**
 * Stands among the uuids as a choice value, so it must never equal one; 'own' is used the same way
 * for a type that is not in the list.
 */
const FILE = '#file'; // of the list of types

export function fenceTool(app: HalvynContext, kit: () => DrawKit): DrawExtension {
  const { t } = app;
  // A copy of the defaults, changed in place by the option fields and by `use`. Both `finish` and
  // `options` read it, so the next fence is built as the last one was.
  const settings: Pick<Fence, 'style' | 'terrain' | 'height' | 'postSpacing' | 'type' | 'sizes'> & { smooth: boolean } = { ...FENCE_DEFAULTS, smooth: false };
  let offered: OnlineEntry[] | null = null; // by the library; asked once somebody draws a fence
  const use = (type: FenceType | null) => {
    // Type and sizes are cleared before the new type is laid over them. After a type with an 80 mm
    // post, one that gives no sizes leaves none behind, while a style or height it does not
    // mention stays as set.
    Object.assign(settings, { type: undefined, sizes: undefined }, type);
    if (type) app.status(t('fence.type.used', { name: type.type }), false, true);
    options.refresh();
  };
  // The empty value goes back to no type. 'own' matches no entry and is not the file choice, so it
  // only redraws the options, as does a file dialog that was closed without a file; the list then
  // shows the current type again.
  const choose = async (value: string) => {
    if (!value) return use(null);
    const entry = offered?.find(({ uuid }) => uuid === value);
    const [file] = value === FILE ? await app.host.openFile([{ description: 'JSON', extensions: ['.json'] }]) : [];
    if (!entry && !file) return options.refresh();
    // Both sources end in `fenceTypeOf`, so an item that is no fence type gives null and a
    // message, and the settings stay as they were.
    const type = fenceTypeOf(file ? parsed(await file.text()) : (await loadOnline(entry!)).item);
    if (type) use(type);
    else {
      app.status(t('fence.err.item'), true);
      options.refresh();
    }
  };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length, flag } = fieldsOf(settings);
    const types = (offered ?? []).map(({ uuid, name }) => [uuid, name] as const);
    // Settings hold only the type's name, so the entry is found by name, the first one where two
    // share it. A name the library does not list, such as one from a file, gets the extra entry
    // 'own'.
    const chosen = types.find(([, name]) => name === settings.type)?.[0] ?? (settings.type ? 'own' : '');
    return [
      {
        kind: 'choice', id: 'type', label: t('fence.type'), value: chosen,
        choices: [['', t('fence.type.none')], ...types, ...(chosen === 'own' ? [['own', settings.type!] as const] : []), [FILE, t('fence.type.file')]],
        set: (value) => void choose(value).catch((error: unknown) => app.status(wordsOf(error), true)),
      },
      choice('style', t('fence.style'), FENCE_STYLES.map((style) => [style, t(`fence.style.${style}`)])),
      length('height', t('fence.height'), 300),
      length('postSpacing', t('fence.spacing'), 300),
      choice('terrain', t('fence.slope'), FENCE_SLOPES.map((slope) => [slope, t(`fence.slope.${slope}`)])),
      flag('smooth', t('fence.smooth')),
    ];
  });
  const tool = lineTool(kit, {
    tool: 'fence',
    closes: true,
    face: () => ({ label: t('fence.name'), icon: fenceIcon, hint: t('fence.hint') }),
    options,
    // The points are turned into world coordinates here. The level's elevation goes along as the
    // height to stand on where there is no ground, and the result tells the line tool whether the
    // commit went through.
    finish: (points) => !!kit().commit(placeFence({ ...settings, pts: toWorld(kit(), points), level: kit().level?.elevation ?? 0 }), { label: t('fence.name'), verb: t('model.verb.placed') }),
  });
  return {
    ...tool,
    toolChanged(name) {
      tool.toolChanged?.(name);
      // Setting `offered` to an empty list before the answer arrives keeps a second change of tool
      // from asking again. Until then the options offer only no type, the type in use and the
      // file.
      if (name !== 'fence' || offered || !libraryPlaces().service) return;
      offered = [];
      void listOnline({ kind: 'type', per: 100 }).then(({ entries }) => {
        offered = entries.filter(({ category }) => category.startsWith('barrier'));
        options.refresh();
      }, () => undefined); // without the library there is still the file
    },
    /// The library hands a type over, and the tool is taken with it.
    takeFenceType(type: FenceType) {
      use(type);
      kit().setTool('fence');
      return true;
    },
  };
}

const NEAR = 14; // px

export function gateTool(kit: () => DrawKit, here: () => FencesHere): DrawExtension {
  const { t } = kit();
  const settings = { width: 1000 };
  const options = createOptions(kit, (): OptionField[] => [fieldsOf(settings).length('width', t('fence.gate.width'), 300)]);
  // The nearest fence counts if it is within 300 mm or 14 pixels, whichever is more: at 50 mm a
  // pixel the reach is 700 mm. With no fences `near` is undefined, the comparison fails and the
  // result is null.
  const under = (p: Point) => {
    const [near] = here().fences.map((fence) => ({ fence, ...nearestOnFence(fence, p) })).sort((a, b) => a.away - b.away);
    return near?.away <= Math.max(300, kit().pv.pxToMm(NEAR)) ? near : null;
  };
  // Makes a new list sorted along the fence and leaves the fence's own untouched. Preview and
  // click both use it, so what is shown is what gets placed.
  const withGate = ({ fence, s }: { fence: Fence; s: number }) => [...fence.gates, { s, width: settings.width }].sort((a, b) => a.s - b.s);
  return spotTool(kit, {
    tool: 'fencegate',
    face: () => ({ label: t('fence.gate.name'), icon: gateIcon, hint: t('fence.gate.hint') }),
    options,
    click(p) {
      const near = under(p);
      if (!near) return kit().status(t('fence.err.gate'), true);
      kit().commit(changeFence(near.fence.guid, { gates: withGate(near) }), { label: t('fence.gate.name'), verb: t('model.verb.placed') });
    },
    show(overlay, p) {
      const near = under(p);
      if (!near) return;
      // The whole fence is laid out again with the new gate, because a gate also shifts the posts
      // and bays around it.
      const { leaves, lines } = fencePlan(layFence({ ...near.fence, gates: withGate(near) }, () => 0));
      overlay.lines.push(...(leaves as never[]), ...(lines as never[]));
      overlay.hud = { p, text: lenMark(settings.width, kit().units) };
    },
  });
}

interface Grip {
  at: number; // of the corner, or of the piece
  kind: 'corner' | 'bend' | 'add';
  p: Point;
}

const REACH = 9; // px
const LONG = 80; // px, of a piece that has room for a grip that adds a corner

/// Grips on one picked fence: corners go where they are dragged, the middle of a piece bends it, and between the two a
/// new corner is pulled out. Delete takes the corner away that was clicked last.
export function fenceGrips(kit: () => DrawKit, here: () => FencesHere): DrawExtension {
  // `drag` lasts from press to release, `hot` is the grip under the pointer, and `chosen` is the
  // corner Delete would take. `chosen` holds the guid as well, since an index alone would fit a
  // corner of any other fence.
  let drag: { fence: Shown; grip: Grip; to: Point } | null = null;
  let hot: Grip | null = null;
  let chosen: { guid: string; at: number } | null = null;
  // Gives a fence only with the select tool in a plan and exactly one key selected; a single
  // selected thing that is no fence gives null too.
  const picked = (): Shown | null => {
    const { S, selectedKeys, kb } = kit();
    const keys = S.tool === 'select' && S.kind === 'plan' ? selectedKeys() : [];
    return keys.length === 1 ? (here().fences.find(({ id }) => kb + id === keys[0]) ?? null) : null;
  };
  // Corners come first, so `under` prefers them where grips overlap. On a 4000 mm piece the bend
  // grip sits at 2000 and the adding one at 1000, clear of each other. A smooth fence has no bend
  // grips, so there the adding grip takes the middle.
  const gripsOf = (fence: Fence): Grip[] => [
    ...fence.pts.map((p, at): Grip => ({ at, kind: 'corner', p })),
    ...piecesOf(fence).flatMap((piece, at): Grip[] => [
      ...(fence.smooth ? [] : [{ at, kind: 'bend', p: arcMid(piece.a, piece.b, piece.bulge) } as const]),
      ...(piece.length > kit().pv.pxToMm(LONG) ? [{ at, kind: 'add', p: pointAt(piece, piece.length * (fence.smooth ? 0.5 : 0.25)) } as const] : []),
    ]),
  ];
  const under = (fence: Fence, p: Point) => gripsOf(fence).find((each) => distance(p, each.p) <= kit().pv.pxToMm(REACH)) ?? null;
  // Works out the corners and bulges a drag would give, for both the preview and the write. It
  // works on copies, because the fence belongs to the shared reading and a cancelled drag must
  // leave it unchanged.
  const changed = ({ fence, grip: { at, kind }, to }: NonNullable<typeof drag>): Pick<Fence, 'pts' | 'bulges'> => {
    const { pts, bulges } = fence;
    if (kind === 'corner') return { pts: pts.with(at, to), bulges };
    // The split piece becomes two straight ones, so bulges still match pieces one to one: pulling
    // a corner out of piece 0 turns [0.3, 0.1] into [0, 0, 0.1].
    if (kind === 'add') return { pts: pts.toSpliced(at + 1, 0, to), bulges: bulges.toSpliced(at, 1, 0, 0) };
    const { a, b } = piecesOf(fence)[at];
    const bulge = bulgeThrough(a, to, b);
    // A nearly flat bend snaps to exactly 0, so that a piece can be made straight again by hand.
    return { pts, bulges: bulges.with(at, Math.abs(bulge) < 0.02 ? 0 : bulge) };
  };
  // A bulge of 1 is a half circle, to either side by its sign. Exactly 1 is still accepted; beyond
  // it the overlay turns bad and `up` refuses.
  const tooRound = ({ bulges }: Pick<Fence, 'bulges'>) => bulges.some((bulge) => Math.abs(bulge) > 1);
  // No gates are passed on, which makes `changeFence` work out their new distances. The fence is
  // selected again so that its grips stay in view.
  const write = (fence: Shown, { pts, bulges }: Pick<Fence, 'pts' | 'bulges'>) => {
    const { commit, t, kb } = kit();
    commit(changeFence(fence.guid, { pts: toWorld(kit(), pts), bulges }), { label: t('fence.name'), verb: t('model.verb.changed'), select: [kb + fence.id] });
  };
  // the plan hands keys to the tool in hand only, and here none is
  addEventListener(
    'keydown',
    (event) => {
      if ((event.key !== 'Delete' && event.key !== 'Backspace') || event.ctrlKey || event.metaKey || event.altKey || drag || !chosen || !kit().S.on) return;
      // Typing in a field or an open dialog keeps its own Delete. The target can be something
      // without `closest`, such as the document, hence the optional call.
      if (document.querySelector('dialog[open]') || (event.target as Element).closest?.('input, textarea, select, [contenteditable]')) return;
      const fence = picked();
      if (fence?.guid !== chosen.guid) return;
      event.preventDefault();
      // Listening in the capture phase and stopping here keeps later listeners from acting on the
      // same key press, which is meant for one corner and not for the selected fence.
      event.stopImmediatePropagation();
      const less = withoutCorner(fence, chosen.at);
      // Later corners move down by one index once this one is gone, so the choice is dropped and
      // the next Delete needs another click.
      chosen = null;
      if (less) write(fence, less);
      else kit().status(kit().t('fence.err.short'), true);
    },
    true,
  );
  return {
    tools: [],
    down(p) {
      const fence = picked();
      const grip = fence && under(fence, p);
      // The target starts on the grip itself, so a press without a move changes no geometry.
      // Returning false lets a press beside the grips go elsewhere.
      drag = grip ? { fence, grip, to: grip.p } : null;
      return !!drag;
    },
    move(p, event) {
      if (drag) {
        // Corners, old and new, snap like drawn points; a bend follows the bare pointer.
        drag.to = drag.grip.kind === 'bend' ? p : kit().snapAt(p, event).p;
        return;
      }
      const fence = picked();
      const grip = fence && under(fence, p);
      if (grip?.at !== hot?.at || grip?.kind !== hot?.kind) kit().redrawOverlay();
      hot = grip;
    },
    up(_, __, { moved, cancel }) {
      // The drag is cleared before anything else, so it ends on every path: cancelled, a mere
      // click, refused or written.
      const done = drag;
      drag = null;
      if (!done || cancel) return;
      // A movement of 4 or less is a click: on a corner it picks that corner for Delete, on
      // another grip it drops the earlier pick.
      if (moved <= 4) {
        chosen = done.grip.kind === 'corner' ? { guid: done.fence.guid, at: done.grip.at } : null;
        return;
      }
      const next = changed(done);
      if (tooRound(next)) return kit().status(kit().t('fence.err.bend'), true);
      write(done.fence, next);
    },
    overlay(overlay) {
      const fence = drag?.fence ?? picked();
      if (!fence) {
        // Once the fence is no longer picked the corner is forgotten, so picking the fence again
        // does not leave Delete aimed at an old corner.
        chosen = null;
        return;
      }
      // Without a drag the spread adds nothing. During one, corners and bulges come from the drag
      // while `layout` stays the old one, so only the pieces are read from here on.
      const now = { ...fence, ...(drag && changed(drag)) };
      for (const piece of piecesOf(now)) {
        const line = lineOf(piece);
        overlay.lines.push(...line.slice(1).map((p, i): [number, number, number, number] => [...line[i], ...p]));
      }
      overlay.bad ||= tooRound(now);
      for (const { p, kind, at } of gripsOf(now)) {
        // Nothing counts as pointed at during a drag, since pulling out a corner shifts the
        // indices that `hot` was taken with.
        const pointed = !drag && hot?.at === at && hot.kind === kind;
        const own = kind === 'corner' && chosen?.guid === fence.guid && chosen.at === at;
        overlay.grips.push({ p, kind: kind === 'corner' ? 'end' : 'side', hot: pointed || own, ...(pointed && kind !== 'corner' && { label: kit().t(`fence.grip.${kind}`) }) });
      }
    },
  };
}

/// The parts of all fences of the model, those of one kind together.
export function fenceSchedule({ t, units, writer }: DrawKit): Schedules {
  const w = writer();
  const fences = readFences(w);
  if (!fences.length) return {};
  const ground = groundAt(w);
  const rows = new Map<string, FencePart & { name: string; ids: Set<number> }>();
  for (const fence of fences) {
    const name = fence.type || t(`fence.style.${fence.style}`);
    for (const part of fenceParts(fence, layFence(fence, ([x, y]) => ground?.(x, y) ?? fence.level))) {
      // Gates are also told apart by width, so gates of 1000 and 1200 get a row each, while posts
      // or panels of different lengths add up in one row.
      const key = [name, part.part, part.kind, Math.round(part.size), part.part === 'gate' ? Math.round(part.length) : ''].join('|');
      // A new row takes its labels from the first part but starts its sums at zero, because the
      // loop below adds that part as well.
      const row = rows.get(key) ?? { ...part, name, count: 0, length: 0, area: 0, ids: new Set<number>() };
      rows.set(key, row);
      for (const each of ['count', 'length', 'area'] as const) row[each] += part[each];
      row.ids.add(fence.id);
    }
  }
  // Sorting is stable, so rows with the same name keep the order in which their parts were first
  // met.
  const all = [...rows.values()].sort((a, b) => a.name.localeCompare(b.name));
  const column = (id: 'fence' | 'part' | 'count' | 'size' | 'length' | 'area', kind: ColumnAbout['kind'], more: Partial<ColumnAbout> = {}): ColumnAbout => ({ id, title: t(`fence.sch.${id}`), kind, ...more });
  const about = [
    column('fence', 'text', { role: 'type' }),
    column('part', 'text'),
    column('count', 'count', { values: all.map(({ count }) => count) }),
    column('size', 'length', { sum: false, values: all.map(({ size }) => size) }),
    column('length', 'length', { sum: false, values: all.map(({ length }) => length) }),
    column('area', 'area', { values: all.map(({ area }) => area || null) }),
  ];
  // `rows`, `nums`, `ids` and the values in `about` all follow the order of `all`; sorting or
  // filtering one of them alone would tie numbers to the wrong fences.
  return {
    fences: {
      title: t('fence.sch'),
      head: about.map(({ title }) => title),
      rows: all.map(({ name, part, kind, count, size, length, area }) => [name, t(kind ? `fence.part.${part}.${kind}` : `fence.part.${part}`), String(count), lenMark(size, units), lenMark(length, units), area ? fmtArea(area, units) : '']),
      nums: all.map(({ count, length, area }) => ({ count, length, area })),
      ids: all.map(({ ids }) => [...ids]),
      about,
    },
  };
}

/// How the picked fences stand on the ground.
function standing({ t, units, writer }: DrawKit, picked: readonly FenceInModel[]): { label: string; value: string }[] {
  const w = writer();
  const guids = new Set(picked.map(({ guid }) => guid));
  // The fences are read afresh by guid because the picked ones are in plan coordinates, while the
  // ground is looked up in the world's.
  const found = fenceFaults(w, readFences(w).filter(({ guid }) => guids.has(guid)));
  // An empty result means there is no ground, and then no row is shown; fences without problems do
  // come back, and they read as standing well.
  if (!found.length) return [];
  const worst = new Map<string, number>();
  for (const { code, is } of found.flatMap(({ problems }) => problems)) worst.set(code, Math.max(is, worst.get(code) ?? 0));
  // Each text gets the value both as a plain number and as a length, since some codes count and
  // others measure: two posts off the ground, or a gap of 450 mm.
  const said = [...worst].map(([code, is]) => t(`fence.stands.${code}`, { n: is, is: lenMark(Math.round(is), units) }));
  return [{ label: t('fence.stands'), value: said.join(', ') || t('fence.stands.well') }];
}

export function fenceSection(kit: DrawKit, { fences }: FencesHere, ids: ReadonlySet<number>): SectionContent[] | null {
  const picked = fences.filter(({ id }) => ids.has(id));
  // Anything picked besides fences makes the counts differ, so one fence and one other thing give
  // 1 against 2 and no section.
  if (!picked.length || picked.length !== ids.size) return null;
  const { t, units } = kit;
  const rows = rowsOf<Shown, Partial<Fence>>(kit, picked, t('fence.name'), ({ guid }, changes) => changeFence(guid, changes));
  // Gate rows belong to a single picked fence, as gates of several do not correspond. They accept
  // widths from 0, because a width under 300 takes that gate out of the list.
  const [one] = picked;
  const sum = (of: (fence: Shown) => number) => picked.reduce((total, fence) => total + of(fence), 0);
  return [{
    id: FENCE_PSET,
    title: t('fence.name'),
    rows: [
      ...(picked.some(({ type }) => type) ? [rows.text('fence.type', ({ type = '' }) => type)] : []),
      rows.choice('fence.style', ({ style }) => style, FENCE_STYLES.map((style) => [style, t(`fence.style.${style}`)]), (style) => ({ style: style as Fence['style'] })),
      rows.length('fence.height', ({ height }) => height, (height) => ({ height }), 300),
      rows.length('fence.spacing', ({ postSpacing }) => postSpacing, (postSpacing) => ({ postSpacing }), 300),
      rows.choice('fence.slope', ({ terrain }) => terrain, FENCE_SLOPES.map((slope) => [slope, t(`fence.slope.${slope}`)]), (terrain) => ({ terrain: terrain as Fence['terrain'] })),
      rows.flag('fence.smooth', ({ smooth }) => !!smooth, (smooth) => ({ smooth })),
      { label: t('fence.length'), value: fmtLen(sum(({ layout }) => layout.length), units), unit: units === 'ftin' ? '' : unitMark(units) },
      { label: t('fence.posts'), value: String(sum(({ layout }) => layout.posts.length)) },
      ...standing(kit, picked),
      ...(picked.length > 1 ? [] : one.gates.map((gate, i) => ({
        ...rows.length('fence.gate', () => gate.width, (width) => ({ gates: width < 300 ? one.gates.toSpliced(i, 1) : one.gates.with(i, { ...gate, width }) }), 0),
        label: t('fence.gate.n', { n: i + 1 }),
        tip: t('fence.gate.n.tip'),
      }))),
    ],
  }];
}
