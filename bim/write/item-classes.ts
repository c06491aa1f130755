/// Which IFC classes a library item is written as: a small table first, then any class of the file's schema
/// that the placer can fill, and a proxy for the rest.

import type { IfcFile } from '../ifc/model';
import type { LibraryItem } from './library-item';

export type Schema = IfcFile['schema'];

export interface ItemClasses {
  requested: string | null; // what the item asks for
  used: string; // what it is written as, in the schema's spelling
  occ: string; // upper case
  type: string; // upper case
  generic?: true; // found in the schema, not in the table
}

const PROXY = 'IfcBuildingElementProxy';

/// By the name that items give: occurrence and type in IFC4, occurrence and type in IFC2X3.
export const CLASSES: Record<string, readonly [string, string, string, string] | undefined> = {
  [PROXY]: ['IFCBUILDINGELEMENTPROXY', 'IFCBUILDINGELEMENTPROXYTYPE', 'IFCBUILDINGELEMENTPROXY', 'IFCBUILDINGELEMENTPROXYTYPE'],
  IfcFurnishingElement: ['IFCFURNISHINGELEMENT', 'IFCFURNISHINGELEMENTTYPE', 'IFCFURNISHINGELEMENT', 'IFCFURNISHINGELEMENTTYPE'],
  // its type class asks for more than the placer fills in from the schema
  IfcFurniture: ['IFCFURNITURE', 'IFCFURNITURETYPE', 'IFCFURNISHINGELEMENT', 'IFCFURNITURETYPE'],
  IfcDoor: ['IFCDOOR', 'IFCDOORTYPE', 'IFCDOOR', 'IFCDOORSTYLE'],
  IfcWindow: ['IFCWINDOW', 'IFCWINDOWTYPE', 'IFCWINDOW', 'IFCWINDOWSTYLE'],
  IfcElectricAppliance: ['IFCELECTRICAPPLIANCE', 'IFCELECTRICAPPLIANCETYPE', 'IFCFLOWTERMINAL', 'IFCELECTRICAPPLIANCETYPE'],
  IfcSanitaryTerminal: ['IFCSANITARYTERMINAL', 'IFCSANITARYTERMINALTYPE', 'IFCFLOWTERMINAL', 'IFCSANITARYTERMINALTYPE'],
  IfcLightFixture: ['IFCLIGHTFIXTURE', 'IFCLIGHTFIXTURETYPE', 'IFCFLOWTERMINAL', 'IFCLIGHTFIXTURETYPE'],
};

export const KNOWN_OCC = new Set(Object.values(CLASSES).flatMap((row) => (row ? [row[0], row[2]] : [])));

export function classesFor(item: Pick<LibraryItem, 'ifc' | 'category'>, schemaName: string, schema: Schema | null): ItemClasses {
  const requested = item.ifc?.class || null;
  let name = requested ?? PROXY;
  if (name === 'IfcFlowTerminal') name = item.category?.startsWith('electrical/') ? 'IfcLightFixture' : 'IfcSanitaryTerminal';
  const row = Object.hasOwn(CLASSES, name) ? CLASSES[name] : undefined;
  if (!row) {
    const found = schemaClasses(name, schema);
    if (found) return { requested, ...found, generic: true };
  }
  const [occ4, type4, occ2, type2] = row ?? CLASSES[PROXY]!;
  const old = /^IFC2X3/i.test(schemaName);
  return { requested, used: row ? name : PROXY, occ: old ? occ2 : occ4, type: old ? type2 : type4 };
}

/// A class of the schema with its type class, when every attribute that the placer does not know is
/// optional or a predefined type.
export function schemaClasses(className: string, schema: Schema | null): Pick<ItemClasses, 'occ' | 'type' | 'used'> | null {
  if (!schema || !/^Ifc[A-Za-z]{2,60}$/.test(className)) return null;
  const occ = className.toUpperCase();
  const type = `${occ}TYPE`;
  const [entity, typeEntity] = [schema.entity(occ), schema.entity(type)];
  if (!entity || !typeEntity || entity.abstract || typeEntity.abstract) return null;
  if (!schema.isA(occ, 'IFCELEMENT') || !schema.isA(type, 'IFCELEMENTTYPE')) return null;
  const rest = [...entity.attrs.slice(8), ...typeEntity.attrs.slice(9)];
  if (!rest.every((attr) => attr.t.opt || isPredefinedType(attr))) return null;
  return { occ, type, used: entity.name };
}

export function isPredefinedType({ name, t }: { name: string; t: { base: string } }): boolean {
  return t.base === 'e' && name.endsWith('PredefinedType');
}

/// The items of an enumeration of the schema.
export function enumeration(schema: Schema, name: string | undefined): string[] {
  const items = name ? schema.table.typ[name.toUpperCase()]?.[2] : undefined;
  return typeof items === 'string' ? items.split(';') : [];
}
