/// What the properties panel says of notes, dimensions and tags that are picked.

import { h } from '../../../shell/look/h';
import type { PropertyRow, SectionContent } from '../../core/state';
import { fmtLen, unitMark } from '../../core/units';
import type { DrawKit } from '../../plan/draw/kit';
import { rowsOf } from '../../plan/tools/rows-ui';
import { ownUnits } from '../../walls/dimension-text';
import { mixedNote, readAllDims, unitsRow } from '../../walls/tools/dimension-units';
import type { Anno } from '../drafting/here-ui';
import type { NotesHere } from './context-ui';
import { levelText } from './layout';
import { askNote } from './note-tools-ui';
import { ANNO_PSET, piecesOf, savePlanAnnos, type AnnoRef, type AnnoSpec } from './plan-annos';
import { angleSweep, refPoint } from './references';

/// Sections of kinds that other files own.
export const ANNO_SECTIONS: Partial<Record<AnnoSpec['kind'], (kit: DrawKit, notes: NotesHere, annos: readonly Anno[]) => SectionContent>> = {};

/**
 * Needs at least one anno, whose kind stands for all: mixed kinds give null. A section registered
 * for the kind wins over everything below. Texts and angles return early, and what is left shares
 * the list of dimension rows.
 */
export function annoSection(kit: DrawKit, notes: NotesHere, annos: readonly Anno[]): SectionContent | null {
  const { t, units } = kit;
  const [anno] = annos;
  if (annos.some(({ kind }) => kind !== anno.kind)) return null;
  const own = ANNO_SECTIONS[anno.kind];
  if (own) return own(kit, notes, annos);
  // The changed fields are laid over the anno, so the rest of it is saved as it was.
  const rows = rowsOf<Anno, Partial<AnnoSpec>>(kit, annos, t(`annos.${anno.kind}`), (each, change) => savePlanAnnos([{ ...each, ...change }]));
  const head = { id: ANNO_PSET, title: t(`annos.${anno.kind}`) };
  if (anno.kind === 'text') {
    // The row and the button below work on the words of one note, so several get no section.
    if (annos.length > 1) return null;
    const { text: words = '' } = anno;
    // a field of one line would join several
    const edit = words.includes('\n') ? {} : { edit: (text: string) => rows.change({ text: text.trim() || words }) };
    return { ...head, rows: [{ label: t('annos.text.label'), value: words, ...edit }], element: h('div', { class: 'note-buttons' }, button(t('annos.text.edit'), () => editNote(kit, anno))) };
  }
  const context = notes.context(anno.storey);
  if (anno.kind === 'angle') {
    const sweep = angleSweep(anno, context);
    // Rounds to two decimals without trailing zeros: 45.678 becomes 4568 hundredths and reads
    // 45.68, while 90 stays 90. An angle that can't be worked out leaves the value empty.
    return { ...head, rows: [{ label: t('annos.angle.value'), value: sweep ? String(Math.round(sweep.degrees * 100) / 100) : '', unit: '°' }] };
  }
  const list: PropertyRow[] = [];
  // Values and references belong to one anno. With several picked, only the flag for chains and
  // the note below can appear.
  if (annos.length === 1) {
    const shown = ownUnits(anno) ?? units;
    const at = anno.kind === 'spot' && anno.ref && refPoint(anno.ref, context)?.p;
    // The overall piece spans the others, so adding it would count the length twice: 900 and 1100
    // with their overall 2000 would show 4000 instead of 2000.
    const pieces = piecesOf(anno, context).filter(({ overall }) => !overall);
    if (at) list.push({ label: t('annos.spot.value'), value: levelText(context.floorAt(at), anno, units) });
    else list.push({ label: t('annos.dim.value'), value: fmtLen(pieces.reduce((sum, { value }) => sum + value, 0), shown), unit: shown === 'ftin' ? '' : unitMark(shown) });
    if (anno.kind === 'dim' && anno.refs) for (const [i, ref] of anno.refs.entries()) list.push({ label: t(i ? 'annos.ref.to' : 'annos.ref.from'), value: describe(kit, ref) });
    if (anno.ref) list.push({ label: t('annos.ref.at'), value: describe(kit, anno.ref) });
    list.push(unitsRow(kit, anno, (unit) => rows.change({ units: unit })));
  }
  // Stands outside the block for a single anno, so it can switch several chains together. A chain
  // without the field counts as off.
  if (anno.kind === 'chain') list.push(rows.flag('annos.chain.overall', ({ overall }) => !!overall, (overall) => ({ overall })));
  // Takes the dimensions from the writer rather than from what is picked, so the note doesn't
  // depend on the selection.
  const note = mixedNote(kit, readAllDims(kit.writer()));
  return { ...head, rows: list, ...(note && { element: note }) };
}

/// What a reference holds on to, in words.
export function describe({ t }: Pick<DrawKit, 't'>, ref: AnnoRef): string {
  // A function, because only the first two cases below use `reference`; the others would look up a
  // text for a field they don't read.
  const face = () => t(`annos.ref.${String(ref.reference)}`);
  // Stations 0 and 1 are the wall's ends. One between them, such as 0.4, is named by its face
  // alone.
  if (ref.k === 'w') return ref.station === 0 || ref.station === 1 ? `${face()} · ${t('annos.ref.end')}` : face();
  if (ref.k === 'o') return `${t(`annos.ref.open.${ref.edge === 'e' ? 'e' : 's'}`)} · ${face()}`;
  if (ref.k === 'c') return t(ref.at === 'c' ? 'annos.ref.colcentre' : 'annos.ref.colcorner');
  if (ref.k === 'g') return t('annos.ref.grid', { tag: ref.grid });
  // Whatever no case above has named ends as free, and so does an 'x' without a list of grids.
  return ref.k === 'x' && Array.isArray(ref.grids) ? t('annos.ref.gridcross', { tags: ref.grids.join(' / ') }) : t('annos.ref.free');
}

/// Asks for a note's words anew.
export function editNote({ commit, kb, t }: DrawKit, anno: Anno): void {
  // Empty or unchanged words stop at the `&&`, so no change is committed for them. A reference of
  // kind 'p' doesn't count as pointing.
  askNote(t, anno.text ?? '', (text) => text && text !== anno.text && commit(savePlanAnnos([{ ...anno, text }]), { label: t('annos.text'), verb: t('model.verb.changed'), select: [kb + anno.id] }), { yes: 'annos.text.save', pointing: !!anno.ref && anno.ref.k !== 'p' });
}

/**
 * Without the type, a button inside a form would submit it.
 */
export const button = (label: string, run: () => void): HTMLElement => h('button', { type: 'button', class: 'button small', onclick: run }, label);
