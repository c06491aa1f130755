/// Texts with or without a leader, dimensions between any two points and level marks, in every view that is drawn on.

import { distance, type Point } from '../../../base/plane';
import { askLines } from '../../core/ask-ui';
import type { HalvynContext } from '../../core/state';
import { createOptions, fieldsOf } from '../../plan/tools/options-ui';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import { ICONS, NOTE_TOOLS, type DraftingTool } from '../drafting-tools';
import { squareRefs } from './chains';
import type { NotesHere } from './context-ui';
import { holdAt, inLine, showAnno, showHeld, type Held } from './hold-ui';
import { levelText } from './layout';
import { offsetThrough, piecesOf, savePlanAnnos, type AnnoSpec } from './plan-annos';
import { pickElement } from './references';

/**
 * A preview is left out while the pointer is closer than this to the first held point.
 */
const LEAST = 0.5; // mm

/**
 * The caller owns this object. It is read at every click and every preview, so a changed option
 * counts from the next one on.
 */
export interface NoteSettings {
  leader: boolean;
  axis: string;
}

/// Tools that measure or write at points. What they hold on to is found again whenever the model changes.
export function noteTools(app: HalvynContext, kit: () => DrawKit, notes: NotesHere, settings: NoteSettings): DrawExtension {
  const { t } = app;
  // What was clicked so far: at most the tip of a leader for a text, at most two points for a
  // dimension, nothing for a level mark. `now` is the place that a click would hold on to, and
  // `pointer` the bare position, which is needed where nothing is held, as for the line of a
  // dimension.
  let held: Held[] = [];
  let now: Held | null = null;
  let pointer: Point | null = null;
  const tool = () => NOTE_TOOLS.find((each) => each === kit().S.tool) ?? null;
  // Both ends of a dimension are known, and the third click says where its line goes.
  const placing = () => tool() === 'dim' && held.length === 2;

  const options = createOptions(kit, () => {
    const own = fieldsOf(settings);
    if (tool() === 'spot') return [];
    return tool() === 'dim' ? [own.choice('axis', t('annos.axis'), [['aligned', t('annos.axis.aligned')], ['x', t('annos.axis.x')], ['y', t('annos.axis.y')]])] : [own.flag('leader', t('annos.leader'))];
  });

  const common = () => ({ view: kit().annoKey, level: kit().level?.guid ?? '' });
  // Without `at` the offset stays 0, which is enough to find out whether there is anything to
  // measure. With it, the point is first drawn into a near row, and the offset is then worked out
  // from the spec that still has offset 0. Only an aligned dimension has its references squared,
  // since the others measure along a fixed axis.
  const dimension = (to: Held, at: Point | null): AnnoSpec => {
    const refs = settings.axis === 'aligned' ? squareRefs(held[0].ref, to.ref, notes.context()) : [held[0].ref, to.ref];
    const spec: AnnoSpec = { kind: 'dim', ...common(), refs, axis: settings.axis, offset: 0 };
    return at ? { ...spec, offset: offsetThrough(spec, inLine(kit(), spec, at, notes.context()), kit().pv.scene.scale, notes.context()) } : spec;
  };
  // The tip of a leader picks a whole element. Every other click passes undefined, so that the
  // default pick of `holdAt` applies.
  const hold = (p: Point, event: MouseEvent) => holdAt(kit(), notes.context(), p, event, tool() === 'text' && settings.leader && !held.length ? pickElement : undefined);
  const save = (spec: AnnoSpec, label: string) => kit().commit(savePlanAnnos([spec]), { label: t(label), verb: t('model.verb.drew') });
  const clear = () => {
    held = [];
    kit().faceChanged();
  };

  // `to` is the held place and `free` the bare point of the same click. A second point that leaves
  // a dimension without pieces is refused with a message, and the first one stays held, so another
  // can be tried.
  const click = (to: Held, free: Point) => {
    if (tool() === 'spot') save({ kind: 'spot', ...common(), ref: to.ref }, 'annos.spot');
    else if (tool() === 'text') {
      if (settings.leader && !held.length) held = [to];
      else {
        const [tip] = held;
        // View, level and tip are fixed here, before the question is asked, because the answer
        // comes later and `held` is emptied meanwhile. With a leader the text stands at the bare
        // point, without one at the held place.
        const spec = { kind: 'text' as const, ...common(), p: settings.leader ? free : to.p, ...(tip && { ref: tip.ref }) };
        askNote(t, '', (text) => {
          kit().pv.element.focus({ preventScroll: true }); // the next text is placed at once
          if (text) save({ ...spec, text }, 'annos.text');
        }, { pointing: !!tip && tip.ref.k !== 'p' });
        held = [];
      }
    } else if (placing()) {
      save(dimension(held[1], free), 'annos.dim');
      held = [];
    } else if (held.length && piecesOf(dimension(to, null), notes.context()).length === 0) return kit().status(t('annos.dim.short'), true);
    else held = [...held, to];
    kit().faceChanged();
  };
  // The number of held points is part of the key: a dimension goes through dim0, dim1 and dim2, a
  // text with a leader through leader0 and leader1.
  const hint = (name: string) => {
    if (name === 'text') return settings.leader ? `annos.hint.leader${Math.min(held.length, 1)}` : 'annos.hint.text';
    return name === 'spot' ? 'annos.hint.spot' : `annos.hint.dim${held.length}`;
  };

  return {
    tools: [...NOTE_TOOLS],
    draftingViews: true,
    face: (name) => ({ label: t(`annos.${name}`), icon: ICONS[name as DraftingTool], hint: t(hint(name)), options: options.element }),
    // Points held for one tool mean nothing to the next, so they are dropped even when the new
    // tool is not one of these.
    toolChanged() {
      held = [];
      now = pointer = null;
      if (tool()) options.refresh();
    },
    move(p, event) {
      if (!tool()) return;
      pointer = p;
      // While the line of a dimension is placed, nothing is held, so no snap mark is shown.
      now = placing() ? null : hold(p, event);
      kit().redrawOverlay();
    },
    // Holds anew at the clicked point and does not rely on the last move.
    click: (p, event) => click(hold(p, event), p),
    escape() {
      if (!held.length) return false;
      clear();
      return true;
    },
    // Takes back one point, where escape drops them all. Both answer false when nothing is held.
    key(_, key) {
      if (key !== 'backspace' || !held.length) return false;
      held = held.slice(0, -1);
      kit().faceChanged();
      return true;
    },
    // Without a held point only the snap mark shows, and for a level mark its height. For a text
    // the leader follows the bare pointer. A dimension is previewed between its first point and
    // the one under the pointer, and after the second click between both held points, with its
    // line at the pointer.
    overlay(overlay) {
      if (!tool() || !pointer) return;
      if (now) showHeld(overlay, now);
      overlay.points.push(...held.map(({ p }) => p));
      const [from] = held;
      const to = placing() ? held[1] : now;
      if (tool() === 'spot' && now) overlay.hud = { p: now.p, text: levelText(notes.context().floorAt(now.p), {}, kit().units) };
      if (!from || !to || distance(from.p, to.p) < LEAST) return;
      if (tool() === 'text') return void overlay.lines.push([...from.p, ...pointer]);
      showAnno(overlay, dimension(to, placing() ? pointer : null), notes);
    },
  };
}

/// Asks for a note's words. The answer is empty when the person thought better of it.
/// A note that points at an element can have codes in it, which the element fills.
export function askNote(t: HalvynContext['t'], text: string, take: (text: string) => unknown, { yes = 'annos.text.ok', pointing = false } = {}): void {
  const lede = pointing ? `${t('annos.text.lede')} ${t('annos.text.codes', { codes: '{mark}, {type}, {width}, {height}, {level}' })}` : t('annos.text.lede');
  void askLines({ title: t('annos.text.title'), lede, label: t('annos.text.label'), value: text, cancel: t('annos.text.cancel'), yes: t(yes) }).then(take);
}
