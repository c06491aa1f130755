/// A framing panel: what it is made of, with a mark for every different piece, and its cut list. Lengths are
/// millimetres; places are in the panel's own plane, from its lower left corner.

import { sizeOf, type LumberSize } from './lumber';

const LETTERS = { stud: 'S', king: 'K', jack: 'J', header: 'H', cripple: 'C', sill: 'W', plate: 'P', joist: 'J', rim: 'R', blocking: 'B', rafter: 'R', ridge: 'G' };
export type PieceKind = keyof typeof LETTERS;

export interface Piece {
  kind: PieceKind;
  size: string;
  length: number;
  x: number;
  y: number;
  w: number;
  h: number;
  mark: string;
}

export interface PanelIssue {
  code: string;
  [value: string]: string | number;
}

/// What the panels of one wall, floor or roof are made with.
export interface PanelSettings {
  kind: 'wall' | 'floor' | 'roof';
  material: string;
  size: string;
  spacing: number; // centre to centre
}

export interface Panel {
  spec: PanelSettings;
  pieces: Piece[];
  issues: PanelIssue[];
  width: number;
  height: number;
  summary: { pieces: number; metres: number };
}

const round = (value: number, digits: number): number => Math.round(value * 10 ** digits) / 10 ** digits;

/// Starts a panel of a lumber size. An unknown size gives a panel without pieces that says so.
export function startPanel<S extends PanelSettings>(spec: S, fill: (lumber: LumberSize, add: (kind: PieceKind, x: number, y: number, w: number, h: number) => void) => { width: number; height: number }): Panel {
  const lumber = sizeOf(spec.material, spec.size);
  if (!lumber) return { spec, pieces: [], issues: [{ code: 'size', size: spec.size }], width: 0, height: 0, summary: { pieces: 0, metres: 0 } };
  const pieces: Omit<Piece, 'mark'>[] = [];
  const extent = fill(lumber, (kind, x, y, w, h) => pieces.push({ kind, size: lumber.name, length: Math.max(w, h), x, y, w, h }));
  return finish(spec, pieces, extent);
}

/// One mark for each kind, size and length. Numbers run for each letter, since kinds share letters.
function finish(spec: PanelSettings, pieces: readonly Omit<Piece, 'mark'>[], { width, height }: { width: number; height: number }): Panel {
  const marks = new Map<string, string>();
  const used = new Map<string, number>();
  const marked = pieces.map((piece): Piece => {
    const key = `${piece.kind} ${piece.size} ${round(piece.length, 1)}`;
    let mark = marks.get(key);
    if (!mark) {
      const letter = LETTERS[piece.kind];
      const number = (used.get(letter) ?? 0) + 1;
      used.set(letter, number);
      marks.set(key, (mark = `${letter}${number}`));
    }
    return { ...piece, mark };
  });
  const metres = round(pieces.reduce((sum, { length }) => sum + length, 0) / 1000, 2);
  return { spec, pieces: marked, issues: [], width, height, summary: { pieces: pieces.length, metres } };
}

/// The left sides of pieces that stand at a spacing over a width: one at each end, the others centred on the spacing.
export function spaced(width: number, spacing: number, face: number): number[] {
  const last = width - face;
  const places = [0];
  for (let c = spacing; c < last; c += spacing) places.push(c - face / 2);
  // one that would stand in the last one's place is left out
  const free = places.filter((x, i) => !i || (x >= face - 1e-6 && x + face <= last + 1e-6));
  return [...new Set([...free, last].map((x) => round(x, 1)))];
}

export interface CutRow {
  mark: string;
  kind: PieceKind;
  size: string;
  length: number;
  count: number;
  total: number; // metres
}

export function cutList({ pieces }: Panel): CutRow[] {
  const rows = new Map<string, CutRow>();
  for (const { mark, kind, size, length } of pieces) {
    const row = rows.get(mark) ?? { mark, kind, size, length, count: 0, total: 0 };
    row.count++;
    row.total = Math.round(row.length * row.count) / 1000;
    rows.set(mark, row);
  }
  return [...rows.values()].sort((a, b) => (a.size < b.size ? -1 : a.size > b.size ? 1 : b.length - a.length));
}
