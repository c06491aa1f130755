/// The choice of the project's measuring method, beside the schedules that follow it.

import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { isMetric } from '../../shell/units/display';
import { displayUnit } from '../core/lengths';
import type { HalvynContext } from '../core/state';
import { ModelWriter } from '../write/writer';
import { builtinMethods, isDefault, openingsMethod, readMethodFile, type Method } from '../model/measuring/methods';
import { setMethod } from './set-method';
import { readMethodSetting } from '../model/measuring/setting';

/**
 * These two entries lead to a question or to a file instead of naming a method.
 */
const [OWN, FILE] = ['+own', '+file'];

/**
 * Reads the setting from the model on each call and replaces what stood in the place, so it can be
 * called after any change. Without a model the place is left empty.
 */
export function showMethodChoice(app: HalvynContext, place: HTMLElement): void {
  const { t } = app;
  const entry = app.cur();
  if (!entry) return place.replaceChildren();
  const { id, own, missing } = readMethodSetting(new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid));
  const name = (method: Method) => {
    const openings = method.quantities['wall.side']?.openings;
    if (isDefault(method)) return t('measure.plain');
    return openings?.state === 'stated' ? t('measure.named', { name: method.name, area: `${openings.minArea} ${openings.unit === 'ft2' ? 'ft²' : 'm²'}` }) : method.name;
  };
  const all = [...builtinMethods(), ...(own ? [own] : [])];
  const select = h('select', { class: 'select small', 'aria-label': t('measure.method'), 'data-tip': missing ? t('measure.missing', { name: id }) : t('measure.method.tip') }, all.map((each) => new Option(name(each), each.id)), new Option(t('measure.own'), OWN), new Option(t('measure.file'), FILE));
  // A setting whose method was not found leaves the first built-in one selected, while the tip
  // names the one that is lacking.
  const now = missing ? all[0].id : id;
  select.value = now;
  select.onchange = async () => {
    const { value } = select;
    // The select goes back at once, because nothing has changed yet: a closed dialog or an
    // unreadable file then leaves it showing what the model holds.
    select.value = now;
    const method = value === OWN ? await askRule(app) : value === FILE ? await pickMethod(app) : all.find((each) => each.id === value);
    if (method) await app.edit((editor) => editor.modelChange(setMethod(method), { label: t('measure.method'), verb: t('measure.verb') }));
  };
  place.replaceChildren(select);
}

/**
 * Null means that no file was picked or that it held no method. The second case is reported with
 * its first error.
 */
async function pickMethod({ host, status, t }: HalvynContext): Promise<Method | null> {
  const [file] = await host.openFile([{ description: t('measure.files'), extensions: ['.json'] }]);
  if (!file) return null;
  const { method, errors } = readMethodFile(await file.text());
  if (!method) status(t('measure.err.file', { file: file.name, why: errors[0] ?? '' }), true);
  return method;
}

async function askRule({ status, t }: HalvynContext): Promise<Method | null> {
  const metric = isMetric(displayUnit());
  const area = h('input', { inputMode: 'decimal', value: metric ? '0.5' : '5' });
  const [clear, reveals] = [h('input', { type: 'checkbox' }), h('input', { type: 'checkbox' })];
  const tick = (box: HTMLElement, label: string) => h('label', { class: 'field check' }, box, h('span', null, t(label)));
  // A decimal comma is taken as a point, so "0,5" reads as 0.5. An empty field gives NaN, where
  // Number alone would make it 0, which is a valid limit.
  const read = () => Number(area.value.replace(',', '.') || NaN);
  const answer = await openDialog({
    title: t('measure.own.name'),
    size: 'small',
    content: [
      h('label', { class: 'field' }, h('span', null, t('measure.own.area')), h('span', { class: 'unit-input' }, area, h('i', null, metric ? 'm²' : 'ft²')), h('small', null, t('measure.own.hint'))),
      tick(clear, 'measure.own.clear'),
      tick(reveals, 'measure.own.reveals'),
    ],
    buttons: [{ id: 'use', label: t('measure.own.use') }],
    accept() {
      // NaN fails both comparisons, so unreadable text is refused like a number out of range; 0
      // and 100 themselves pass.
      const good = read() >= 0 && read() <= 100;
      if (!good) status(t('measure.err.area'), true);
      return good;
    },
  }).closed;
  // The number is kept in the unit that stood beside the field when the dialog opened, without
  // conversion. Every answer but "use" gives null, and the caller then edits nothing.
  return answer === 'use' ? openingsMethod({ id: 'own', name: t('measure.own.name'), minArea: read(), unit: metric ? 'm2' : 'ft2', clause: t('measure.own.clause'), clear: clear.checked, reveals: reveals.checked }) : null;
}
