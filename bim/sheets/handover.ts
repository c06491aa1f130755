/// The documents that a building is handed over with: certificates, warranties, manuals. Each is document information of
/// the project in the IFC file. A document may keep its file, which travels beside the model in the handover package.

import { csvText } from '../../base/csv';
import { refuse } from '../../base/refusal';
import { BESIDE, keptFile } from '../core/kept-files';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import type { FileRecord } from './history';
import { safeName } from './print-names';

export const HANDOVER_KINDS = ['completion', 'as-built', 'certificate', 'warranty', 'manual', 'inspection', 'permit', 'other'] as const;
export type HandoverKind = (typeof HANDOVER_KINDS)[number];

export interface HandoverDoc {
  kind: HandoverKind;
  title: string;
  date: string; // "YYYY-MM-DD" or empty
  issuer: string;
  reference: string;
  location: string; // a web address, a path, or "handover/" and the name of the kept file
  file: FileRecord | null;
}
export interface StoredDoc extends HandoverDoc {
  rel: string; // GlobalId of its relation to the project
}

const RELATION = 'Handover document';
const USE = 'Handover';
const NONE = 'n/a';
const LONGEST = 120;

const text = (value: unknown, longest = LONGEST): string => (typeof value === 'string' ? value.replace(/[\s\p{Cc}]+/gu, ' ').trim().slice(0, longest) : '');

/// What is wrong with a place as a text key, or an empty text.
export function docLocation(location: string): string {
  if (!location || location.length > 255 || /\p{Cc}/u.test(location)) return 'assets.err.doc-location';
  if (/^([a-z]:[\\/]|\/\/|\\\\)/i.test(location)) return '';
  const scheme = /^([a-z][a-z\d+.-]*):/i.exec(location)?.[1].toLowerCase();
  if (!scheme) return '';
  if (scheme !== 'http' && scheme !== 'https') return 'assets.err.doc-scheme';
  const { hostname, username, password } = URL.parse(location) ?? {};
  return hostname && !username && !password ? '' : 'assets.err.doc-location';
}

const isDay = (date: string): boolean => /^\d{4}-\d\d-\d\d$/.test(date) && !Number.isNaN(Date.parse(date)) && new Date(date).toISOString().startsWith(date);
const lastPart = (location: string): string => (/^https?:/i.test(location) ? (URL.parse(location)?.pathname ?? '') : location).replace(/[\\/]+$/, '').split(/[\\/]/).pop() ?? '';

export function cleanDoc(given: Partial<HandoverDoc>): HandoverDoc {
  const kind = HANDOVER_KINDS.find((each) => each === given.kind) ?? refuse('handover.err.kind');
  const date = text(given.date);
  if (date && !isDay(date)) refuse('handover.err.date');
  const file = given.file ? { name: safeName(given.file.name), bytes: Math.max(0, Math.round(given.file.bytes)), sha256: given.file.sha256.toLowerCase().replace(/[^\da-f]/g, '').slice(0, 64) } : null;
  const location = file ? BESIDE + file.name : (given.location ?? '').trim();
  const wrong = docLocation(location);
  if (wrong) refuse(wrong);
  const title = text(given.title, 255) || file?.name || text(decodeURIComponentSafely(lastPart(location)), 255) || refuse('handover.err.title');
  return { kind, title, date, issuer: text(given.issuer), reference: text(given.reference), location, file };
}

function decodeURIComponentSafely(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}

// In the file

const SCOPE = /^File (.*) \((\d+) bytes, SHA-256 ([\da-f]{64})\)$/;
const scopeOf = ({ name, bytes, sha256 }: FileRecord) => `File ${name} (${bytes} bytes, SHA-256 ${sha256})`;

