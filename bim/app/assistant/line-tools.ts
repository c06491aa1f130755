/// Tools for elements that are drawn along lines, such as walls, beams, railings and pipes: bringing them to an edge, and onto
/// one line with another.

import type { JsonSchema } from '../../../base/json-schema';
import { add, distance, left, mix, mul, sub, unit, type Point } from '../../../base/plane';
import { type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import { t } from '../../../shell/texts/i18n';
import type { HalvynContext } from '../../core/state';
import { moveLines, readLineElements, setLines, type LineElement } from '../../edit/lines/line-elements';
import { readLevels } from '../../model/levels';
import { alignDistance } from '../../walls/hold';
import { readOpenings } from '../../walls/openings/opening-records';
import { cutsOpening, trimPlan, type TrimElement } from '../../walls/trim';
import type { ModelWriter } from '../../write/writer';
import type { Doer } from './steps';
import { at, guid, input, level, levelRef, point, round, toolHands } from './tool-parts';

const MOST = { listed: 1000, changed: 500 };
/**
 * The points [4000, 0] and [4000, 1] thus become an edge from y = -1000000 to y = 1000001.
 */
const PAST = 1_000_000; // mm that a line runs on past its points
const FACES = ['center', 'left', 'right', 'near'] as const;
type Face = (typeof FACES)[number];

const flat = (p: readonly number[]): Point => [p[0], p[1]];
/**
 * For an element with more than two points this gives the first and the last; the bends between
 * them are left out, and so is any height.
 */
const endsOf = ({ pts }: Pick<LineElement, 'pts'>): [Point, Point] => [flat(pts[0]), flat(pts[pts.length - 1])];
const guids: JsonSchema = { type: 'array', items: guid, minItems: 1, maxItems: MOST.changed, description: 'GlobalIds of the elements that change' };
const target = {
  to: { ...guid, description: 'GlobalId of the element that they go to' }, line: { type: 'array', items: point, minItems: 2, maxItems: 2, description: 'Or two points of a line without end, in the level’s plan' },
} satisfies Record<string, JsonSchema>;
const face = (of: string): JsonSchema => ({ type: 'string', enum: [...FACES], description: `Which line of ${of} counts, seen from its start to its end; center without it` });

export function lineTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  const refuse = (text: string, code = 'failed') => new ToolError(code, `${text} Nothing changed.`);
  // Reads the elements of all levels anew on each call, so that ends changed by an earlier step
  // are seen. Drawn ones and those with fewer than two points stay out, which endsOf and partOf
  // rely on for a start and an end.
  const all = (w: ModelWriter): LineElement[] => readLevels(w).flatMap(({ id }) => readLineElements(w, id)).filter((el) => !el.drawn && el.pts.length > 1);
  const find = (lines: readonly LineElement[], of: unknown): LineElement => {
    const found = lines.find((el) => el.guid === of);
    if (!found) throw new ToolError('not_found', `No element along a line has the GlobalId ${of}. Nothing changed.`, { next: ['Call line_elements_list for what can be changed so.'] });
    return found;
  };
  // Gives the element back so that the check can wrap a lookup. Both the elements to change and
  // the one they go to pass through here, since the plans work with straight lines.
  const straight = (el: LineElement) => {
    if (el.bulge) throw refuse(el.kind === 'wall' ? t('comforts.err.curvedtrim') : `A curved ${el.kind} cannot be trimmed, extended or aligned yet.`, 'unsupported');
    return el;
  };
  // When both are given, to wins and line is ignored. Two equal points have no direction and are
  // refused before anything is computed from them.
  const edgeOf = (lines: readonly LineElement[], { to, line }: { to?: unknown; line?: unknown }): TrimElement => {
    if (to !== undefined) return partOf(straight(find(lines, to)));
    if (!line) throw new ToolError('invalid_argument', 'Say where they go: to (an element) or line (two points). Nothing changed.');
    const [a, b] = line as [Point, Point];
    const u = unit(sub(b, a));
    if (!u) throw refuse('The two points of the line are the same.', 'invalid_argument');
    // With t: 0 the edge has no thickness, so its center, left and right faces are the same line
    // and to_face makes no difference.
    return { guid: 'line', kind: 'line', a: add(a, mul(u, -PAST)), b: add(b, mul(u, PAST)), t: 0 };
  };

  return [
    {
      name: 'line_elements_list',
      title: 'List elements along lines',
      description: 'Walls, beams, railings, pipes, ducts, grid lines and the like, with their ends.',
      group: 'read',
      untrusted: true,
      inputSchema: input({ level: { ...level, description: 'Name or GlobalId of a level; all levels without it' }, kind: { type: 'string', maxLength: 40, description: 'Such as wall, beam or railing' } }),
      run({ level: named, kind }) {
        const { w } = open();
        const on = named === undefined ? null : levelRef(w, named);
        const names = new Map(readLevels(w).map(({ id, name }) => [id, name]));
        const found = all(w).filter((el) => (!on || el.level === on.id) && (kind === undefined || el.kind === kind));
        // If 1200 elements match, 1000 are listed and truncated says 1200, the full number and not
        // the rest. Fields such as curved, edge and tag appear only where they hold something.
        return {
          untrusted: true,
          elements: found.slice(0, MOST.listed).map((el) => {
            const [a, b] = endsOf(el);
            return { guid: el.guid, kind: el.kind, level: names.get(el.level) ?? '', a: at(a), b: at(b), width: round(el.t ?? 0), ...(el.pts.length > 2 && { points: el.pts.map((p) => p.map(round)) }), ...(el.bulge && { curved: true }), ...(el.edgeOnly && { edge: true }), ...(el.tag && { tag: el.tag }) };
          }),
          ...(found.length > MOST.listed && { truncated: found.length }),
        };
      },
    },
    edits({
      name: 'elements_trim',
      title: 'Trim or extend to an edge',
      description: 'Makes elements end on another one, or on a line. Those that don’t reach it get longer, those that cross it are cut.',
      after: ['line_elements_list'],
      inputSchema: input({ guids, ...target, keep: { ...point, description: 'A point on the part that stays; the longer part without it' } }, ['guids']),
      // Plans for all elements are worked out before the single step is made. A refusal in the
      // middle of the list therefore leaves the model as it was, and one undo takes everything
      // back.
      async run({ guids: wanted, to, line, keep }) {
        const { app, w } = open();
        const lines = all(w);
        const edge = edgeOf(lines, { to, line });
        const openings = readOpenings(w);
        // The set drops a GlobalId that is given twice; otherwise the same element would get two
        // changes in one step.
        const changes = [...new Set(wanted as string[])].flatMap((of) => {
          const el = straight(find(lines, of));
          const part = partOf(el);
          // The end that lies farther from the edge marks the longer part. For a wall from x =
          // -1000 to 7000 and an edge at x = 0 the distances are 1000 and 7000, so the part
          // towards 7000 stays unless keep says otherwise.
          const longest = [part.a, part.b].sort((p, q) => away(edge, q) - away(edge, p))[0];
          const plan = trimPlan(part, edge, (keep as Point) ?? mix(longest, mix(part.a, part.b, 0.5), 0.01));
          // Openings are checked for walls alone, and only once there is a plan, because the check
          // compares the old part with the planned one.
          const error = 'error' in plan ? plan.error : el.kind === 'wall' ? cutsOpening(part, plan, openings) : null;
          if (error !== null || 'error' in plan) throw refuse(`${el.kind} ${of}: ${t(error!)}`);
          // Ends that move less than 0.01 mm in sum count as unchanged. The empty list drops the
          // element from the changes, so trimming again to the same edge gives changed: 0 and no
          // step.
          return distance(part.a, plan.a) + distance(part.b, plan.b) < 0.01 ? [] : [{ el, pts: (plan.pts ?? [plan.a, plan.b]) as LineElement['pts'] }];
        });
        if (!changes.length) return { changed: 0, note: 'They end there already.' };
        const { undo } = await step(app, `trim ${changes.length} element${changes.length > 1 ? 's' : ''}`, setLines(changes));
        return { changed: changes.length, undo };
      },
    }),
    edits({
      name: 'elements_align',
      title: 'Align to an edge',
      description: 'Moves elements sideways until a face of each lies on the line of another element, or on a line.',
      after: ['line_elements_list'],
      inputSchema: input({ guids, ...target, face: face('each element'), to_face: face('the element they go to') }, ['guids']),
      async run({ guids: wanted, to, line, face: own = 'center', to_face: other = 'center' }) {
        const { app, w } = open();
        const lines = all(w);
        const edge = edgeOf(lines, { to, line });
        const moves = [...new Set(wanted as string[])].flatMap((of) => {
          const el = straight(find(lines, of));
          const part = partOf(el);
          // The edge's face comes first, as the middle of the element tells which side is near.
          // The element's own near face is then picked by looking back at that line, so the order
          // of these two lines matters.
          const goal = lineOf(edge, other as Face, mix(part.a, part.b, 0.5));
          const mine = lineOf(part, own as Face, goal.p);
          const by = alignDistance(mine, goal);
          if (by === null) throw refuse(`${el.kind} ${of} is not parallel to it.`);
          // The distance is measured along the left normal of the element's own direction. A 200
          // wide wall on y = 1000 that runs towards positive x has its left face on 1100; to bring
          // that to 2000 it moves by 900, and its middle line to 1900.
          const [dx, dy] = mul(left(unit(mine.u)!), by);
          return Math.abs(by) < 0.01 ? [] : [{ el, dx, dy }];
        });
        if (!moves.length) return { changed: 0, note: 'They lie there already.' };
        const { undo } = await step(app, `align ${moves.length} element${moves.length > 1 ? 's' : ''}`, moveLines(moves));
        return { changed: moves.length, undo };
      },
    }),
  ];
}

