/// Writes a drawing model as a DWG file of any version from R2000 to R2018. What the version cannot hold is left
/// out and told in the report.

import { ByteWriter } from '../bits/writer';
import { VERSIONS } from '../file/container';
import { msg } from '../messages';
import type { DrawingModel, HeaderValue } from '../model';
import { classicFile } from './file-classic';
import { pagedFile, type Places, type Section } from './file-paged';
import { r2007File } from './file-r2007';
import { Frame } from './frame';
import { encodeClasses, headerSection } from './header';
import { storageSection } from './storage';
import { auxHeader, julian, objectMap, objFreeSpace, type Preview, previewSection, summaryInfo } from './sections';

export interface WriteOptions {
  version?: string; // 'AC1015' …
  preview?: Preview | null;
}

export interface WriteReport {
  notes: string[]; // what was changed or left out, in the person's language
  skipped: number; // model items that were not written
  renamed: { blocks: Record<string, string> }; // written names by the model's
  tables: { tables: number; styles: number; fieldCells: number };
}

export function writeDwg(model: DrawingModel, { version = 'AC1015', preview = null }: WriteOptions = {}): { bytes: Uint8Array; report: WriteReport } {
  const ver = Object.hasOwn(VERSIONS, version) ? VERSIONS[version] : 0;
  if (ver < 15) throw new Error(msg('wjdwg.open.version', { version }));
  const frame = new Frame(model, ver);
  const { handles, objects } = frame.encode();
  const vars = settings(model, frame);
  const header = headerSection(ver, { vars, seed: frame.handles.seed, handle: (name) => frame.headerHandle(name) });
  const classes = encodeClasses(ver, frame.classes.list);
  const now = julian(Number(vars.TDUPDATE));
  const created = julian(Number(vars.TDCREATE));
  const metric = Number(model.header.MEASUREMENT) || 0;
  const template = new ByteWriter(8).RS(...(ver >= 21 ? [1, 0] : [0]), metric).bytes(); // behind an empty text, which has a closing zero since R2007
  const aux = auxHeader(ver, created, now, frame.handles.seed);
  if (ver === 15) {
    const roots = [frame.handles.seed, ...ROOTS.map((name) => frame.headerHandle(name))];
    const bytes = classicFile({ version, header, classes, template, aux, preview: (address) => previewSection(preview, address), handles, objects, roots });
    return { bytes, report: frame.report };
  }

  const records = new ByteWriter(1 << 22);
  records.RL(0x0dca);
  const offsets = objects.map((record) => {
    const at = records.pos;
    records.raw(record);
    return at;
  });
  const sections: Section[] = [
    { name: 'AcDb:SummaryInfo', data: summaryInfo(ver, created, now), plain: 0x80 },
    { name: 'AcDb:Preview', data: (address) => previewSection(preview, address), plain: 0x400 },
    { name: 'AcDb:AppInfo', data: appInfo(), plain: 0x300 },
    ...(frame.stored.size ? [{ name: 'AcDb:AcDsPrototype_1b', data: storageSection(frame.stored) }] : []),
    { name: 'AcDb:RevHistory', data: new ByteWriter(16).RL(0, 0, 1, 0).bytes() },
    { name: 'AcDb:AcDbObjects', data: records.bytes() },
    { name: 'AcDb:ObjFreeSpace', data: objFreeSpace(objects.length, now, 0, ver) },
    { name: 'AcDb:Template', data: template },
    { name: 'AcDb:Handles', data: objectMap(handles, offsets) },
    { name: 'AcDb:Classes', data: classes },
    { name: 'AcDb:AuxHeader', data: aux },
    { name: 'AcDb:Header', data: header },
  ];
  const head = (places: Places) => {
    const start = new ByteWriter(0x80);
    start.raw(Uint8Array.from(version, (character) => character.charCodeAt(0))).zeros(5).RC(RELEASE[ver], 3).RL(places.preview);
    start.RC(0x21, 0).RS(30).RC(0, 0x21, 0).zeros(1).RL(0, 0, places.summary, 0, 0x80, places.info);
    return start.bytes();
  };
  return { bytes: ver === 21 ? r2007File(head, sections) : pagedFile(head, sections), report: frame.report };
}

/// The maintenance release of each version that files usually name. From 4 on, R2010 and R2013 have longer sizes.
const RELEASE: Readonly<Record<number, number>> = { 18: 104, 21: 50, 24: 6, 27: 8, 32: 0 };

/// What the second header of R2000 lists behind the next free handle.
const ROOTS = [
  ...['BLOCK', 'LAYER', 'STYLE', 'LTYPE', 'VIEW', 'UCS', 'VPORT', 'APPID', 'DIMSTYLE', 'VP_ENT_HDR'].map((table) => `${table}_CONTROL`),
  'DICTIONARY_NAMED_OBJECTS',
  'DICTIONARY_ACAD_MLINESTYLE',
  'DICTIONARY_ACAD_GROUP',
];

/// The program that wrote the file.
function appInfo(): Uint8Array {
  const out = new ByteWriter();
  const text = (value: string) => {
    out.RS(value.length + 1);
    for (const character of `${value}\0`) out.RS(character.charCodeAt(0));
  };
  out.RL(3);
  text('AppInfoDataList');
  out.RL(3).zeros(16);
  text('wj-dwg');
  out.zeros(16);
  text('');
  out.zeros(16);
  text('');
  return out.bytes();
}

function settings(model: DrawingModel, { extents }: Frame): Record<string, HeaderValue> {
  const vars: Record<string, HeaderValue> = { ...model.header };
  const today = Date.now() / 86_400_000 + 2440587.5;
  vars.TDCREATE ??= today;
  vars.TDUPDATE = today;
  const usable = (value: HeaderValue | undefined) => typeof value === 'object' && 'x' in value && Math.abs(value.x) < 1e19;
  if (!extents.empty && !(usable(vars.EXTMIN) && usable(vars.EXTMAX))) Object.assign(vars, { EXTMIN: extents.min, EXTMAX: extents.max });
  return vars;
}
