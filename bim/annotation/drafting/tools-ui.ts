/// The tools that draw and arrange drafting items in the view shown: a plan, a callout or a drafting view.

import { loopAt } from '../../../base/loops';
import { distance, polygonArea, sub, type Point } from '../../../base/plane';
import type { HalvynContext } from '../../core/state';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { rectangleOf } from '../../plan/tools/outline-tool-ui';
import { createPen } from '../../plan/tools/pen-ui';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { createTypedBox, type TypedBox } from '../../plan/draw/typed-box';
import { fmtArea, lenMark } from '../../core/units';
import { ICONS, TOOLS, type DraftingTool } from '../drafting-tools';
import { moveDrawn } from '../move-drawn';
import { arcFromRadius, arcThrough, type DraftArc } from './arcs';
import type { DrawnHere } from './here-ui';
import { addDrafting, type DraftingSpec } from './items';
import { PATTERN_KEYS } from './patterns';
import { expandPiece } from './piece-records';
import { placePiece, plainItems, savePiece } from './pieces';
import { linesOf } from './scene';

/**
 * A click this near the last point is ignored, and one this near the first point closes the
 * outline once it has three points.
 */
const CLOSE = 0.5; // mm
const AREAS: readonly string[] = ['dhatch', 'dmask'];

export interface DraftingSettings {
  shape: string; // of hatches and masks: "corners", "rect" or "room"
  pattern: string;
  size: number; // mm on paper between the lines of a hatch, for the simplest pattern
  edge: boolean;
  piece: string; // id
  angle: number; // degrees
  mirror: boolean;
  name: string; // of the piece being saved
}

export const draftingSettings = (): DraftingSettings => ({ shape: 'corners', pattern: 'diagonal', size: 3, edge: true, piece: '', angle: 0, mirror: false, name: '' });

/// The pattern's scale by which its lines come out as far apart on paper in every view.
export const patternScale = ({ size }: Pick<DraftingSettings, 'size'>, viewScale: number): number => (size * viewScale) / 150;

