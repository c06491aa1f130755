/// Tags on rooms and areas: placed and moved by a click, put on everything at once, or made after the example of
/// one. A picked tag can be dragged.

import { FORMULA_LENGTH, type FormulaProblem } from '../../base/formula';
import { iconNames } from '../../shell/icons/icon';
import { add, sub, type Point } from '../../base/plane';
import type { DrawExtension, DrawKit, OverlayRecord } from '../plan/draw/kit';
import { fmtLen, lenMark } from '../core/units';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { moveTag, placeTags, tagLikeOp } from './room-ops';
import { areaTargetAt, tagAt, tagBox, untagged } from './room-tools';
import { ROOM_FORMULA_FIELDS, roomFormulaProblem } from './room-formula';
import { roomsHere, roomUnder, type RoomHere, type Spaces } from './rooms-here-ui';
import { likeSpecs, planLike, type LikePlan } from './tag-like';
import { TAG_PAPER, type TagLines } from './tag-text';
import { tagTextOf, type NewTag, type Tag, type TagTarget } from './tags';

const [tagIcon, tagsIcon, likeIcon] = iconNames('tag', 'tags', 'color-picker');

type Target = TagTarget & { guid: string };

const outlineOf = ({ x0, y0, x1, y1 }: { x0: number; y0: number; x1: number; y1: number }): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
/**
 * A scene without a scale counts as 1:100, the same fallback that tagSize has.
 */
const scaleOf = (kit: DrawKit) => kit.pv.scene.scale || 100;

/**
 * One object that the options panel writes and the tool reads at each click. `usual` is kept
 * beside `paper` only to tell whether the height still follows the office.
 */
export interface TagSettings {
  paper: number; // mm
  usual: number; // what it began with
  lines: TagLines;
}
export const newTagSettings = (paper = TAG_PAPER): TagSettings => ({ paper, usual: paper, lines: 'area' });

/// A tag's spec for a target. Rooms of other programs have nothing to follow, so the tag carries their middle.
export const tagSpec = (target: Target & Partial<Pick<RoomHere, 'imported'>>, { paper, lines }: TagSettings, offset: Point = [0, 0]): NewTag => ({
  target: target.guid,
  offset,
  paper,
  ...(target.kind === 'room' ? { lines } : {}),
  ...(target.imported ? { anchor: target.seed, area: target.area } : {}),
});