/// A file of another content never takes the name of one that is there: the later gets a number.
function ownName(w: ModelWriter, doc: HandoverDoc, rel?: string): HandoverDoc {
  const { file } = doc;
  if (!file) return doc;
  const others = readHandover(w).flatMap((each) => (each.file && each.rel !== rel && each.file.sha256 !== file.sha256 ? each.file.name.toLowerCase() : []));
  const [base, ending] = /^(.*?)(\.[^.]*)?$/.exec(file.name)!.slice(1);
  let { name } = file;
  for (let n = 2; others.includes(name.toLowerCase()); n++) name = `${base} (${n})${ending ?? ''}`;
  return { ...doc, file: { ...file, name }, location: BESIDE + name };
}

function writeInfo(w: ModelWriter, { kind, title, date, issuer, reference, location, file }: HandoverDoc): number {
  const owner = issuer ? w.H(w.makeNamed('IFCORGANIZATION', { Name: w.L(issuer) })) : null;
  const common = { Name: w.L(title), Purpose: w.X(kind), IntendedUse: w.X(USE), Scope: file ? w.X(scopeOf(file)) : null, DocumentOwner: owner };
  if (w.v4) return w.makeNamed('IFCDOCUMENTINFORMATION', { ...common, Identification: w.L(reference || NONE), Location: w.L(location), ValidFrom: date ? w.L(date) : null });
  const [year, month, day] = date.split('-').map(Number);
  // the title stands on the information: a reference that one points to has no name of its own
  const reading = w.makeNamed('IFCDOCUMENTREFERENCE', { Location: w.L(location) });
  return w.makeNamed('IFCDOCUMENTINFORMATION', { ...common, DocumentId: w.L(reference || NONE), DocumentReferences: [w.H(reading)], ValidFrom: date ? w.H(w.makeNamed('IFCCALENDARDATE', { DayComponent: day, MonthComponent: month, YearComponent: year })) : null });
}

const relationOf = (w: ModelWriter, guid: string): number => w.index.withGuid(guid).find((id) => w.file.type(id) === 'IFCRELASSOCIATESDOCUMENT') ?? refuse('handover.err.gone');

export function addHandoverOp(given: Partial<HandoverDoc>) {
  const doc = cleanDoc(given);
  return op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) return refuse('views.err.noproject');
    const info = writeInfo(w, ownName(w, doc));
    const relId = w.makeNamed('IFCRELASSOCIATESDOCUMENT', { GlobalId: w.guid(), OwnerHistory: w.ownerHistory(), Name: w.L(RELATION), Description: w.X(doc.kind), RelatedObjects: [w.H(project)], RelatingDocument: w.H(info) });
    return { id: project, ids: [], rel: w.guidOf(relId) ?? '', relId };
  });
}

export function editHandoverOp(rel: string, given: Partial<HandoverDoc>) {
  const doc = cleanDoc(given);
  return op((w) => {
    const id = relationOf(w, rel);
    const old = w.read.r(id, 'RelatingDocument');
    const info = writeInfo(w, ownName(w, doc, rel));
    w.write({ ...w.touch(id), Description: w.X(doc.kind), RelatingDocument: w.H(info) });
    if (old !== undefined) w.dropTree(old);
    return { id: null, ids: [], rel };
  });
}

export const removeHandoverOp = (rel: string) =>
  op((w) => {
    const id = relationOf(w, rel);
    const old = w.read.r(id, 'RelatingDocument');
    w.remove(id); // the relation alone: the project stays
    if (old !== undefined) w.dropTree(old);
    return { id: null, ids: [] };
  });

