/// What the properties panel says of items, notes and dimensions that are picked.

import { distance, type Polygon } from '../../base/plane';
import { h } from '../../shell/look/h';
import type { HalvynContext, Picked, SectionContent } from '../core/state';
import { rowsOf } from '../plan/tools/rows-ui';
import type { DrawKit } from '../plan/draw/kit';
import { fmtLen, unitMark } from '../core/units';
import type { Anno, DrawnHere } from './drafting/here-ui';
import { changeDrafting, DRAFT_PSET, redrawDrafting, specOf, type DraftingChange, type DraftingItem } from './drafting/items';
import { PATTERN_KEYS } from './drafting/patterns';
import { askNote } from './notes/note-tools-ui';
import { ANNO_PSET, piecesOf, savePlanAnnos } from './notes/plan-annos';

const SHOWN: readonly string[] = ['text', 'dim', 'chain'];

export function drawnSection(app: HalvynContext, kit: DrawKit, here: DrawnHere, { entry, keys }: Picked): SectionContent | null {
  const { t } = app;
  if (entry !== app.cur()) return null;
  const items = keys.flatMap((key) => here.item(key) ?? []);
  const annos = keys.flatMap((key) => here.anno(key) ?? []);
  const [anno] = annos;
  if (annos.length === 1 && keys.length === 1) {
    if (!SHOWN.includes(anno.kind)) return null;
    const save = (change: Partial<Anno>) => kit.commit(savePlanAnnos([{ ...anno, ...change }]), { label: t(`annos.${anno.kind}`), verb: t('model.verb.changed'), select: keys });
    if (anno.kind === 'text') {
      const { text: words = '' } = anno;
      // a field of one line would join several
      const edit = words.includes('\n') ? {} : { edit: (text: string) => save({ text: text.trim() || words }) };
      return { id: ANNO_PSET, title: t('annos.text'), rows: [{ label: t('annos.text.label'), value: words, ...edit }], element: h('div', { class: 'note-buttons' }, button(t('annos.text.edit'), () => editNote(kit, anno))) };
    }
    const value = piecesOf(anno)[0]?.value ?? 0;
    return { id: ANNO_PSET, title: t('annos.dim'), rows: [{ label: t('annos.dim.value'), value: fmtLen(value, kit.units), unit: kit.units === 'ftin' ? '' : unitMark(kit.units) }] };
  }
  const [first] = items;
  if (!first || items.length !== keys.length || items.some(({ kind }) => kind !== first.kind)) return null;
  const rows = rowsOf<DraftingItem, DraftingChange>(kit, items, t(`model.dr.${first.kind}`), ({ guid }, changes) => changeDrafting([guid], changes));
  const sized = rowsOf<DraftingItem, number>(kit, items, t(`model.dr.${first.kind}`), (item, radius) => redrawDrafting(item.guid, { ...specOf(item), radius } as ReturnType<typeof specOf>));
  const byKind = {
    lines: () => [rows.length('struct.length', ({ pts, closed }) => lengthOf(closed ? [...pts, pts[0]] : pts))],
    circle: () => [sized.length('model.dr.radius', ({ radius }) => radius, (radius) => radius, 0.1)],
    arc: () => [sized.length('model.dr.radius', ({ radius }) => radius, (radius) => radius, 0.1)],
    hatch: () => [
      rows.choice('model.dr.pattern', ({ pattern }) => pattern, PATTERN_KEYS.map((key) => [key, t(`model.dr.pattern.${key}`)]), (pattern) => ({ pattern })),
      rows.number('model.dr.scale', ({ scale }) => scale, (scale) => ({ scale }), [0.001, 1000]),
    ],
    mask: () => [rows.flag('model.dr.edge', ({ edge }) => edge, (edge) => ({ edge }))],
    piece: () => [
      rows.number('model.dp.angle', ({ angle }) => angle, (angle) => ({ angle }), [-360, 360], '°'),
      rows.flag('model.dp.mirror', ({ mirror }) => mirror, (mirror) => ({ mirror })),
    ],
  };
  return { id: DRAFT_PSET, title: t(`model.dr.${first.kind}`), rows: byKind[first.kind]() };
}

const lengthOf = (pts: Polygon) => pts.slice(1).reduce((sum, p, i) => sum + distance(pts[i], p), 0);

/// Asks for a note's words anew.
export function editNote({ commit, kb, t }: DrawKit, anno: Anno): void {
  askNote(t, anno.text ?? '', (text) => text && text !== anno.text && commit(savePlanAnnos([{ ...anno, text }]), { label: t('annos.text'), verb: t('model.verb.changed'), select: [kb + anno.id] }), 'annos.text.save');
}

const button = (label: string, run: () => void): HTMLElement => h('button', { type: 'button', class: 'button small', onclick: run }, label);
