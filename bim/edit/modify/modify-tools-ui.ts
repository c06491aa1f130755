/// Moving, copying, turning, scaling, mirroring, arraying, aligning and distributing what is picked, by points of the
/// plan or of the 3D view and by typed values. The tools only gather points and show what a click would do; each
/// command is one operation.

import { angleOf, distance, sub, turned, type Point } from '../../../base/plane';
import { Refusal } from '../../../base/refusal';
import { iconNames } from '../../../shell/icons/icon';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { createPen } from '../../plan/tools/pen-ui';
import { moveGridAxes } from '../../model/grids';
import type { DrawKit, ToolFace } from '../../plan/draw/kit';
import { lenMark } from '../../core/units';
import type { SnapKind, SnapResult } from '../../plan/snap/snap';
import { wallAt } from '../../walls/tools/opening-place';
import type { OpResult } from '../../write/operation';
import { alignMoves, distributeMoves, SIDES, type AlignSide, type AlignTo, type Moves } from '../transform/align';
import { linearCopies, linearFit, radialCopies, reflection, rotation, scaling, shift, type Motion } from '../../model/moving/motions';
import { arrayElements, moveElements, xformElements } from '../transform/transform-ops';
import { drawGhosts } from './ghosts';
import type { PointTool } from './in-3d-ui';
import { createPicks } from './picks-ui';
import { parseAngle, typedScale, typedSpacing } from './typed-values';
import { createValueBox, type ValueBox } from './value-box-ui';

/**
 * Runs the modify tools as one plan tool that switches on the name in kit().S.tool. Clicks gather
 * points: S.chain holds the start of a move, a mirror line or a linear array, while centre, ref
 * and hover serve turning and scaling. From this state motions and readout tell what a click would
 * do, and the command functions commit it. Typed values reach the same commands through the value
 * box, the pen or the options bar.
 */
export const MODIFY_TOOLS = ['move', 'rotate', 'scale', 'mirror', 'array', 'align', 'distribute'] as const;
export type ModifyTool = (typeof MODIFY_TOOLS)[number];

/**
 * In the order of MODIFY_TOOLS, because face finds an icon by the tool's index there.
 */
const ICONS = iconNames('arrows-move', 'rotate-clockwise-2', 'arrows-maximize', 'flip-vertical', 'layout-grid-add', 'layout-align-left', 'layout-distribute-vertical');
const COPY_ICON = iconNames('copy')[0];
const LEAST_ITEMS = 2;
const MOST_ITEMS = 500;
const STEP = 15; // degrees that Shift keeps a turn at
/**
 * Snap kinds that don't count as catching a point; with them an angle or a factor is rounded
 * instead of taken as it is.
 */
const FREE: ReadonlySet<SnapKind> = new Set<SnapKind>(['free', 'angle', 'align', 'track']);

export interface ModifySettings {
  copy: boolean; // the picked elements stay, and copies go
  mcopy: boolean; // the same for a mirror
  to: AlignTo;
  side: AlignSide;
  axis: 'h' | 'v';
  mode: 'gaps' | 'centers';
  amode: 'radial' | 'linear';
  acount: number; // items in all
  afill: number; // degrees
  afit: boolean; // the step is the whole span
  aspac: string; // the step, typed
}

export const modifySettings = (): ModifySettings => ({
  copy: false, mcopy: true, to: 'selection', side: 'left', axis: 'h', mode: 'gaps', amode: 'linear', acount: 3, afill: 360, afit: false, aspac: '',
});

export interface ModifyTools extends PointTool {
  /// Switches between moving and copying.
  toggleCopy(): void;
}

