/// Texts with or without a leader, and dimensions between any two points, in every view that is drawn on.

import { distance, type Point } from '../../../base/plane';
import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { createOptions, fieldsOf } from '../../plan/tools/options-ui';
import type { DrawExtension, DrawKit } from '../../plan/draw/kit';
import type { SnapResult } from '../../plan/snap/snap';
import { lenMark } from '../../core/units';
import { ICONS, NOTE_TOOLS, type DraftingTool } from '../drafting-tools';
import { dimensionFootprint, offsetThrough, piecesOf, savePlanAnnos, type AnnoSpec } from './plan-annos';

const LEAST = 0.5; // mm

export interface NoteSettings {
  leader: boolean;
  axis: string;
}

export function noteTools(app: HalvynContext, kit: () => DrawKit, settings: NoteSettings): DrawExtension {
  const { t } = app;
  let points: Point[] = [];
  let snap: SnapResult | null = null;
  let pointer: Point | null = null;
  const tool = () => NOTE_TOOLS.find((each) => each === kit().S.tool) ?? null;
  const placing = () => tool() === 'dim' && points.length === 2;

  const options = createOptions(kit, () => {
    const own = fieldsOf(settings);
    return tool() === 'dim' ? [own.choice('axis', t('annos.axis'), [['aligned', t('annos.axis.aligned')], ['x', t('annos.axis.x')], ['y', t('annos.axis.y')]])] : [own.flag('leader', t('annos.leader'))];
  });

  const common = () => ({ view: kit().annoKey, level: kit().level?.guid ?? '' });
  const dimension = (to: Point, at: Point | null): AnnoSpec => {
    const spec: AnnoSpec = { kind: 'dim', ...common(), refs: [points[0], to].map((p) => ({ k: 'p', p })), axis: settings.axis, offset: 0 };
    return at ? { ...spec, offset: offsetThrough(spec, at, kit().pv.scene.scale) } : spec;
  };
  const save = (spec: AnnoSpec, label: string) => kit().commit(savePlanAnnos([spec]), { label: t(label), verb: t('model.verb.drew') });
  const clear = () => {
    points = [];
    kit().faceChanged();
  };

  const click = (p: Point, free: Point) => {
    if (tool() === 'text') {
      if (settings.leader && !points.length) points = [p];
      else {
        const [tip] = points;
        const at = settings.leader ? free : p;
        const spec = { kind: 'text' as const, ...common(), p: at, ...(tip && { ref: { k: 'p', p: tip } }) };
        askNote(t, '', (text) => {
          kit().pv.element.focus({ preventScroll: true }); // the next text is placed at once
          if (text) save({ ...spec, text }, 'annos.text');
        });
        points = [];
      }
    } else if (placing()) {
      save(dimension(points[1], free), 'annos.dim');
      points = [];
    } else if (points.length && piecesOf(dimension(p, null)).length === 0) return kit().status(t('annos.dim.short'), true);
    else points = [...points, p];
    kit().faceChanged();
  };

  return {
    tools: [...NOTE_TOOLS],
    draftingViews: true,
    face: (name) => ({
      label: t(`annos.${name}`),
      icon: ICONS[name as DraftingTool],
      hint: t(name === 'text' ? (settings.leader ? `annos.hint.leader${Math.min(points.length, 1)}` : 'annos.hint.text') : `annos.hint.dim${points.length}`),
      options: options.element,
    }),
    toolChanged() {
      points = [];
      snap = pointer = null;
      if (tool()) options.refresh();
    },
    move(p, event) {
      if (!tool()) return;
      pointer = p;
      snap = placing() ? null : kit().snapAt(p, event);
      kit().redrawOverlay();
    },
    click(p, event) {
      const { p: at, kind } = kit().snapAt(p, event);
      const { round } = kit();
      click(kind === 'free' ? [Math.round(p[0] / round) * round, Math.round(p[1] / round) * round] : at, p);
    },
    escape() {
      if (!points.length) return false;
      clear();
      return true;
    },
    key(_, key) {
      if (key !== 'backspace' || !points.length) return false;
      points = points.slice(0, -1);
      kit().faceChanged();
      return true;
    },
    overlay(overlay) {
      if (!tool() || !pointer) return;
      if (snap) {
        overlay.snap = snap;
        overlay.dashed.push(...snap.guides);
      }
      overlay.points.push(...points);
      const [from] = points;
      const to = placing() ? points[1] : (snap?.p ?? pointer);
      if (!from || distance(from, to) < LEAST) return;
      if (tool() === 'text') return void overlay.lines.push([...from, ...pointer]);
      for (const piece of piecesOf(dimension(to, placing() ? pointer : null))) {
        const { a, b } = dimensionFootprint(piece);
        overlay.lines.push([...piece.witnesses[0], ...a], [...piece.witnesses[1], ...b]);
        overlay.dims.push({ a, b, text: lenMark(piece.value, kit().units) });
      }
    },
  };
}

/// Asks for a note's words. The answer is empty when the person thought better of it.
export function askNote(t: HalvynContext['t'], text: string, take: (text: string) => unknown, yes = 'annos.text.ok'): void {
  const area = h('textarea', { class: 'input', rows: 4, value: text, 'aria-label': t('annos.text.label'), spellcheck: true, autofocus: true });
  const { closed, close } = openDialog({
    title: t('annos.text.title'),
    size: 'small',
    content: h('div', { class: 'stack' }, h('p', null, t('annos.text.lede')), area),
    buttons: [{ id: '', label: t('annos.text.cancel') }, { id: 'ok', label: t(yes) }],
  });
  area.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) close('ok');
  });
  void closed.then((answer) => take(answer === 'ok' ? area.value.trim() : ''));
}
