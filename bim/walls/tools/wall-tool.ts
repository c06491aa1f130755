/// Drawing walls: click after click, or by typed lengths, each segment a wall at once and an undo step of its own.
/// The person draws a line of the wall, such as its outer face; the walls stand beside it and meet at the corners.

import { along, angleOf, direction, distance, polygonArea, sub, turned, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { Level } from '../../model/levels';
import type { Side } from '../wall';
import { placementReference, typeName, wallTypes } from '../wall-types';
import { lengthInput, optionField, selectInput } from '../../plan/draw/fields';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import type { SnapResult } from '../../plan/snap/snap';
import { drawWallPath } from '../draw-path';
import { wallPath, type PathReference } from '../plan/wall-path';
import { previewOutlines, type DrawnWall } from '../plan/wall-preview';
import type { TypedPoint } from '../../core/units';

export interface WallSettings {
  typeKey: string;
  reference: PathReference;
  side: Side; // the exterior one of a wall that stands alone, seen along the line drawn
  top: string; // "level", "level:" and a GlobalId, or "fixed"
  height: number; // mm, for "fixed"
  baseOffset: number;
}

declare module '../../core/state' {
  interface State {
    wallSettings?: WallSettings; // what the wall tool draws with
  }
}

const [wallIcon] = iconNames('wall');
const DEFAULT_HEIGHT = 2438.4; // mm
const CLOSE = 1; // mm
const SAME = 5; // px between two clicks that mean one place

/// The exterior side of a chain: the one that it bends away from. A straight one takes what was set.
export function exteriorOf(points: readonly Point[], set: Side): Side {
  const area = polygonArea(points);
  return Math.abs(area) < 1 ? set : area > 0 ? 'right' : 'left';
}

/// The top of walls being drawn: a level, or a height.
export function drawTop(settings: Pick<WallSettings, 'top' | 'height'>, above: readonly Level[], height: number | undefined): { topLevel: string; height: number } {
  const further = above.find(({ guid }) => settings.top === `level:${guid}`);
  if (further) return { topLevel: further.guid, height: 0 };
  if (settings.top !== 'fixed' && above.length) return { topLevel: above[0].guid, height: 0 };
  return { topLevel: '', height: (settings.top === 'fixed' && settings.height) || height || DEFAULT_HEIGHT };
}

export function wallTool(kit: () => DrawKit, settings: WallSettings): DrawExtension {
  let guids: (string | undefined)[] = []; // of the chain's walls
  let turnedOver = false; // the person turned the chain's exterior side by hand
  let snap: SnapResult | null = null;
  let clicked: Point | null = null; // the last corner's click on the page
  let options: HTMLElement | null = null;
  let typed: TypedBox | null = null;

  const box = () =>
    (typed ??= createTypedBox({
      view: kit().pv,
      label: kit().t('plan.typed.length'),
      angleLabel: kit().t('plan.typed.angle'),
      changed: () => kit().redrawOverlay(),
      accept: (point) => {
        const to = point && typedTo(point);
        if (!to) {
          kit().status(kit().t('model.err.length'), true);
          return false;
        }
        place(to);
        clicked = null;
        return true;
      },
    }));

  const above = () => {
    const { S } = kit();
    const levels = S.data?.levels ?? [];
    return levels.slice(levels.findIndex(({ id }) => id === S.level) + 1);
  };

  /// What walls can go up to from here. A choice that is gone falls back to the next level.
  const fillTopOpts = (): [string, string][] => {
    const { t } = kit();
    const [next, ...further] = above();
    const tops: [string, string][] = [
      ['level', next?.name ?? t('model.wall.top.storey')],
      ...further.map(({ guid, name }): [string, string] => [`level:${guid}`, t('model.wall.top.upto', { level: name })]),
      ['fixed', t('model.wall.top.fixed')],
    ];
    if (!tops.some(([value]) => value === settings.top)) settings.top = 'level';
    return tops;
  };

  /// Where the pointer's line ends when its length or angle is typed.
  const aimed = (): Point | null => {
    const from = kit().S.chain.at(-1);
    if (!snap || !from || !typed?.typing) return snap?.p ?? null;
    if (typed.place) return typedTo(typed.place);
    const angle = typed.angle === null ? angleOf(sub(snap.p, from)) : pageAngle(typed.angle);
    return along(from, direction(angle), typed.length ?? distance(from, snap.p));
  };
  const pageAngle = (degrees: number) => ((degrees - kit().pv.turn) * Math.PI) / 180;

  const typedTo = (point: TypedPoint): Point | null => {
    const from = kit().S.chain.at(-1);
    if (point.kind === 'abs') return [point.x, point.y];
    if (!from) return null;
    if (point.kind === 'rel') return [from[0] + point.dx, from[1] + point.dy];
    const angle = point.kind === 'polar' ? pageAngle(point.angle) : snap ? angleOf(sub(snap.p, from)) : 0;
    return along(from, direction(angle), point.len);
  };

  const place = (p: Point) => {
    const { S } = kit();
    const chain = S.chain;
    if (!chain.length) {
      S.chain = [p];
      guids = [];
      return kit().faceChanged();
    }
    if (distance(p, chain[chain.length - 1]) < CLOSE) return;
    const closes = chain.length > 2 && distance(p, chain[0]) < CLOSE;
    const points = [...chain, closes ? chain[0] : p];
    if (!write(points)) return;
    S.chain = points;
    if (closes) end();
    kit().faceChanged();
  };

  const write = (points: Point[]): boolean => {
    const { level, commit, t } = kit();
    if (!level) return false;
    const top = drawTop(settings, above(), level.height);
    const { typeKey, reference, baseOffset } = settings;
    const path = { storey: level.guid, points, guids: [...guids], typeKey, reference, extSide: sideOf(points), baseOffset, ...top };
    const result = commit(drawWallPath(path), { label: t('wall'), verb: t('model.verb.drew') });
    if (!result) return false;
    guids[points.length - 2] = [...result.made].find(([, id]) => id === result.id)?.[0];
    return true;
  };

  const sideOf = (points: readonly Point[]): Side => (turnedOver ? settings.side : exteriorOf(points, settings.side));

  const end = () => {
    kit().S.chain = [];
    guids = [];
    turnedOver = false;
    snap = null; // its guides lead from the last corner
    typed?.hide();
    kit().tracker.clear();
    kit().faceChanged();
  };

  const fill = () => {
    const { t, level } = kit();
    options ??= h('div', { class: 'plan-options' });
    const redraw = () => {
      fill();
      kit().redrawOverlay();
    };
    const types = wallTypes(kit().writer());
    if (!types.some(({ key }) => key === settings.typeKey)) settings.typeKey = types[0].key;
    const refused = () => kit().status(t('model.err.length'), true);
    const tops = fillTopOpts();
    const references: PathReference[] = ['outside', 'center', 'inside'];
    options.replaceChildren(
      optionField(t('wall.type'), selectInput(types.map((type) => [type.key, typeName(type)]), settings.typeKey, 'type', (key) => ((settings.typeKey = key), redraw()))),
      optionField(t('wall.line'), selectInput(references.map((each) => [each, t(`wall.line.${each}`)]), settings.reference, 'just', (value) => ((settings.reference = value as PathReference), redraw()))),
      optionField(t('wall.height'), selectInput(tops, settings.top, 'top', (value) => ((settings.top = value), redraw()))),
      ...(settings.top === 'fixed'
        ? [optionField('', lengthInput(settings.height || level?.height || DEFAULT_HEIGHT, 'height', (mm) => ((settings.height = mm), redraw()), { refused }))]
        : []),
      optionField(t('wall.offset'), lengthInput(settings.baseOffset, 'base', (mm) => ((settings.baseOffset = mm), redraw()), { any: true, refused })),
    );
    return options;
  };

  return {
    tools: ['wall'],
    face() {
      const { S, t } = kit();
      return { label: t('wall'), icon: wallIcon, options: options ?? fill(), hint: t(S.chain.length > 2 ? 'wall.hint.close' : S.chain.length ? 'wall.hint.next' : 'wall.hint.first') };
    },
    toolChanged(name) {
      if (name === 'wall') fill();
      else typed?.hide();
      guids = [];
      snap = null;
      clicked = null;
    },
    refresh() {
      if (options) fill();
      // an undo may have taken the newest walls of the chain
      const { S, writer } = kit();
      const w = guids.length ? writer() : null;
      while (w && guids.length && w.byGuid(guids.at(-1)) === null) {
        guids.pop();
        S.chain = S.chain.slice(0, -1);
      }
    },
    move(p, event) {
      snap = kit().snapAt(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      snap = kit().snapAt(p, event);
      const { S, round, pv } = kit();
      // two clicks on one spot may snap to different places
      const page: Point = [event.clientX, event.clientY];
      const again = !!S.chain.length && ((clicked && distance(page, clicked) < SAME) || distance(snap.p, S.chain.at(-1)!) * pv.scale < SAME);
      if (again && !typed?.typing) return;
      clicked = page;
      // a first corner that nothing catches begins at a round place
      if (!S.chain.length && snap.kind === 'free') snap.p = [Math.round(p[0] / round) * round, Math.round(p[1] / round) * round];
      place(aimed() ?? snap.p);
      typed?.stop();
    },
    dbl: end,
    typed(character) {
      // a place can be typed before there is a first point, and before the pointer moves
      const { S, pv, snapAt } = kit();
      const from = S.chain.at(-1);
      const at = S.last ?? from ?? pv.fromCanvas(pv.w / 2, pv.h2 / 2);
      snap ??= snapAt(at, { shiftKey: false });
      if (!from) box().show(pv.toScreen(at), 0, null);
      box().start(character);
      return true;
    },
    key(_, key) {
      if (key === ' ') {
        settings.side = sideOf([...kit().S.chain, ...(snap ? [snap.p] : [])]) === 'left' ? 'right' : 'left';
        turnedOver = true;
        return true;
      }
      const { S } = kit();
      if (!S.chain.length) return false;
      if (key === 'enter') end();
      if (key === 'backspace') {
        if (S.chain.length === 1) end();
        else kit().undo();
      }
      return true;
    },
    escape() {
      if (!kit().S.chain.length) return false;
      end();
      return true;
    },
    overlay(overlay: OverlayRecord) {
      const { S, pv, wallsHere } = kit();
      if (S.tool !== 'wall' || !snap) return;
      const from = S.chain.at(-1);
      const to = aimed()!;
      overlay.snap = snap;
      overlay.dashed.push(...snap.guides);
      if (!from) return;
      const length = distance(from, to);
      const turn = (angleOf(turned(sub(to, from), (pv.turn * Math.PI) / 180)) * 180) / Math.PI;
      box().show(pv.toScreen(to), length, turn);
      if (length < CLOSE) return;
      const { typeKey, reference } = settings;
      const closes = S.chain.length > 2 && distance(to, S.chain[0]) < CLOSE;
      const points = [...S.chain, closes ? S.chain[0] : to];
      const side = sideOf(points);
      const { thickness, axisOffset } = placementReference(reference, kit().projectWallType(typeKey), side);
      const path = wallPath(points, thickness, reference, side, axisOffset);
      const drawn: DrawnWall[] = path.slice(-1).map((segment) => ({ ...segment, t: thickness }));
      // walls of this chain that the model does not show yet, or that this one moves
      const chain = path.slice(0, -1).map((segment) => ({ ...segment, t: thickness }));
      const others = wallsHere.filter(({ guid }) => !guids.includes(guid));
      overlay.walls.push(previewOutlines([...drawn, ...chain], others).own[0]);
    },
  };
}
