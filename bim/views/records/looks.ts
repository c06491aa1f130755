/// The colour look that a view shows, kept for each view key with the project. What a look holds is the colours'
/// own affair; "3d" stands for the 3D view.

import type { ModelWriter } from '../../write/writer';
import { op } from '../../write/operation';
import { readRows, writeRows, type Stored } from '../../write/rows';

export type ViewLook = Stored;

const LOOKS_PSET = 'Orvane_ViewLooks';

export const readViewLooks = (w: ModelWriter): Map<string, ViewLook> => readRows(w, LOOKS_PSET);

export function setLookIn(w: ModelWriter, key: string, look: ViewLook | null): void {
  writeRows(w, LOOKS_PSET, [[key, look]]);
}

export const setViewLook = (key: string, look: ViewLook | null) => op((w) => setLookIn(w, key, look));
