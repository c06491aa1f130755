/// Reporting elements as another class: the person draws with one tool and every written file says another
/// class. The choice stands in a property set on the element. While the model is written out, each reported
/// element stands as its reported class under its own number; when a file is opened, the drawn classes come
/// back.

import type { IfcAPI } from '../ifc/api';
import { schemaFor } from '../ifc/schema';
import type { LineObject, LineValue } from '../ifc/types';
import { enumeration, type Schema } from '../write/item-classes';
import { undoJournal } from '../write/journal';
import type { EngineModule } from '../write/line-writer';
import { ModelWriter } from '../write/writer';
import { dropSet } from './project/info';

export const REPORT_PSET = 'Orvane_ReportAs';

/// Predefined types to offer: false when the class has none, undefined when the schema lacks the class.
type TypeList = readonly string[] | false | undefined;

export interface Target {
  groups: readonly string[]; // of drawn classes, or "any"
  v4: TypeList; // IFC4 and later
  x3: TypeList; // IFC2X3
  x3attr?: 'CompositionType'; // the last attribute in IFC2X3, when it is no predefined type
}

/// Drawn classes by group. Classes with attributes that a report could not bring back are not among them:
/// doors, windows, stair and ramp flights, assemblies.
const GROUPS: Record<string, string> = {
  IFCWALL: 'wall', IFCWALLSTANDARDCASE: 'wall', IFCSLAB: 'slab', IFCSLABSTANDARDCASE: 'slab', IFCROOF: 'slab', IFCCOVERING: 'slab',
  IFCPLATE: 'plate', IFCPLATESTANDARDCASE: 'plate', IFCBEAM: 'bar', IFCBEAMSTANDARDCASE: 'bar', IFCCOLUMN: 'bar', IFCCOLUMNSTANDARDCASE: 'bar',
  IFCMEMBER: 'bar', IFCMEMBERSTANDARDCASE: 'bar', IFCRAILING: 'bar', IFCFOOTING: 'base', IFCPILE: 'base', IFCBUILDINGELEMENTPROXY: 'any',
};

/// Reported classes in the order in which they are offered, each with the groups it suits.
const OFFERED: [string, string][] = [
  ['IfcWall', 'wall plate'], ['IfcSlab', 'slab plate base'], ['IfcRoof', 'slab plate'], ['IfcCovering', 'wall slab plate'],
  ['IfcPlate', 'wall slab plate'], ['IfcBeam', 'bar'], ['IfcColumn', 'bar wall'], ['IfcMember', 'bar plate'], ['IfcRailing', 'bar wall plate'],
  ['IfcFooting', 'slab bar wall base'], ['IfcPile', 'bar base'], ['IfcCurtainWall', 'wall plate'], ['IfcChimney', 'wall bar'],
  ['IfcShadingDevice', 'slab plate bar wall'], ['IfcRamp', 'slab'], ['IfcStair', 'slab'], ['IfcPavement', 'slab'], ['IfcKerb', 'bar wall'],
  ['IfcCourse', 'slab wall'], ['IfcBuildingElementPart', 'any'], ['IfcBuildingElementProxy', 'any'], ['IfcDiscreteAccessory', 'any'],
  ['IfcCivilElement', 'any'], ['IfcGeographicElement', 'any'],
];

export const TARGETS: Record<string, Target | undefined> = Object.fromEntries(
  OFFERED.map(([cls, groups]): [string, Target] => {
    const old = schemaFor('IFC2X3');
    const composed = old.entity(cls.toUpperCase())?.attrs.at(-1)?.name === 'CompositionType';
    return [
      cls,
      {
        groups: groups.split(' '),
        v4: typesIn(schemaFor('IFC4X3'), cls) ?? typesIn(schemaFor('IFC4'), cls),
        x3: typesIn(old, cls),
        ...(composed ? { x3attr: 'CompositionType' as const } : {}),
      },
    ];
  }),
);

function typesIn(schema: Schema, cls: string): TypeList {
  const entity = schema.entity(cls.toUpperCase());
  if (!entity || entity.abstract) return undefined;
  const attribute = typeAttribute(schema, cls);
  return attribute ? enumeration(schema, attribute.t.tname) : false;
}

/// The attribute that says which kind of the class an element is. IFC2X3 calls it the shape type of some.
function typeAttribute(schema: Schema, cls: string) {
  return schema.entity(cls.toUpperCase())?.attrs.slice(8).find(({ name, t }) => t.base === 'e' && /^(PredefinedType|ShapeType)$/.test(name));
}

