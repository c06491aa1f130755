/// The plants that the tools offer: those that come with the application, and those that an office keeps in its library.
/// Sizes are those of grown plants.

import { libraryPlaces } from '../../core/library-service';
import { listOnline, loadOnline } from '../../library/online';
import { line, recordOf } from '../../write/rows';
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

const MOST = 100; // items of the library that are looked at

let asked: Promise<void> | null = null;

/// Adds the plants of the office's library, where there is one. They take the place of those with the same key.
export function moreSpecies(): Promise<void> {
  if (!libraryPlaces().service) return Promise.resolve();
  return (asked ??= (async () => {
    const { entries } = await listOnline({ kind: 'symbol', per: MOST });
    const items = await Promise.all(entries.filter(({ category }) => category === 'site/landscape').map((entry) => loadOnline(entry).then(({ item }) => speciesOfItem(item), () => null)));
    const found = items.filter((each) => each !== null);
    await loadSpecies();
    const keys = new Set(found.map(({ key }) => key));
    all = [...all.filter(({ key }) => !keys.has(key)), ...found].sort((a, b) => a.name.localeCompare(b.name));
  })().catch(() => void (asked = null))); // the built-in ones are there
}

/// What a library item says of a plant, or null when it is none.
export function speciesOfItem(item: unknown): Species | null {
  const { name, source_attrs: attrs } = recordOf(item);
  const { 'WJ-PLANT-KEY': key, 'WJ-PLANT-BOTANICAL': botanical, 'WJ-PLANT-TYPE': type, 'WJ-PLANT-HEIGHT-M': h, 'WJ-PLANT-SPREAD-M': s } = recordOf(attrs);
  const size = { h: Number(h), s: Number(s) };
  if (!line(key) || !line(type) || !(size.h > 0 && size.s > 0)) return null;
  const said = line(name, 200).replace(/\s*\([^()]*\)$/, ''); // the botanical name stands behind it
  return speciesOf({ key: line(key), botanical: line(botanical), names: { en: said || undefined }, type: line(type), size: { mature: size } });
}

/// A species as part of a mix, as it stands some years after it was planted.
export const mixEntry = ({ key, name, kind, width, height, shape }: Species): MixEntry => ({ key, name, kind, shape, minWidth: (width * 0.35) / 1000, maxWidth: (width * 0.6) / 1000, height: (height * 0.45) / 1000 });

export function speciesOf({ key, botanical, names, type, form = '', size }: Entry): Species | null {
  if (!['tree', 'shrub', 'hedge'].includes(type)) return null;
  const kind = type === 'tree' ? 'tree' : 'shrub';
  return { key, name: names.en ?? botanical, botanical, kind, width: Math.round(size.mature.s * 1000), height: Math.round(size.mature.h * 1000), shape: (kind === 'tree' && FORM_SHAPE[form]) || 'round' };
}
