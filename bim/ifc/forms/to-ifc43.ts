/// Moves an IFC4 file to IFC 4.3 (IFC4X3_ADD2): classes and attributes that 4.3 dropped or renamed, and
/// counts, which it holds as whole numbers.

import type { IfcFile } from '../model';
import type { StepValue } from '../types';
import { Carrying, problem, type Retype, type Tables } from './fit';
import type { Upgrade } from './to-ifc4';

const RETYPE: Record<string, Retype> = {
  IFCBEAMSTANDARDCASE: { to: 'IFCBEAM' },
  IFCCOLUMNSTANDARDCASE: { to: 'IFCCOLUMN' },
  IFCDOORSTANDARDCASE: { to: 'IFCDOOR' },
  IFCDOORSTYLE: { to: 'IFCDOORTYPE' },
  IFCMEMBERSTANDARDCASE: { to: 'IFCMEMBER' },
  IFCOPENINGSTANDARDCASE: { to: 'IFCOPENINGELEMENT' },
  IFCPLATESTANDARDCASE: { to: 'IFCPLATE' },
  IFCPROXY: { to: 'IFCBUILDINGELEMENTPROXY' },
  IFCSLABELEMENTEDCASE: { to: 'IFCSLAB' },
  IFCSLABSTANDARDCASE: { to: 'IFCSLAB' },
  IFCWALLELEMENTEDCASE: { to: 'IFCWALL' },
  IFCWINDOWSTANDARDCASE: { to: 'IFCWINDOW' },
  IFCWINDOWSTYLE: { to: 'IFCWINDOWTYPE' },
  // abstract classes that declarations name
  IFCBUILDINGELEMENT: { to: 'IFCBUILTELEMENT' },
  IFCBUILDINGELEMENTTYPE: { to: 'IFCBUILTELEMENTTYPE' },
};

const ASSIGNMENT = 'IFCPRESENTATIONSTYLEASSIGNMENT';

const TABLES: Tables = {
  retype: RETYPE,
  alias: {
    IFCCLASSIFICATION: { Specification: 'Location' },
    IFCCURVESTYLEFONTANDSCALING: { CurveStyleFont: 'CurveFont' },
    IFCFILLAREASTYLE: { ModelOrDraughting: 'ModelorDraughting' },
    IFCMATERIALRELATIONSHIP: { MaterialExpression: 'Expression' },
    IFCPROPERTY: { Specification: 'Description' },
    IFCSTRUCTURALCURVECONNECTION: { AxisDirection: 'Axis' },
    IFCWINDOWTYPE: { PartitioningType: 'OperationType' },
    IFCWORKTIME: { StartDate: 'Start', FinishDate: 'Finish' },
  },
  items: {},
  dropped: new Set([ASSIGNMENT]),
};

export interface Upgrade43 extends Upgrade {
  rounded: number; // count values
}

export function upgradeToIfc43(file: IfcFile): Upgrade43 {
  const carrying = new Carrying(file, 'IFC4X3_ADD2', TABLES, {
    instead(id) {
      // styled items name their styles themselves
      if (file.type(id) !== ASSIGNMENT) return undefined;
      const styles = file.attr(id, 'Styles');
      return Array.isArray(styles) ? styles : [];
    },
  });
  const refused = carrying.refused();
  if (refused) return { problems: [refused], rounded: 0 };
  carrying.run();
  const rounded = roundCounts(carrying);
  if (rounded) carrying.problems.push(problem('convert.rounded', 'warning', { schema: 'IFC 4.3', n: rounded }));
  return { file: carrying.out, problems: carrying.problems, rounded };
}

const COUNT = 'IFCCOUNTMEASURE';

/// Rounds every count that is not whole, and gives how many. A whole one that stands as "4." is written as
/// "4"; lines whose counts already read so stay as they are.
function roundCounts(carrying: Carrying): number {
  const file = carrying.out;
  const { schema } = file;
  let rounded = 0;
  const round = (value: number): number => {
    if (!Number.isInteger(value)) rounded++;
    return Math.floor(value + 0.5);
  };
  const inside = (value: StepValue): StepValue => {
    if (Array.isArray(value)) return value.map(inside);
    if (!value || typeof value !== 'object' || !('typed' in value)) return value;
    return { typed: value.typed, value: value.typed === COUNT && typeof value.value === 'number' ? round(value.value) : inside(value.value) };
  };
  for (const type of file.typesPresent().keys()) {
    const attrs = schema.entity(type)?.attrs ?? [];
    const bare = attrs.map(({ t }) => t.tname === COUNT);
    if (!bare.includes(true) && !attrs.some(({ t }) => t.base === 'S' && schema.members(t.tname).has(COUNT))) continue;
    for (const id of file.ofType(type)) {
      if (!file.edits.has(id) && !hasRealCount(file, id, bare.includes(true))) continue;
      carrying.unlessBroken(id, () => file.set(id, type, (file.params(id) ?? []).map((value, at) => (bare[at] && typeof value === 'number' ? round(value) : inside(value)))));
    }
  }
  return rounded;
}

/// Whether the bytes of a line hold a count with a point or an exponent.
function hasRealCount(file: IfcFile, id: number, bare: boolean): boolean {
  const record = file.record(id);
  const text = latin1.decode(file.bytes.subarray(file.ix.starts[record], file.ix.ends[record])).replace(/'(?:[^']|'')*'/g, "''");
  return (bare ? /\d\.|\.\d|\dE/i : /IFCCOUNTMEASURE\s*\(\s*[-+]?\d*(\.|\d*E)/i).test(text);
}

const latin1 = new TextDecoder('latin1');
