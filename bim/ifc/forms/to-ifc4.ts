/// Moves an IFC2X3 file to IFC4. IFC4 renamed attributes, wrote dates as texts where IFC2X3 had lines for
/// them, and dropped classes; a file with a line of a dropped class that has no equivalent is refused.

import type { IfcFile } from '../model';
import type { StepValue } from '../types';
import { Carrying, type ConvertProblem, type Retype, type Tables } from './fit';
import { guid } from './id-text';

/**
 * A refused file has the reason as its single problem. An upgraded one may have problems as well,
 * so their presence alone does not mean refusal.
 */
export interface Upgrade {
  file?: IfcFile; // the file in its new schema; absent when refused
  problems: ConvertProblem[];
}

const styled: Retype = { to: 'IFCSTYLEDITEM' };

/**
 * Old class to the class that takes its place. Curve, fill, surface, symbol and text occurrences
 * all become the same styled item.
 */
const RETYPE: Record<string, Retype> = {
  IFCANNOTATIONCURVEOCCURRENCE: styled,
  IFCANNOTATIONFILLAREAOCCURRENCE: styled,
  IFCANNOTATIONSURFACEOCCURRENCE: styled,
  IFCANNOTATIONSYMBOLOCCURRENCE: styled,
  IFCANNOTATIONTEXTOCCURRENCE: styled,
  IFCPROJECTIONCURVE: styled,
  IFCELECTRICALELEMENT: { to: 'IFCBUILDINGELEMENTPROXY', kept: 'ElectricalElement' },
  IFCEQUIPMENTELEMENT: { to: 'IFCBUILDINGELEMENTPROXY', kept: 'EquipmentElement' },
};

/**
 * Builds the three axis entries that differ only in their last letter: TranslationalStiffnessX
 * comes from LinearStiffnessX, and likewise for Y and Z.
 */
const stiffness = (by: string, linear: string): Record<string, string> =>
  Object.fromEntries(['X', 'Y', 'Z'].map((axis) => [`Translational${by}${axis}`, `${linear}${axis}`]));
const shaped = { PredefinedType: 'ShapeType' };

/**
 * By class, the IFC4 attribute name and then the IFC2X3 name its value is read from. The direction
 * matters: the new name is the key.
 */
const ALIAS: Record<string, Record<string, string>> = {
  IFCACTIONREQUEST: { Identification: 'RequestID' },
  IFCAPPROVAL: { TimeOfApproval: 'ApprovalDateTime', Status: 'ApprovalStatus', Level: 'ApprovalLevel', Qualifier: 'ApprovalQualifier' },
  IFCAPPROVALRELATIONSHIP: { RelatedApprovals: 'RelatedApproval' },
  IFCASSET: { Identification: 'AssetID' },
  IFCASYMMETRICISHAPEPROFILEDEF: { BottomFlangeWidth: 'OverallWidth', BottomFlangeThickness: 'FlangeThickness', BottomFlangeFilletRadius: 'FilletRadius' },
  IFCBOUNDARYEDGECONDITION: stiffness('StiffnessByLength', 'LinearStiffnessByLength'),
  IFCBOUNDARYFACECONDITION: stiffness('StiffnessByArea', 'LinearStiffnessByArea'),
  IFCBOUNDARYNODECONDITION: stiffness('Stiffness', 'LinearStiffness'),
  IFCBUILDINGELEMENTPROXY: { PredefinedType: 'CompositionType' },
  IFCCONSTRUCTIONRESOURCE: { Identification: 'ResourceIdentifier' },
  IFCCOSTSCHEDULE: { Identification: 'ID' },
  IFCCOSTVALUE: { Category: 'CostType' },
  IFCDOCUMENTINFORMATION: { Identification: 'DocumentId' },
  IFCEXTERNALREFERENCE: { Identification: 'ItemReference' },
  IFCIMAGETEXTURE: { URLReference: 'UrlReference' },
  IFCINVENTORY: { PredefinedType: 'InventoryType' },
  IFCLABORRESOURCE: { LongDescription: 'SkillSet' },
  IFCORGANIZATION: { Identification: 'Id' },
  IFCPERMIT: { Identification: 'PermitID' },
  IFCPERSON: { Identification: 'Id' },
  IFCPROCEDURE: { Identification: 'ProcedureID', PredefinedType: 'ProcedureType' },
  IFCPROJECTORDER: { Identification: 'ID' },
  IFCRAMP: shaped,
  IFCREINFORCINGBAR: { PredefinedType: 'BarRole' },
  IFCRELCOVERSSPACES: { RelatingSpace: 'RelatedSpace' },
  IFCROOF: shaped,
  IFCSPACE: { PredefinedType: 'InteriorOrExteriorSpace' },
  IFCSTAIR: shaped,
  IFCSTAIRFLIGHT: { NumberOfRisers: 'NumberOfRiser' },
  IFCSTRUCTURALLOADTEMPERATURE: { DeltaTConstant: 'DeltaT_Constant', DeltaTY: 'DeltaT_Y', DeltaTZ: 'DeltaT_Z' },
  IFCSUBCONTRACTRESOURCE: { LongDescription: 'JobDescription' },
  IFCSURFACETEXTURE: { Mode: 'TextureType' },
  IFCTASK: { Identification: 'TaskId' },
  IFCTRANSPORTELEMENT: { PredefinedType: 'OperationType' },
  IFCWORKCONTROL: { Identification: 'Identifier', PredefinedType: 'WorkControlType' },
};

