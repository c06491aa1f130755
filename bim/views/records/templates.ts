/// View templates: settings that plans follow by name. A change of the template changes all of them.

import { refuse } from '../../../base/refusal';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { normHand, setHandIn, type Hand } from './hands';
import { cleanSettings, type PlanSettings } from './plan-settings';
import { line, readRows, writeRows } from '../../write/rows';

export interface Template extends PlanSettings {
  name: string;
  hand: Hand | null; // how lines are drawn in the views that follow it
}

export const TEMPLATES_PSET = 'Orvane_ViewTemplates';

export function readTemplates(w: ModelWriter): Template[] {
  return [...readRows(w, TEMPLATES_PSET)]
    .map(([name, { hidden, hand, ...settings }]): Template => ({ ...cleanSettings({ ...settings, hiddenClasses: hidden }), name, hand: normHand(hand) }))
    .sort((a, b) => a.name.localeCompare(b.name));
}

/// Keeps settings under a name; a template of that name takes them over.
export function saveTemplate(name: string, settings: Partial<PlanSettings> & { hand?: Hand | null }) {
  const [clean, { hiddenClasses: hidden, ...kept }] = [line(name), cleanSettings(settings)];
  const hand = normHand(settings.hand);
  return op((w) => {
    if (!clean) refuse('model.err.vr.tplname');
    // element settings belong to single views
    const display = { byElement: {}, byCategory: kept.display.byCategory };
    return writeRows(w, TEMPLATES_PSET, [[clean, { ...kept, display, hidden, ...(hand && { hand }) }]]);
  });
}

/// Gives a view the line style that a template gave it.
export function keepHand(w: ModelWriter, key: string, { hand }: Template): void {
  if (hand) setHandIn(w, key, hand);
}
