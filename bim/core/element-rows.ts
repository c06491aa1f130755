/// Turns what the model says of the selected elements into the rows of the properties panel. Several
/// elements share a row where all of them have it; a change then reaches all of them, as one step.

import { formatLocale, has, t } from '../../shell/texts/i18n';
import { fmtM2, fmtM3, isMetric } from '../../shell/units/display';
import { EDITABLE_ATTRS, type ValueEdit } from '../model/editor';
import { classLabel } from './class-names';
import { type DataRow, type DataSet, type ElementData, readElement, words } from './element-data';
import { displayUnit, lengths } from './lengths';
import { parseLen } from './units';
import { type FileUnits, unitsOfModel } from '../model/length-unit';
import type { HalvynContext, Picked, PropertyRow, SectionContent } from './state';

export const MOST_READ = 2000; // elements whose properties are compared

/// Marks of measures that the file gives in SI units.
const MARKS: Record<string, string> = {
  IFCTHERMALTRANSMITTANCEMEASURE: 'W/m²K',
  IFCPLANEANGLEMEASURE: '',
  IFCMASSMEASURE: 'kg',
  IFCPOWERMEASURE: 'W',
  IFCELECTRICVOLTAGEMEASURE: 'V',
  IFCTHERMODYNAMICTEMPERATUREMEASURE: 'K',
  IFCPRESSUREMEASURE: 'Pa',
  IFCVOLUMETRICFLOWRATEMEASURE: 'm³/s',
};

/// "FireRating" reads as "Fire rating"; names that people wrote stay as they are.
export function propertyLabel(name: string): string {
  const key = `prop.name.${name}`;
  if (/^\w+$/.test(name) && has(key)) return t(key);
  if (!/^[A-Z][a-z]+(?:[A-Z][a-z0-9]+)+$/.test(name)) return name;
  return name.charAt(0) + name.slice(1).replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
}

/// A length of the file in the person's own unit; other values as they are.
export function shownValue({ value, measure, type }: DataRow, units: FileUnits): { value: string; unit?: string } {
  if (typeof value === 'boolean') return { value: t(value ? 'prop.yes' : 'prop.no') };
  if (typeof value === 'number' && Number.isFinite(value)) {
    if (measure === 'length') return { value: lengths.num(value * units.length), unit: lengths.mark() };
    if (measure === 'area') return split(fmtM2(value * units.area, displayUnit()));
    if (measure === 'volume') return split(fmtM3(value * units.volume, displayUnit()));
  }
  return { value: words(value), unit: MARKS[type ?? ''] };
}

/// The rows of a set to read, each length, area and volume in the person's own unit.
export const lengthRows = (rows: readonly DataRow[], units: FileUnits): PropertyRow[] => rows.map((row) => ({ label: row.name, ...shownValue(row, units) }));

const split = (text: string) => {
  const [value, unit] = text.split(' ');
  return { value, unit };
};

export interface ElementRows {
  data: ElementData[];
  sections: SectionContent[];
}

/// The sections that the application itself knows: identity, type, materials, property sets, quantities.
export function elementSections(app: HalvynContext, { entry, ids }: Picked): { identity: SectionContent; materials: SectionContent | null; sets: SectionContent[]; quantities: SectionContent[]; data: ElementData[] } {
  const data = ids.slice(0, MOST_READ).map((id) => readElement(entry, id));
  const units = unitsOfModel(entry.ifc.api, entry.ifc.mid);
  const editable = !entry.link && ids.length <= MOST_READ;
  const change = (edit: (each: ElementData, at: number) => ValueEdit) => app.edit((editor) => editor.setValues(data.map(edit)));

  // a room has its number and name in a section of its own
  const rooms = data.every(({ cls }) => cls === 'IfcSpace');
  const attributes = EDITABLE_ATTRS.filter((name) => !(rooms && name === 'Name') && data.every((each) => name in each.attributes)).map((name): PropertyRow => {
    const values = new Set(data.map((each) => each.attributes[name]));
    const edit = (value: string) => change(({ id }) => ({ id, attribute: name, value }));
    return { label: t(`prop.attr.${name}`), value: values.size === 1 ? [...values][0] : '', mixed: values.size > 1, edit: editable ? edit : undefined };
  });
  const identity = { id: 'identity', title: t('prop.identity'), rows: [...attributes, ...fixedRows(data)] };

  const shared = sharedSets(data);
  const sets = shared.map(({ first, all }): SectionContent => {
    const rows = first.rows.flatMap((row): PropertyRow[] => {
      const same = all.map((set) => (set === first ? row : set.rows.find((other) => other.name === row.name)));
      if (same.some((other) => !other)) return [];
      const shown = shownValue(row, units);
      const alike = (other: DataRow) => other.value === row.value && other.measure === row.measure && other.type === row.type;
      const mixed = same.some((other) => !alike(other!) && shownValue(other!, units).value !== shown.value);
      const edit = (typed: string) => {
        const text = fileText(row, typed, units);
        return change(({ id }, at) => ({ id, ref: same[at]!.ref!, text }));
      };
      const yes = row.measure === 'yes' ? ['yes', 'no'].map((word) => ({ value: t(`prop.${word}`), label: t(`prop.${word}`) })) : undefined;
      const can = editable && same.every((other) => other?.ref);
      return [{ label: propertyLabel(row.name), tip: row.name, ...shown, ...(mixed ? { value: '' } : {}), mixed, choices: yes, edit: can ? edit : undefined }];
    });
    return { id: first.name, title: first.name || t('prop.set'), rows };
  });
  const kept = sets.filter((set) => set.rows!.length);
  const names = new Set(shared.filter(({ first }) => first.quantities).map(({ first }) => first.name));
  return {
    data,
    identity,
    materials: materialSection(data, units),
    sets: kept.filter((set) => !names.has(set.id!)),
    quantities: kept.filter((set) => names.has(set.id!)),
  };
}

