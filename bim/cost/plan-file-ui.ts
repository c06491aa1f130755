/// Saving the cost plan as an IFC file, in the version that the other side reads.

import { openDialog } from '../../shell/dialogs/dialog';
import { h } from '../../shell/look/h';
import { choicesFor, convertForSave, fileSchemaName, LABEL_KEY } from '../ifc/forms/convert';
import type { CostView } from './cost-ui';
import { planFile } from './plan-file';

/**
 * Asks for a schema, has the plan written into a copy of the model, converts that copy and offers
 * it as a download. Nothing is built until the dialog is confirmed, and the work after it runs
 * inside the app's guard.
 */
export async function exportPlan(view: CostView): Promise<void> {
  const { app } = view;
  const { t } = app;
  const now = view.now();
  if (!now) return;
  const { entry, plan, result, tasks } = now;
  // One of the three is enough: a schedule without prices can be exported, and so can prices
  // without a schedule.
  if (!tasks.length && !result.lines.length && !result.timeTotal) return app.status(t('cost5d.ifc.nothing'), true);
  const { api, mid } = entry.ifc;
  const own = fileSchemaName(api.GetModelSchema(mid));
  const schema = h('select', { class: 'select' }, choicesFor(own).map(({ key, family }) => h('option', { value: family === own ? '' : key }, t(LABEL_KEY[key]))));
  const answer = await openDialog({
    title: t('cost5d.ifc'),
    size: 'small',
    content: h('div', { class: 'stack' }, h('p', null, t('cost5d.ifc.note')), h('label', { class: 'field' }, h('span', null, t('cost5d.ifc.schema')), schema)),
    buttons: [{ id: 'save', label: t('cost5d.ifc.save') }],
  }).closed;
  if (answer !== 'save') return;
  await app.guard(async () => {
    const file = api.file(mid);
    // Element keys are file ids moved up by the model's key base, so the base comes off before the
    // lookup: with a base of 1000, key 1042 is entity 42.
    const guidOf = (key: number) => String(file.attr(key - entry.model.keyBase, 'GlobalId') ?? '');
    const made = planFile(entry.editor.W, api, entry.editor.save(), { result, rows: plan.rows, time: plan.time, tasks, guidOf, currency: plan.shownIn });
    const { ok, bytes, problems } = await convertForSave(made.bytes, schema.value);
    if (!ok) return app.status(problems.slice(0, 3).map(({ code, vars, text }) => (code ? t(code, vars) : text)).join('\n'), true);
    const name = await app.host.download(bytes, `${entry.name.replace(/\.\w+$/, '')} cost-plan.ifc`, 'application/x-step');
    // Without a name from the download there is no message of success.
    if (name) app.status(t('cost5d.ifc.done', { name, items: made.costItems, tasks: made.tasks }), false, true);
  });
}