/// `usual` is the text height that the office writes tags with.
export function tagTool(kit: () => DrawKit, spaces: Spaces, kind: 'room' | 'area', settings: TagSettings, usual: () => number): DrawExtension {
  const { t } = kit();
  /// A height that the person set stays.
  const takeUsual = () => {
    // Equal values mean that nobody chose another height. With 2.5 and 2.5, an office height of
    // 3.5 makes both 3.5; with `paper` set to 5, it stays 5 and only `usual` becomes 3.5.
    const now = usual();
    if (settings.paper === settings.usual) settings.paper = now;
    settings.usual = now;
  };
  const tool = `${kind}tag`;
  const label = t(`spaces.${tool}`);

  const tagAll = () => {
    const { areas, tags } = spaces();
    // Areas that are not enclosed are left out. They also lack a kind of their own, which tagSpec
    // needs to decide whether the tag gets a lines setting.
    const all = kind === 'room' ? roomsHere(kit(), spaces()) : areas.filter(({ enclosed }) => enclosed).map((area): Target => ({ ...area, kind: 'area' }));
    const free = untagged(all, tags);
    if (!free.length) return kit().status(t('spaces.tag.none'));
    // All tags go into one commit, and the count is told only when that commit went through.
    const done = kit().commit(placeTags(free.map((each) => tagSpec(each, settings))), { label, verb: t('model.verb.placed') });
    if (done) kit().status(t('spaces.tag.all', { n: free.length }));
  };
  /// The formula as it is being typed; the tags get the last one that holds.
  let formula: string | null = settings.lines.startsWith('f:') ? settings.lines.slice(2) : null;
  // The typed text and the setting part ways while a formula is broken: `formula` keeps what the
  // field shows, `settings.lines` stays at the last one without a problem, so a click in between
  // still places a tag that can be worked out.
  const takeFormula = (text: string) => {
    formula = text;
    if (!roomFormulaProblem(text)) settings.lines = `f:${text.trim()}`;
  };
  const lineFields = (): OptionField[] => {
    const choice: OptionField = {
      kind: 'choice',
      id: 'lines',
      label: t('spaces.f.lines'),
      choices: lineChoices(t),
      value: formula === null ? settings.lines : FORMULA,
      set(value) {
        // Starts from a short formula instead of an empty field. Any other choice sets `formula`
        // to null, which takes the text field away and forgets what was typed.
        if (value === FORMULA) return takeFormula('area');
        formula = null;
        settings.lines = value as TagLines;
      },
    };
    if (formula === null) return [choice];
    // The panel is built anew at each keystroke so that the note on the problem keeps up with the
    // text. `options` is declared further down, which works because this runs only once somebody
    // types.
    const typed = (text: string) => {
      takeFormula(text);
      options.refresh();
    };
    const tip = t('tag.formula.fields', { fields: ROOM_FORMULA_FIELDS.join(', ') });
    const problem = roomFormulaProblem(formula);
    return [choice, { kind: 'text', id: 'formula', label: t('spaces.f.formula'), placeholder: 'area / 1.5', value: formula, set: takeFormula, typed, tip }, { kind: 'note', id: 'problem', label: problem ? formulaWords(t, problem) : '' }];
  };
  const options = createOptions(kit, (): OptionField[] => [
    ...(kind === 'room' ? lineFields() : []),
    fieldsOf(settings).number('paper', t('spaces.f.paper'), 0.5, 50, 'mm'),
    { kind: 'button', id: 'all', label: t(`spaces.tag.all.${kind}`), icon: tagsIcon, run: tagAll },
  ]);

  // The click and the preview both ask here, so the room or area outlined under the pointer is the
  // one that gets the tag.
  const targetAt = (p: Point): Target | null => {
    if (kind === 'room') return roomUnder(kit(), spaces(), p).room;
    const { bounds, areas } = spaces();
    const area = areaTargetAt(bounds, areas, p);
    return area && { ...area, kind: 'area' };
  };

  const placing = spotTool(kit, {
    tool,
    face: () => ({ label, icon: tagIcon, hint: t(`spaces.hint.${tool}`) }),
    options,
    click(p) {
      const { status, commit, kb } = kit();
      const target = targetAt(p);
      if (!target) return status(t(kind === 'area' ? 'spaces.tag.noarea' : 'spaces.room.open'), true);
      // The tag is stored relative to the label point: a click at [5200, 800] in a room with its
      // seed at [5000, 0] gives [200, 800].
      const offset = sub(p, target.seed);
      const tag = spaces().tags.find((each) => each.target === target.guid);
      // A target that has a tag gets that one moved instead of a second. It takes the height from
      // the settings too, but keeps its own lines.
      if (tag) commit(moveTag(tag.guid, { offset, paper: settings.paper }), { label, verb: t('model.verb.moved'), select: [kb + tag.id] });
      else commit(placeTags([tagSpec(target, settings, offset)]), { label, verb: t('model.verb.placed') });
    },
    show(overlay, p) {
      const target = targetAt(p);
      if (!target) return;
      // An area's tag is placed without a lines setting, which is read as 'area', so the preview
      // must use the same.
      const text = tagTextOf(kit().writer(), kind === 'room' ? settings.lines : 'area', target);
      overlay.walls.push(outlineOf(tagBox({ at: p, text: text.join('\n'), paper: settings.paper }, scaleOf(kit()))));
      overlay.hud = { p, text: text.join('\n') };
    },
  });
  return {
    ...placing,
    // Wraps the handler that spotTool gave, which must exist. The office height is taken first, so
    // whatever that handler does already finds the new value in the settings.
    toolChanged(name) {
      if (name === tool) takeUsual();
      placing.toolChanged!(name);
    },
  };
}

