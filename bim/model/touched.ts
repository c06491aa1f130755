/// Which elements a change touches in the 3D view: from the lines that its journal names, up through
/// whatever refers to them, to the products that are drawn with them. So a redraw costs what the change
/// touches and not what the model holds.

import type { IfcAPI } from '../ifc/api';
import { nameOfCode } from '../ifc/schema';
import type { LineObject } from '../ifc/types';
import type { EditorChange } from './editor';
import type { Journal } from '../write/journal';
import { lineIndex } from '../write/line-index';
import { refsOf } from '../write/lines';

export interface Touched {
  drawn: Set<number>; // products to draw anew
  gone: Set<number>; // lines that are no longer there
  moved: Set<number>; // elements that lie in something else now
  storeys: boolean; // a storey was made, changed or removed
  /// Something that all shapes rest on changed, such as the units.
  everything: boolean;
}

/// Lines on which no shape depends, however many refer to them.
const QUIET = /^IFC(OWNERHISTORY|PERSON|ORGANIZATION|APPLICATION|PROPERTY|ELEMENTQUANTITY|QUANTITY|PHYSICAL|GEOMETRICREPRESENTATION(SUB)?CONTEXT|PRESENTATIONLAYER|CLASSIFICATION|DOCUMENT|LIBRARY|EXTERNALREFERENCE|ACTORROLE|POSTALADDRESS|TELECOMADDRESS)/;
const UNITS = /^IFC(UNITASSIGNMENT|SIUNIT|CONVERSIONBASEDUNIT)/;
const MEMBERS: Record<string, string> = { IFCRELCONTAINEDINSPATIALSTRUCTURE: 'RelatedElements', IFCRELAGGREGATES: 'RelatedObjects', IFCRELNESTS: 'RelatedObjects' };

/// What each change moved when it was made, and what its new relations and styles were about. Once it is undone,
/// the file no longer tells.
const movedBy = new WeakMap<EditorChange, ReadonlySet<number>>();
const aboutBy = new WeakMap<EditorChange, Set<number>>();
const ABOUT = /^IFCREL(VOIDSELEMENT|PROJECTSELEMENT|ASSOCIATESMATERIAL|DEFINESBYTYPE)$/;

export function touchedBy(api: IfcAPI, mid: number, change: EditorChange): Touched {
  const file = api.file(mid);
  const { schema } = file;
  const index = lineIndex(file);
  const touched: Touched = { drawn: new Set(), gone: new Set(), moved: new Set(), storeys: false, everything: false };
  const seen = new Set<number>();
  const open: number[] = [];
  const visit = (ids: Iterable<number>) => {
    for (const id of ids) if (!seen.has(id) && seen.add(id)) open.push(id);
  };
  const refs = (id: number, name: string) => index.read.refs([file.attr(id, name) ?? null].flat());
  const about = aboutBy.get(change) ?? new Set();
  aboutBy.set(change, about);

  for (const { created, before } of journalsOf(change)) {
    visit(created);
    visit(before.keys());
    for (const id of created) {
      const type = file.type(id) ?? '';
      for (const name of ABOUT.test(type) ? TARGETS : type === 'IFCSTYLEDITEM' ? ['Item'] : []) for (const target of refs(id, name)) about.add(target);
      const members = MEMBERS[type];
      for (const member of members ? refs(id, members) : []) touched.moved.add(member);
    }
    // a relation that is gone, or points elsewhere now, tells only here what it was about
    for (const [id, line] of before) {
      const type = nameOfCode(line.type) ?? '';
      const members = MEMBERS[type];
      if (members) {
        const now = new Set(file.has(id) ? refs(id, members) : []);
        const was = new Set(refsOf(line[members]));
        for (const member of [...was, ...now]) if (was.has(member) !== now.has(member)) touched.moved.add(member);
      }
      if (type === 'IFCBUILDINGSTOREY') touched.storeys = true;
      if (ABOUT.test(type)) visit(targetsOf(line));
      if (type === 'IFCSTYLEDITEM') visit(refsOf([line.Item]));
    }
  }

  visit(about);
  for (const id of movedBy.get(change) ?? []) touched.moved.add(id);
  movedBy.set(change, touched.moved);

  while (open.length) {
    const id = open.pop()!;
    const type = file.type(id);
    if (!type) {
      touched.gone.add(id);
      continue;
    }
    if (QUIET.test(type)) continue;
    if (UNITS.test(type)) touched.everything = true;
    if (type === 'IFCBUILDINGSTOREY') touched.storeys = true;
    if (schema.isA(type, 'IFCPRODUCT')) {
      touched.drawn.add(id);
      // an opening is seen in what it cuts
      if (schema.isA(type, 'IFCFEATUREELEMENT')) visit(index.users(id).filter((user) => /^IFCREL(VOIDS|PROJECTS)ELEMENT$/.test(file.type(user) ?? '')));
    } else if (schema.isA(type, 'IFCRELATIONSHIP')) {
      if (/^IFCREL(VOIDS|PROJECTS)ELEMENT$/.test(type)) visit(refs(id, 'RelatingBuildingElement').concat(refs(id, 'RelatingElement')));
      if (type === 'IFCRELASSOCIATESMATERIAL' || type === 'IFCRELDEFINESBYTYPE') visit(refs(id, 'RelatedObjects'));
    } else if (schema.isA(type, 'IFCTYPEOBJECT')) {
      // its shapes reach the elements by their mapped items
    } else {
      if (type === 'IFCSTYLEDITEM') visit(refs(id, 'Item'));
      if (type === 'IFCMATERIALDEFINITIONREPRESENTATION') visit(refs(id, 'RepresentedMaterial'));
      visit(index.users(id));
    }
  }
  return touched;
}

function journalsOf({ journal, children }: EditorChange): Journal[] {
  return [...(journal && 'created' in journal ? [journal] : []), ...(children ?? []).flatMap(journalsOf)];
}

const TARGETS = ['RelatingBuildingElement', 'RelatingElement', 'RelatedObjects'];
const targetsOf = (line: LineObject): number[] => TARGETS.flatMap((name) => refsOf([line[name]].flat()));