function partOf(el: LineElement): TrimElement {
  const [a, b] = endsOf(el);
  return { guid: el.guid, kind: el.kind, a, b, t: el.t, bulge: el.bulge, ...(el.pts.length > 2 && { pts: el.pts }) };
}

/// How far a point lies from the line of an edge.
function away({ a, b }: TrimElement, p: Point): number {
  // The normal has length 1, so the product is a distance in mm. It is taken to the endless line
  // through a and b, not to the piece between them, and needs two different points.
  const side = left(unit(sub(b, a))!);
  return Math.abs((p[0] - a[0]) * side[0] + (p[1] - a[1]) * side[1]);
}

/// The middle line of an element, or one of its faces.
function lineOf({ a, b, t: wide = 0 }: TrimElement, which: Face, near: Point): { p: Point; u: Point } {
  const u = sub(b, a);
  const side = left(unit(u)!);
  // A point exactly on the middle line gives 0 and counts as left, so near has an answer in that
  // case too.
  const towards = (near[0] - a[0]) * side[0] + (near[1] - a[1]) * side[1] >= 0 ? 1 : -1;
  // The factor turns half the thickness to one side: 100 to the left or right for a 200 wide
  // element, 0 for center. The direction u keeps the element's length, so callers that need a unit
  // vector make one.
  return { p: add(a, mul(side, (wide / 2) * { center: 0, left: 1, right: -1, near: towards }[which])), u };
}