/// What stands for any formula among the choices of a tag's lines.
export const FORMULA = 'formula';
export const lineChoices = (t: DrawKit['t']) => ['area', 'size', 'both', 'none', FORMULA].map((lines) => [lines, t(`spaces.lines.${lines}`)] as const);

export const formulaWords = (t: DrawKit['t'], { code, at }: FormulaProblem): string => t(`tag.formula.${code}`, { at, n: FORMULA_LENGTH });

/// Tags like one of them on all rooms or areas of the storey.
export function likeTool(kit: () => DrawKit, spaces: Spaces): DrawExtension {
  const { t } = kit();
  const settings = { replace: false, nudge: true };
  let example = ''; // GlobalId

  // Looked up by GlobalId each time, not held as an object: a moved tag is found with its new
  // offset, and a deleted one gives null, which returns the tool to its state before picking.
  const chosen = () => spaces().tags.find(({ guid }) => guid === example) ?? null;
  let known: { key: string; tags: readonly Tag[]; plan: LikePlan } | null = null;
  const plan = (): LikePlan | null => {
    const tag = chosen();
    if (!tag) return null;
    const { tags, areas } = spaces();
    const key = JSON.stringify([example, settings]);
    // The note, the button and the overlay all ask for the plan, so it is worked out once and
    // reused. The tags are compared as an array object, not by content, so a reread list brings a
    // new plan.
    if (known?.key === key && known.tags === tags) return known.plan;
    const w = kit().writer();
    const targets = (tag.kind === 'room' ? roomsHere(kit(), spaces()) : areas.filter(({ enclosed }) => enclosed).map((area): Target => ({ ...area, kind: 'area' }))).map((each) => ({
      guid: each.guid,
      seed: each.seed,
      text: tagTextOf(w, 'area', each),
      ...('imported' in each && each.imported ? { anchor: each.seed, area: each.area } : {}),
    }));
    const walls = [...kit().S.outlines.values()];
    known = { key, tags, plan: planLike(tag, targets, tags, { scale: scaleOf(kit()), walls, ...settings }) };
    return known.plan;
  };
  const info = (): string => {
    const [tag, planned] = [chosen(), plan()];
    if (!tag || !planned) return '';
    const { items, clashes, left } = planned;
    // Items that have a tag already are moves, the rest are new: 12 items with 3 tagged read as 9
    // made and 3 moved. The first count is told even at 0, the others only when there is something
    // to tell.
    const made = items.filter((item) => !item.tag).length;
    const words = [t('spaces.like.info', { n: made })];
    if (items.length > made) words.push(t('spaces.like.moved', { n: items.length - made }));
    if (left) words.push(t('spaces.like.left', { n: left }));
    if (clashes.size) words.push(t('spaces.like.clash', { n: clashes.size }));
    return words.join(' · ');
  };
  const apply = () => {
    const [tag, planned] = [chosen(), plan()];
    const { status, commit } = kit();
    if (!tag || !planned) return status(t('spaces.like.pick'), true);
    // Targets that clash are counted and written as well; a clash is a warning, not a reason to
    // leave one out.
    const n = planned.items.length;
    if (!n) return status(t('spaces.like.none'));
    if (commit(tagLikeOp(likeSpecs(tag, planned)), { label: t(`spaces.${tag.kind}tag`), verb: t('model.verb.placed') })) status(t('spaces.like.done', { n }));
  };
  const options = createOptions(kit, (): OptionField[] => [
    fieldsOf(settings).flag('replace', t('spaces.like.replace')),
    fieldsOf(settings).flag('nudge', t('spaces.like.nudge')),
    ...(chosen() ? [{ kind: 'button' as const, id: 'apply', label: t('spaces.like.apply'), icon: likeIcon, run: apply }, { kind: 'note' as const, id: 'info', label: info() }] : []),
  ]);

  return spotTool(kit, {
    tool: 'taglike',
    face: () => ({ label: t('spaces.taglike'), icon: likeIcon, hint: t(chosen() ? 'spaces.like.picked' : 'spaces.hint.taglike') }),
    options,
    click(p) {
      const { status, select, kb, faceChanged } = kit();
      const tag = tagAt(spaces().tags, p, scaleOf(kit()));
      if (!tag) return status(t('spaces.like.notag'), true);
      example = tag.guid;
      select([kb + tag.id]);
      // The apply button, the note and the hint depend on the example, so both the panel and the
      // face must be told. A click beside all tags returns earlier and keeps the former example.
      options.refresh();
      faceChanged();
    },
    show(overlay) {
      const planned = plan();
      for (const { box, target } of planned?.items ?? []) {
        // Tags that stand on something are drawn as loose lines, those with a free place as
        // outlines.
        if (planned!.clashes.has(target.guid)) overlay.lines.push(...edges(outlineOf(box)));
        else overlay.walls.push(outlineOf(box));
      }
    },
  });
}

