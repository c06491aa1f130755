/// Opens IFC files: asks for the length unit of a file that states none, reads it while the 3D view already
/// shows what has arrived, and adds it to the list of open models.

import { dispose, type Dispose } from '../../base/dispose';
import { Refusal } from '../../base/refusal';
import { busy } from '../../shell/busy/busy';
import { resolveUnit } from '../../shell/dialogs/unit-question';
import { freshId } from '../../shell/files/host-file';
import { formatLocale, t } from '../../shell/texts/i18n';
import { unitName } from '../../shell/units/table';
import type { Severity } from '../../shell/context';
import { nextTurn } from '../ifc/api';
import * as engine from '../ifc/engine';
import type { Resolve } from '../ifc/forms/as-step';
import type { XmlIssue } from '../ifc/forms/ifcxml';
import { expectIfc } from '../ifc/worker/open-async';
import { IfcEditor } from '../model/editor';
import { IfcModel } from '../model/ifc-model';
import { KEY_SPAN, type LoadedModel } from '../model/types';
import { deriveAfter } from '../building/rederive';
import { hasLengthUnit, hasRecords, lengthUnitOf, stateLengthUnit } from '../model/length-unit';
import { adoptFiles } from '../core/kept-files';
import type { HalvynContext, ModelEntry, OpenSource } from '../core/state';

const MOST_NOTES = 50;
const WIDEST = 5; // km that a building may measure before its unit is doubted
const MOST_MODELS = 16; // element keys have room for so many

/// Gives nothing when the person declined or stopped the opening.
export async function openIfcModel(app: HalvynContext, given: Uint8Array, source: OpenSource): Promise<ModelEntry | null> {
  const { ST, models } = app;
  const { recovered, link, instead } = source;
  const stamp = source.file?.stamp; // of the bytes given: the file may change while they are read
  const name = source.name.replace(/\.(ifczip|ifcxml|ifcx|zip|xml)$/i, '.ifc');
  const mi = Array.from({ length: MOST_MODELS }, (_, at) => at).find((at) => !models.some((entry) => entry.mi === at));
  if (mi === undefined) throw new Refusal('open.toomany', { n: MOST_MODELS });
  if (isDrawing(given, name)) throw new Refusal('open.drawing', { file: name });
  const step = await stepOf(given, name, source.layers);
  if (!step.own && isZip(given)) adoptFiles(given);
  const early = step.own && !endsWhole(step.bytes); // looked at now: the reader takes the bytes away
  if (!hasRecords(step.bytes)) throw new Refusal('open.kind', { file: name });
  expectIfc(step.bytes);
  const asked = await ifcWithUnits(step.bytes, name);
  if (!asked) {
    app.status(t('ifc.units.notgiven', { file: name }), true);
    return null;
  }

  const { viewer } = ST;
  const first = !models.length || !!instead;
  const preview = !models.length;
  let ifc!: IfcModel;
  const size = asked.bytes.length;
  const drawn = new Set<string>(); // what the shapes have to say of themselves
  const opened = await busy({ title: t('open.reading', { file: name }), cancel: true, atOnce: size > 20e6 }, async ({ signal, progress }) => {
    ifc = !first ? IfcModel.sharing(models[0].ifc) : await IfcModel.create(engine);
    if (preview && !viewer.previewing) viewer.previewStart();
    try {
      return await ifc.load(asked.bytes, {
        keyBase: mi * KEY_SPAN,
        // models of one building share their coordinates; a linked file may be drawn far from them, and is placed by its link
        coordination: first || link ? undefined : coordinationOf(models.find((entry) => !entry.link)),
        transfer: true,
        onProgress: (done, total) => progress(done / total, t('open.elements', { n: done, total })),
        onNotes: (notes) => notes.forEach((text) => drawn.add(text)),
        onPieces: (pieces) => {
          if (signal.aborted) return ifc.close();
          if (preview) viewer.previewWhole = true;
          if (preview) viewer.previewPieces(pieces);
        },
      });
    } catch (error) {
      ifc.close();
      viewer.previewEnd();
      if (signal.aborted) return null;
      throw error;
    }
  });
  if (!opened) {
    app.status(t('open.stopped', { file: name }));
    return null;
  }

  const entry: ModelEntry = { mi, name, size, tag: freshId(), ifc, model: opened, editor: new IfcEditor(engine, ifc), file: step.own ? source.file : null, stamp };
  entry.notes = [...step.notes, ...(early ? [{ level: 'error', text: t('open.early', { file: name }) } satisfies Note] : []), ...[...drawn].map((text): Note => ({ level: 'info', text }))];
  if (isFlat(opened)) entry.notes.push({ level: 'warning', text: t('open.flat', { file: name, n: opened.storeys.length }) });
  if (recovered) entry.recovered = true;
  if (link) entry.link = true;
  entry.editor.derive = deriveAfter;
  await viewer.prepare(opened, mi);
  await instead?.();
  viewer.setModel(opened, mi);
  await nextTurn();
  source.begun?.(entry);
  models.push(entry);
  const across = opened.storeys.length ? widthOf(opened) / 1000 : 0;
  if (early) app.status(t('open.early', { file: name }), true);
  else if (across > WIDEST) {
    const text = t('open.wide', { file: name, km: Math.round(across).toLocaleString(formatLocale()) });
    entry.notes.push({ level: 'warning', text });
    app.status(text, true);
  }
  else app.status(t(!opened.classOf.size ? 'open.empty' : first || link ? 'open.done' : 'open.beside', { file: name, other: app.cur()?.name }) + (asked.said ?? ifcUnitsSaid(entry)), false, true);
  return entry;
}

const coordinationOf = (entry: ModelEntry | undefined) => entry?.ifc.api.GetCoordinationMatrix(entry.ifc.mid);

