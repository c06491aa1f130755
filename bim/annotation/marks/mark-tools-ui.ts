/// Tagging elements: one after the other, all that are missing, or others like one of them.

import { segmentDistance, type Point } from '../../../base/plane';
import { iconNames } from '../../../shell/icons/icon';
import type { HalvynContext } from '../../core/state';
import type { DrawExtension, DrawKit, OverlayRecord } from '../../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../../plan/tools/options-ui';
import { wallGeom } from '../../walls/wall-geometry';
import type { Anno, DrawnHere } from '../drafting/here-ui';
import { ICONS, MARK_TOOLS, type DraftingTool } from '../drafting-tools';
import type { NotesHere } from '../notes/context-ui';
import { savePlanAnnos } from '../notes/plan-annos';
import { defaultOffset, markOf, markPicture, MARKED, SOURCES, sourceFor, type Marked, type MarkLook, type MarkSpec } from './marks';
import { elementOf, elementsOf, markClashes, markNudge, markSpecs, markTargets, usualShape, type Tagged } from './placing';
import { chosenSource, keepAll, markAllPlan, measuredBy, savedAll, tickOf, type AllPlan, type TagAllSettings } from './tag-all';
import { askTagStyles } from './tag-style-ui';
import { SHAPES, type Shape } from './tag-styles';

const [allIcon, styleIcon, nudgeIcon, numberIcon] = iconNames('tags', 'palette', 'arrows-shuffle', 'list-numbers');
/**
 * Converted to model millimetres at the present zoom, so the catch distance stays the same on
 * screen.
 */
const REACH = 10; // px

export interface MarkTools extends DrawExtension {
  /// Takes a tag as the example for others.
  like(anno: Anno): void;
}

/**
 * The three tools share one closure: the settings, the example with its nudged offsets, and the
 * pointer. Previews and commits are built by the same functions, so what the overlay shows is what
 * a click or the apply button saves.
 */
