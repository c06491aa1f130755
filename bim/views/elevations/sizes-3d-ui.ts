/// The sizes of the one wall, door, window or column that is picked, over the 3D view. A click on one lets the person
/// type it anew. They stand on the side that is seen, as an elevation looking that way would show them.

import { direction, dot, left, mul, type Point } from '../../../base/plane';
import { dispose, type Dispose } from '../../../base/dispose';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { getDisplayUnits, lenMark, parseLen } from '../../core/units';
import { readLevels, type Level } from '../../model/levels';
import type { DrawKit } from '../../plan/draw/kit';
import { planPoint, planSpace, viewerPoint, type PlanSpace } from '../../plan/plan-space';
import { readColumns } from '../../structure/columns';
import { wallGeom } from '../../walls/wall-geometry';
import { rightOf } from '../drawings/project-view';
import type { ViewFrame } from '../drawings/view-frame';
import { figuresOf, type Figure } from './figures';
import { columnItem, wallItems, type ViewItem } from './view-items';
import './elevations.css';

const AWAY = 22; // px from the element to its figures
const LEAST = 26; // px; shorter sizes get no figure

/// A picked element as it stands in the plan, without yet knowing from where it is looked at.
interface Stands {
  /**
   * For an opening this is its own middle on the wall's line, not the wall's.
   */
  middle: Point;
  along: Point | null; // a column has no side of its own
  /**
   * A column has 0 here, so its figures lie in the plane through its middle.
   */
  thick: number;
  storey: number;
  level: Level;
  space: PlanSpace;
  item(frame: ViewFrame): ViewItem | null;
}

/**
 * What is picked is settled by `renew`, on events; where the figures stand on the screen is worked
 * out by `draw`, after each frame, so that they keep up with the camera. The returned dispose
 * undoes both and takes the layer away.
 */
