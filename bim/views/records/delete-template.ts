/// Deletes a view template. What followed it looks as it did: its settings go into every plan and every own copy
/// that names it, in the same step.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import { readLevels } from '../../model/levels';
import { CALLOUTS_PSET } from '../../model/design-options';
import { readCopies } from './copies';
import type { PlanSettings, ViewSettings } from './plan-settings';
import { PLANVIEW_PSET, readPlanViews, viewRows } from './plan-views';
import { readRows, writeRows } from '../../write/rows';
import { keepHand, readTemplates, TEMPLATES_PSET, type Template } from './templates';

export const deleteTemplate = (name: string) =>
  op((w) => {
    const template = readTemplates(w).find((each) => each.name === name) ?? refuse('model.err.vr.template');
    const views = readPlanViews(w);
    for (const { id, guid } of readLevels(w)) {
      const view = views.get(id);
      if (view?.template !== name) continue;
      // What settled returns names no crop, hidden elements, underlay or design choice, so
      // viewRows gives no rows for them.
      w.upsertPset(id, PLANVIEW_PSET, viewRows(w, settled(view, template)));
      keepHand(w, `plan:${guid}`, template);
    }
    const rows = readRows(w, CALLOUTS_PSET);
    for (const { id, base, range } of readCopies(w)) {
      // Only plans follow templates, as effectiveView ignores them for ceiling plans, so a copy
      // with another base is passed over.
      if (!base.startsWith('plan:') || !range || !('template' in range) || range.template !== name) continue;
      // The stored row is spread first to keep its other fields. The template then wins over the
      // copy's range: a stored cut of 1500 under a template with 1200 ends at 1200.
      writeRows(w, CALLOUTS_PSET, [[id, { ...rows.get(id), range: { ...range, ...settled(range, template) } }]]);
      keepHand(w, `callout:${id}`, template);
    }
    writeRows(w, TEMPLATES_PSET, [[name, null]]);
    return { id: null, ids: [] };
  });

/**
 * Merges as effectiveView does: the template wins except in display.byElement, which stays the
 * view's own. The empty template name ends the link.
 */
function settled({ display }: ViewSettings, template: Template): PlanSettings & { template: string } {
  const { name: _, hand: __, ...settings } = template;
  return { ...settings, template: '', display: { byElement: display.byElement, byCategory: template.display.byCategory } };
}
