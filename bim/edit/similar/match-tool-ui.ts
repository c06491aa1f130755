/// The tool that carries properties of a picked element over: the person ticks which in the options bar, then clicks
/// elements, or drags a box over them.

import { boxOf, distance, inPolygon, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import { createOptions, type OptionField } from '../../plan/tools/options-ui';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { SimilarRecord } from './create-similar';
import { elementsHere, picksHere } from './elements-here';
import { MATCH_FIELDS, matchOp, sourceFor, type MatchSource, type MatchTarget } from './match-props';

export const TOOL = 'matchprops';
const [brush] = iconNames('paint');
/**
 * A press that moved no further than this is a click, and up to the same distance the overlay
 * shows no box.
 */
const CLICK = 4; // px

export interface MatchTool extends DrawExtension {
  /// Takes the picked element as the source. True when the tool started.
  matchProps(): boolean;
}

/**
 * Two states live here: source, from matchProps until another tool is chosen, and press, from down
 * to up. The handlers take a fresh kit() at each use.
 */
export function matchTool(app: HalvynContext, kit: () => DrawKit): MatchTool {
  const { t } = app;
  // Only the first field of each kind starts ticked, as !0 is true. The ticks are held by kind and
  // outlive the source, so a later start finds them as they were left.
  const ticks = Object.fromEntries(Object.entries(MATCH_FIELDS).map(([kind, fields]) => [kind, Object.fromEntries(fields.map((field, at) => [field, !at]))]));
  let source: MatchSource | null = null;
  let press: { at: Point; to: Point } | null = null;

  // Shows the message and gives false, so that callers can return it directly.
  const bad = (key: string) => (app.status(t(key), true), false);
  const kindName = (kind: string) => t(`match.kind.${kind}`);
  const apply = (targets: readonly MatchTarget[]): boolean => {
    const { kind } = source!;
    const fields = MATCH_FIELDS[kind].filter((field) => ticks[kind][field]);
    if (!fields.length) return bad('match.err.fields');
    // matchOp passes over the same targets, but the count in the messages needs them gone
    // beforehand: a box over the source and two others reports 2.
    const others = targets.filter((each) => each.kind === kind && each.guid !== source!.guid);
    if (!others.length) return (app.status(t('match.err.nothing', { kind: kindName(kind) }), true), false);
    const { S, commit, selectedKeys } = kit();
    const n = others.length;
    // The current selection is handed on as the one to have after the change.
    const result = commit(matchOp(source!, fields, others, S.data!.levels), { label: t('model.elements', { n }), verb: t('match.verb'), select: selectedKeys() });
    if (result) app.status(t('match.done', { n }), false, true);
    return !!result;
  };
  const targetOf = (element: SimilarRecord): MatchTarget => element as unknown as MatchTarget;

  const clickAt = (p: Point) => {
    const { pv, kb, S } = kit();
    const [x, y] = pv.toScreen(p);
    const { left, top } = pv.element.getBoundingClientRect();
    // toScreen counts from the view's own corner, while the hit test is given page coordinates, so
    // the element's left and top are added.
    const key = pv.hit(left + x, top + y);
    if (typeof key !== 'number') return;
    const here = elementsHere(kit());
    let element = here.get(key - kb);
    // a click on a floor meets its room first
    if (source!.kind === 'floor' && element?.kind === 'room') {
      const room = kit().loopsOf(S.level)?.rooms.find(({ poly }) => inPolygon(poly, p));
      // A floor is tied to the room by its seed point: it must be on the shown level with its seed
      // inside the room's outline. If none fits, element becomes undefined and the click is
      // refused below.
      element = [...here.values()].find(({ kind, storey, seed }) => kind === 'floor' && storey === S.level && !!room && !!seed && inPolygon(room.poly, seed as Point));
    }
    if (!element) return void bad('match.err.foreign');
    apply([targetOf(element)]);
  };
  const boxAt = ({ at, to }: { at: Point; to: Point }) => {
    const { pv, kb } = kit();
    const here = elementsHere(kit());
    // The second argument is true for a box drawn from right to left. Keys that are not numbers
    // are dropped here, ids without a record in the next step.
    const inside = pv.inside(boxOf([at, to]), pv.toScreen(to)[0] < pv.toScreen(at)[0]).flatMap((key) => (typeof key === 'number' ? [here.get(key - kb)] : []));
    // Keyed by guid, so an element with several lines in the box is one target. An empty box still
    // goes to apply, which reports that there was nothing to match.
    apply([...new Map(inside.flatMap((each) => (each ? [[each.guid, targetOf(each)] as const] : []))).values()]);
  };

  const options = createOptions(kit, (): OptionField[] => {
    if (!source) return [];
    const { kind } = source;
    return [
      { kind: 'note', id: 'from', label: t('match.from', { kind: kindName(kind) }) },
      ...MATCH_FIELDS[kind].map((field): OptionField => ({ kind: 'switch', id: field, label: t(`match.f.${field}`), value: ticks[kind][field], set: (on) => void (ticks[kind][field] = on) })),
      { kind: 'button', id: 'done', label: t('match.end'), run: () => kit().setTool('select') },
    ];
  });

  return {
    tools: [TOOL],
    face: () => ({ label: t('edit.match-props'), icon: brush, hint: t('match.hint'), options: options.element }),
    toolChanged(name) {
      // Any other tool ends the matching. A change to this tool leaves source alone, since
      // matchProps fills it only after the switch.
      if (name !== TOOL) source = null;
      press = null;
    },
    // Checks the picks first and switches the tool last, so a refusal leaves the current tool and
    // source as they were.
    matchProps() {
      const { S, setTool } = kit();
      if (!S.on || !S.data) return bad('match.err.none');
      const { elements, foreign, picks } = picksHere(kit());
      if (!picks) return bad('match.err.none');
      if (foreign || !elements.length) return bad('match.err.foreign');
      if (elements.length > 1) return bad('match.err.one');
      const found = sourceFor(elements[0], S.data.levels);
      if ('refuse' in found) return bad(found.refuse);
      setTool(TOOL);
      if (S.tool !== TOOL) return false; // a drafting view has no elements
      // The source must be set before the refresh, because the options are empty without one.
      source = found;
      options.refresh();
      kit().faceChanged();
      app.status(t('match.started', { kind: kindName(found.kind) }));
      return true;
    },
    down(p) {
      // Without a source the press is not taken, so the handlers below have nothing to work on.
      if (!source) return false;
      press = { at: p, to: p };
      return true;
    },
    move(p) {
      if (press) press.to = p;
    },
    up(p, _, { moved, cancel }) {
      const from = press;
      // Cleared before the checks, so that a cancelled press does not leave its box behind.
      press = null;
      if (!from || cancel) return;
      if (moved <= CLICK) clickAt(from.at);
      else boxAt({ at: from.at, to: p });
    },
    overlay(overlay) {
      if (!press) return;
      const { pv } = kit();
      const [from, to] = [pv.toScreen(press.at), pv.toScreen(press.to)];
      if (distance(from, to) <= CLICK) return;
      // The box is laid out on the screen and each corner is turned back into plan coordinates, so
      // its sides stay level on the screen however the plan is turned.
      const corner = (x: number, y: number): Point => {
        const { left, top } = pv.element.getBoundingClientRect();
        return pv.toPlan(left + x, top + y);
      };
      const ring = [from, [to[0], from[1]], to, [from[0], to[1]]].map(([x, y]) => corner(x, y));
      // Each line is four numbers, start then end; the remainder joins corner 3 back to corner 0.
      const lines = ring.map((a, i) => [...a, ...ring[(i + 1) % 4]]);
      // drawn towards the left, the box takes what it touches
      overlay[to[0] < from[0] ? 'dashed' : 'lines'].push(...lines);
    },
  };
}
