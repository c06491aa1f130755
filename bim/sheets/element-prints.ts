/// What an issue remembers of each element: a fingerprint of what is said of it and one of its shape. Both are made of
/// the lines of the file, whatever their numbers and their order, so that a model that was saved elsewhere still has
/// the same ones.

import { hashText } from '../../base/hash';
import { runInSlices, runThrough } from '../../base/slices';
import type { StepValue } from '../ifc/types';
import type { ModelWriter } from '../write/writer';
import type { Print } from './history';

export type ElementPrints = Map<string, Print>;

export const elementPrints = (w: ModelWriter): ElementPrints => runThrough(prints(w));

/// The same without holding up the page.
export const allPrints = (w: ModelWriter, giveBack: () => Promise<unknown>): Promise<ElementPrints> => runInSlices(prints(w), giveBack);

const DRAWN = ['IFCELEMENT', 'IFCSPACE', 'IFCANNOTATION', 'IFCGRID'];
const SAID = [['IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition'], ['IFCRELDEFINESBYTYPE', 'RelatingType'], ['IFCRELASSOCIATESMATERIAL', 'RelatingMaterial']] as const;
const SHAPE = ['ObjectPlacement', 'Representation'];
/// Who and when, what only names a line, and shapes that count where they are used.
const SILENT = new Set(['GlobalId', 'OwnerHistory', 'ContextOfItems', 'RepresentationMaps', ...SHAPE]);
const UNORDERED = new Set(['HasProperties', 'HasPropertySets', 'Quantities']);
const DEEPEST = 400; // lines below each other; an honest file has some twenty

function* prints(w: ModelWriter): Generator<void, ElementPrints> {
  const { file } = w;
  const lines = new Map<number, string>();
  const textOf = (value: StepValue | undefined, depth: number): string => {
    if (typeof value === 'number') return String(Number(value.toPrecision(9))); // whichever program wrote it
    if (value === null || typeof value !== 'object') return JSON.stringify(value ?? null);
    if (Array.isArray(value)) return `(${value.map((each) => textOf(each, depth)).join()})`;
    if ('ref' in value) return printOf(value.ref, depth + 1);
    return 'typed' in value ? value.typed + textOf(value.value, depth) : JSON.stringify(value);
  };
  const attributesOf = (id: number, depth: number): string => {
    const type = file.type(id) ?? '';
    const { attrs = [] } = file.schema.entity(type) ?? {};
    const values = (file.readable(id) ?? []).flatMap((value, i) => {
      const name = attrs[i]?.name ?? '';
      if (SILENT.has(name)) return [];
      return UNORDERED.has(name) && Array.isArray(value) ? value.map((each) => textOf(each, depth)).sort().join() : textOf(value, depth);
    });
    return `${type}(${values.join()})`;
  };
  const printOf = (id: number, depth: number): string => {
    const known = lines.get(id);
    if (known !== undefined || depth > DEEPEST) return known ?? '';
    lines.set(id, ''); // where a line leads back to itself
    const made = hashText(attributesOf(id, depth));
    lines.set(id, made);
    return made;
  };
  const shapeOf = (id: number): string => SHAPE.map((name) => textOf(file.attr(id, name), 0)).join();

  const relations = SAID.map(([relation, what]) => [file.inverse(relation, 'RelatedObjects'), what] as const);
  const { voids } = w.hostIndex();
  const storeys = w.storeyOf();
  const found: ElementPrints = new Map();
  for (const id of DRAWN.flatMap((top) => file.ofType(top, true))) {
    yield;
    const type = file.type(id);
    const guid = w.guidOf(id);
    // openings belong to the shape of what they are cut into
    if (!type || !guid || found.has(guid) || file.schema.isA(type, 'IFCFEATUREELEMENT')) continue;
    const said = relations.flatMap(([of, what]) => (of.get(id) ?? []).flatMap((relation) => file.refs(relation, what).map((each) => printOf(each, 0))));
    const storey = storeys.get(id) ?? w.storeyOf(id);
    found.set(guid, {
      p: hashText([attributesOf(id, 0), ...said.sort()].join()),
      g: hashText([shapeOf(id), ...(voids.get(id) ?? []).map(shapeOf).sort()].join()),
      c: file.schema.entity(type)!.name,
      s: storey === null ? '' : (w.guidOf(storey) ?? ''),
    });
  }
  return found;
}