export function readHandover(w: ModelWriter): StoredDoc[] {
  const { read } = w;
  const said = (id: number | undefined, name: string) => (id === undefined ? '' : (read.str(read.a(id, name)) ?? ''));
  return w.index.ofType('IFCRELASSOCIATESDOCUMENT').flatMap((id): StoredDoc[] => {
    const info = read.r(id, 'RelatingDocument');
    if (info === undefined || w.file.type(info) !== 'IFCDOCUMENTINFORMATION' || said(id, 'Name') !== RELATION) return [];
    const [, name, bytes, sha256] = SCOPE.exec(said(info, 'Scope')) ?? [];
    const reference = said(info, w.v4 ? 'Identification' : 'DocumentId');
    const day = w.v4 ? undefined : read.r(info, 'ValidFrom');
    const part = (key: string, digits: number) => String(Number(read.a(day, key)) || 0).padStart(digits, '0');
    return [{
      rel: w.guidOf(id) ?? '', kind: HANDOVER_KINDS.find((kind) => kind === said(id, 'Description')) ?? 'other', title: said(info, 'Name'),
      date: w.v4 ? said(info, 'ValidFrom') : day === undefined ? '' : `${part('YearComponent', 4)}-${part('MonthComponent', 2)}-${part('DayComponent', 2)}`,
      issuer: said(read.r(info, 'DocumentOwner'), 'Name'), reference: reference === NONE ? '' : reference,
      location: w.v4 ? said(info, 'Location') : said(read.refs(read.a(info, 'DocumentReferences'))[0], 'Location'),
      file: name ? { name, bytes: Number(bytes), sha256 } : null,
    }];
  });
}

export const isLoaded = ({ file }: Pick<HandoverDoc, 'file'>): boolean => !!file && keptFile(file.sha256) !== undefined;
export const missingKinds = (docs: readonly HandoverDoc[]): HandoverKind[] => HANDOVER_KINDS.filter((kind) => kind !== 'other' && !docs.some((doc) => doc.kind === kind));

// The package

export interface HandoverWords {
  kind(kind: HandoverKind): string;
  head: readonly string[]; // of the list: kind, title, date, issuer, reference, place, whether the file is here, its digest
  yes: string;
  no: string;
}

export const handoverCsv = (docs: readonly HandoverDoc[], { kind, head, yes, no }: HandoverWords): string =>
  csvText([head, ...docs.map((doc) => [kind(doc.kind), doc.title, doc.date, doc.issuer, doc.reference, doc.location, doc.file ? (isLoaded(doc) ? yes : no) : '', doc.file?.sha256 ?? ''])]);

const SYSTEM = 'Halvyn';

/// The documents as rows of the sheet "Document" of a COBie workbook, under its column names.
export const handoverRows = (docs: readonly StoredDoc[], { kind, by = NONE, on = '', facility = NONE }: { kind(kind: HandoverKind): string; by?: string; on?: string; facility?: string }): Record<string, string>[] =>
  docs.map((doc) => {
    const { title, issuer, date, reference, location, rel } = doc;
    const web = /^https?:/i.test(location);
    const [, directory = '', file = ''] = /^(.*[\\/])?([^\\/]*)$/.exec(location) ?? [];
    return {
      Name: title || location, CreatedBy: by, CreatedOn: on, Category: kind(doc.kind), ApprovalBy: issuer || NONE, Stage: 'As built', SheetName: 'Facility', RowName: facility,
      Directory: web ? NONE : directory || NONE, File: web ? NONE : file, ExtSystem: SYSTEM, ExtObject: 'IfcDocumentInformation', ExtIdentifier: rel || NONE,
      Description: [kind(doc.kind), date && `dated ${date}`, issuer && `issued by ${issuer}`].filter(Boolean).join(', '), Reference: reference || location,
    };
  });

export interface PackageParts {
  docs: readonly HandoverDoc[];
  name: string; // of the model, without its ending
  index: string; // the README
  words: HandoverWords;
  ifc: Uint8Array;
  extra?: Readonly<Record<string, Uint8Array>>; // what others add, by name
}

/// What the package holds, by name. It opens as a model, too, and then the kept files are there again.
export function handoverPackage({ docs, name, index, words, ifc, extra }: PackageParts): Record<string, Uint8Array> {
  const encoded = (content: string) => new TextEncoder().encode(content);
  const files = new Map(docs.flatMap((doc): [string, Uint8Array][] => (doc.file && isLoaded(doc) ? [[doc.location, keptFile(doc.file.sha256)!]] : [])));
  return {
    ...extra,
    'README.md': encoded(index),
    'handover-documents.csv': encoded(`\ufeff${handoverCsv(docs, words)}`),
    [`${safeName(name)}.ifc`]: ifc,
    ...Object.fromEntries(files),
  };
}
