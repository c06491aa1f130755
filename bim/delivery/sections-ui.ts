/// What the properties panel says of selected elements beside their shape: the project's tags, how far they are
/// developed and checked, and what it takes to buy them.

import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../core/state';
import { writerOf } from '../core/writer-of';
import { dayText, today } from '../planning/days';
import { person } from '../checks/issues/make-issues';
import type { Operation } from '../write/operation';
import { LODS, readLod, setLod } from './lod';
import { PURCHASE_FIELDS, type PurchaseField, readPurchase, setPurchase } from './purchase';
import { hasSiteRecords, readSiteRecords } from './records';
import { readTags, tagElements, tagValues } from './tags';
import { METHODS, readRecord, type State, verify } from './verify';

/**
 * Builds the delivery sections of the properties panel for a selection. Elements without a
 * physical body of interest are filtered out first, and if none remain there are no sections.
 * Values are read from a limited number of elements and folded into one row each, marked as mixed
 * where they differ, while an edit goes to the whole filtered selection. Edits run through one
 * helper that makes the operation and hands it to the app's editor with a label for undo.
 */
const MANY = 500; // elements of which the first ones speak for all
/**
 * Matches by the start of the class name. Building alone is tied to the end, so that
 * IfcBuildingElementProxy is still treated as an element.
 */
const NOTHING = /^Ifc(Project|Site|Building$|BuildingStorey|Opening|Annotation|Grid|Virtual|Group|Zone)/;

/// One row over the values of several elements.
const shared = (values: readonly string[]): Pick<PropertyRow, 'value' | 'mixed'> => ({ value: values[0] ?? '', mixed: values.some((each) => each !== values[0]) });

export function deliverySections(app: HalvynContext, { entry, ids }: Picked): SectionContent[] {
  const { t } = app;
  // An id without a known class is taken for a project and so left out.
  const built = ids.filter((id) => !NOTHING.test(entry.model.classOf.get(id) ?? 'IfcProject'));
  if (!built.length) return [];
  const w = writerOf(entry);
  const asked = built.slice(0, MANY);
  // Taken from all built elements, not from the first 500: with 800 selected, the rows show what
  // 500 say, and an edit reaches every one of the 800 that has a GlobalId.
  const guids = built.flatMap((id) => w.guidOf(id) ?? []);
  // Gives undefined for a linked model, which leaves it unchanged. The operation is made inside
  // the editor's callback, not before.
  const change = (make: () => Operation<object>, label: string) => (entry.link ? undefined : app.edit((editor) => editor.modelChange(make() as Operation, { label: t(label), verb: t('model.verb.changed') })));
  const sections: SectionContent[] = [];

  const tags = readTags(w);
  if (tags.length) {
    const values = asked.map((id) => tagValues(w, id, tags));
    // A tag that an element lacks becomes empty text, which is also the value of the "–" choice.
    const said = (value: unknown) => (typeof value === 'boolean' ? String(value) : String(value ?? ''));
    // The list of allowed values is spread last, so it replaces the yes and no choices when a tag
    // has both.
    sections.push({
      id: 'tags', title: t('tags.title'),
      rows: tags.map(({ name, kind, values: allowed }): PropertyRow => ({
        label: name,
        ...shared(values.map((own) => said(own.get(name)))),
        ...(kind === 'length' && { unit: 'mm' }),
        ...(kind === 'angle' && { unit: '°' }),
        ...(kind === 'yesno' && { choices: [{ value: '', label: '–' }, { value: 'true', label: t('sched.yes') }, { value: 'false', label: t('sched.no') }] }),
        ...(allowed.length > 0 && { choices: [{ value: '', label: '–' }, ...allowed.map((each) => ({ value: String(each), label: String(each) }))] }),
        edit: (text) => change(() => tagElements(guids, { [name]: text }), 'tags.undo'),
      })),
    });
  }

  // A set, because every record's elements are looked up in it and the selection may be large.
  const about = new Set(guids);
  const site = hasSiteRecords(w) ? readSiteRecords(w).filter(({ elements }) => elements.some((guid) => about.has(guid))) : [];
  // Records come newest first, so the 20 shown are the latest ones. The rows have no edit
  // function; changes are made in the records table.
  if (site.length) sections.push({ id: 'site', title: t('dlv.view.records'), rows: site.slice(0, 20).map(({ ref, rev, title, status }) => ({ label: [ref, rev].filter(Boolean).join(' '), value: `${title} (${t(`site.status.${status}`)})` })) });

  // An element without a level of its own gives empty text, which selects the "by type" choice.
  const levels = asked.map((id) => String(readLod(w, id).lod ?? ''));
  const records = asked.map((id) => readRecord(w, id));
  const [record] = records;
  const on = dayText(today());
  const by = person.facts().author;
  // State and method are joined with a blank to equal the values of the choices below, such as
  // "field-verified" and a method. Change one side and the select no longer finds its value.
  const checked = records.map((each) => (each ? [each.state, each.method].filter(Boolean).join(' ') : ''));
  // Speaks for the first element; the row that shows it is marked as mixed when author or day
  // differ among the others.
  const told = record && record.by ? t('verify.told', { by: record.by, on: record.on }) : '';
  // Stays folded while none of the elements read has a level or a check.
  sections.push({
    id: 'development', title: t('lod.title'), folded: levels.every((level) => !level) && checked.every((each) => !each),
    rows: [
      { label: t('lod.level'), tip: t('lod.level.tip'), ...shared(levels), choices: [{ value: '', label: t('lod.bytype') }, ...LODS.map((level) => ({ value: String(level), label: `${level} · ${t(`lod.means.${level}`)}` }))], edit: (text) => change(() => setLod(guids, { lod: text ? Number(text) : null }), 'lod.undo') },
      {
        label: t('verify.site'), tip: told || t('verify.site.tip'), ...shared(checked),
        choices: [{ value: '', label: t('verify.none') }, { value: 'unverified', label: t('verify.unverified') }, { value: 'checked', label: t('verify.checked') }, ...METHODS.map((method) => ({ value: `field-verified ${method}`, label: t(`verify.method.${method}`) }))],
        edit(text) {
          // Undoes the joining: "checked" gives a state without a method, and the empty choice
          // gives an empty state. A method must not contain a blank, as only the part up to it
          // would arrive.
          const [state, method] = text.split(' ') as [State | '', string?];
          return change(() => verify(guids, state, { by, on, method }), 'verify.undo');
        },
      },
      ...(told ? [{ label: t('verify.by'), value: told, mixed: records.some((each) => each?.by !== record?.by || each?.on !== record?.on) }] : []),
    ],
  });

  // Elements without purchase data count as an empty offer, so they make a row mixed beside
  // elements that have a value.
  const offers = asked.map((id) => readPurchase(w, id) ?? {});
  sections.push({
    id: 'purchase', title: t('purchase.title'), folded: offers.every((offer) => !Object.keys(offer).length),
    rows: (Object.keys(PURCHASE_FIELDS) as PurchaseField[]).map((field) => ({ label: t(`purchase.f.${field}`), ...shared(offers.map((offer) => offer[field] ?? '')), tip: t(`purchase.f.${field}.tip`), edit: (text: string) => change(() => setPurchase(guids, { [field]: text }), 'purchase.undo') })),
  });
  return sections;
}