export function sizesIn3D(app: HalvynContext, kit: () => DrawKit): Dispose {
  const { ST, t } = app;
  const { viewer } = ST;
  const layer = h('div', { class: 'sizes-3d' });
  let stands: Stands | null = null;
  let editing: { figure: Figure; field: HTMLInputElement } | null = null;

  // Gives null unless there is a current model, exactly one element is picked and the select tool
  // is on. An element whose storey has no level or no plan space gives null too.
  const pickedNow = (): Stands | null => {
    const entry = app.cur();
    const [key, ...others] = viewer.selection;
    if (!entry || key === undefined || others.length || kit().S.tool !== 'select') return null;
    // Selection keys are shifted by the model's `keyBase`, record ids are not: with a `keyBase` of
    // 1000, key 1042 is element 42.
    const id = key - entry.model.keyBase;
    const w = kit().writer();
    const levels = readLevels(w);
    const { walls = [], openings = [] } = kit().S.data ?? {};
    const at = (storey: number | null, own: Omit<Stands, 'storey' | 'level' | 'space'>): Stands | null => {
      const level = levels.find((each) => each.id === storey);
      const space = level && planSpace(viewer, entry, level.id);
      return level && space ? { ...own, storey: level.id, level, space } : null;
    };
    const opening = openings.find((each) => each.id === id);
    // An opening needs the wall that it stands in, for its place and direction; otherwise the
    // picked element may be a wall itself.
    const wall = walls.find((each) => (opening ? each.guid === opening.wallGuid : each.id === id));
    if (wall) {
      const g = wallGeom(wall);
      // Measured along the wall: an opening at offset 1000 with width 900 has its middle at 1450.
      const s = opening ? opening.offset + opening.width / 2 : g.L / 2;
      // Only the records concerned go in, since `item` is asked again on each draw. The search by
      // id then takes the opening's box or the wall's.
      const records = { walls: [wall], openings: opening ? [opening] : [] };
      return at(wall.storey, { middle: g.at(s), along: g.tan(s), thick: wall.t, item: (frame) => wallItems(frame, levels, records).find((each) => each.id === id) ?? null });
    }
    const column = w.file.type(id) === 'IFCCOLUMN' ? readColumns(w, null, levels).find((each) => each.id === id) : undefined;
    return column ? at(column.storey, { middle: column.at, along: null, thick: 0, item: (frame) => columnItem(w, frame, levels, column) }) : null;
  };

  /// The elevation that looks at the side which the camera sees.
  const frameOf = ({ middle, along, space, storey }: Stands): ViewFrame => {
    const eye = planPoint(space, viewer.camera.position.toArray());
    const away: Point = [middle[0] - eye[0], middle[1] - eye[1]];
    // A wall is looked at square to its side, a column straight along the line from the camera.
    // The sign is turned where needed so that `dir` leads away from the camera: with `away` [0, 5]
    // and `n` [0, -1] the product is -5, and `dir` becomes [0, 1].
    const n = along ? left(along) : direction(Math.atan2(away[1], away[0]));
    const dir = dot(away, n) < 0 ? mul(n, -1) : n;
    // With `base` 0 the heights of items are elevations of the model, which is why `draw` takes
    // the level's elevation off again. Without a `line`, nothing is left out as behind a plane.
    return { kind: 'elevation', key: '', dir, right: rightOf(dir), o: [0, 0], base: 0, storey, depth: 0, line: null };
  };

  const draw = () => {
    const host = viewer.canvas.parentElement;
    if (layer.parentElement !== host) host?.append(layer);
    const item = stands && !app.tool ? stands.item(frameOf(stands)) : null;
    // The open field goes with the rest, so `editing` must be cleared too, or the next draw would
    // only try to move a field that is no longer there.
    if (!stands || !item) return void (layer.childElementCount && (layer.replaceChildren(), (editing = null)));
    const frame = frameOf(stands);
    const { level, space, middle, thick } = stands;
    // Depth of the near side along `dir`. As `dir` leads away from the camera, nearer is less: a
    // middle at 5000 in a wall 200 thick gives 4900.
    const face = dot(middle, frame.dir) - thick / 2;
    const area = viewer.canvas.getBoundingClientRect();
    // From the view's axes back to the plan, then to pixels from the canvas's corner. Null where
    // the viewer gives no place for the point.
    const seen = ([x, y]: Point): Point | null => {
      const p: Point = [frame.right[0] * x + frame.dir[0] * face, frame.right[1] * x + frame.dir[1] * face];
      const place = viewer.project(viewerPoint(space, p, y - level.elevation));
      return place && [place.x - area.left, place.y - area.top];
    };
    const centre = seen([(item.x0 + item.x1) / 2, (item.y0 + item.y1) / 2]);
    const made = figuresOf(item, frame, { walls: kit().S.data?.walls ?? [], openings: kit().S.data?.openings ?? [] }, kit().S.wallFrom).flatMap((figure) => {
      const [a, b] = [seen(figure.a), seen(figure.b)];
      if (!a || !b || !centre) return [];
      const long = Math.hypot(b[0] - a[0], b[1] - a[1]);
      if (long < LEAST) return [];
      // away from the element, whichever way the camera has it
      const n: Point = [(a[1] - b[1]) / long, (b[0] - a[0]) / long];
      // `n` is square to the figure's line on the screen, and its sign depends on the order of `a`
      // and `b`. The test against the centre evens that out: with the centre at y 100 and a level
      // line at y 150, the figure comes to y 172 either way round.
      const out = ((a[0] + b[0]) / 2 - centre[0]) * n[0] + ((a[1] + b[1]) / 2 - centre[1]) * n[1] < 0 ? -AWAY : AWAY;
      const [x, y] = [a[0] + n[0] * out, a[1] + n[1] * out];
      const turn = Math.atan2(b[1] - a[1], b[0] - a[0]);
      const at = `transform:translate(${Math.round(x + (b[0] - a[0]) / 2)}px,${Math.round(y + (b[1] - a[1]) / 2)}px) translate(-50%,-50%)`;
      const line = h('i', { style: `width:${long}px;transform:translate(${x}px,${y}px) rotate(${turn}rad)` });
      return [{ figure, at, line }];
    });
    // While a size is being typed only the field is moved along. Building the layer anew would
    // remove it, with what was typed so far.
    if (editing) {
      const same = made[figureIndex];
      if (same) editing.field.setAttribute('style', same.at);
      return;
    }
    layer.replaceChildren(
      ...made.map(({ line }) => line),
      ...made.map(({ figure, at }, i) => h('button', { type: 'button', style: at, 'aria-label': t('model.ev.size.change', { size: lenMark(figure.mm, getDisplayUnits()) }), onclick: () => edit(figure, i, at) }, lenMark(figure.mm, getDisplayUnits()))),
    );
  };

  let figureIndex = 0;
  const edit = (figure: Figure, i: number, at: string) => {
    const field = h('input', { class: 'input', value: lenMark(figure.mm, getDisplayUnits()), 'aria-label': t('plan.typed.length'), autocomplete: 'off', style: at });
    figureIndex = i;
    editing = { figure, field };
    // Redrawing removes the field, which can fire `blur` and so call this again; the check makes
    // the second call do nothing.
    const end = () => {
      if (editing?.field !== field) return;
      editing = null;
      draw();
    };
    field.onkeydown = (event) => {
      event.stopPropagation();
      if (event.key === 'Escape') return end();
      if (event.key !== 'Enter') return;
      const mm = parseLen(field.value, getDisplayUnits());
      // A length that can't be read, or isn't above zero, leaves the field open to be put right.
      if (mm === null || !(mm > 0)) return app.status(t('model.err.length'), true);
      const [key] = viewer.selection;
      // A size within 0.01 mm of the old one closes the field without a commit. If the commit
      // doesn't go through, the field stays open.
      if (key !== undefined && Math.abs(mm - figure.mm) > 0.01 && !kit().commit(figure.set(mm), { label: app.nameOf(key), verb: t('model.verb.changed'), select: [key] })) return;
      end();
    };
    field.onblur = end;
    layer.append(field);
    field.select();
  };

  const renew = () => {
    editing = null;
    stands = app.stage.layout === 'plan' ? null : pickedNow();
    draw();
  };
  // After an edit the renewal waits for a microtask, so that the code which announced the edit has
  // run to its end before the records are read again.
  const stop = [app.on('selection', renew), app.on('edit', () => queueMicrotask(renew)), app.on('active', renew), app.stage.onChange(renew)];
  viewer.afterFrame.add(draw);
  renew();
  return dispose(...stop, () => void viewer.afterFrame.delete(draw), () => layer.remove());
}
