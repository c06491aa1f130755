/// Placing devices. What is mounted on walls goes to the nearest face, everything else where the pointer is. A second
/// tool tells a switch which lights are its own.

import { along, direction, distance, left, meetLines, segmentsCross, sub, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import { lenMark } from '../core/units';
import type { DrawExtension, DrawKit, OverlayRecord } from '../plan/draw/kit';
import { either } from '../plan/tools/either-ui';
import { createOptions, type OptionField } from '../plan/tools/options-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { straightPoly } from '../structure/beams';
import { placeOnCircuit } from './circuits';
import { GROUPS, groupOf, isLight, isSwitch, kindOf, type Group, type Kind } from './device-kinds';
import { hostSpot, linkLight, usualHeight, type Device, type LinkedWall } from './devices';
import { symbolOf } from './symbols';
import { REACH, type WallSpot } from '../walls/wall-spot';

/**
 * Icons and groups are paired by position, so both lists must keep the same order: 'bulb' and
 * 'light' are both third.
 */
export const ICONS: Record<Group, string> = Object.fromEntries(
  iconNames('outlet', 'toggle-right', 'bulb', 'layout-board').map((icon, i) => [(['socket', 'switch', 'light', 'board'] as const)[i], icon]),
) as Record<Group, string>;
const [linkIcon] = iconNames('link');

/**
 * Measured on the screen, so the reach in the plan grows as one zooms out. Its users set a least
 * reach in millimetres beside it.
 */
const NEAR = 30; // px

/**
 * One such object lasts as long as the tools do. The option fields write into it, and the preview
 * and the click read it when they run.
 */
interface Settings {
  kind: Kind;
  circuit: string;
  height: number | null; // mm; null for the kind's own
  from: string; // whose walls take devices: "all", "model" for this model's, or a link's id
}

export interface DeviceTools {
  extension: DrawExtension;
  /// The group that the tool places now.
  group(): Group;
  choose(group: Group): void;
  /// Goes on placing a kind.
  take(kind: Kind): void;
}

/**
 * Two spot tools share one set of settings and options: one looks for a wall face, the other takes
 * the pointer's place. The mount of the current kind decides between them, and both end in put,
 * which commits the device.
 */
export function deviceTools(kit: () => DrawKit): DeviceTools {
  const { t } = kit();
  const settings: Settings = { kind: 'socket', circuit: '', height: null, from: 'all' };
  // Lets a group come back with the kind last chosen in it: after 'socket.double' and a turn to
  // switches, choosing sockets gives 'socket.double' again.
  const last: Partial<Record<Group, Kind>> = {}; // placed of each group
  // The height goes back to null with each choice, else 300 typed for a socket would also hold for
  // a switch, whose own is 1050. Circuit and source of walls stay.
  const choose = (kind: Kind) => {
    settings.kind = last[groupOf(kind)] = kind;
    settings.height = null;
  };
  // The fields depend on the kind, so whoever changes the kind from outside must call refresh. A
  // board, alone in its group, gets neither a choice of kinds nor a circuit; ceiling kinds get no
  // height.
  const options = createOptions(kit, (): OptionField[] => {
    const { kind, circuit, height, from } = settings;
    const links = kindOf(kind).mount === 'wall' ? ((kit().ask('linksHere') as { id: string; name: string }[] | undefined) ?? []) : [];
    const kinds = GROUPS[groupOf(kind)];
    return [
      ...(kinds.length > 1 ? [{ kind: 'choice' as const, id: 'kind', label: t('res.el.kind'), value: kind, choices: kinds.map((each) => [each, t(`res.el.kind.${each}`)] as const), set: (each: string) => choose(each as Kind) }] : []),
      ...(kind === 'board' ? [] : [{ kind: 'text' as const, id: 'circuit', label: t('res.el.sch.circuit'), value: circuit, placeholder: t('res.el.nocircuit'), set: (text: string) => void (settings.circuit = text) }]),
      ...(kindOf(kind).mount === 'ceiling' ? [] : [{ kind: 'length' as const, id: 'height', label: t('res.el.sch.height'), value: height ?? usualHeight(kind, kit().units), least: 0, set: (mm: number) => void (settings.height = mm) }]),
      ...(links.length ? [{ kind: 'choice' as const, id: 'from', label: t('res.el.from'), value: from, choices: [['all', t('res.el.from.all')], ['model', t('res.el.from.model')], ...links.map(({ id, name }) => [id, name] as const)] as const, set: (each: string) => void (settings.from = each) }] : []),
    ];
  });

  // A wall spot brings its wall, side, offset and angle; a free one brings only the point, and the
  // others stay undefined.
  const put = (spot: Pick<Partial<WallSpot>, 'wall' | 'side' | 'offset' | 'angle'> & { at: Point; link?: string }) => {
    const { level, commit, units } = kit();
    const { kind, circuit, height } = settings;
    if (!level) return;
    const { at, angle, wall, side, offset, link } = spot;
    // The circuit typed for an earlier kind is still in the settings while a board is placed,
    // though its field is hidden, so it is blanked here. A height is passed only if one was set.
    commit(placeOnCircuit({ level: level.guid, kind, units, circuit: kind === 'board' ? '' : circuit, at, angle, wall, side, offset, link, ...(height !== null && { height }) }), {
      label: t(`res.el.kind.${kind}`),
      verb: t('model.verb.placed'),
    });
  };
  const face = () => {
    const group = groupOf(settings.kind);
    return { label: t(`res.el.group.${group}`), icon: ICONS[group], hint: t(kindOf(settings.kind).mount === 'ceiling' ? 'res.el.hint.ceiling' : 'res.el.hint.wall') };
  };
  const shown = (overlay: OverlayRecord, at: Point, angle: number) => showDevice(kit(), overlay, settings.kind, at, angle);

  const onWall = spotTool(kit, {
    tool: 'electrical',
    face,
    options,
    click(p) {
      const spot = spotNear(kit(), p, settings.from);
      if (spot) put(spot);
      else kit().status(t('res.err.elwall'), true);
    },
    // Searches with the same arguments as the click, so the preview stands where the device will
    // go.
    show(overlay, p) {
      const spot = spotNear(kit(), p, settings.from);
      if (!spot) return void (overlay.hud = { p, text: t('res.el.hud.wall') });
      shown(overlay, spot.at, spot.angle);
      showDistance(kit(), overlay, spot);
      return undefined;
    },
  });
  // The quarter turn is for the preview only; put gets no angle from here.
  const free = spotTool(kit, { tool: 'electrical', snaps: true, face, options, click: (at) => put({ at }), show: (overlay, p) => shown(overlay, p, Math.PI / 2) });
  return {
    extension: either(() => (kindOf(settings.kind).mount === 'wall' ? onWall : free), [onWall, free]),
    group: () => groupOf(settings.kind),
    // The inner choose is the one above, which takes a kind. A group not used yet starts with its
    // first kind, such as 'luminaire' for lights.
    choose(group) {
      choose(last[group] ?? GROUPS[group][0]);
      options.refresh();
    },
    // The kind is set before the tool is switched on, so the tool starts with it.
    take(kind) {
      choose(kind);
      options.refresh();
      kit().setTool('electrical');
    },
  };
}

/// The walls of linked models at the level of the plan.
export const linkedWalls = (kit: DrawKit): readonly LinkedWall[] => (kit.ask('linkedWalls', kit.S.level) as LinkedWall[] | undefined) ?? [];

/**
 * With "all" both this model's walls and the linked ones compete, with "model" only the former,
 * and with a link's id only that link's. Null means that no wall is within reach.
 */
export function spotNear(kit: DrawKit, p: Point, from = 'all'): (WallSpot & { link: string }) | null {
  const linked = from === 'model' ? [] : linkedWalls(kit).filter(({ link }) => from === 'all' || link === from);
  return hostSpot(from === 'all' || from === 'model' ? kit.wallsHere : [], linked, p, Math.max(REACH, kit.pv.pxToMm(NEAR)));
}

/// A device as it would stand.
export function showDevice({ units, t }: DrawKit, overlay: OverlayRecord, kind: Kind, at: Point, angle: number): void {
  overlay.symbols.push({ key: '', ...symbolOf(kind, at, angle, units) });
  overlay.hud = { p: at, text: t(`res.el.kind.${kind}`) };
}

/// How far a place is from the nearer corner, along its wall.
export function showDistance(kit: DrawKit, overlay: OverlayRecord, { at, angle }: Pick<WallSpot, 'at' | 'angle'>): void {
  // Starting on the face itself, the rays along the wall could meet its own outline at once and
  // measure nothing.
  const from = along(at, direction(angle), 5); // clear of the wall itself
  const outlines = [...kit.S.outlines.values(), ...linkedWalls(kit).map(({ a, b, t }) => straightPoly(a, b, t))];
  // A ray of 50 m goes each way along the wall and keeps its nearest hit. A side that meets
  // nothing gives no entry.
  const ends = [-1, 1].flatMap((side) => {
    const far = along(from, left(direction(angle)), side * 50_000);
    const hits = outlines.flatMap((outline) =>
      outline.flatMap((a, i) => {
        const b = outline[(i + 1) % outline.length];
        // The crossing test comes first because meetLines gets points and directions, not ends,
        // and so can't tell whether the edge reaches that far.
        const hit = segmentsCross(from, far, a, b) ? meetLines(from, sub(far, from), a, sub(b, a)) : null;
        return hit ? [distance(from, hit)] : [];
      }));
    return hits.length ? [{ side, long: Math.min(...hits) }] : [];
  });
  // With hits at 1200 on side -1 and 3400 on side 1, the 1200 is shown, 16 px off. Without hits
  // near is undefined, and lengths up to 1 mm get no dimension.
  const [near] = ends.sort((a, b) => a.long - b.long);
  if (near && near.long > 1) overlay.dims.push({ a: at, b: along(at, left(direction(angle)), near.side * near.long), text: lenMark(near.long, kit.units), offPx: near.side * -16, hot: true });
}

/// Links switches with lights: a click on a switch takes it, clicks on lights add them or take them out.
export function linkTool(kit: () => DrawKit, devices: () => readonly Device[]): DrawExtension & { start(guid: string): void } {
  const { t } = kit();
  // Kept as an id and looked up in the current devices each time, so a switch that is gone counts
  // as none taken.
  let link = ''; // GlobalId of the switch
  const taken = () => devices().find(({ guid }) => guid === link);
  // The nearest device of the wanted sort, or undefined. At 5 mm per pixel 30 px make 150 mm, so
  // the floor of 250 holds; at 20 they make 600.
  const at = (p: Point, of: (kind: Kind) => boolean) => {
    const reach = kit().pv.pxToMm(NEAR);
    const near = devices().filter(({ kind, at: place }) => of(kind) && distance(place, p) <= Math.max(reach, 250));
    return near.sort((a, b) => distance(a.at, p) - distance(b.at, p))[0];
  };
  const tool = spotTool(kit, {
    tool: 'ellink',
    face: () => ({ label: t('res.el.link'), icon: linkIcon, hint: taken() ? t('res.el.hint.light', { tag: taken()!.tag }) : t('res.el.hint.switch') }),
    // Lights are tried first, but only once a switch is taken. The switch stays taken after a
    // link, so more lights can follow, and a click on another switch changes over to that one.
    click(p) {
      const own = taken();
      const light = own && at(p, isLight);
      if (light) return void kit().commit(linkLight(own.guid, light.guid), { label: `${own.name} ${own.tag}`, verb: t('model.verb.changed') });
      const found = at(p, isSwitch);
      if (!found) return kit().status(t(own ? 'res.el.nolight' : 'res.el.noswitch'), true);
      link = found.guid;
      return kit().faceChanged();
    },
    // The dashed line runs from the switch to the light that a click would take, or to the pointer
    // if none is near.
    show(overlay, p) {
      const own = taken();
      if (!own) return;
      overlay.hud = { p, text: t('res.el.hud.link', { tag: own.tag }) };
      overlay.dashed.push([...own.at, ...(at(p, isLight)?.at ?? p)]);
    },
    // Whether a switch was held must be read before the id is cleared, as the answer depends on
    // it.
    dropped() {
      const had = !!taken();
      link = '';
      kit().faceChanged();
      return had;
    },
  });
  return {
    ...tool,
    // The id is set after the change of tool, so that a drop on the way can't clear it.
    start(guid) {
      kit().setTool('ellink');
      link = guid;
      kit().faceChanged();
    },
  };
}
