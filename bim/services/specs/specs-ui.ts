/// The dialog of a project's pipe specifications: typed, read from a file, or begun from a built-in table. Everything
/// is kept together when the dialog is accepted, as one step.

import { openDialog } from '../../../shell/dialogs/dialog';
import { rowList } from '../../../shell/dialogs/row-list';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import type { HalvynContext } from '../../core/state';
import { isMetric } from '../../core/units';
import type { DrawKit } from '../../plan/draw/kit';
import { pipeRows } from '../runs/run';
import { DEFAULT_CLASS, PIPE_SYSTEMS, systemLabel } from '../runs/systems';
import { cleanSpec, idFor, specFromCsv, specsFromJson, specToCsv, type PipeSpec, type SpecError, type SpecSize } from './spec';
import { modelSpecs, saveSpecs, specUse } from './specs-in-model';
import './specs.css';

const [importIcon, exportIcon, removeIcon] = iconNames('file-import', 'file-export', 'trash');

/**
 * Each serves both as a field of the specification and as the end of its text key.
 */
const TEXTS = ['standard', 'material', 'joint'] as const;
const BUILT_IN = ['steel', 'copper', 'pvc', 'pex', 'pvc-sold', 'pvc-esg'];

const said = ({ key, fill }: SpecError) => t(key, fill);
const input = (label: string, value: unknown = '', more: Record<string, unknown> = {}) => h('input', { class: 'input', 'aria-label': label, value: value === null || value === undefined ? '' : String(value), autocomplete: 'off', ...more });

/// A specification with the sizes of a built-in table.
export function specFromTable(mat: string, taken: readonly string[]): PipeSpec {
  const name = t(`mep.mat.${mat}`);
  // The table is in inches and a specification in millimetres: an outer diameter of 0.5 becomes
  // 12.7.
  const sizes = pipeRows(mat, DEFAULT_CLASS[mat]).map(({ size, label, od, wall, dn }) => ({ name: label ?? size, od: od * 25.4, wall: wall * 25.4, dn }));
  const made = cleanSpec({ id: idFor(name, taken), name, material: name, sizes });
  if (made.error) throw new Error(made.error.key);
  return made.spec;
}

/**
 * Builds the fields for one specification and leaves the given object unchanged. What was typed
 * becomes a new specification, or an error, only when read is called.
 */
function editor(spec: PipeSpec) {
  const name = input(t('mep.spec.name'), spec.name);
  const texts = TEXTS.map((key) => [key, input(t(`mep.spec.${key}`), spec[key])] as const);
  const [roughness, insulation] = [input(t('mep.spec.roughness'), spec.roughness, { inputMode: 'decimal' }), input(t('mep.spec.insulation'), spec.insulation || '', { inputMode: 'decimal' })];
  const columns = ['size', 'dn', 'od', 'wall', 'pn'] as const;
  const sizes = rowList<SpecSize>(t('mep.spec.sizes.list'), spec.sizes, (row) => {
    // The first column is called "size" in the texts but "name" in the data, hence the exchange
    // here.
    const cells = columns.map((key) => input(t(`mep.spec.c.${key}`), row[key === 'size' ? 'name' : key], { inputMode: key === 'size' || key === 'pn' ? 'text' : 'decimal' }));
    return {
      cells,
      read() {
        // A row counts as empty when both size and od are blank, even if other cells are filled.
        // Fields that have no column are carried over from the old row, except id, which is
        // cleared.
        const [size, dn, od, wall, pn] = cells.map((cell) => cell.value.trim());
        // as typed: the whole is checked when it is taken
        return size || od ? ({ ...row, name: size, dn, od, wall, id: undefined, pn } as unknown as SpecSize) : null;
      },
    };
  });
  const field = (label: string, control: HTMLElement) => h('label', { class: 'field' }, h('span', null, t(label)), control);
  return {
    element: h(
      'div', { class: 'stack' },
      h('div', { class: 'spec-fields' }, field('mep.spec.name', name), texts.map(([key, control]) => field(`mep.spec.${key}`, control)), field('mep.spec.roughness', roughness), field('mep.spec.insulation', insulation)),
      h('div', { class: 'spec-heads' }, columns.map((key) => h('span', null, t(`mep.spec.c.${key}`)))),
      sizes.element,
    ),
    // The old specification is spread first, so its id survives while the typed values win.
    // cleanSpec gets them as text and does the checking.
    read: () => cleanSpec({ ...spec, name: name.value, ...Object.fromEntries(texts.map(([key, control]) => [key, control.value])), roughness: roughness.value, insulation: insulation.value, sizes: sizes.read() }),
  };
}