export function draftingTools(app: HalvynContext, kit: () => DrawKit, here: DrawnHere, settings: DraftingSettings): DrawExtension {
  const { t } = app;
  // Null while a tool from elsewhere is in hand. The handlers below ask this first, as they are
  // called for other tools too.
  const tool = (): DraftingTool | null => TOOLS.find((each) => each === kit().S.tool) ?? null;
  const rectangular = () => tool() === 'drect' || (AREAS.includes(tool() ?? '') && settings.shape === 'rect');
  const filling = () => tool() === 'dhatch' && settings.shape === 'room';
  let square = false; // Shift is held: a piece stands at a right angle
  let saving: string[] = []; // GlobalIds picked when the tool began

  const fail = (key: string) => kit().status(t(key), true);
  // Forgets all points picked so far, both the chain and the ends of an arc. `ends`, `pen` and
  // `box` are declared further down, which works because this runs only on later events.
  const drop = () => {
    kit().S.chain = [];
    ends = [];
    pen.rest();
    box?.hide();
    kit().tracker.clear();
    kit().faceChanged();
  };
  // Turns the selected keys into GlobalIds, trying drafting items first and then annotations. Keys
  // that are neither are left out.
  const picked = () => {
    const keys = kit().selectedKeys();
    return keys.flatMap((key) => here.item(key)?.guid ?? here.anno(key)?.guid ?? []);
  };

  // False when there is no level or view, or when the commit does not go through. Callers that
  // clear their points only on true let the user try again from the same start.
  const draw = (spec: DraftingSpec, label: string): boolean => {
    const { level, annoKey: view, commit } = kit();
    return !!level && !!view && !!commit(addDrafting({ ...spec, view, level: level.guid }), { label: t(label), verb: t('model.verb.drew') });
  };
  // A size of 3 in a view of scale 100 gives 3 * 100 / 150 = 2. The scale is fixed in the hatch
  // when it is drawn.
  const scale = () => patternScale(settings, kit().pv.scene.scale);
  const area = (pts: readonly Point[], holes: readonly (readonly Point[])[] = []): DraftingSpec =>
    tool() === 'dmask' ? { kind: 'mask', pts, holes, edge: settings.edge } : { kind: 'hatch', pts, holes, pattern: settings.pattern, scale: scale() };

  /// Ends what is being drawn with the points picked so far.
  const finish = (closed: boolean) => {
    const now = tool();
    // Taken before `drop`, which puts a new empty array in the chain and so leaves this one whole.
    const points = kit().S.chain;
    drop();
    // Two points make an open line even if closing was asked for, and a single point is given up
    // without a message.
    if (now === 'dpoly' && points.length > 1) draw({ kind: 'lines', pts: points, closed: closed && points.length > 2 }, 'model.dr.line');
    if (!now || !AREAS.includes(now) || !points.length) return;
    if (points.length > 2) draw(area(points), now === 'dmask' ? 'model.dr.mask' : 'model.dr.hatch');
    else fail('model.err.dr.area');
  };

  const fillRoom = (p: Point) => {
    let loop: { poly: Point[]; holes: Point[][] } | undefined;
    // If the loops can't be worked out, the error goes to the console and the user gets the same
    // message as for a click outside any room.
    try {
      const loops = kit().loopsOf(kit().S.level);
      // Rooms come first. An outline is filled only where no room lies around the point.
      loop = loops ? (loopAt(loops.rooms, p) ?? loopAt(loops.outlines, p)) : undefined;
    } catch (error) {
      console.warn('[drafting]', error);
    }
    if (loop) draw(area(loop.poly, loop.holes), 'model.dr.hatch');
    else fail('model.err.noroom');
  };

  // With Shift held the angle goes to the nearest quarter turn: 50 becomes 90, 44 becomes 0, and
  // 350 rounds to 360, which wraps to 0.
  const turn = () => (square ? (Math.round(settings.angle / 90) * 90) % 360 : settings.angle);
  // With nothing chosen the first piece is taken. A chosen id that is no longer there gives
  // undefined and not some other piece, so that nothing unexpected is placed.
  const piece = () => here.pieces.find(({ id }) => id === settings.piece) ?? (settings.piece ? undefined : here.pieces[0]);
  const place = (at: Point) => {
    const { level, annoKey: view, commit } = kit();
    if (!level || !view) return;
    const chosen = piece();
    if (!chosen) return fail('model.dp.none');
    commit(placePiece({ piece: chosen.id, view, level: level.guid, at, angle: turn(), mirror: settings.mirror }), { label: chosen.name, verb: t('model.verb.drew') });
  };
  const save = (base: Point) => {
    // What was picked when the tool began goes before what is selected now. The selection counts
    // only if there was nothing then.
    const guids = saving.length ? saving : picked();
    const name = settings.name.trim();
    if (!guids.length) return fail('model.dp.nopick');
    if (!name) return fail('model.err.dr.pname');
    // Names are compared without regard to case. This is asked before the commit, about the pieces
    // there were until then, and it decides only which message is shown.
    const known = here.pieces.some((each) => each.name.toLowerCase() === name.toLowerCase());
    const { commit, writer, setTool, selectedKeys, status } = kit();
    if (!commit(savePiece({ name, base, items: plainItems(writer(), guids) }), { label: name, verb: t('model.verb.saved'), select: selectedKeys() })) return;
    setTool('select');
    status(t(known ? 'model.dp.replaced' : 'model.dp.saved', { name }));
  };
  const move = (from: Point, to: Point) => {
    const { commit, selectedKeys, setTool } = kit();
    // The selection is read before the tool changes, and its keys are handed to the commit. The
    // selection at that later moment is not relied on.
    const guids = picked();
    const label = guids.length === 1 ? t('model.dr.item') : t('model.dr.many', { n: guids.length });
    const keys = selectedKeys();
    setTool('select');
    commit(moveDrawn(guids, ...sub(to, from)), { label, verb: t('model.verb.moved'), select: keys });
  };

  // Takes each point that the pen hands over. The order of the tests matters: placing and saving
  // need one point and come before the test for nearness, and an arc with both ends set comes
  // before the steps that look at the chain, which is empty by then.
  const point = (p: Point) => {
    const { S } = kit();
    const { chain } = S;
    const now = tool();
    const last = chain.at(-1);
    if (now === 'dpiece') return place(p);
    if (now === 'dpsave') return save(p);
    if (now === 'dmove' && !picked().length) return kit().setTool('select');
    if (last && distance(last, p) < CLOSE) return; // an unsteady hand
    if (last && now === 'dmove') return move(last, p);
    // The second corner draws the rectangle. If that fails, the first corner stays, and another
    // click can follow.
    if (last && rectangular()) {
      const pts = rectangleOf(last, p, kit().pv.turn);
      const done = draw(now === 'drect' ? { kind: 'lines', pts, closed: true } : area(pts), now === 'drect' ? 'model.dr.line' : now === 'dmask' ? 'model.dr.mask' : 'model.dr.hatch');
      return done ? drop() : undefined;
    }
    if (last && now === 'dline') {
      // The end of this line is the start of the next, so lines are drawn one after another until
      // the tool is dropped.
      if (draw({ kind: 'lines', pts: [last, p] }, 'model.dr.line')) S.chain = [p];
      return kit().faceChanged();
    }
    if (last && now === 'dcircle') return draw({ kind: 'circle', center: last, radius: distance(last, p) }, 'model.dr.circle') ? drop() : undefined;
    if (now === 'darc' && ends.length) {
      const found = arcAt(p);
      return found ? drawArc(found) : fail(box?.length ? 'model.dr.arc.far' : 'model.dr.arc.line');
    }
    if (last && now === 'darc') {
      // Both ends leave the chain for `ends`. From here on the next point sets the curve, and
      // typed characters go to the radius box instead of the pen.
      ends = [last, p];
      S.chain = [];
      pen.rest();
      return kit().faceChanged();
    }
    if (chain.length > 2 && distance(chain[0], p) < CLOSE) return finish(true);
    S.chain = [...chain, p];
    kit().faceChanged();
  };
  const pen = createPen(kit, point, rectangular);

  // The last point of an arc lies anywhere, and what is typed there is the radius

  let ends: readonly Point[] = [];
  // The last place of the pointer. A typed radius alone does not settle the arc, so `accept`
  // passes this point along with it.
  let pointer: Point | null = null;
  let box: TypedBox | null = null;
  // The box is made on first use and then kept, so `box` may still be null wherever it is hidden
  // or read.
  const radiusBox = () =>
    (box ??= createTypedBox({
      view: kit().pv,
      label: t('model.dr.radius'),
      angleLabel: '',
      changed: () => kit().redrawOverlay(),
      accept(typed) {
        const found = typed?.kind === 'len' && pointer && arcFromRadius(ends[0], ends[1], typed.len, pointer);
        if (found) drawArc(found);
        else fail(typed?.kind === 'len' ? 'model.dr.arc.far' : 'model.err.length');
        return !!found;
      },
    }));
  // A radius typed in the box goes before the arc through the pointer. With a typed radius the
  // point only helps to choose the arc.
  const arcAt = (p: Point): DraftArc | null => (box?.length ? arcFromRadius(ends[0], ends[1], box.length, p) : arcThrough(ends[0], p, ends[1]));
  const drawArc = ({ c: center, r: radius, a0, a1 }: DraftArc) => {
    if (draw({ kind: 'arc', center, radius, a0, a1 }, 'model.dr.arc')) drop();
  };

  // What stands in the options bar

  const fields = (): OptionField[] => {
    const own = fieldsOf(settings);
    // Filling a room is offered for hatches only, and not in a drafting view. `toolChanged` sets
    // the shape back when it no longer applies.
    const shapes = [['corners', t('model.dr.shape.corners')], ['rect', t('model.dr.shape.rect')], ...(tool() === 'dhatch' && !kit().pv.scene.draftingView ? [['room', t('model.dr.shape.room')]] : [])] as [string, string][];
    switch (tool()) {
      case 'dhatch':
        return [
          own.choice('shape', t('model.dr.shape'), shapes),
          own.choice('pattern', t('model.dr.pattern'), PATTERN_KEYS.map((key) => [key, t(`model.dr.pattern.${key}`)])),
          ...(settings.pattern === 'solid' ? [] : [{ ...own.number('size', t('model.dr.size'), 0.2, 100, 'mm'), tip: t('model.dr.size.tip') }]),
        ];
      case 'dmask':
        return [own.choice('shape', t('model.dr.shape'), shapes), own.flag('edge', t('model.dr.edge'))];
      case 'dpsave':
        return [{ ...own.text('name', t('model.dp.name')), typed: (text: string) => void (settings.name = text) } as OptionField];
      case 'dpiece':
        return here.pieces.length
          ? [
              { kind: 'choice', id: 'piece', label: t('model.dp'), value: piece()?.id ?? '', choices: here.pieces.map(({ id, name }) => [id, name]), set: (id) => void (settings.piece = id) },
              own.number('angle', t('model.dp.angle'), -360, 360, '°'),
              own.flag('mirror', t('model.dp.mirror')),
            ]
          : [{ kind: 'note', id: 'none', label: t('model.dp.none') }];
      default:
        return [];
    }
  };
  const options = createOptions(kit, fields);

  /// It is asked for before the tool is in hand, too.
  const hint = (now: DraftingTool): string => {
    // Points count only for the tool in hand, any other gets its opening hint. An arc with both
    // ends set counts 2 although its chain is empty.
    const length = tool() === now ? kit().S.chain.length || ends.length : 0;
    if (now === 'drect' || (AREAS.includes(now) && settings.shape === 'rect')) return t(length ? 'building.hint.rect2' : 'building.hint.rect');
    if (now === 'dhatch' && settings.shape === 'room') return t('model.hint.dhatch.room');
    if (now === 'dpoly' || AREAS.includes(now)) return t(length > 1 ? `model.hint.${now === 'dpoly' ? 'dpoly' : 'darea'}3` : length ? 'building.hint.corner' : 'building.hint.outline');
    // No point gives hint 1, a start gives hint 2, and both ends give hint 3.
    if (now === 'darc') return t(`model.hint.darc${length + 1}`);
    return t(length ? `model.hint.${now}2` : `model.hint.${now}`);
  };

  // Shows what a click at `to` would draw. It uses the same helpers as `point`, so a change to how
  // a shape is found belongs in both.
  const preview = (overlay: OverlayRecord, to: Point) => {
    const { S: { chain }, units, pv } = kit();
    const now = tool()!;
    const last = chain.at(-1);
    if (now === 'dpiece') {
      const chosen = piece();
      for (const plain of chosen ? expandPiece(chosen, { x: to[0], y: to[1], angle: turn(), mirror: settings.mirror }) : []) overlay.lines.push(...linesOf(plain));
    }
    if (ends.length) {
      const found = arcAt(to);
      overlay.points.push(...ends);
      // Where no arc fits, the two ends are joined by a dashed line instead, and the box shows a
      // radius of 0.
      if (found) overlay.lines.push(...linesOf({ kind: 'arc', center: found.c, radius: found.r, a0: found.a0, a1: found.a1 }));
      else overlay.dashed.push([...ends[0], ...ends[1]]);
      radiusBox().show(pv.toScreen(to), found?.r ?? 0, null);
    }
    if (!last) return;
    overlay.points.push(...chain);
    if (rectangular()) {
      const pts = rectangleOf(last, to, pv.turn);
      overlay.walls.push(pts);
      // Two sides that meet are enough to measure a rectangle. A side no longer than the closing
      // distance gets no dimension.
      for (const [a, b] of [[pts[0], pts[1]], [pts[1], pts[2]]]) if (distance(a, b) > CLOSE) overlay.dims.push({ a, b, text: lenMark(distance(a, b), units) });
    } else if (now === 'dcircle') overlay.lines.push(...linesOf({ kind: 'circle', center: last, radius: distance(last, to) }), [...last, ...to]);
    else if (now === 'dmove') {
      const by = sub(to, last);
      overlay.dashed.push([...last, ...to]);
      const keys = new Set<number | string>(kit().selectedKeys());
      // The lines are flat lists of x and y in turn, so an even index takes the x of the shift and
      // an odd one the y: [0, 0, 10, 0] shifted by [5, 2] becomes [5, 2, 15, 2].
      for (const { key, lines } of pv.scene.drafting) if (keys.has(key)) overlay.lines.push(...lines.map((line) => line.map((value, i) => value + by[i % 2])));
      for (const { key, pick } of pv.scene.annos) if (keys.has(key)) overlay.lines.push(pick.map((value, i) => value + by[i % 2]));
    } else {
      const pts = [...chain, to];
      overlay.lines.push(...linesOf({ kind: 'lines', pts }));
      if (pts.length < 3 || !AREAS.includes(now)) return;
      overlay.walls.push(pts);
      overlay.hud = { p: to, text: fmtArea(Math.abs(polygonArea(pts)), units) };
    }
  };

  /// While a piece is placed, R turns and M mirrors it, whatever commands have these keys.
  const letters = (event: KeyboardEvent) => {
    // Keys with a modifier, and keys typed into a field or dialog, are left alone. Otherwise an
    // "r" in a text box would turn the piece.
    const away = event.ctrlKey || event.metaKey || event.altKey || (event.target as Element).closest?.('input, textarea, select, dialog');
    if (away || !extension.key!(event, event.key.toLowerCase())) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  const extension: DrawExtension = {
    tools: [...TOOLS],
    draftingViews: true,
    face: (name) => ({ label: t(`model.tool.${name}`), icon: ICONS[name as DraftingTool], hint: hint(name as DraftingTool), options: options.element }),
    refresh: () => tool() && options.refresh(),
    toolChanged(name) {
      ends = [];
      box?.hide();
      pen.rest();
      if (name === 'dpsave') saving = picked();
      if (settings.shape === 'room' && (name === 'dmask' || kit().pv.scene.draftingView)) settings.shape = 'corners'; // there is none
      // Listening in the capture phase lets this run before handlers further down the page.
      // Removing it needs the same function and the same `true`; adding it twice has no further
      // effect.
      if (name === 'dpiece') addEventListener('keydown', letters, true);
      else removeEventListener('keydown', letters, true);
      if (tool()) options.refresh();
    },
    move(p, event) {
      // Kept because `turn` is also asked when there is no pointer event at hand, as when the
      // overlay is redrawn.
      square = event.shiftKey;
      pointer = p;
      if (tool()) pen.move(p, event);
    },
    click(p, event) {
      square = event.shiftKey;
      // Filling a room needs just one point inside it, so the click does not go through the pen.
      if (filling()) fillRoom(p);
      else pen.click(p, event);
    },
    boxes: () => rectangular() && !kit().S.chain.length,
    typed(character) {
      if (!ends.length) return pen.typed(character);
      radiusBox().start(character);
      return true;
    },
    // A double click ends a run of lines, whose parts are drawn already. For the others it
    // finishes the chain, closed for areas and open for polylines.
    dbl: () => (tool() === 'dline' ? drop() : kit().S.chain.length > 1 && finish(AREAS.includes(tool() ?? ''))),
    key(_, key) {
      const now = tool();
      // The space bar turns the piece as R does. A quarter turn is added and wrapped, so 350
      // becomes 80.
      if (now === 'dpiece' && (key === 'r' || key === 'm' || key === ' ')) {
        if (key === 'm') settings.mirror = !settings.mirror;
        else settings.angle = (settings.angle + 90) % 360;
        options.refresh();
        kit().redrawOverlay();
        return true;
      }
      if (now === 'darc' && ends.length && key === 'backspace') {
        // Goes back one step: the first end is the start of the chain again, and the second has to
        // be picked anew.
        kit().S.chain = [ends[0]];
        ends = [];
        box?.hide();
        kit().faceChanged();
        return true;
      }
      const { chain } = kit().S;
      // False leaves the key to others. Enter and Backspace are taken only while there are points
      // to finish or remove.
      if (!now || !chain.length || (key !== 'enter' && key !== 'backspace')) return false;
      if (key === 'backspace') {
        kit().S.chain = chain.slice(0, -1);
        kit().faceChanged();
      } else finish(AREAS.includes(now));
      return true;
    },
    escape() {
      if (!kit().S.chain.length && !ends.length) return false;
      drop();
      return true;
    },
    overlay(overlay) {
      if (!tool()) return;
      const { aim } = pen;
      // A room fill has no pen marks, since its clicks do not pass through the pen.
      if (!filling()) pen.overlay(overlay);
      if (aim) preview(overlay, aim);
    },
  };
  return extension;
}
