/// The plants that the tools offer, from the built-in library: botanical names, and sizes of grown plants.

import type { MixEntry } from './layout';
import type { CrownShape } from './tree-mesh';

export interface Species {
  key: string;
  name: string;
  botanical: string;
  kind: 'tree' | 'shrub';
  width: number; // mm, grown
  height: number;
  shape: CrownShape;
}

const FORM_SHAPE: Readonly<Record<string, CrownShape | undefined>> = {
  columnar: 'column', conifer: 'cone', weeping: 'weeping', palm: 'column', rounded: 'round', broadleaf: 'oval', spreading: 'umbrella', upright: 'oval', multistem: 'round', mounded: 'round',
};

interface Entry {
  key: string;
  botanical: string;
  names: Record<string, string | undefined>;
  type: string;
  form?: string;
  size: { mature: { h: number; s: number } };
}

let all: Species[] = [];
let loading: Promise<readonly Species[]> | null = null;

export const species = (): readonly Species[] => all;

export function loadSpecies(): Promise<readonly Species[]> {
  loading ??= import('./plants-seed.json?raw').then(({ default: text }) => {
    all = (JSON.parse(text) as { species: Entry[] }).species.flatMap((entry) => speciesOf(entry) ?? []).sort((a, b) => a.name.localeCompare(b.name));
    return all;
  });
  return loading;
}

/// A species as part of a mix, as it stands some years after it was planted.
export const mixEntry = ({ key, name, kind, width, height, shape }: Species): MixEntry => ({ key, name, kind, shape, minWidth: (width * 0.35) / 1000, maxWidth: (width * 0.6) / 1000, height: (height * 0.45) / 1000 });

export function speciesOf({ key, botanical, names, type, form = '', size }: Entry): Species | null {
  if (!['tree', 'shrub', 'hedge'].includes(type)) return null;
  const kind = type === 'tree' ? 'tree' : 'shrub';
  return { key, name: names.en ?? botanical, botanical, kind, width: Math.round(size.mature.s * 1000), height: Math.round(size.mature.h * 1000), shape: (kind === 'tree' && FORM_SHAPE[form]) || 'round' };
}
