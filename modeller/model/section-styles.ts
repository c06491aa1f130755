/// How cuts look: their fill and their outline. Groups and tags name a style; what names none is cut as the view does it.

import { Refusal } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import type { Model } from './model';
import { cleanText, isColor } from './stored';

/**
 * Placements and tags refer to a style by its id, a whole number from 1 up and not its index in
 * the list.
 */
export interface SectionStyle {
  id: number;
  name: string;
  fill: string;
  outline: string;
  weight: number; // px
}

/**
 * Holds for lists that are read in as well as for adding.
 */
const MOST = 100;
const PLAIN = { fill: '#4b5866', outline: '#17202b', weight: 2.4 };

const nameOf = (name: unknown, n: number): string => cleanText(name, 80) || t('m3d.section-styles.name', { n });
/**
 * Anything but a number above zero, NaN included, gives 2.4; 99 gives 12.
 */
const weightOf = (weight: unknown): number => (typeof weight === 'number' && weight > 0 ? Math.min(12, weight) : PLAIN.weight);

/**
 * Takes data of any shape and gives only complete styles with unique ids; of two with the same id
 * the first stays.
 */
export function cleanSectionStyles(raw: unknown): SectionStyle[] {
  const found: SectionStyle[] = [];
  // The cut comes before the checks, so entries that are dropped below count towards the limit
  // too.
  for (const each of (Array.isArray(raw) ? raw.slice(0, MOST) : []) as unknown[]) {
    // What is no object becomes an empty one, whose missing id gets it skipped below.
    const { id, name, fill, outline, weight } = (typeof each === 'object' && each !== null ? each : {}) as Record<keyof SectionStyle, unknown>;
    if (!Number.isSafeInteger(id) || (id as number) < 1 || found.some((other) => other.id === id)) continue;
    found.push({ id: id as number, name: nameOf(name, found.length + 1), fill: isColor(fill) ? fill : PLAIN.fill, outline: isColor(outline) ? outline : PLAIN.outline, weight: weightOf(weight) });
  }
  return found;
}

export function addStyle(model: Model, given: Partial<Omit<SectionStyle, 'id'>> = {}): SectionStyle {
  const { sectionStyles } = model;
  if (sectionStyles.length >= MOST) throw new Refusal('m3d.section-styles.too_many', { max: MOST });
  // One above the highest id, so 1 and 3 give 4; the extra 0 makes the first id 1. The id of a
  // deleted highest style is used again.
  const style = { ...PLAIN, ...given, id: Math.max(0, ...sectionStyles.map(({ id }) => id)) + 1, name: nameOf(given.name, sectionStyles.length + 1) };
  model.sectionStyles = [...sectionStyles, style];
  return style;
}

/**
 * Fields left out stay as they are, and so does a colour that isn't accepted; an unusable weight
 * goes to the plain one. An unknown id changes nothing.
 */
export function editStyle(model: Model, id: number, { name, fill, outline, weight }: Partial<Omit<SectionStyle, 'id'>>): void {
  model.sectionStyles = model.sectionStyles.map((style) =>
    style.id !== id ? style : { id, name: name === undefined ? style.name : nameOf(name, id), fill: isColor(fill) ? fill : style.fill, outline: isColor(outline) ? outline : style.outline, weight: weight === undefined ? style.weight : weightOf(weight) },
  );
}

/// Takes a style away, also from what named it.
export function deleteStyle(model: Model, id: number): void {
  model.sectionStyles = model.sectionStyles.filter((style) => style.id !== id);
  // Has to come after the filter, as it compares with the styles that are left. A reference kept
  // here would pick up the next style that gets the same id.
  dropDangling(model);
}

export function dropDangling(model: Model): void {
  const known = new Set(model.sectionStyles.map(({ id }) => id));
  const gone = (style: number | undefined) => style !== undefined && !known.has(style);
  // Tags that lose their style are replaced by copies without the field; the others stay the same
  // objects.
  model.tags = model.tags.map((tag) => {
    const { secStyle, ...rest } = tag;
    return gone(secStyle) ? rest : tag;
  });
  for (const def of model.defs.values()) {
    for (const inst of def.insts.values()) {
      if (!gone(inst.secStyle)) continue;
      delete inst.secStyle;
      // Placements are changed in place, so the definition that holds them has to count up its rev
      // for the change to show.
      def.rev++;
    }
  }
}

/// The style of what stands at a path: its own, its tag's, or that of the group around it.
export function styleAt(model: Model, path: readonly number[]): SectionStyle | null {
  // From the innermost placement outwards. For [1, 2] it looks at [1, 2] first and then at [1],
  // and the first that names a style wins.
  for (let depth = path.length; depth > 0; depth--) {
    const inst = model.placementAt(path.slice(0, depth))?.inst;
    // A placement's own style goes before its tag's; a tag without one leaves the question to the
    // group around it.
    const id = inst?.secStyle ?? (inst?.tag ? model.tags.find(({ name }) => name === inst.tag)?.secStyle : undefined);
    // An id that no style has ends the search with null and doesn't fall back on the groups
    // further out.
    if (id !== undefined) return model.sectionStyles.find((style) => style.id === id) ?? null;
  }
  return null;
}
