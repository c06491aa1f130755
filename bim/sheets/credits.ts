/// Whose work is in the files that go out: library items say where they come from and under which licence, and whoever
/// hands them on names them.

import type { DrawingModel } from '../../formats/dwg/model';
import { mdTable } from '../../formats/documents/markdown';
import { IfcAPI } from '../ifc/api';
import { hasRecords } from '../model/length-unit';
import { finite, line, naturally } from '../write/rows';
import { ModelWriter } from '../write/writer';

export interface Credit {
  uuid: string;
  version: number;
  name: string;
  license: string;
  attribution: string;
  sources: string[]; // the files that it was found in
}

export function creditsOf(w: ModelWriter, source: string): Credit[] {
  return w.libraryCredits().flatMap(({ uuid, version, license, attribution }): Credit[] => {
    const own = { uuid: line(uuid, 80), version: Math.round(finite(version, 0)), name: '', license: line(license), attribution: line(attribution, 2000) };
    return own.uuid || own.attribution ? [{ ...own, sources: [source] }] : [];
  });
}

/// Those of an IFC file that goes along; null when it can't be read, which is not the same as none.
export function creditsInFile(name: string, bytes: Uint8Array): Credit[] | null {
  if (!hasRecords(bytes)) return null;
  try {
    const api = new IfcAPI();
    return creditsOf(new ModelWriter(null, api, api.OpenModel(bytes)), name);
  } catch {
    return null;
  }
}

/// The attributes in which blocks of library items carry their credits through drawings.
const TAGS = { uuid: ['ITEM_UUID', 'UUID'], version: ['ITEM_VERSION', 'VERSION'], name: ['ITEM_NAME', 'NAME'], license: ['LICENSE', 'LICENCE'], attribution: ['ATTRIBUTION', 'CREDIT'] } as const;

export function creditsInDrawing(name: string, { blocks }: Pick<DrawingModel, 'blocks'>): Credit[] {
  const found = blocks.flatMap(({ entities }) => entities).flatMap((entity): Credit[] => {
    if (entity.type !== 'INSERT' || !entity.attribs.length) return [];
    const said = new Map(entity.attribs.map(({ tag, value }) => [tag.trim().toUpperCase(), value]));
    const text = (key: keyof typeof TAGS, longest?: number) => line(TAGS[key].map((tag) => said.get(tag)).find(Boolean), longest);
    const own = { uuid: text('uuid', 80), version: Math.round(Number(text('version')) || 0), name: text('name', 300), license: text('license'), attribution: text('attribution', 2000) };
    // a name or a version alone is any block's
    return own.uuid || own.attribution ? [{ ...own, sources: [name] }] : [];
  });
  return mergeCredits(found);
}

/// One entry for each item and version, or for each attribution without one. What the first lacks, later ones fill in.
export function mergeCredits(all: readonly Credit[]): Credit[] {
  const found = new Map<string, Credit>();
  for (const credit of all) {
    const key = credit.uuid ? `${credit.uuid}@${credit.version}` : `text:${credit.attribution}`;
    const known = found.get(key);
    found.set(key, known ? { ...known, name: known.name || credit.name, license: known.license || credit.license, attribution: known.attribution || credit.attribution, sources: [...new Set([...known.sources, ...credit.sources])] } : { ...credit, sources: [...new Set(credit.sources)] });
  }
  return [...found.values()].sort((a, b) => naturally(a.attribution || a.name || a.uuid, b.attribution || b.name || b.uuid));
}

export const creditRows = (credits: readonly Credit[]): string[][] => credits.map(({ attribution, name, uuid, license, sources }) => [attribution || name || uuid, license, sources.join(', ')]);

export const creditsTable = (credits: readonly Credit[], head: readonly string[]): string | null => (credits.length ? mdTable(head, creditRows(credits)) : null);