/**
 * Three kinds of radiator fall together into this one item.
 */
const radiator = 'RADIATOR';

/// Items that IFC4 dropped and says otherwise. All others become user-defined, with their name kept.
const ITEMS: Record<string, Record<string, string>> = {
  IFCAIRTERMINALTYPEENUM: { LINEARGRILLE: 'GRILLE', LINEARDIFFUSER: 'DIFFUSER' },
  IFCCHANGEACTIONENUM: { MODIFIEDADDED: 'MODIFIED', MODIFIEDDELETED: 'MODIFIED' },
  IFCCONTROLLERTYPEENUM: { PROPORTIONALINTEGRAL: 'PROPORTIONAL', PROPORTIONALINTEGRALDERIVATIVE: 'PROPORTIONAL', TIMEDTWOPOSITION: 'TWOPOSITION' },
  IFCELECTRICAPPLIANCETYPEENUM: {
    DIRECTWATERHEATER: 'FREESTANDINGWATERHEATER',
    INDIRECTWATERHEATER: 'FREESTANDINGWATERHEATER',
    WATERHEATER: 'FREESTANDINGWATERHEATER',
    ELECTRICHEATER: 'FREESTANDINGELECTRICHEATER',
    RADIANTHEATER: 'FREESTANDINGELECTRICHEATER',
    WATERCOOLER: 'FREESTANDINGWATERCOOLER',
  },
  IFCFLOWMETERTYPEENUM: { ELECTRICMETER: 'ENERGYMETER' },
  IFCLOADGROUPTYPEENUM: { LOAD_COMBINATION_GROUP: 'LOAD_COMBINATION' },
  IFCPROTECTIVEDEVICETYPEENUM: { EARTHFAILUREDEVICE: 'EARTHLEAKAGECIRCUITBREAKER' },
  IFCROLEENUM: { COMISSIONINGENGINEER: 'COMMISSIONINGENGINEER' },
  IFCSPACEHEATERTYPEENUM: { SECTIONALRADIATOR: radiator, PANELRADIATOR: radiator, TUBULARRADIATOR: radiator, BASEBOARDHEATER: 'CONVECTOR', FINNEDTUBEUNIT: 'CONVECTOR' },
};

/**
 * The classes whose lines give way to texts. The time offset is among them but yields no text, so
 * a time is written without its zone.
 */
const DATES = ['IFCCALENDARDATE', 'IFCLOCALTIME', 'IFCDATEANDTIME', 'IFCCOORDINATEDUNIVERSALTIMEOFFSET'];
const FORMAT = 'IFCDOCUMENTELECTRONICFORMAT';

/// What an upgrade changes, for screens that show it beforehand.
export const upgrade23Plan = () => ({ RETYPE, ALIAS, DATES });

/**
 * The dropped set has two users: the conversion gets it with the tables, and Texts decides by it
 * which lines it answers for.
 */
const TABLES: Tables = { retype: RETYPE, alias: ALIAS, items: ITEMS, dropped: new Set([...DATES, FORMAT]) };

/**
 * Refusal is settled before anything is carried over. References are turned last, because they are
 * written into lines of the new file that run has to make first.
 */
export function upgradeToIfc4(file: IfcFile): Upgrade {
  // The texts are made from the old file, where the date and format lines still stand.
  const texts = new Texts(file);
  const carrying = new Carrying(file, 'IFC4', TABLES, {
    instead: (id) => texts.instead(id),
    missing(id, attribute, out) {
      // IFC4 wants an element behind every space boundary, a virtual one where there is nothing
      if (attribute !== 'RelatedBuildingElement') return null;
      // The seed comes from the boundary's own GlobalId, so converting the same file again gives
      // the same virtual element, and the prefix keeps its seed apart from that GlobalId.
      const virtual = guid(`virtual ${String(file.attr(id, 'GlobalId'))}`);
      // The element takes the next free number and shares the boundary's owner history, whose
      // number is used in the new file as it was in the old.
      return { ref: out.set(out.maxId + 1, 'IFCVIRTUALELEMENT', [virtual, file.attr(id, 'OwnerHistory') ?? null, null, null, null, null, null, null]) };
    },
  });
  const refused = carrying.refused();
  if (refused) return { problems: [refused] };
  carrying.run();
  turnReferences(file, carrying.out, 'IFCDOCUMENTINFORMATION', 'DocumentReferences', 'ReferencedDocument');
  turnReferences(file, carrying.out, 'IFCLIBRARYINFORMATION', 'LibraryReference', 'ReferencedLibrary');
  return { file: carrying.out, problems: carrying.problems };
}