/// The attribute after the common ones that a report keeps. Some classes of IFC2X3 say no type there, but how they
/// are put together.
const lastAttribute = (schema: Schema, cls: string) =>
  typeAttribute(schema, cls) ?? schema.entity(cls.toUpperCase())?.attrs.slice(8).find(({ name }) => name === 'CompositionType');

const isOld = (schemaName: string) => /^IFC2X3/i.test(schemaName.trim());

const groupOf = (drawnClass: string) => GROUPS[drawnClass.toUpperCase()];

/// The classes, with their types, that an element of a drawn class may be reported as.
export function classesFor(drawnClass: string, schemaName: string): { cls: string; types: readonly string[] }[] {
  const group = groupOf(drawnClass);
  if (!group) return [];
  return Object.entries(TARGETS).flatMap(([cls, target]) => {
    if (!target || (group !== 'any' && !target.groups.includes(group) && !target.groups.includes('any'))) return [];
    const list = isOld(schemaName) ? target.x3 : target.v4;
    const types = list === undefined ? false : inFile(cls, list, schemaName);
    return types === false ? [] : [{ cls, types: types ?? [] }];
  });
}

/// The types to offer in a file of a schema: null for a class without any, false when the schema has no such
/// class.
export function inFile(cls: string, list: readonly string[] | false, schemaName: string): readonly string[] | null | false {
  if (isOld(schemaName)) return list || null;
  const schema = schemaFor(schemaName);
  if (schema.guessed) return list || null;
  const entity = schema.entity(cls.toUpperCase());
  if (!entity || entity.abstract) return false;
  if (!list) return null;
  const items = enumeration(schema, typeAttribute(schema, cls)?.t.tname);
  return items.length ? list.filter((type) => items.includes(type)) : null;
}

export interface ReportedAs {
  cls: string;
  type: string;
  name: string; // of a user-defined type
  drawnAs: string;
  drawnType: string;
  drawnObjType: string;
}

/// What each reported element is reported as. A model that can't be read gives none.
export function readReportAs(api: IfcAPI, mid: number): Map<number, ReportedAs> {
  const found = new Map<number, ReportedAs>();
  try {
    const w = new ModelWriter(null, api, mid);
    const relations = w.index
      .withText('IFCPROPERTYSET', 'Name', REPORT_PSET)
      .flatMap((set) => w.relationsOf(set, 'IFCRELDEFINESBYPROPERTIES', 'RelatingPropertyDefinition').map((relation) => ({ set, relation })));
    for (const { set, relation } of relations.sort((a, b) => a.relation - b.relation)) {
      const props = w.propsOf(set);
      const text = (name: string) => String(props[name]?.value ?? '');
      const cls = text('Class');
      if (!Object.hasOwn(TARGETS, cls)) continue;
      const reported = {
        cls,
        type: text('PredefinedType'),
        name: text('Name'),
        drawnAs: text('DrawnAs'),
        drawnType: text('DrawnType'),
        drawnObjType: text('DrawnObjectType'),
      };
      for (const id of w.read.refs(w.read.a(relation, 'RelatedObjects'))) found.set(id, reported);
    }
  } catch {
    // an unusual file has no reports
  }
  return found;
}

/// An element's line as another class under its own number. What the class has beyond the common attributes
/// and its type stays empty.
export function lineAs(
  W: EngineModule,
  api: IfcAPI,
  mid: number,
  line: LineObject,
  cls: string,
  type: string,
  objectType?: string,
): LineObject {
  const { schema } = api.file(mid);
  const entity = schema.entity(cls.toUpperCase());
  const attribute = lastAttribute(schema, cls);
  const values = (entity?.attrs ?? []).map(({ name }, i): LineValue => {
    if (name === 'ObjectType' && objectType !== undefined) return objectType ? { type: W.STRING, name: 'IFCLABEL', value: objectType } : null;
    if (i < 8) return line[name] ?? null;
    if (name !== attribute?.name) return null;
    const items = enumeration(schema, attribute.t.tname);
    const word = [type, 'NOTDEFINED'].find((each) => items.includes(each));
    return word ? { type: W.ENUM, value: word } : null;
  });
  const made = api.CreateIfcEntity(mid, api.GetTypeCodeFromName(cls.toUpperCase()), ...values);
  made.expressID = line.expressID;
  return made;
}

function targetOk(cls: string, type: string, schemaName: string): boolean {
  const target = TARGETS[cls];
  const list = isOld(schemaName) ? target?.x3 : target?.v4;
  if (list === undefined) return false;
  const types = inFile(cls, list, schemaName);
  return types !== false && (!type || !types || types.includes(type));
}