export async function openSpecs(app: HalvynContext, kit: () => DrawKit): Promise<void> {
  const w = kit().writer();
  const now = modelSpecs(w);
  // Counted once at opening; it only feeds the note on how many runs use a specification. Whether
  // one may go is decided by saveSpecs.
  const use = specUse(w);
  // The list and the choices are copies, and later steps replace entries instead of altering them,
  // so closing without accepting leaves the held specifications as they were.
  let specs = [...now.specs];
  const bySystem: Record<string, string> = { ...now.bySystem };
  let current = specs[0]?.id ?? '';
  let form: ReturnType<typeof editor> | null = null;

  const list = h('select', { class: 'select grow', 'aria-label': t('mep.spec.title') });
  const place = h('div');
  const problem = h('p', { class: 'spec-problem', role: 'alert', hidden: true });
  const say = (text: string) => {
    problem.textContent = text;
    problem.hidden = !text;
  };

  /// Takes over what stands in the fields. False when it can't be kept so.
  const take = (): boolean => {
    // With no form there is nothing to take over, and that counts as success.
    const read = form?.read();
    if (!read) return true;
    say(read.error ? said(read.error) : '');
    if (read.error) return false;
    // Reached only with a valid reading, so the list never receives a half-typed entry; after an
    // error the earlier state stays in it and the fields stay as typed.
    specs = specs.map((spec) => (spec.id === current ? read.spec : spec));
    return true;
  };
  // Rebuilds the list and the form from specs and discards what stands in the fields. Callers that
  // want to keep typed values must call take first.
  const show = (id: string) => {
    current = id;
    const spec = specs.find((each) => each.id === id);
    list.replaceChildren(...specs.map(({ id: each, name, sizes }) => new Option(`${name || '–'} · ${t('mep.spec.sizes', { n: sizes.length })}`, each, false, each === id)));
    list.disabled = !specs.length;
    form = spec ? editor(spec) : null;
    const systems = Object.keys(PIPE_SYSTEMS).map((key) =>
      h('label', { class: 'line' }, h('input', { type: 'checkbox', checked: bySystem[key] === id, onchange: (event) => {
        // A system has one entry, so ticking it here takes it from the specification that had it
        // before. The change goes straight into the copy, without take.
        if ((event.target as HTMLInputElement).checked) bySystem[key] = id;
        else delete bySystem[key];
      } }), systemLabel('pipe', key)),
    );
    const runs = use.get(id)?.runs ?? 0;
    place.replaceChildren(
      form
        ? h('div', { class: 'stack' }, form.element, h('h3', null, t('mep.spec.systems')), h('div', { class: 'spec-systems' }, systems), runs > 0 && h('p', { class: 'muted' }, t('mep.spec.used', { n: runs })))
        : h('p', { class: 'muted' }, t('mep.spec.none')),
    );
  };
  const add = (more: readonly PipeSpec[]) => {
    // While the fields hold an error nothing is added, as show would throw the typed values away.
    if (!take() || !more.length) return;
    // The ids are gathered anew for each entry, so two of the same name in one file also get
    // different ids.
    for (const spec of more) specs.push({ ...spec, id: idFor(spec.name, specs.map(({ id }) => id)) });
    show(specs[specs.length - 1].id);
  };
  const load = async () => {
    const [file] = await app.host.openFile([{ description: t('mep.spec.title'), extensions: ['.csv', '.txt', '.json'] }], false);
    if (!file) return;
    const text = new TextDecoder().decode(await file.bytes());
    // Decided by content, not by extension: text that starts with a bracket or brace, after an
    // optional byte order mark and blanks, is JSON, and the rest is read as CSV.
    if (/^\ufeff?\s*[[{]/.test(text)) {
      const { specs: found, errors } = specsFromJson(text);
      // Good entries are added even when others in the file fail. The errors are said afterwards
      // because take, called within add, sets the message line itself.
      add(found);
      say(errors.map((error) => (error.fill.name ? `${String(error.fill.name)}: ` : '') + said(error)).join(' '));
    } else {
      // The project's units are passed along for the numbers. The name loses only its last
      // extension: "press.v2.csv" gives "press.v2".
      const found = specFromCsv(text, { unit: isMetric(kit().units) ? 'mm' : 'in', name: file.name.replace(/\.[^.]*$/, '') });
      if (found.error) return say(said(found.error));
      add([found.spec]);
      say(found.notes.map(said).join(' '));
    }
    return undefined;
  };
  const write = () => {
    // Takes the fields over first, so the file has what is seen on screen. With an error in them,
    // or with nothing selected, no file is written.
    const spec = take() && specs.find(({ id }) => id === current);
    // Characters that file names can't hold on Windows become a space: "A/B" is saved as "A
    // B.csv".
    if (spec) void app.host.download(specToCsv(spec), `${spec.name.replace(/[\\/:*?"<>|]+/g, ' ').trim()}.csv`, 'text/csv;charset=utf-8');
  };
  // Doesn't call take, since the fields belong to what is being removed and an error in them
  // mustn't block it. The systems that chose it are released as well.
  const remove = () => {
    specs = specs.filter(({ id }) => id !== current);
    for (const [key, id] of Object.entries(bySystem)) if (id === current) delete bySystem[key];
    say('');
    show(specs[0]?.id ?? '');
  };
  const begin = h(
    'select',
    { class: 'select', 'aria-label': t('mep.spec.new'), onchange: () => {
      // No ids need to be passed as taken, because add gives the specification a new one.
      if (begin.value) add([specFromTable(begin.value, [])]);
      // Set back to the heading, as choosing the same table twice would otherwise cause no change
      // event.
      begin.value = '';
    } },
    h('option', { value: '' }, t('mep.spec.new')),
    BUILT_IN.map((mat) => h('option', { value: mat }, t('mep.spec.from', { name: t(`mep.mat.${mat}`) }))),
  );
  // When the fields can't be taken over, the selection jumps back to the specification still being
  // edited.
  list.addEventListener('change', () => (take() ? show(list.value) : void (list.value = current)));
  const tool = (symbol: string, label: string, run: () => unknown) => h('button', { type: 'button', class: 'icon-button', 'aria-label': t(label), 'data-tip': t(label), onclick: () => void run() }, icon(symbol));
  show(current);

  await openDialog({
    title: t('mep.spec.title'),
    size: 'wide',
    content: h('div', { class: 'stack' }, h('div', { class: 'line' }, list, begin, tool(importIcon, 'mep.spec.import', load), tool(exportIcon, 'mep.spec.export', write), tool(removeIcon, 'mep.spec.remove', remove)), problem, place),
    buttons: [{ id: 'keep', label: t('mep.spec.keep') }],
    accept() {
      if (!take()) return false;
      let refused = '';
      // A refusal, such as a size still in use, arrives through onError. The text is read on the
      // next line, so it has to be set before commit returns.
      const done = kit().commit(saveSpecs({ specs, bySystem }), { label: t('mep.spec.title'), verb: t('model.verb.changed'), onError: (_, text) => (refused = text) });
      say(refused);
      return !!done;
    },
  }).closed;
}

