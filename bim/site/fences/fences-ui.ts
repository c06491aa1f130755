/// Fences in the plan: drawing them, setting gates, dragging their corners and bending their pieces.

import { arcMid, arcPoints, bulgeThrough } from '../../../base/arcs';
import { distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { libraryPlaces } from '../../core/library-service';
import type { HalvynContext, SectionContent } from '../../core/state';
import { fmtLen, lenMark, unitMark } from '../../core/units';
import { wordsOf } from '../../core/words-of';
import { apply, I4, invert } from '../../ifc/geometry/math';
import { listOnline, loadOnline, type OnlineEntry } from '../../library/online';
import { readLevels } from '../../model/levels';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import type { OwnKind } from '../../plan/tools/owned-ui';
import { reading } from '../../plan/tools/reading-ui';
import { rowsOf } from '../../plan/tools/rows-ui';
import { spotTool } from '../../plan/tools/spot-tool-ui';
import { parsed } from '../../write/rows';
import { lineTool } from '../line-tool-ui';
import type { Ground } from '../terrain/ground-here-ui';
import { toWorld } from '../terrain/ground-tools-ui';
import { FENCE_DEFAULTS, FENCE_SLOPES, FENCE_STYLES, fencePlan, layFence, nearestOnFence, piecesOf, type Fence, type FenceLayout } from './fence-layout';
import { fenceTypeOf, type FenceType } from './fence-types';
import { changeFence, FENCE_PSET, placeFence, readFences, removeFences, type FenceInModel } from './fences';

const [fenceIcon, gateIcon] = iconNames('fence', 'door');

export const FENCE_TOOLS = ['fence', 'fencegate'];

export const fenceKinds: OwnKind[] = [{ kind: 'fence', className: 'IFCRAILING', pset: FENCE_PSET, label: 'fence.name', remove: removeFences }];

type Shown = FenceInModel & { layout: FenceLayout };

export interface FencesHere {
  shown: boolean; // on this level
  fences: Shown[]; // in the plan
}

export const fencesHere = (kit: () => DrawKit, ground: Ground) =>
  reading(
    kit,
    (w, level): FencesHere => {
      const toPlan = invert(w.storeyWorld(level)) ?? I4;
      return {
        shown: ground().terrain ? ground().shown : readLevels(w)[0]?.id === level,
        fences: readFences(w).map((fence) => {
          const there = { ...fence, pts: fence.pts.map(([x, y]) => apply(toPlan, x, y, 0).slice(0, 2) as Point) };
          return { ...there, layout: layFence(there, () => 0) };
        }),
      };
    },
    { shown: false, fences: [] },
  );

export function fencePicture(kit: () => DrawKit, here: () => FencesHere, working: () => boolean): DrawExtension {
  return {
    tools: [],
    ownKeys(keys, keyBase) {
      for (const { id } of here().fences) keys.add(keyBase + id);
    },
    scene(scene) {
      if (!(here().shown || working()) || kit().S.kind !== 'plan') return;
      for (const { id, layout } of here().fences) {
        const { lines, posts, swings, leaves } = fencePlan(layout);
        scene.symbols.push({ key: kit().kb + id, ground: true, lines: [...lines, ...leaves], thin: posts, arcs: swings, pickLines: [...lines, ...leaves], pen: { w: 1.1, dash: 'solid', color: 'ink' } });
      }
    },
  };
}

const FILE = '#file'; // of the list of types

export function fenceTool(app: HalvynContext, kit: () => DrawKit): DrawExtension {
  const { t } = app;
  const settings: Pick<Fence, 'style' | 'terrain' | 'height' | 'postSpacing' | 'type' | 'sizes'> = { ...FENCE_DEFAULTS };
  let offered: OnlineEntry[] | null = null; // by the library; asked once somebody draws a fence
  const use = (type: FenceType | null) => {
    Object.assign(settings, { type: undefined, sizes: undefined }, type);
    if (type) app.status(t('fence.type.used', { name: type.type }), false, true);
    options.refresh();
  };
  const choose = async (value: string) => {
    if (!value) return use(null);
    const entry = offered?.find(({ uuid }) => uuid === value);
    const [file] = value === FILE ? await app.host.openFile([{ description: 'JSON', extensions: ['.json'] }]) : [];
    if (!entry && !file) return options.refresh();
    const type = fenceTypeOf(file ? parsed(await file.text()) : (await loadOnline(entry!)).item);
    if (type) use(type);
    else {
      app.status(t('fence.err.item'), true);
      options.refresh();
    }
  };
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length } = fieldsOf(settings);
    const types = (offered ?? []).map(({ uuid, name }) => [uuid, name] as const);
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
    ];
  });
  const tool = lineTool(kit, {
    tool: 'fence',
    closes: true,
    face: () => ({ label: t('fence.name'), icon: fenceIcon, hint: t('fence.hint'), options: options.element }),
    finish: (points) => !!kit().commit(placeFence({ ...settings, pts: toWorld(kit(), points), level: kit().level?.elevation ?? 0 }), { label: t('fence.name'), verb: t('model.verb.placed') }),
  });
  return {
    ...tool,
    toolChanged(name) {
      tool.toolChanged?.(name);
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
  const under = (p: Point) => {
    const [near] = here().fences.map((fence) => ({ fence, ...nearestOnFence(fence, p) })).sort((a, b) => a.away - b.away);
    return near?.away <= Math.max(300, kit().pv.pxToMm(NEAR)) ? near : null;
  };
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
      const { leaves, lines } = fencePlan(layFence({ ...near.fence, gates: withGate(near) }, () => 0));
      overlay.lines.push(...(leaves as never[]), ...(lines as never[]));
      overlay.hud = { p, text: lenMark(settings.width, kit().units) };
    },
  });
}