export function modifyTools(kit: () => DrawKit, settings: ModifySettings): ModifyTools {
  const picks = createPicks(kit);
  let centre: Point | null = null; // of a turn, a scale or a radial array
  // The point that a turn or a factor is measured from. It is set only while there is a centre,
  // and the functions that use both rely on that.
  let ref: Point | null = null;
  let hover: SnapResult | null = null; // once there is a centre
  let shiftKey = false;
  let box: ValueBox | null = null;

  const t = (key: string, values?: Record<string, unknown>) => kit().t(key, values);
  const tool = () => kit().S.tool as ModifyTool;
  const mine = () => (MODIFY_TOOLS as readonly string[]).includes(kit().S.tool);
  const turns = () => tool() === 'rotate' || tool() === 'scale';
  // Shows the message as an error and gives false, so a command can refuse with a single return.
  const bad = (key: string) => (kit().status(t(key), true), false);
  const base = () => kit().S.chain.at(0) ?? null;

  // Points

  const pen = createPen(kit, (p) => {
    const { S } = kit();
    const from = base();
    switch (tool()) {
      case 'move':
        // The first click sets the start, the second one does the work with the difference between
        // them.
        if (from) moveBy(sub(p, from));
        else S.chain = [p];
        break;
      case 'mirror':
        if (from) mirrorAbout(from, p);
        else S.chain = [p];
        break;
      case 'array':
        // A radial array needs one point only, its centre; a linear one needs two, like a move.
        if (settings.amode === 'radial') arrayRound(p);
        else if (from) arrayBy(sub(p, from));
        else S.chain = [p];
        break;
      case 'align':
        // Clicks come here only when aligning to a point. With the other settings picksNow makes
        // each click pick.
        align(p);
        break;
      default: // turning and scaling
        // From here on click leaves the pen aside and sends its points to pointRound, until the
        // centre is cleared.
        centre = p;
    }
    next();
  }, () => false, () => {
    // lengths typed at once move by them, the way that the pointer lies from what is picked
    const boxes = tool() === 'move' || (tool() === 'array' && settings.amode === 'linear') ? picks.boxed().map(({ box }) => box) : [];
    if (!boxes.length) return null;
    // The middle of all boxes together: the least low side and the greatest high side, halved.
    // Boxes from 0 to 2 and from 6 to 10 give 5.
    const middle = (low: 'x0' | 'y0', high: 'x1' | 'y1') => (Math.min(...boxes.map((box) => box[low])) + Math.max(...boxes.map((box) => box[high]))) / 2;
    // The boxes lie in the axes of the page, so their middle is turned back by the view's turn
    // into the plan.
    return turned([middle('x0', 'x1'), middle('y0', 'y1')], (-kit().pv.turn * Math.PI) / 180);
  });
  /// The points after the centre may lie anywhere: what is kept at whole steps is the angle, or the factor.
  const follow = (p: Point) => {
    // Shift is kept from the snapping, because here it holds the turn to whole steps in angleNow.
    hover = kit().snapAt(p, { shiftKey: false });
  };
  const pointRound = (p: Point) => {
    if (!ref) {
      // A point nearer than 1 to the centre isn't taken: it gives no clear direction, and
      // factorNow divides by this distance.
      if (distance(p, centre!) >= 1) ref = p;
    } else if (tool() === 'rotate') turn(angleNow(p));
    else scaleBy(factorNow(p));
    next();
  };
  // Where the tool points now: after the centre of a turn or a scale the caught point, otherwise
  // what the pen aims at.
  const aim = (): Point | null => (turns() && centre ? (hover?.p ?? null) : pen.aim);
  const drop = () => {
    kit().S.chain = [];
    centre = ref = hover = null;
    box?.hide();
    pen.rest();
  };
  const next = () => {
    kit().faceChanged();
    // Drawing the overlay also refreshes the 3D ghosts, since the joined tool does that after its
    // own overlay.
    kit().redrawOverlay();
  };

  /// The turn from the reference to a point. A point that nothing catches gives a whole degree.
  const angleNow = (p: Point): number => {
    const raw = ((angleOf(sub(p, centre!)) - angleOf(sub(ref!, centre!))) * 180) / Math.PI;
    // Brings the difference into -180 up to but not including 180, so the short way round is
    // taken. A raw -340 becomes 200 after adding 540, and 20 in the end; a half turn comes out as
    // -180.
    const angle = ((raw + 540) % 360) - 180;
    // With nothing caught, 52.4 becomes 52, or 45 with Shift, the nearest multiple of STEP.
    return caught() ? angle : shiftKey ? Math.round(angle / STEP) * STEP : Math.round(angle);
  };
  const factorNow = (p: Point): number => {
    // With the reference 400 from the centre and the pointer 500 from it, the factor is 1.25.
    const k = distance(p, centre!) / distance(ref!, centre!);
    return caught() ? k : Math.round(k * 100) / 100;
  };
  const caught = () => !!hover && !FREE.has(hover.kind);

  // Commands

  const done = <R extends OpResult>(result: R | null): boolean => {
    if (!result) return false;
    // When elements were made, the selection has to follow them: their ids go back as keys,
    // shifted by kb.
    if (result.made?.size) {
      const { S, kb } = kit();
      const ids = result.ids ?? [];
      S.reselect = () => ids.map((id) => kb + id);
    }
    return true;
  };
  const label = (n: number) => t('model.elements', { n });
  const where = () => ({ plan: kit().level?.guid });
  /// Keeps the selection, which the views forget when its elements are made anew.
  const meta = (n: number, verb: string) => ({ label: label(n), verb: t(verb), select: kit().selectedKeys() });

  const moveBy = (d: Point): boolean => {
    const guids = picks.guids();
    const axes = picks.gridTags();
    if (!guids.length && !axes.length) return bad('model.move.pick');
    // Written as a negated comparison so that NaN is refused together with a move by nothing.
    if (!(Math.abs(d[0]) + Math.abs(d[1]) > 0)) return bad('model.move.zero');
    const verb = settings.copy ? 'model.verb.copied' : 'model.verb.moved';
    // Cleared before the commit, so the next click starts a new move whatever comes of this one.
    kit().S.chain = [];
    if (!guids.length) {
      // Grid axes go only when no element is picked; with both, just the elements are handed on.
      return !!kit().commit(moveGridAxes(axes.map((tag) => ({ tag, d })), { storey: kit().level?.guid, copy: settings.copy }), meta(axes.length, verb));
    }
    return done(kit().commit(moveElements(guids.map((guid) => ({ guid, dx: d[0], dy: d[1] })), { copy: settings.copy, ...where() }), meta(guids.length, verb)));
  };
  const xform = (motion: () => Motion, copy: boolean, verb: string): boolean => {
    const guids = picks.guids();
    let made: Motion;
    try {
      // The motion comes as a function so that a refusal while it is built is caught here and
      // shown as a message. The gathered points then stay, as drop isn't reached.
      made = motion();
    } catch (error) {
      if (error instanceof Refusal) return bad(error.key);
      throw error;
    }
    const committed = done(kit().commit(xformElements(guids, made, { copy, ...where() }), meta(guids.length, verb)));
    // Once the commit has been tried the points are used up, also when it gave no result.
    drop();
    return committed;
  };
  const turn = (degrees: number): boolean => {
    if (!picks.guids().length) return bad('model.rotate.pick');
    if (!centre) return bad('model.rotate.centre');
    const rest = Math.abs(degrees % 360);
    // Full turns are refused with a tolerance on both sides: 720 leaves a rest of 0, and a hair
    // under 360 counts as well. NaN is refused by the first test.
    if (!Number.isFinite(degrees) || rest < 1e-9 || 360 - rest < 1e-9) return bad('model.rotate.zero');
    // A constant keeps its non-null type inside the function passed on; the variable centre, which
    // drop resets, wouldn't.
    const at = centre;
    return xform(() => rotation(at, degrees), settings.copy, settings.copy ? 'model.verb.copied' : 'model.verb.rotated');
  };
  const scaleBy = (k: number): boolean => {
    if (!picks.guids().length) return bad('model.scale.pick');
    if (!centre) return bad('model.scale.base');
    const at = centre;
    return xform(() => scaling(at, k), settings.copy, settings.copy ? 'model.verb.copied' : 'model.verb.scaled');
  };
  const mirrorAbout = (p: Point, q: Point): boolean => {
    if (!picks.guids().length) return bad('model.mirror.pick');
    // Mirroring has its own copy setting, which starts switched on, so it doesn't follow that of
    // the other tools.
    return xform(() => reflection(p, q), settings.mcopy, settings.mcopy ? 'model.verb.mirrorcopied' : 'model.verb.mirrored');
  };

  const copiesRound = (at: Point): Motion[] | string => {
    const n = Math.floor(settings.acount);
    // A count of 3.7 has become 3 by now; NaN fails both comparisons and is refused too. A string
    // as the result is the key of a message: array shows it, while the preview just draws nothing.
    if (!(n >= LEAST_ITEMS && n <= MOST_ITEMS)) return 'model.array.err.count';
    return Number.isFinite(settings.afill) && Math.abs(settings.afill) > 1e-9 ? radialCopies(at, n, settings.afill) : 'model.array.err.fill';
  };
  const copiesBy = (step: Point | null): Motion[] | string => {
    const n = Math.floor(settings.acount);
    if (!(n >= LEAST_ITEMS && n <= MOST_ITEMS)) return 'model.array.err.count';
    if (!step || !(Math.abs(step[0]) + Math.abs(step[1]) > 0)) return 'model.array.err.spacing';
    return (settings.afit ? linearFit : linearCopies)(step, n);
  };
  const array = (motions: Motion[] | string): boolean => {
    const guids = picks.guids();
    if (!guids.length) return bad('model.array.pick');
    if (typeof motions === 'string') return bad(motions);
    const committed = done(kit().commit(arrayElements(guids, motions, where()), { label: t('model.array.label', { n: motions.length * guids.length }), verb: t('model.verb.arrayed') }));
    drop();
    return committed;
  };
  const arrayRound = (at: Point) => array(copiesRound(at));
  const arrayBy = (step: Point | null) => array(copiesBy(step));
  const spacing = () => typedSpacing(settings.aspac, kit().units, kit().pv.turn);
  const arrayTyped = () => {
    const from = base();
    if (settings.amode === 'radial') return centre ? arrayRound(centre) : bad('model.array.centre');
    // A typed spacing goes before the pointer. With neither, null leads to the message about the
    // spacing.
    return arrayBy(spacing() ?? (from && pen.aim ? sub(pen.aim, from) : null));
  };

  const run = (plan: Moves, none: string, verb: string): boolean => {
    // No moves means that everything lies as asked: a plain message, not an error, hence true.
    if (!plan.size) return (kit().status(t(none)), true);
    // left and up are meant as the page shows them
    const moves = [...plan].map(([guid, by]) => {
      const [dx, dy] = turned(by, (-kit().pv.turn * Math.PI) / 180);
      return { guid, dx, dy };
    });
    return done(kit().commit(moveElements(moves, where()), meta(moves.length, verb)));
  };
  const align = (point: Point | null = null): boolean => {
    const list = picks.boxed();
    // Aligned to a point, one element is enough; otherwise there must be another one to align
    // with.
    if (list.length < (settings.to === 'point' ? 1 : 2)) return bad('model.move.pick2');
    // The clicked point is brought into the page's axes, where the boxes are compared.
    return run(alignMoves(list, { side: settings.side, to: settings.to, point: point && kit().pv.toPage(point) }), 'model.move.aligned', 'model.verb.aligned');
  };
  const distribute = (): boolean => {
    const list = picks.boxed();
    // Two elements have a single gap between them, so there is nothing to even out.
    if (list.length < 3) return bad('model.move.pick3');
    return run(distributeMoves(list, settings), 'model.move.even', 'model.verb.distributed');
  };

  // Typed angles and factors

  const valueBox = () =>
    (box ??= createValueBox({
      view: kit().pv,
      // Label and mark are functions because one box, made on first use and then kept, serves both
      // turning and scaling.
      label: () => t(tool() === 'rotate' ? 'plan.typed.angle' : 'model.scale.factor'),
      mark: () => (tool() === 'rotate' ? '°' : ref ? '' : '×'),
      changed: () => kit().redrawOverlay(),
      accept(text) {
        if (tool() === 'rotate') return turn(parseAngle(text));
        // With a reference, its distance from the centre goes along for the typed text to be
        // measured against; without one, null does.
        const typed = typedScale(text, kit().units, centre && ref ? distance(centre, ref) : null);
        return 'k' in typed ? scaleBy(typed.k) : bad(typed.refused);
      },
    }));

  // What a click would do now, for the ghosts in both views. It is asked at each redraw, so it
  // reports nothing and gives an empty list where points are still wanting.
  const motions = (): Motion[] => {
    const to = aim();
    const from = base();
    try {
      switch (mine() ? tool() : null) {
        case 'move':
          return from && to ? [shift(to[0] - from[0], to[1] - from[1])] : [];
        case 'mirror':
          return from && to && distance(from, to) >= 1 ? [reflection(from, to)] : [];
        case 'rotate': {
          const typed = box?.typing ? parseAngle(box.text) : NaN;
          // Text that is being typed goes before the pointer; while it can't be read as an angle,
          // the pointer counts again. An angle of 0 shows no ghost.
          const angle = Number.isFinite(typed) ? typed : ref && to ? angleNow(to) : 0;
          return centre && angle ? [rotation(centre, angle)] : [];
        }
        case 'scale': {
          const typed = box?.typing && centre ? typedScale(box.text, kit().units, ref ? distance(centre, ref) : null) : null;
          const k = typed && 'k' in typed ? typed.k : ref && to ? factorNow(to) : 1;
          return centre && k !== 1 ? [scaling(centre, k)] : [];
        }
        case 'array': {
          // A radial array is previewed round the pointer itself. A linear one shows the typed
          // spacing until there is a first point.
          const list = settings.amode === 'radial' ? (to ? copiesRound(to) : []) : copiesBy(from && to ? sub(to, from) : spacing());
          return typeof list === 'string' ? [] : list;
        }
        default:
          return [];
      }
    } catch (error) {
      // A refusal only empties the preview. The click builds the same motion through xform, which
      // shows the message.
      if (error instanceof Refusal) return [];
      throw error;
    }
  };

  const readout = (): string => {
    const from = base();
    const to = aim();
    if (!mine() || !to) return '';
    // Rounded for display only: a caught angle of 33.3333 reads 33.33, but the turn uses the full
    // value.
    if (ref) return tool() === 'rotate' ? `${Math.round(angleNow(to) * 100) / 100}°` : `× ${Math.round(factorNow(to) * 1000) / 1000}`;
    const start = centre ?? from;
    return start ? lenMark(distance(start, to), kit().units) : '';
  };

  // The options bar

  const options = createOptions(kit, (): OptionField[] => {
    const { choice, flag, number, text } = fieldsOf(settings);
    const words = (prefix: string, ...values: string[]) => values.map((value) => [value, t(`${prefix}.${value}`)] as const);
    switch (tool()) {
      case 'mirror':
        return [flag('mcopy', t('model.opt.copy'))];
      case 'align':
        // The button is there only without a point to align to; with one, the click in the plan
        // does the aligning.
        return [
          choice('side', t('model.align.side'), words('model.align', ...Object.keys(SIDES))),
          choice('to', t('model.align.to'), words('model.align.to', 'selection', 'first', 'last', 'point')),
          ...(settings.to === 'point' ? [] : [{ kind: 'button' as const, id: 'go', label: t('model.align.go'), run: () => void align() }]),
        ];
      case 'distribute':
        return [
          choice('axis', t('model.dist.axis'), words('model.dist', 'h', 'v')),
          choice('mode', t('model.dist.mode'), words('model.dist', 'gaps', 'centers')),
          { kind: 'button', id: 'go', label: t('model.dist.go'), run: () => void distribute() },
        ];
      case 'array':
        return [
          choice('amode', t('model.array.kind'), words('model.array', 'linear', 'radial')),
          number('acount', t('model.array.count'), LEAST_ITEMS, MOST_ITEMS),
          ...(settings.amode === 'radial'
            ? [number('afill', t('model.array.fill'), -360, 360, '°')]
            : [text('aspac', t('model.array.spacing')), flag('afit', t('model.array.fit')), { kind: 'button' as const, id: 'go', label: t('model.array.go'), run: () => void arrayTyped() }]),
        ];
      default:
        return [flag('copy', t('model.opt.copy'))];
    }
  });

  const hint = (): string => {
    const from = base();
    const picked = picks.any();
    // Step 0 adds no digit: move gives model.hint.move, and its step 2 gives model.hint.move2.
    const step = (name: string, at: number) => t(`model.hint.${name}${at || ''}`);
    switch (tool()) {
      case 'move':
        return step('move', !picked ? 0 : from ? 2 : 1);
      case 'rotate':
      case 'scale':
        return step(tool(), !picked ? 0 : !centre ? 1 : !ref ? 2 : 3);
      case 'mirror':
        return step('mirror', !picked ? 0 : from ? 2 : 1);
      case 'array':
        return !picked ? step('array', 0) : settings.amode === 'radial' ? t('model.hint.arrayr') : step('array', from ? 2 : 1);
      case 'align':
        return t(settings.to === 'point' ? 'model.hint.alignpt' : 'model.hint.align');
      default:
        return t('model.hint.distribute');
    }
  };
  const face = (name: string): ToolFace => {
    const copies = name === 'move' && settings.copy;
    return { label: t(copies ? 'modify.copy' : `modify.${name}`), icon: copies ? COPY_ICON : ICONS[MODIFY_TOOLS.indexOf(name as ModifyTool)], hint: hint(), options: options.element };
  };

  const toggleCopy = () => {
    const name = tool() === 'mirror' ? 'mcopy' : 'copy';
    settings[name] = !settings[name];
    kit().status(t(`model.${name === 'mcopy' ? 'mirror' : 'move'}.copy${settings[name] ? 'on' : 'off'}`));
    // The setting can change by key as well, so the checkbox in the options bar has to be brought
    // up to date.
    options.refresh();
    next();
  };

  /// A click picks while there is nothing to work on, and adds with Shift; the tools that need several elements pick
  /// with every click.
  const picksNow = (event: MouseEvent) => {
    const several = tool() === 'distribute' || (tool() === 'align' && settings.to !== 'point');
    // Once there is a first point or a centre, Shift no longer adds to the selection; the click is
    // a point again.
    return several || !picks.any() || (event.shiftKey && !base() && !centre);
  };

  return {
    tools: [...MODIFY_TOOLS],
    draftingViews: true,
    face,
    motions,
    readout,
    toggleCopy,
    toolChanged(name) {
      // A centre left from turning would otherwise be taken as that of a scale.
      centre = ref = hover = null;
      box?.hide();
      pen.rest();
      if ((MODIFY_TOOLS as readonly string[]).includes(name)) options.refresh();
    },
    refresh: () => mine() && options.refresh(),
    move(p, event) {
      if (!mine()) return;
      shiftKey = event.shiftKey;
      if (turns() && centre) follow(p);
      else pen.move(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      if (picksNow(event)) {
        // Clicks are also passed on from the 3D view, where the screen position says nothing about
        // the plan; only one on the plan's own element is tested for a hit.
        const key = event.target === kit().pv.element || kit().pv.element.contains(event.target as Node) ? kit().pv.hit(event.clientX, event.clientY) : null;
        if (typeof key !== 'number') return void bad('model.move.pick');
        const keys = new Set(kit().selectedKeys());
        // A toggle: delete gives false when the key wasn't selected, and then it is added.
        if (!keys.delete(key)) keys.add(key);
        kit().select(keys);
        return next();
      }
      // With Alt, a click within 8 pixels of a wall mirrors about that wall's axis at once,
      // without a first point.
      const wall = tool() === 'mirror' && event.altKey ? wallAt(p, kit().wallsHere, kit().pv.pxToMm(8))?.wall : null;
      if (wall) return void (mirrorAbout(wall.a, wall.b), next());
      if (!turns() || !centre) return pen.click(p, event);
      // Has to come before pointRound, which judges by hover whether this very point was caught;
      // otherwise it would go by the last pointer move.
      follow(p);
      pointRound(hover!.p);
    },
    typed(character) {
      // After the centre a typed character starts an angle or a factor in the value box; before
      // it, the pen gets it.
      if (turns() && centre) {
        valueBox().start(character);
        return true;
      }
      return pen.typed(character);
    },
    key(event, key) {
      if (event.type !== 'keydown' || key !== 'enter') return false;
      // Enter counts as handled even when the command refused and gave false.
      if (tool() === 'align' && settings.to !== 'point') return align() || true;
      if (tool() === 'distribute') return distribute() || true;
      const from = base();
      if (tool() === 'move' && from && pen.aim) return (moveBy(sub(pen.aim, from)), next(), true);
      if (tool() === 'array') return (arrayTyped(), next(), true);
      return false;
    },
    escape() {
      // Escape goes back in steps: first the reference, then the centre or the first point. False
      // says that there was nothing to give up.
      if (ref) ref = null;
      else if (centre || kit().S.chain.length) drop();
      else return false;
      box?.hide();
      next();
      return true;
    },
    overlay(overlay) {
      // Pins are drawn before the check, so they show with other tools too.
      picks.drawPins(overlay);
      if (!mine()) return;
      const { pv, units } = kit();
      drawGhosts(overlay, picks.ghosts().values(), motions());
      if (tool() === 'align' && settings.to !== 'point') return;
      if (tool() === 'distribute') return;
      if (!turns() || !centre) {
        pen.overlay(overlay);
        const from = base();
        if (from && pen.aim) overlay.dashed.push([...from, ...pen.aim]);
        if (from) overlay.points.push(from);
        return;
      }
      overlay.points.push(centre);
      if (ref) overlay.dashed.push([...centre, ...ref]);
      if (!hover) return;
      const { p } = hover;
      overlay.snap = hover;
      overlay.lines.push([...centre, ...p]);
      const value = !ref ? '' : tool() === 'rotate' ? String(Math.round(angleNow(p) * 100) / 100) : String(Math.round(factorNow(p) * 1000) / 1000);
      // The box appears once there is a reference or something is typed; until then the distance
      // from the centre stands at the pointer.
      if (box?.typing || ref) valueBox().show(pv.toScreen(p), value);
      else overlay.hud = { p, text: lenMark(distance(centre, p), units) };
    },
  };
}
