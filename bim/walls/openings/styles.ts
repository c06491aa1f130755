/// Opening styles: named settings of doors and windows, kept in the project. The doors and windows that follow a style
/// change with it.

import { refuse } from '../../../base/refusal';
import { op, type Operation, type OpResult } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import type { Opening, OpeningDetail } from '../wall';
import { cleanDetail } from './kinds';
import { FILL_PSET, readOpenings } from './opening-records';
import { openingType } from './opening-types';
import { updateOpening } from './opening-writer';

const STYLES_PSET = 'Orvane_OpeningStyles';
const LONGEST = 60; // characters of a name

export interface OpeningStyle {
  id: string;
  name: string;
  kind: Opening['kind'];
  typeKey: string;
  detail: OpeningDetail;
  width: number | null; // null leaves the size to the opening
  height: number | null;
  sill: number | null; // above the storey; null for doors
}

const cleanName = (name: unknown): string => String(name ?? '').replace(/\s+/g, ' ').trim().slice(0, LONGEST);
const size = (value: unknown, least: number): number | null => (typeof value === 'number' && value >= least && Number.isFinite(value) ? value : null);

/// A style from whatever was given, or null when it can't be one.
export function cleanStyle(raw: Partial<Record<keyof OpeningStyle, unknown>> | null | undefined): OpeningStyle | null {
  const type = openingType(String(raw?.typeKey ?? ''));
  const name = cleanName(raw?.name);
  if (!raw || !type || !name || typeof raw.id !== 'string') return null;
  return {
    id: raw.id,
    name,
    kind: type.kind,
    typeKey: type.key,
    detail: cleanDetail(type, raw.detail as OpeningDetail) ?? {},
    width: size(raw.width, 100),
    height: size(raw.height, 100),
    sill: type.kind === 'window' ? size(raw.sill, 0) : null,
  };
}

export function readOpeningStyles(w: ModelWriter): OpeningStyle[] {
  const [project] = w.index.ofType('IFCPROJECT');
  const text = project === undefined ? null : w.readPset(project, STYLES_PSET)?.Styles;
  try {
    const list: unknown = JSON.parse(typeof text === 'string' && text ? text : '[]');
    return Array.isArray(list) ? list.flatMap((each) => cleanStyle(each) ?? []) : [];
  } catch {
    return [];
  }
}

function writeStyles(w: ModelWriter, styles: readonly OpeningStyle[]): void {
  const [project] = w.index.ofType('IFCPROJECT');
  if (project !== undefined) w.upsertPset(project, STYLES_PSET, [['Styles', 'IFCTEXT', JSON.stringify(styles)]]);
}

/// What a style sets of an opening.
const settings = ({ typeKey, detail, width, height, sill }: OpeningStyle) => ({
  typeKey, detail, ...(width !== null && { width }), ...(height !== null && { height }), ...(sill !== null && { sill }),
});

/// A name that no other style has, with a number behind it where it is taken.
function freeName(styles: readonly OpeningStyle[], wanted: string): string {
  const taken = (name: string) => styles.some((each) => each.name.toLowerCase() === name.toLowerCase());
  let name = wanted;
  for (let n = 2; taken(name); n++) name = `${wanted.slice(0, LONGEST - 4)} ${n}`;
  return name;
}

const newId = (w: ModelWriter): string => `ostyle-${String(w.guid().value)}`;
type WithStyle = Operation<OpResult & { made: Map<string, number>; style: OpeningStyle; followed: number }>;

/// Makes a style from a door or window, which follows it from then on.
export const saveOpeningStyle = (guid: string, name: string): WithStyle =>
  op((w) => {
    const opening = readOpenings(w).find((each) => each.guid === guid);
    const styles = readOpeningStyles(w);
    const named = cleanName(name) || refuse('ostyle.err.name');
    const style = cleanStyle({ ...opening, detail: opening?.detail ?? {}, id: newId(w), name: freeName(styles, named) }) ?? refuse('ostyle.err.none');
    writeStyles(w, [...styles, style]);
    updateOpening(w, guid, { style: style.id });
    return { style, followed: 1, id: opening?.id ?? null, ids: opening ? [opening.id] : [] };
  });

