/// One material of the project's library: how it is called, how thick it usually is, and how plans show it.

import { Refusal } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';

export const FILLS = ['none', 'solid', 'diagonal', 'crosshatch'] as const;
export type Fill = (typeof FILLS)[number];

export interface ProjectMaterial {
  id: string; // "material-…", for the material's life
  name: string; // unique in the library, whatever the case
  legacyName: string; // by which older layers know it; another name leaves it
  category: string;
  defaultThickness: number; // mm
  color: string; // "#c9c4ba"
  fill: Fill;
  fillColor: string;
  notes: string;
}

const COLOUR = /^#[0-9a-f]{6}$/i;

/// A clean record with nothing beside its own fields, or a refusal.
export function validateMaterial(input: unknown): ProjectMaterial {
  const given = (typeof input === 'object' && input !== null ? input : {}) as Partial<Record<keyof ProjectMaterial, unknown>>;
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  const [id, name, category, notes] = [given.id, given.name, given.category, given.notes].map(text);
  const legacyName = text(given.legacyName ?? name);
  const { defaultThickness } = given;
  const [color, fillColor] = [text(given.color), text(given.fillColor)];
  const fill = FILLS.find((each) => each === given.fill);

  const named = (each: string) => each.length > 0 && each.length <= 100;
  if (!/^material-[\w-]{1,800}$/.test(id)) worded('wall.err.invalid_material_id');
  if (!named(name) || !named(legacyName)) worded('wall.err.enter_a_material_name_up_to_100_characters');
  if (category.length > 100 || notes.length > 2000) worded('wall.err.category_or_notes_are_too_long');
  if (typeof defaultThickness !== 'number' || !(defaultThickness >= 0 && defaultThickness <= 2000)) worded('wall.err.default_thickness_must_be_between_0_and_2000_mm');
  if (!COLOUR.test(color) || !COLOUR.test(fillColor) || !fill) worded('wall.err.choose_valid_colors_and_a_fill_pattern');
  return { id, name, legacyName, category, defaultThickness, color, fill, fillColor, notes };
}

/// A refusal whose message is its text, for screens that show the message.
export function worded(key: string, fill?: Record<string, unknown>): never {
  throw Object.assign(new Refusal(key, fill), { message: t(key, fill) });
}

/// The id of a material that is only known by its name: the same name always gives the same id.
export const idOfName = (name: string): string => `material-${name.slice(0, 100).replace(/[^a-zA-Z0-9-]/g, (c) => `_${c.charCodeAt(0).toString(16)}_`)}`;

/// How a preview paints a layer of the material, as a CSS background.
export function materialBackground(material?: Pick<ProjectMaterial, 'color' | 'fill' | 'fillColor'> | null): string {
  if (!material || material.fill === 'none') return 'transparent';
  const { color, fill, fillColor } = material;
  if (fill === 'solid') return color;
  const lines = (angle: number) => `repeating-linear-gradient(${angle}deg, transparent 0 6px, ${fillColor} 6px 7px, transparent 7px 9px)`;
  return [lines(45), ...(fill === 'crosshatch' ? [lines(-45)] : []), color].join(', ');
}