/// What was typed, as the editor takes it: in the file's own unit.
export function fileText(row: Pick<DataRow, 'measure'>, text: string, units: FileUnits, unit = displayUnit()): string {
  if (row.measure === 'yes') return text === t('prop.yes') ? 'yes' : text === t('prop.no') ? 'no' : text;
  if (row.measure === 'length') {
    const mm = parseLen(text, unit);
    return Number.isFinite(mm) ? String(Number((mm / units.length).toPrecision(12))) : text;
  }
  if (row.measure === 'text') return text;
  const number = withPoint(text.trim());
  if (row.measure === 'number') return number;
  // areas and volumes are typed in the unit that they are shown in, with its mark or without
  const typed = /^(-?[\d.]+)\s*((?:m|ft)(?:²|³|2|3)?)?$/.exec(number);
  const value = Number(typed?.[1]);
  if (!typed || !Number.isFinite(value)) return text;
  const feet = typed[2] ? typed[2].startsWith('ft') : !isMetric(unit);
  const area = row.measure === 'area';
  const own = value * (feet ? 0.3048 ** (area ? 2 : 3) : 1) / (area ? units.area : units.volume);
  return String(Number(own.toPrecision(12)));
}

/// A decimal comma, as many people write it, becomes a point. "1,200" is what the person's language makes of it.
function withPoint(text: string): string {
  const thousands = /^-?[1-9]\d{0,2}(,\d{3})+(?![\d,])/.test(text) && (1.5).toLocaleString(formatLocale()).includes('.');
  return thousands ? text.replaceAll(',', '') : text.replace(/^(-?\d+),(\d+)(?=\D|$)/, '$1.$2');
}

function fixedRows(data: ElementData[]): PropertyRow[] {
  const common = (value: (each: ElementData) => string) => {
    const values = new Set(data.map(value));
    return values.size === 1 ? [...values][0] : null;
  };
  const row = (label: string, value: string | null, copy = false): PropertyRow[] =>
    value === '' ? [] : [{ label: t(label), value: value ?? '', mixed: value === null, copy: copy && value ? value : undefined }];
  return [
    ...row('prop.class', common((each) => classLabel(each.cls))),
    ...row('prop.type', common((each) => each.type?.name ?? '')),
    ...row('prop.storey', common((each) => each.storey?.name ?? '')),
    ...(data.length === 1 ? [...row('prop.guid', data[0].guid, true), ...row('prop.line', `#${data[0].id}`, true)] : []),
  ];
}

function materialSection(data: ElementData[], units: FileUnits): SectionContent | null {
  const [{ materials }] = data;
  const text = JSON.stringify(materials);
  if (!materials.length || data.some((each) => JSON.stringify(each.materials) !== text)) return null;
  const layered = materials.some(({ thickness }) => thickness !== undefined);
  const rows = materials.map(({ name, thickness }, at): PropertyRow =>
    thickness === undefined ? { label: at ? '' : t('prop.name'), value: name } : { label: name || t('prop.material'), value: lengths.small(thickness * units.length), unit: lengths.smallMark() },
  );
  return { id: 'materials', title: t(layered ? 'prop.layers' : materials.length > 1 ? 'prop.materials' : 'prop.material'), rows };
}

/// What the drawing tools note for themselves is theirs to write, and shown in their own sections.
const isOwn = ({ name, quantities }: DataSet) => !quantities && name.startsWith('Orvane_');

function sharedSets(data: ElementData[]): { first: DataSet; all: DataSet[] }[] {
  return data[0].sets.flatMap((first) => {
    if (isOwn(first)) return [];
    const all = data.map((each) => each.sets.find((set) => set.name === first.name && set.quantities === first.quantities));
    return all.every((set) => set !== undefined) ? [{ first, all }] : [];
  });
}
