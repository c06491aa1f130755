/// Two tools that make walls end on each other. Trim brings walls to an edge that was clicked first; corner brings
/// two walls together. The clicked part of a wall stays.

import { distance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { wallAt as wallUnder } from '../../plan/tools/opening-place';
import { previewOutlines } from '../../plan/snap/wall-preview';
import { applyPlan, type MovePlan } from '../square';
import { cornerPlan, cutsOpening, trimPlan, type EndPlan, type TrimElement } from '../trim';
import type { Wall } from '../wall';
import { changeWallsBy } from '../wall-ops';

const icons = { trim: iconNames('arrow-bar-to-right')[0], corner: iconNames('corner-down-right')[0] };
const PAD = 8; // px

const line = (wall: Wall): TrimElement => ({ ...wall, kind: 'wall' });

/**
 * Null means that a click would do nothing; an error is a text key that click translates for the
 * status line.
 */
type Planned = { moves: MovePlan } | { error: string } | null;

/**
 * The first click stores both the wall and the clicked point, because the point tells the corner
 * plan which part stays. Every later move or click plans against that choice.
 */
export function trimTool(kit: () => DrawKit, tool: 'trim' | 'corner'): DrawExtension {
  let first: { wall: Wall; click: Point } | null = null;
  let planned: Planned = null;

  const wallAt = (p: Point): Wall | null => wallUnder(p, kit().wallsHere, kit().pv.pxToMm(PAD))?.wall ?? null;

  /// What a click at a point would do.
  const planAt = (p: Point): Planned => {
    const wall = wallAt(p);
    if (!first || !wall) return null;
    const { wallsHere } = kit();
    // The stored wall is a snapshot from the first click, so its present shape is looked up by
    // guid. Planning from the snapshot would miss changes made since.
    const other = wallsHere.find(({ guid }) => guid === first?.wall.guid);
    if (!other) return null;
    const corner = tool === 'corner';
    // The roles are swapped between the tools: corner takes the first wall and its click before
    // the second, while trim changes the wall now clicked and uses the first one only as the edge.
    const plan = corner ? cornerPlan(line(other), first.click, line(wall), p) : trimPlan(line(wall), line(other), p);
    if ('error' in plan) return plan;
    // A corner plan is a pair in the order in which its walls were passed, a trim plan is a single
    // entry. Both become a list, so the opening check and the moves treat them alike.
    const changes: [Wall, EndPlan][] = Array.isArray(plan) ? [[other, plan[0]], [wall, plan[1]]] : [[wall, plan]];
    for (const [changed, ends] of changes) {
      // One wall whose openings would be cut refuses the whole plan, so a corner is never made by
      // halves.
      const error = cutsOpening(changed, ends, kit().openingsIn(changed));
      if (error) return { error };
    }
    return { moves: new Map(changes.map(([{ guid }, { a, b }]) => [guid, { a, b }])) };
  };

  const forget = () => {
    first = null;
    planned = null;
    kit().faceChanged();
  };

  return {
    tools: [tool],
    face: () => ({ label: kit().t(`walls.tool.${tool}`), icon: icons[tool], hint: kit().t(`walls.hint.${tool}${first ? '2' : ''}`) }),
    toolChanged() {
      first = null;
      planned = null;
    },
    refresh() {
      // an undo may have taken the wall that was chosen
      if (first && !kit().wallsHere.some(({ guid }) => guid === first?.wall.guid)) first = null;
      // The preview was worked out from walls that may have changed, so it is dropped until the
      // pointer moves again.
      planned = null;
    },
    move(p) {
      planned = planAt(p);
      kit().redrawOverlay();
    },
    click(p) {
      const { commit, status, t, faceChanged } = kit();
      if (!first) {
        const wall = wallAt(p);
        if (!wall) return;
        first = { wall, click: p };
        return faceChanged();
      }
      // Planned afresh from the click's own point, so the result doesn't depend on a move having
      // come before.
      const plan = planAt(p);
      if (!plan) return;
      if ('error' in plan) return status(t(plan.error), true);
      const { moves } = plan;
      const [guid] = moves.keys();
      // Both end shifts of a wall are added up. Shifts of 0.004 and 0.005 make 0.009 and count as
      // unchanged; when that holds for each planned wall, nothing is committed.
      const same = [...moves].every(([each, { a, b }]) => kit().wallsHere.some((wall) => wall.guid === each && distance(wall.a, a) + distance(wall.b, b) < 0.01));
      if (!same) commit(changeWallsBy(guid, () => moves), { label: t(`walls.tool.${tool}`), verb: t('model.verb.changed') });
      // the edge stays in hand for further walls
      if (tool === 'corner') forget();
    },
    // True only when a chosen wall was let go; with nothing in hand the key is reported as unused.
    escape() {
      if (!first) return false;
      forget();
      return true;
    },
    overlay(overlay) {
      const { S, wallsHere } = kit();
      if (S.tool !== tool || !first) return;
      const outline = S.outlines.get(first.wall.guid);
      // The modulo closes the outline: of four corners, the last is joined to the first.
      if (outline) overlay.dashed.push(...outline.map((p, i) => [...p, ...outline[(i + 1) % outline.length]]));
      if (!planned) return;
      if ('error' in planned) return void (overlay.bad = true);
      const { moves } = planned;
      // The plan is applied to the full set of walls. The moved ones are then drawn, with the
      // unmoved ones passed along as their surroundings.
      const moved = applyPlan(wallsHere, moves).filter(({ guid }) => moves.has(guid));
      overlay.walls.push(...previewOutlines(moved, wallsHere.filter(({ guid }) => !moves.has(guid))).own);
    },
  };
}