export function markTools(app: HalvynContext, kit: () => DrawKit, here: DrawnHere, notes: NotesHere): MarkTools {
  const { t } = app;
  // Shared by single tagging and tagging all. The shape 'auto' is no shape of its own: newMark
  // replaces it with the usual one for the kind of element.
  const settings = { src: 'mark', wallSrc: 'type', runSrc: 'all', shape: 'auto' as Shape | 'auto', leader: false };
  // Saved values are spread last and so win over these defaults; a field missing from them keeps
  // its default.
  const all: TagAllSettings = { allDoor: true, allWindow: true, allDuct: false, allPipe: false, allEquipment: false, allWall: false, allMinRun: 1000, allScope: 'view', ...savedAll() };
  const likes = { scope: 'view' as 'view' | 'selection' | 'type', replace: false, place: true, leader: true, shape: true, text: true };
  // Empty until a tag is taken. It outlives a change of tool, but likePlan ignores it while no
  // mark with this id is drawn in the current view.
  let example = ''; // GlobalId
  let nudged = new Map<string, Point>(); // by element, for the example in hand
  let pointer: Point | null = null;

  const tool = () => MARK_TOOLS.find((each) => each === kit().S.tool) ?? null;
  // The tag height is multiplied by the view scale to get its size in the model: a height of 2.5
  // at scale 50 gives 125.
  const look = (): MarkLook => {
    const { styles, units, heights, scale, turn } = notes.look();
    return { styles, units, turn, height: heights.tag * scale };
  };
  const scale = () => kit().pv.scene.scale;
  const common = () => ({ view: kit().annoKey, level: kit().level?.guid ?? '' });
  const marksHere = () => here.annosIn(kit().annoKey).filter(({ kind }) => kind === 'mark');
  // Selection keys are ids shifted by kb, so with kb 1000 the key 1042 means id 42. A service also
  // counts as selected when just one of its parts is.
  const selected = () => {
    const ids = new Set(kit().selectedKeys().map((key) => key - kit().kb));
    const context = notes.context();
    const picked = ({ id, element }: Tagged) => ids.has(id) || !!context.services.get(element)?.parts.some((part) => ids.has(part));
    return new Set(MARKED.flatMap((of) => elementsOf(context, of)).filter(picked).map(({ element }) => element));
  };

  // One by one

  /// What lies right under the pointer goes before what is near it.
  const under = (p: Point): Tagged | null => within(p, 0) ?? within(p, kit().pv.pxToMm(REACH));
  // The order decides what wins where things overlap: openings, then equipment, ducts and pipes,
  // and walls last, as an opening lies within its wall and would otherwise be hidden by it.
  const within = (p: Point, reach: number): Tagged | null => {
    const context = notes.context();
    // Reach widens the wall across its thickness but not along its length. A wall 200 thick with
    // reach 50 is hit up to 150 from its axis; an opening at offset 1000 and 900 wide is hit from
    // 1000 to 1900.
    const onWall = (guid: string, from: number, to: number) => {
      const wall = context.walls.get(guid);
      const at = wall && wallGeom(wall).param(p);
      return !!at && Math.abs(at.off) <= wall.t / 2 + reach && at.s >= from && at.s <= to;
    };
    // An opening under the point ends the search even when elementsOf doesn't list it, so the wall
    // behind is not offered in its place.
    for (const { guid, wallGuid, offset, width, kind } of context.openings.values()) if (onWall(wallGuid, offset, offset + width)) return elementsOf(context, kind).find(({ element }) => element === guid) ?? null;
    // runs end in the middle of equipment
    for (const of of ['equipment', 'duct', 'pipe'] as const) {
      const found = elementsOf(context, of).find(({ element }) => {
        const { line, thick } = context.services.get(element)!;
        // For the first point the segment runs from that point to itself, so a line of a single
        // point is still tested. With thickness 300 and reach 40, distances up to 190 count.
        return line.some((b, i) => segmentDistance(p, line[Math.max(0, i - 1)], b) <= thick / 2 + reach);
      });
      if (found) return found;
    }
    return elementsOf(context, 'wall').find(({ element }) => onWall(element, 0, context.walls.get(element)!.len)) ?? null;
  };
  /// Services are offered on storeys that have some.
  const kindsHere = () => MARKED.filter((of) => of === 'door' || of === 'window' || of === 'wall' || elementsOf(notes.context(), of).length > 0);
  // Built in steps that depend on each other: source and shape first, then the default offset,
  // which is worked out from the mark so far, and last a nudge against the marks already in the
  // view.
  const newMark = ({ of, ref }: Pick<Tagged, 'of' | 'ref'>): MarkSpec => {
    const bare = { kind: 'mark' as const, ...common(), of, ref, src: sourceFor(of, chosenSource(of, settings)), shape: settings.shape === 'auto' ? usualShape(of, notes.styles) : settings.shape, leader: settings.leader };
    const mark = { ...bare, offset: defaultOffset(bare, notes.context(), look(), scale()) };
    return markNudge([mark], marksHere(), notes.context(), look()).list[0];
  };
  // All specs go into one commit under one label. Callers report success only when the result is
  // truthy.
  const save = (specs: readonly (MarkSpec & { guid?: string })[], label: string) => kit().commit(savePlanAnnos(specs), { label, verb: t('model.verb.drew') });
  // An element that already has a mark in this view gets no second one; its mark is selected
  // instead. A mark with no picture is refused, as it would be stored with nothing to see.
  const tagOne = (p: Point) => {
    const { status, select, kb } = kit();
    const found = under(p);
    if (!found) return status(t('annos.mark.pick'), true);
    const there = marksHere().find((mark) => elementOf(mark) === found.element);
    if (there) {
      select([kb + there.id]);
      return status(t('annos.mark.there'));
    }
    const spec = newMark(found);
    if (!markPicture(spec, notes.context(), look())) return status(t('annos.mark.empty'), true);
    save([spec], t('annos.mark'));
  };

  // All that are missing

  let known: { key: string; plan: AllPlan } | null = null;
  // The options and the overlay both ask for this plan, the overlay again on pointer moves, so the
  // last one is kept until its key changes. The file version in the key makes it stale after an
  // edit. The selected set is spread into an array because JSON would turn a Set into an empty
  // object.
  const allPlan = (): AllPlan => {
    const marks = marksHere();
    const chosen = all.allScope === 'selection' ? selected() : new Set<string>();
    const key = JSON.stringify([all, settings, common(), scale(), kit().writer().file.version, [...chosen]]);
    if (known?.key !== key) known = { key, plan: markAllPlan(notes.context(), marks, { ...all, ...settings, ...common(), selected: chosen, measured: measuredBy(here.annosIn(kit().annoKey)) }, look(), scale()) };
    return known.plan;
  };
  const words = ({ counts }: AllPlan) => (Object.entries(counts) as [Marked, number][]).map(([of, n]) => t(`annos.all.n.${of}`, { n })).join(', ');
  const tagAll = () => {
    const { status } = kit();
    const plan = allPlan();
    // Two reasons for an empty plan get different messages: kinds are ticked but nothing is left
    // to tag, or no kind is ticked at all.
    if (!plan.specs.length) return status(t(MARKED.some((of) => all[tickOf(of)]) ? 'annos.all.nothing' : 'annos.all.none'), true);
    const done = words(plan);
    if (save(plan.specs, t('annos.all.undo', { n: plan.specs.length }))) status(t('annos.all.done', { list: done }));
  };

  // Like one of them

  const likePlan = () => {
    // Worked out afresh on each call, so edits and changed ticks take effect at once. Null means
    // there is no usable example in this view.
    const marks = marksHere();
    const mark = marks.find(({ guid }) => guid === example);
    const own = mark && markOf(mark);
    if (!own) return null;
    const context = notes.context();
    const { items, left } = markTargets(context, own, marks, { ...likes, selected: likes.scope === 'selection' ? selected() : new Set() });
    // A nudged offset takes precedence over the computed one, which is how the result of the nudge
    // button reaches both preview and commit.
    const specs = markSpecs(items, own, likes, context, look(), scale()).map((spec) => ({ ...spec, offset: nudged.get(elementOf(spec)) ?? spec.offset }));
    // Specs with a guid rewrite marks that are already there. Those are left out of the fixed
    // ones, or they would clash with their own old place: of 5 marks with 2 rewritten, 3 stay
    // fixed.
    const changed = new Set(specs.flatMap(({ guid }) => guid ?? []));
    return { specs, left, fixed: marks.filter(({ guid }) => !changed.has(guid)) };
  };
  // Saves nothing: it only remembers the new offsets, and the caller has to refresh the options
  // and redraw the overlay.
  const nudge = () => {
    const plan = likePlan();
    if (!plan) return;
    const { list, moved, stuck } = markNudge(plan.specs, plan.fixed, notes.context(), look());
    // Kept by element and not by index, because the list can change with the scope and the other
    // ticks.
    for (const i of moved) nudged.set(elementOf(list[i]), list[i].offset);
    kit().status(t('annos.like.nudged', { moved: moved.size, stuck: stuck.size }));
  };
  const applyLike = () => {
    const plan = likePlan();
    const { status } = kit();
    if (!plan?.specs.length) return status(t(plan ? 'annos.like.nothing' : 'annos.like.pick'), true);
    if (save(plan.specs, t('annos.all.undo', { n: plan.specs.length }))) status(t('annos.like.done', { n: plan.specs.length }));
  };
  // Offsets nudged for the previous example mean nothing for a new one, so they are dropped here.
  const take = (anno: Anno) => {
    example = anno.guid;
    nudged = new Map();
    kit().select([kit().kb + anno.id]);
  };

  const choices = (values: readonly string[], key: string) => values.map((each) => [each, t(`${key}.${each}`)] as const);
  const looks = (): OptionField[] => {
    const own = fieldsOf(settings);
    return [own.choice('shape', t('annos.mark.shape'), choices(['auto', ...SHAPES], 'annos.shape')), own.flag('leader', t('annos.mark.leader')), { kind: 'button', id: 'style', label: t('annos.style.open'), icon: styleIcon, run: () => askTagStyles(kit(), notes.styles) }];
  };
  const options = createOptions(kit, (): OptionField[] => {
    const own = fieldsOf(settings);
    // Hides the outer name of the same spelling: inside this function it is the list of kinds on
    // offer, not the drawn annotations.
    const here = kindsHere();
    if (tool() === 'mark') {
      return [
        own.choice('src', t('annos.mark.src'), choices(SOURCES.door, 'annos.src')), own.choice('wallSrc', t('annos.mark.wallsrc'), choices(SOURCES.wall, 'annos.src')),
        ...(here.includes('duct') || here.includes('pipe') ? [own.choice('runSrc', t('annos.mark.runsrc'), choices(SOURCES.duct, 'annos.src'))] : []), ...looks(),
        { kind: 'button', id: 'all', label: t('annos.tagall'), icon: allIcon, run: () => kit().setTool('tagAll') },
      ];
    }
    if (tool() === 'tagAll') {
      const ticks = fieldsOf(all);
      // Runs whenever this list is built, so the single fields need no saving of their own.
      keepAll(all);
      const plan = allPlan();
      return [
        ...here.map((of) => ticks.flag(tickOf(of), t(`annos.all.${tickOf(of)}`))),
        ...(here.some((of) => (of === 'duct' || of === 'pipe') && all[tickOf(of)]) ? [ticks.length('allMinRun', t('annos.all.minrun'), 0)] : []),
        ticks.choice('allScope', t('annos.all.scope'), choices(['view', 'selection'], 'annos.scope')),
        ...looks(),
        { kind: 'button', id: 'apply', label: t('annos.all.apply', { n: plan.specs.length }), icon: allIcon, run: tagAll },
        ...(plan.stuck ? [{ kind: 'note' as const, id: 'stuck', label: t('annos.all.stuck', { n: plan.stuck }) }] : []),
        ...(plan.unmarked
          ? [{ kind: 'note' as const, id: 'unmarked', label: t('annos.all.unmarked', { n: plan.unmarked }) }, { kind: 'button' as const, id: 'number', label: t('annos.all.number'), icon: numberIcon, run: () => void app.commands.execute('model.number') }]
          : []),
      ];
    }
    // What remains is tagging by example. Until a mark is taken the list stays empty, and the hint
    // asks for one.
    const plan = likePlan();
    if (!plan) return [];
    const ticks = fieldsOf(likes);
    return [
      ticks.choice('scope', t('annos.all.scope'), choices(['view', 'selection', 'type'], 'annos.scope')),
      ...(['place', 'text', 'shape', 'leader'] as const).map((key) => ticks.flag(key, t(`annos.like.${key}`))),
      ticks.flag('replace', t('annos.like.replace')),
      { kind: 'button', id: 'nudge', label: t('annos.like.nudge'), icon: nudgeIcon, run: () => (nudge(), options.refresh(), kit().redrawOverlay()) },
      { kind: 'button', id: 'apply', label: t('annos.all.apply', { n: plan.specs.length }), icon: allIcon, run: applyLike },
      { kind: 'note', id: 'left', label: plan.left ? t('annos.like.left', { n: plan.left }) : '' },
    ];
  });

  // Tags without a clash are drawn as boxes. Those whose index is in the bad set get only an
  // outline; the modulo closes it, so four corners give the edges 0-1, 1-2, 2-3 and 3-0.
  const show = (overlay: OverlayRecord, specs: readonly MarkSpec[], bad: ReadonlySet<number> = new Set()) => {
    specs.forEach((spec, i) => {
      const box = markPicture(spec, notes.context(), look())?.box;
      if (box && !bad.has(i)) overlay.walls.push(box);
      else if (box) overlay.lines.push(...box.map((p, at) => [...p, ...box[(at + 1) % box.length]]));
    });
  };

  return {
    tools: [...MARK_TOOLS],
    // The example has to be set before the tool changes, because the hint and options of that tool
    // are built from it.
    like(anno) {
      take(anno);
      kit().setTool('tagLike');
    },
    face: (name) => ({
      label: t(name === 'mark' ? 'annos.mark' : name === 'tagAll' ? 'annos.tagall' : 'annos.taglike'),
      icon: ICONS[name as DraftingTool],
      hint: t(name === 'mark' ? 'annos.hint.mark' : name === 'tagAll' ? 'annos.hint.tagall' : likePlan() ? 'annos.like.picked' : 'annos.like.pick'),
      options: options.element,
    }),
    refresh: () => void (tool() && options.refresh()),
    // The old pointer position would preview a tag where the pointer no longer is. Nudged offsets
    // not yet applied are lost on leaving the example tool, while the example itself stays.
    toolChanged(name) {
      pointer = null;
      if (name !== 'tagLike') nudged = new Map();
      if (tool()) options.refresh();
    },
    move(p) {
      if (!tool()) return;
      pointer = p;
      kit().redrawOverlay();
    },
    click(p, event) {
      if (tool() === 'mark') return tagOne(p);
      // Clicks do nothing here, since the whole plan is applied by the button.
      if (tool() === 'tagAll') return;
      const key = kit().pv.hit(event.clientX, event.clientY);
      // Hits can have keys that aren't numbers; these are treated like a click on nothing.
      const anno = typeof key === 'number' ? here.anno(key) : undefined;
      if (anno?.kind !== 'mark') return kit().status(t(example ? 'annos.like.pickmark' : 'annos.like.untagged'), true);
      take(anno);
      options.refresh();
      // The hint depends on whether an example is in hand, so it has to be asked for again.
      kit().faceChanged();
    },
    overlay(overlay) {
      const name = tool();
      if (name === 'tagAll') show(overlay, allPlan().specs);
      if (name === 'tagLike') {
        const plan = likePlan();
        if (plan) show(overlay, plan.specs, markClashes(plan.specs, plan.fixed, notes.context(), look()));
      }
      const found = name === 'mark' && pointer ? under(pointer) : null;
      // The same rule as in tagOne: no preview over an element whose click would only select its
      // existing mark.
      if (!found || marksHere().some((mark) => elementOf(mark) === found.element)) return;
      const spec = newMark(found);
      const picture = markPicture(spec, notes.context(), look());
      if (!picture) return;
      show(overlay, [spec]);
      overlay.hud = { p: picture.at, text: picture.lines.join(' · ') };
    },
  };
}