/// Lets doors and windows follow a style, or none.
export const followStyle = (guids: readonly string[], id: string): Operation =>
  op((w) => {
    const style = id ? (readOpeningStyles(w).find((each) => each.id === id) ?? refuse('ostyle.err.none')) : null;
    const openings = readOpenings(w).filter((each) => guids.includes(each.guid) && (!style || each.kind === style.kind));
    if (!openings.length) refuse('ostyle.err.none');
    for (const { guid } of openings) updateOpening(w, guid, { ...(style && settings(style)), style: style?.id ?? '' });
    return { id: openings[0].id, ids: openings.map((each) => each.id) };
  });

/// Changes a style and all doors and windows that follow it. A value of null clears a size.
export const editOpeningStyle = (id: string, changes: Partial<Omit<OpeningStyle, 'id' | 'kind'>>): WithStyle =>
  op((w) => {
    const styles = readOpeningStyles(w);
    const old = styles.find((each) => each.id === id) ?? refuse('ostyle.err.none');
    if (changes.name !== undefined && !cleanName(changes.name)) refuse('ostyle.err.name');
    const sameType = changes.typeKey === undefined || changes.typeKey === old.typeKey;
    const next = cleanStyle({ ...old, ...changes, id, detail: { ...(sameType ? old.detail : {}), ...changes.detail } });
    if (!next || next.kind !== old.kind) return refuse('ostyle.err.none');
    if (styles.some((each) => each !== old && each.name.toLowerCase() === next.name.toLowerCase())) refuse('ostyle.err.taken');
    writeStyles(w, styles.map((each) => (each === old ? next : each)));
    const following = readOpenings(w).filter(({ style }) => style === id);
    for (const { guid } of following) updateOpening(w, guid, settings(next));
    return { style: next, followed: following.length, id: following[0]?.id ?? null, ids: following.map((each) => each.id) };
  });

export const copyOpeningStyle = (id: string): WithStyle =>
  op((w) => {
    const styles = readOpeningStyles(w);
    const old = styles.find((each) => each.id === id) ?? refuse('ostyle.err.none');
    const style = { ...old, id: newId(w), name: freeName(styles, old.name) };
    writeStyles(w, [...styles, style]);
    return { style, followed: 0, id: null, ids: [] };
  });

/// Deletes a style. Doors and windows that followed it stay as they are.
export const deleteOpeningStyle = (id: string): Operation =>
  op((w) => {
    const styles = readOpeningStyles(w);
    if (!styles.some((each) => each.id === id)) refuse('ostyle.err.none');
    writeStyles(w, styles.filter((each) => each.id !== id));
    for (const opening of readOpenings(w)) if (opening.style === id) w.upsertPset(opening.id, FILL_PSET, [['Style', 'IFCIDENTIFIER', '']]);
    return { id: null, ids: [] };
  });

/// The styles in the text of a file. What is none is left out.
export function stylesIn(text: string): OpeningStyle[] {
  try {
    const { styles } = JSON.parse(text) as { styles?: unknown };
    return Array.isArray(styles) ? styles.flatMap((raw) => cleanStyle({ ...(raw as object), id: '-' }) ?? []) : [];
  } catch {
    return [];
  }
}

/// Takes styles over from another project. One whose name is known replaces that one, or comes beside it.
export const importOpeningStyles = (given: readonly unknown[], known: 'replace' | 'both'): Operation =>
  op((w) => {
    const styles = readOpeningStyles(w);
    for (const raw of structuredClone(given)) {
      const style = cleanStyle({ ...(raw as object), id: newId(w) });
      if (!style) continue;
      const at = styles.findIndex((each) => each.name.toLowerCase() === style.name.toLowerCase() && each.kind === style.kind);
      if (at < 0 || known === 'both') styles.push({ ...style, name: freeName(styles, style.name) });
      else {
        styles[at] = { ...style, id: styles[at].id };
        for (const { guid, style: follows } of readOpenings(w)) if (follows === styles[at].id) updateOpening(w, guid, settings(styles[at]));
      }
    }
    writeStyles(w, styles);
    return { id: null, ids: [] };
  });