/// IFC2X3 lists a document's references in the document; in IFC4 they name it.
function turnReferences(file: IfcFile, out: IfcFile, type: string, list: string, name: string): void {
  // Finds the documents or libraries in the old file, which still has the list, and writes to the
  // new one under the same line numbers.
  for (const id of file.ofType(type, true)) {
    const references = file.attr(id, list);
    for (const one of Array.isArray(references) ? references : []) {
      // A member that is no reference gives 0, which stands for no line.
      const to = one && typeof one === 'object' && 'ref' in one ? one.ref : 0;
      const at = out.schema.entity(out.type(to) ?? '')?.index[name];
      const params = out.params(to);
      // A reference that already names its document keeps it, so if two documents list the same
      // one, the first wins. A copy of the params is changed, not the array that was read.
      if (at !== undefined && params && !params[at]) out.set(to, out.type(to)!, params.with(at, { ref: id }));
    }
  }
}

/**
 * Two digits for a part of a date or time: 7 gives "07", 30.9 seconds give "30", and a missing
 * part gives "00".
 */
const two = (value: StepValue | undefined): string => String(typeof value === 'number' ? Math.trunc(value) : 0).padStart(2, '0');

/// The texts that stand in place of references to dates and file formats.
class Texts {
  /**
   * Texts by the line they come from, so a date that many lines share is made once. Null is a
   * result too, and only undefined means "not tried yet".
   */
  private readonly known = new Map<number, StepValue>();
  constructor(private readonly file: IfcFile) {}

  /**
   * Undefined means the line is not of a dropped class and is no concern of this one. An empty
   * list means it goes without a text, and otherwise the list holds the one text.
   */
  instead(id: number): StepValue[] | undefined {
    const type = this.file.type(id) ?? '';
    if (!TABLES.dropped.has(type)) return undefined;
    const text = this.text(id, type);
    return text === null ? [] : [text];
  }

  private text(id: number, type: string): StepValue {
    const known = this.known.get(id);
    if (known !== undefined) return known;
    // Without this entry, a date and time whose part refers back to it would recurse without end.
    this.known.set(id, null); // one that is met again while its own text is being made has none
    const made = this.make(id, type);
    this.known.set(id, made);
    return made;
  }

  private make(id: number, type: string): StepValue {
    const { file } = this;
    const attr = (name: string) => file.attr(id, name);
    switch (type) {
      case 'IFCCALENDARDATE':
        // The year is filled up to four digits, so 5 March 2009 gives "2009-03-05".
        return { typed: 'IFCDATE', value: `${String(attr('YearComponent') ?? '').padStart(4, '0')}-${two(attr('MonthComponent'))}-${two(attr('DayComponent'))}` };
      case 'IFCLOCALTIME':
        return { typed: 'IFCTIME', value: `${two(attr('HourComponent'))}:${two(attr('MinuteComponent'))}:${two(attr('SecondComponent'))}` };
      case 'IFCDATEANDTIME': {
        const date = this.part(attr('DateComponent'));
        // A time without a date says nothing, so the result is null. A date without a time is
        // taken at midnight, as "2009-03-05T00:00:00".
        return date && { typed: 'IFCDATETIME', value: `${date}T${this.part(attr('TimeComponent')) ?? '00:00:00'}` };
      }
      case FORMAT: {
        const [kind, part, ending] = ['MimeContentType', 'MimeSubtype', 'FileExtension'].map(attr);
        // The two halves are joined, "application" and "pdf" giving "application/pdf", unless the
        // first already has a slash. The file extension serves only when there is no type.
        if (typeof kind === 'string' && kind) return typeof part === 'string' && part && !kind.includes('/') ? `${kind}/${part}` : kind;
        return typeof ending === 'string' ? ending : null;
      }
    }
    // The time offset ends here, as does a component that refers to a line of some other class.
    return null;
  }

  /**
   * The bare text of a date or time component, taken out of its type so that it can be joined. A
   * component that is missing or has no typed text gives null.
   */
  private part(value: StepValue | undefined): string | null {
    if (!value || typeof value !== 'object' || !('ref' in value)) return null;
    const text = this.text(value.ref, this.file.type(value.ref) ?? '');
    return text && typeof text === 'object' && 'typed' in text && typeof text.value === 'string' ? text.value : null;
  }
}