/// Runs some work while every reported element stands as its reported class. Afterwards, also when the work
/// fails, the model is exactly as before.
export function withReportedClasses<T>(W: EngineModule, api: IfcAPI, mid: number, work: () => T, onSwapped?: () => void): T {
  const reported = readReportAs(api, mid);
  if (!reported.size) return work();
  const { journal } = new ModelWriter(W, api, mid).run((w) => {
    for (const [id, { cls, type, name }] of reported) {
      const line = api.GetLine(mid, id);
      if (!line || w.file.type(id) === cls.toUpperCase() || !targetOk(cls, type, w.schema)) continue;
      attempt(w, () => keepDrawn(w, id)); // it may have been edited since the report was set
      attempt(w, () => w.write(lineAs(W, api, mid, line, cls, type, type === 'USERDEFINED' && name ? name : undefined)));
    }
  });
  try {
    if (journal.before.size) onSwapped?.();
    return work();
  } finally {
    undoJournal(api, mid, journal);
  }
}

/// Turns elements that stand as their reported class back into the class they were drawn as.
export function restoreDrawnClasses(W: EngineModule, api: IfcAPI, mid: number): number {
  const reported = readReportAs(api, mid);
  let turned = 0;
  if (!reported.size) return 0;
  new ModelWriter(W, api, mid).run((w) => {
    for (const [id, { cls, type, drawnAs, drawnType, drawnObjType }] of reported) {
      const line = api.GetLine(mid, id);
      const stands = line && w.file.type(id) === cls.toUpperCase();
      if (!stands || !drawnAs || !groupOf(drawnAs) || drawnAs.toUpperCase() === cls.toUpperCase()) continue;
      const objectType = type === 'USERDEFINED' ? drawnObjType : undefined;
      const back = () => {
        const drawn = lineAs(W, api, mid, line, drawnAs, drawnType, objectType);
        const kind = lastAttribute(w.file.schema, drawnAs);
        if (!drawnType && kind?.t.opt) drawn[kind.name] = null; // it was drawn without one
        w.write(drawn);
      };
      if (attempt(w, back)) turned++;
    }
  });
  return turned;
}

/// An element whose class can't be written keeps the one it has.
function attempt(w: ModelWriter, step: () => void): boolean {
  try {
    w.attempt(step);
    return true;
  } catch {
    return false;
  }
}

// For tools that show and set reports

/// Reports an element as another class, or as what it is.
export function setReportAs(w: ModelWriter, id: number, chosen: Pick<ReportedAs, 'cls' | 'type' | 'name'> | null): void {
  if (!chosen) return void dropSet(w, id, REPORT_PSET);
  w.own(id, REPORT_PSET);
  w.upsertPset(id, REPORT_PSET, [['Class', 'IFCLABEL', chosen.cls], ['PredefinedType', 'IFCLABEL', chosen.type], ['Name', 'IFCLABEL', chosen.name]]);
  keepDrawn(w, id);
}

/// Writes down what an element is drawn as, so that opening the written file gives it back.
function keepDrawn(w: ModelWriter, id: number): void {
  const cls = w.file.schema.entity(w.file.type(id)!)!.name;
  const type = lastAttribute(w.file.schema, cls);
  const drawn = {
    DrawnAs: cls,
    DrawnType: (type && w.read.enm(w.read.a(id, type.name))) ?? '',
    DrawnObjectType: w.read.str(w.read.a(id, 'ObjectType')) ?? '',
  };
  const known = w.readPset(id, REPORT_PSET) ?? {};
  const changed = Object.entries(drawn).filter(([name, value]) => (known[name] ?? '') !== value);
  if (!changed.length) return;
  w.own(id, REPORT_PSET);
  w.upsertPset(id, REPORT_PSET, changed.map(([name, value]) => [name, 'IFCLABEL', value]));
}

/// The reports by the GlobalId of the element.
export function readReported(w: ModelWriter): Map<string, ReportedAs> {
  const reports = [...readReportAs(w.api, w.mid)].map(([id, reported]) => [w.guidOf(id), reported] as const);
  return new Map(reports.filter((entry): entry is [string, ReportedAs] => Boolean(entry[0])));
}

/// Any element with a GlobalId, of whatever class.
export function anyByGuid(w: ModelWriter, guid: string): number | null {
  return (guid && w.index.withGuid(guid).findLast((id) => w.read.is(id, 'IFCELEMENT'))) || null;
}

export const cname = (line: LineObject): string => line.constructor.name;

export const pretty = (className: string): string => className.replace(/^Ifc/i, '');