/// Whether several storeys with something on them state one height: their plans would all show the same.
function isFlat({ storeys, storeyOf }: LoadedModel): boolean {
  const used = new Set(storeyOf.values());
  const heights = storeys.filter(({ id }) => used.has(id)).map(({ elevation = 0 }) => elevation);
  return heights.length > 1 && new Set(heights).size === 1;
}

/// How far a model reaches in plan, in metres.
function widthOf({ batches }: LoadedModel): number {
  const [low, high] = [[Infinity, Infinity], [-Infinity, -Infinity]];
  for (const { box } of batches) {
    for (const [at, axis] of [0, 2].entries()) {
      low[at] = Math.min(low[at], box?.min[axis] ?? Infinity);
      high[at] = Math.max(high[at], box?.max[axis] ?? -Infinity);
    }
  }
  return Math.max(0, high[0] - low[0], high[1] - low[1]);
}

interface Note {
  level: Severity;
  text: string;
}

declare module '../core/state' {
  interface ModelEntry {
    notes?: Note[]; // what was read or is drawn otherwise than the file says
  }
}

/// Lists what the open files were read differently in, for as long as they are open.
export function installNotes({ models, problems, on }: HalvynContext): Dispose {
  const source = problems.source({
    id: 'halvyn.open',
    kind: 'import',
    label: t('open.notes'),
    run: () => models.flatMap((entry) => notesOf(entry).map(({ level, text }) => ({ code: 'read', severity: level, text: models.length > 1 && !text.startsWith(entry.name) ? `${entry.name}: ${text}` : text }))),
  });
  return dispose(source.dispose, on('models', () => source.invalidate()));
}

/// Lines that don't read are found when something asks for them, so they are looked up each time.
const notesOf = ({ ifc, notes = [] }: ModelEntry): Note[] => [
  ...notes,
  ...ifc.api.file(ifc.mid).errors.slice(0, MOST_NOTES).map(({ text }): Note => ({ level: 'warning', text: t('open.broken', { text }) })),
];

/// DWG files begin with their version, "AC1032"; DXF files are known by their name.
const isDrawing = (bytes: Uint8Array, name: string): boolean => /\.(dwg|dxf)$/i.test(name) || /^AC1\d{3}/.test(new TextDecoder('latin1').decode(bytes.subarray(0, 6)));

/// A file that was cut off, by a broken download perhaps, lacks its last line.
const endsWhole = (bytes: Uint8Array): boolean => new TextDecoder('latin1').decode(bytes.subarray(-4096)).includes('END-ISO-10303-21');

const isZip = (bytes: Uint8Array): boolean => bytes[0] === 0x50 && bytes[1] === 0x4b && bytes[2] < 8 && bytes[3] < 9;

interface Step {
  bytes: Uint8Array;
  own: boolean; // the file itself is STEP text, so that it can be saved back
  notes: Note[];
}

/// Other forms of IFC become STEP text first.
async function stepOf(bytes: Uint8Array, name: string, layers?: Resolve): Promise<Step> {
  // a packed file whose content is stored as it is shows that text as well
  if (!isZip(bytes) && new TextDecoder('latin1').decode(bytes.subarray(0, 256)).includes('ISO-10303-21')) return { bytes, own: true, notes: [] };
  const [{ asStep, formOf }, { ifcxIssueLines }] = await Promise.all([import('../ifc/forms/as-step'), import('./ifcx-issues')]);
  const importing = layers && formOf(bytes) === 'ifcx' && /"imports"\s*:\s*\[\s*\{/.test(new TextDecoder().decode(bytes));
  const read = await busy({ title: t('open.converting', { file: name }) }, () => asStep(bytes, importing ? layers : undefined));
  const notes = read.form === 'ifcx' ? ifcxIssueLines(read.issues) : read.form === 'ifcxml' ? xmlNotes(read.issues) : [];
  return { bytes: read.bytes, own: false, notes };
}

function xmlNotes(issues: readonly XmlIssue[]): Step['notes'] {
  const texts = new Set(issues.map(({ code, attribute, entity }) => t(`open.xml.${code}`, { attribute, entity })));
  return [...texts].map((text) => ({ level: 'warning', text }));
}

/// The bytes to open, with a length unit when the person gave one, and what to say of it.
export async function ifcWithUnits(bytes: Uint8Array, file: string): Promise<{ bytes: Uint8Array; said?: string } | null> {
  if (hasLengthUnit(bytes)) return { bytes };
  const answer = await resolveUnit({ file, format: 'IFC', stated: null, choices: ['mm', 'cm', 'm', 'in', 'ft'], suggest: 'm' });
  if (!answer) return null;
  try {
    return { bytes: stateLengthUnit(bytes, answer.unit), said: ` ${answer.text}` };
  } catch {
    // without a project nothing can hold the unit, and the standard then means metres
    return { bytes, said: ` ${t('ifc.units.none', { file })}` };
  }
}

const NAMED: Record<number, string> = { 1: 'mm', 10: 'cm', 1000: 'm', 25.4: 'in', 304.8: 'ft' };

/// What follows the opening message: the unit that the model's lengths are in.
export function ifcUnitsSaid({ ifc, name }: Pick<ModelEntry, 'ifc' | 'name'>): string {
  try {
    const { stated, mm } = lengthUnitOf(ifc.api, ifc.mid);
    if (!stated) return ` ${t('ifc.units.none', { file: name })}`;
    const id = NAMED[Number(mm.toFixed(6))];
    const unit = id ? unitName(id) : t('ifc.units.mm', { mm: Number(mm.toPrecision(8)) });
    return ` ${t('ifc.units.stated', { unit })}`;
  } catch {
    return '';
  }
}
