/// Two tools that make walls, beams, grid lines and other elements drawn along lines end on each other. Trim brings
/// them to an edge that was clicked first; corner brings two of them together. The clicked part of an element stays.

import { distance, segmentDistance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import { isShown, readLineElements, setLines, type LineElement } from './line-elements';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { together } from '../../write/together';
import { wallAt as wallUnder } from '../../walls/tools/opening-place';
import { previewPlan } from '../../walls/plan/wall-preview';
import type { MovePlan } from '../../walls/square';
import { band, cornerPlan, cutsOpening, trimPlan, type EndPlan, type TrimElement } from '../../walls/trim';
import type { Wall } from '../../walls/wall';
import { changeWallsBy } from '../../walls/wall-ops';

const icons = { trim: iconNames('arrow-bar-to-right')[0], corner: iconNames('corner-down-right')[0] };
const PAD = 8; // px

/// An element as the plans take it, with the wall or the line element that it is.
interface Part extends TrimElement {
  /**
   * One of the two is set, and it decides how a change is written: through the wall changes or
   * through setLines.
   */
  wall?: Wall;
  el?: LineElement;
}
const ofWall = (wall: Wall): Part => ({ ...wall, kind: 'wall', wall });
const flat = (p: readonly number[]): Point => [p[0], p[1]];
/**
 * The tag is added because elements may share a guid and differ only by tag; without it, refresh
 * could find the wrong one. The ends lose their height here, while pts keep it.
 */
const ofLine = (el: LineElement): Part => ({ guid: `${el.guid}${el.tag ?? ''}`, kind: el.kind, a: flat(el.pts[0]), b: flat(el.pts[el.pts.length - 1]), pts: el.pts, t: el.t, bulge: el.bulge, el });

/// An outline has no ends that could go anywhere.
const isClosed = ({ pts }: LineElement): boolean => pts.length > 3 && distance(flat(pts[0]), flat(pts[pts.length - 1])) < 1;

/**
 * Either the new ends for each part, or the key of a message that says why not, or null when there
 * is nothing to plan.
 */
type Planned = { changes: [Part, EndPlan][] } | { error: string } | null;

export function trimTool(kit: () => DrawKit, tool: 'trim' | 'corner'): DrawExtension {
  // The click is kept with the part, because a corner needs to know which side of the first
  // element stays.
  let first: { part: Part; click: Point } | null = null;
  let planned: Planned = null;
  let lines: readonly Part[] = [];
  let linesOf: unknown[] = [];

  /// What is drawn along lines on the storey shown, walls apart.
  const linesHere = (): readonly Part[] => {
    const { S, writer, annoKey, viewRange } = kit();
    // The list is read again only when the data, the storey or the annotation key is another one.
    // Without data the last list stays.
    if (S.data && (S.data !== linesOf[0] || S.level !== linesOf[1] || annoKey !== linesOf[2])) {
      linesOf = [S.data, S.level, annoKey];
      // Walls are left out as they come from wallsShown, and closed outlines because they have no
      // free end. A drafting view takes only what is drawn in it.
      lines = readLineElements(writer(), S.level).filter((el) => el.kind !== 'wall' && !el.edgeOnly && el.pts.length > 1 && (!!el.drawn || !viewRange.drafting) && !isClosed(el)).map(ofLine);
    }
    return lines;
  };
  const wallsShown = () => (kit().viewRange.drafting ? [] : kit().wallsHere);
  const partAt = (p: Point): Part | null => {
    const pad = kit().pv.pxToMm(PAD);
    // A wall within reach wins outright, even over a line that is nearer.
    const wall = wallUnder(p, wallsShown(), pad)?.wall;
    if (wall) return ofWall(wall);
    // Distance to the nearest piece. A part without pieces gives Infinity and is never hit.
    const off = ({ pts = [] }: Part) => Math.min(...pts.slice(1).map((q, i) => segmentDistance(p, flat(pts[i]), flat(q))));
    // The reach grows by half the thickness: for a part 200 thick and a pad worth 40 mm it is 140
    // from the centre line. At equal distances the earlier part stays.
    const near = (part: Part, best: Part | null) => off(part) <= pad + (part.t ?? 0) / 2 && (!best || off(part) < off(best));
    return linesHere().reduce<Part | null>((best, part) => (near(part, best) && isShown(part.el!) ? part : best), null);
  };

  /// What a click at a point would do.
  const planAt = (p: Point): Planned => {
    const part = partAt(p);
    if (!first || !part) return null;
    const other = first.part;
    const corner = tool === 'corner';
    // The roles differ: a corner changes both parts and gives two plans, the first for the part
    // clicked earlier, while trim changes the part under the pointer and leaves the edge alone.
    const plan = corner ? cornerPlan(other, first.click, part, p) : trimPlan(part, other, p);
    if ('error' in plan) return plan;
    const changes: [Part, EndPlan][] = Array.isArray(plan) ? [[other, plan[0]], [part, plan[1]]] : [[part, plan]];
    for (const [{ wall }, ends] of changes) {
      // One wall that would lose an opening refuses the whole plan, so a corner is never half
      // made.
      const error = wall && cutsOpening(wall, ends, kit().openingsIn(wall));
      if (error) return { error };
    }
    return { changes };
  };
  // Keeps the walls alone, by guid with their new ends; line elements drop out and are written
  // apart.
  const wallMoves = (changes: readonly [Part, EndPlan][]): MovePlan => new Map(changes.flatMap(([{ wall }, { a, b }]) => (wall ? [[wall.guid, { a, b }] as const] : [])));

  const forget = () => {
    first = null;
    planned = null;
    kit().faceChanged();
  };

  return {
    tools: [tool],
    draftingViews: true,
    face: () => ({ label: kit().t(`walls.tool.${tool}`), icon: icons[tool], hint: kit().t(`walls.hint.${tool}${first ? '2' : ''}`) }),
    toolChanged() {
      first = null;
      planned = null;
    },
    refresh() {
      // an undo may have taken or changed what was chosen
      const again = first && [...wallsShown().map(ofWall), ...linesHere()].find(({ guid }) => guid === first?.part.guid);
      first = first && again ? { ...first, part: again } : null;
      planned = null;
    },
    move(p) {
      planned = planAt(p);
      kit().redrawOverlay();
    },
    click(p) {
      const { commit, status, t, faceChanged } = kit();
      if (!first) {
        const part = partAt(p);
        if (!part) return;
        first = { part, click: p };
        return faceChanged();
      }
      // Planned afresh at the click and not taken from the last pointer move, which may have been
      // elsewhere.
      const plan = planAt(p);
      if (!plan) return;
      if ('error' in plan) return status(t(plan.error), true);
      // A part whose two ends together move less than 0.01 mm is left out. If that empties the
      // list, nothing is committed and no empty step is made.
      const changes = plan.changes.filter(([{ a, b }, ends]) => distance(a, ends.a) + distance(b, ends.b) >= 0.01);
      const moves = wallMoves(changes);
      // Any one of the walls will do as the guid, since the callback returns the moves of them
      // all.
      const [guid] = moves.keys();
      // A plan may bring a full path with its bends; otherwise the element becomes the straight
      // line between its new ends.
      const others = changes.flatMap(([{ el }, { a, b, pts }]) => (el ? [{ el, pts: (pts ?? [a, b]) as LineElement['pts'] }] : []));
      // Walls and line elements are written by different operations, put together so that a corner
      // between a wall and a beam is one commit.
      const steps = [...(guid ? [changeWallsBy(guid, () => moves)] : []), ...(others.length ? [setLines(others)] : [])];
      if (steps.length) commit(together(steps), { label: t(`walls.tool.${tool}`), verb: t('walls.verb.divided') });
      // the edge stays in hand for further walls
      if (tool === 'corner') forget();
    },
    escape() {
      if (!first) return false;
      forget();
      return true;
    },
    overlay(overlay) {
      const { S, wallsHere } = kit();
      if (S.tool !== tool || !first) return;
      const { wall, pts = [], t = 0 } = first.part;
      const outline = wall && S.outlines.get(wall.guid);
      // Each corner is joined to the next, and the remainder leads the last one back to the first,
      // which closes the outline.
      if (outline) overlay.dashed.push(...outline.map((p, i) => [...p, ...outline[(i + 1) % outline.length]]));
      else overlay.dashed.push(...band(pts, t));
      if (!planned) return;
      if ('error' in planned) return void (overlay.bad = true);
      // Walls are previewed from the same moves that a click would commit, and line elements below
      // as bands of their own thickness.
      previewPlan(overlay, wallsHere, wallMoves(planned.changes));
      for (const [{ el, t: width = 0 }, ends] of planned.changes) if (el) overlay.lines.push(...band(ends.pts ?? [ends.a, ends.b], width));
    },
  };
}
