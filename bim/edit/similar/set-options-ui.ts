/// Sets a tool's options as the person would, through the fields of the options bar: each tool keeps its settings to
/// itself.

import { findSection } from '../../structure/steel/sections';
import type { Reading, SimilarTool } from './create-similar';

/// By which marks the fields of a setting are found, for tools that have fields of their own.
const MARKS: Partial<Record<SimilarTool, Record<string, string>>> = {
  wall: { typeKey: 'type', reference: 'just', top: 'top', height: 'height', baseOffset: 'base' },
  door: { typeKey: 'optype', width: 'opwidth', height: 'opheight' },
  window: { typeKey: 'optype', width: 'opwidth', height: 'opheight', sill: 'opsill' },
  floor: { mode: 'flmode', kind: 'flkind', thickness: 'flthick' },
};
/// Settings by which others come into the bar go first.
const ORDER = ['typeKey', 'shape', 'family', 'section', 'material', 'top'];

/// Columns and beams name some of their settings otherwise.
function memberOptions({ kind, ...settings }: Record<string, unknown>): Record<string, unknown> {
  const steel = kind === 'steel' || settings.shape === 'steel';
  return {
    ...settings,
    ...(kind !== undefined && { shape: steel ? 'steel' : 'rect', material: kind }),
    ...(steel && { family: findSection(String(settings.section))?.family }),
    top: settings.top === 'level' ? 'next' : settings.top,
  };
}

export function setOptions(bar: () => HTMLElement | undefined, { tool, settings: given }: Pick<Reading, 'tool' | 'settings'>): void {
  const settings = tool === 'column' || tool === 'beam' ? memberOptions(given) : given;
  const names = Object.keys(settings).sort((a, b) => rank(a) - rank(b));
  for (const name of names) {
    const mark = MARKS[tool] ? MARKS[tool][name] : name;
    // a change may make the fields anew
    const field = mark && bar()?.querySelector<HTMLInputElement | HTMLSelectElement>(MARKS[tool] ? `[data-mp-${mark}]` : `[data-option="${mark}"] :is(input, select)`);
    if (field) put(field, settings[name]);
  }
}

const rank = (name: string) => (ORDER.includes(name) ? ORDER.indexOf(name) : ORDER.length);

function put(field: HTMLInputElement | HTMLSelectElement, value: unknown): void {
  const text = typeof value === 'number' ? `${value} mm` : String(value);
  if (field instanceof HTMLSelectElement && ![...field.options].some((option) => option.value === text)) return;
  if (field.value === text) return;
  field.value = text;
  field.dispatchEvent(new Event('change', { bubbles: true }));
}
