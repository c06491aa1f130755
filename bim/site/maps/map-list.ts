/// The map layers of a project, kept as one record of its IFC file.

import { parsed, rowTexts, writeRows } from '../../write/rows';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { keepPictures, type StoredPicture } from './map-pictures';
import type { MapLayer } from './map-records';

const MAPS_PSET = 'Orvane_MapLayers';
const FORMAT = { format: 'orvane-map-layers', version: 1 };

/// The text of the list, empty when the project has none. It tells whether anything changed.
export const mapListText = (w: ModelWriter): string => rowTexts(w, MAPS_PSET).get('Layers') ?? '';

export function storedMaps(text: string): unknown {
  const value = parsed(text);
  return typeof value === 'object' && value !== null ? (value as { layers?: unknown }).layers : undefined;
}

/// `fresh` are pictures that new layers show.
export const writeMapList = (layers: readonly MapLayer[], fresh: readonly StoredPicture[] = []) => {
  const text = layers.length ? JSON.stringify({ ...FORMAT, layers }) : null;
  const used = new Set(layers.map(({ image }) => image));
  return op((w) => {
    keepPictures(w, used, fresh);
    return writeRows(w, MAPS_PSET, [['Layers', text]]);
  });
};