interface Grip {
  at: number; // of the corner, or of the piece
  bend: boolean;
  p: Point;
}

const REACH = 9; // px

/// Grips on one picked fence: corners go where they are dragged, the middle of a piece bends it.
export function fenceGrips(kit: () => DrawKit, here: () => FencesHere): DrawExtension {
  let drag: { fence: Shown; grip: Grip; to: Point } | null = null;
  const picked = (): Shown | null => {
    const { S, selectedKeys, kb } = kit();
    const keys = S.tool === 'select' && S.kind === 'plan' ? selectedKeys() : [];
    return keys.length === 1 ? (here().fences.find(({ id }) => kb + id === keys[0]) ?? null) : null;
  };
  const gripsOf = (fence: Fence): Grip[] => [
    ...fence.pts.map((p, at) => ({ at, bend: false, p })),
    ...piecesOf(fence).map(({ a, b, bulge }, at) => ({ at, bend: true, p: arcMid(a, b, bulge) })),
  ];
  const changed = ({ fence, grip, to }: NonNullable<typeof drag>): Pick<Fence, 'pts' | 'bulges'> => {
    if (!grip.bend) return { pts: fence.pts.with(grip.at, to), bulges: fence.bulges };
    const { a, b } = piecesOf(fence)[grip.at];
    const bulge = bulgeThrough(a, to, b);
    return { pts: fence.pts, bulges: fence.bulges.with(grip.at, Math.abs(bulge) < 0.02 ? 0 : bulge) };
  };
  const tooRound = ({ bulges }: Pick<Fence, 'bulges'>) => bulges.some((bulge) => Math.abs(bulge) > 1);
  return {
    tools: [],
    down(p) {
      const fence = picked();
      const grip = fence && gripsOf(fence).find((each) => distance(p, each.p) <= kit().pv.pxToMm(REACH));
      drag = grip ? { fence, grip, to: grip.p } : null;
      return !!drag;
    },
    move(p, event) {
      if (drag) drag.to = drag.grip.bend ? p : kit().snapAt(p, event).p;
    },
    up(_, __, { moved, cancel }) {
      const done = drag;
      drag = null;
      if (!done || cancel || moved <= 4) return;
      const { pts, bulges } = changed(done);
      const { commit, t, kb, status } = kit();
      if (tooRound({ bulges })) return status(t('fence.err.bend'), true);
      commit(changeFence(done.fence.guid, { pts: toWorld(kit(), pts), bulges }), { label: t('fence.name'), verb: t('model.verb.changed'), select: [kb + done.fence.id] });
    },
    overlay(overlay) {
      const fence = drag?.fence ?? picked();
      if (!fence) return;
      const now = { ...fence, ...(drag && changed(drag)) };
      for (const { a, b, bulge } of piecesOf(now)) {
        const line = [a, ...arcPoints(a, b, bulge), b];
        overlay.lines.push(...line.slice(1).map((p, i): [number, number, number, number] => [...line[i], ...p]));
      }
      overlay.bad ||= tooRound(now);
      for (const { p, bend } of gripsOf(now)) overlay.grips.push({ p, kind: bend ? 'side' : 'end' });
    },
  };
}

export function fenceSection(kit: DrawKit, { fences }: FencesHere, ids: ReadonlySet<number>): SectionContent[] | null {
  const picked = fences.filter(({ id }) => ids.has(id));
  if (!picked.length || picked.length !== ids.size) return null;
  const { t, units } = kit;
  const rows = rowsOf<Shown, Partial<Fence>>(kit, picked, t('fence.name'), ({ guid }, changes) => changeFence(guid, changes));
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
      { label: t('fence.length'), value: fmtLen(sum(({ layout }) => layout.length), units), unit: units === 'ftin' ? '' : unitMark(units) },
      { label: t('fence.posts'), value: String(sum(({ layout }) => layout.posts.length)) },
      ...(picked.length > 1 ? [] : one.gates.map((gate, i) => ({
        ...rows.length('fence.gate', () => gate.width, (width) => ({ gates: width < 300 ? one.gates.toSpliced(i, 1) : one.gates.with(i, { ...gate, width }) }), 0),
        label: t('fence.gate.n', { n: i + 1 }),
        tip: t('fence.gate.n.tip'),
      }))),
    ],
  }];
}