/**
 * Turns a ring into segments of four numbers, x and y of both ends. The modulo closes it: the last
 * corner joins the first.
 */
const edges = (ring: readonly Point[]) => ring.map((p, i) => [...p, ...ring[(i + 1) % ring.length]]);

/// Dragging the one picked tag.
export function tagGrips(kit: () => DrawKit, spaces: Spaces): DrawExtension {
  // `by` is the whole way from where the press began, taken anew at each move, so no rounding adds
  // up.
  let drag: { tag: Tag; from: Point; by: Point } | null = null;
  const picked = () => {
    const { S, selectedKeys, kb } = kit();
    // Grips exist only in the select tool and for exactly one key, which has to be that of a tag.
    const keys = S.tool === 'select' ? selectedKeys() : [];
    return keys.length === 1 ? (spaces().tags.find(({ id }) => kb + id === keys[0]) ?? null) : null;
  };
  return {
    tools: [],
    down(p) {
      const tag = picked();
      drag = tag && tagAt([tag], p, scaleOf(kit())) ? { tag, from: p, by: [0, 0] } : null;
      // True claims the press for this drag; a press beside the picked tag is left to others.
      return !!drag;
    },
    move(p) {
      if (drag) drag.by = sub(p, drag.from);
    },
    up(_, __, { moved, cancel }) {
      // Counts on `down` having begun a drag. It is cleared before the commit, so that anything
      // drawn from then on shows the tag where the model has it.
      const { tag, by } = drag!;
      drag = null;
      const { commit, kb, t } = kit();
      // A movement of 4 or less counts as a click and changes nothing. Only the offset is handed
      // over, so height and lines stay.
      if (!cancel && moved > 4) commit(moveTag(tag.guid, { offset: add(tag.offset, by) }), { label: t(`spaces.${tag.kind}tag`), verb: t('model.verb.moved'), select: [kb + tag.id] });
    },
    overlay(overlay: OverlayRecord) {
      const tag = drag?.tag ?? picked();
      if (!tag) return;
      // The model is untouched during a drag: only this outline is shifted, by [0, 0] when the tag
      // is merely picked.
      const box = outlineOf(tagBox({ ...tag, at: add(tag.at, drag?.by ?? [0, 0]) }, scaleOf(kit())));
      overlay.walls.push(box);
      if (!drag) return;
      const { units } = kit();
      overlay.hud = { p: add(tag.at, drag.by), text: `${fmtLen(drag.by[0], units)}, ${lenMark(drag.by[1], units)}` };
    },
  };
}
