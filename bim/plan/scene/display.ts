/// How single elements and whole categories look in one view: halftone, see-through or both. A sheet and a PDF of
/// the view draw the same. An element's own setting counts even when it is the normal one: so one element is drawn
/// normally inside a faded category.

import type { PlanScene } from './scene';
import { finite, parsed, recordOf, within } from '../../write/rows';

export interface DisplaySetting {
  halftone: boolean;
  seeThrough: number; // share of the fill that is let through, percent
}

export interface Display {
  byElement: Record<string, DisplaySetting>; // by GlobalId
  byCategory: Record<string, DisplaySetting>; // by IFC class name
}

/// What an item of a scene stands for.
export interface Shown {
  guid: string;
  category?: string;
}

export const MOST_THROUGH = 90; // percent; the offered shares go up to it
const MOST = { byElement: 5000, byCategory: 200 };

export const emptyDisplay = (): Display => ({ byElement: {}, byCategory: {} });
export const isNormal = ({ halftone, seeThrough }: DisplaySetting): boolean => !halftone && !seeThrough;
export const isEmptyDisplay = ({ byElement, byCategory }: Display): boolean => !Object.keys(byElement).length && !Object.keys(byCategory).length;

/// The opacity that a see-through fill keeps, 0 to 1.
export const fillAlpha = ({ seeThrough }: DisplaySetting): number => 1 - seeThrough / 100;

export function cleanDisplay(raw: unknown): Display {
  const { byElement, byCategory } = recordOf(raw);
  const clean = (value: unknown, most: number) =>
    Object.fromEntries(
      Object.entries(recordOf(value))
        .slice(0, most)
        .map(([name, each]) => {
          const { halftone, seeThrough } = recordOf(each);
          return [name, { halftone: halftone === true, seeThrough: Math.round(within(finite(seeThrough, 0), 0, 100)) }];
        }),
    );
  return { byElement: clean(byElement, MOST.byElement), byCategory: clean(byCategory, MOST.byCategory) };
}

export const serializeDisplay = (display: Display): string => (isEmptyDisplay(display) ? '' : JSON.stringify(display));
export const parseDisplay = (text: string): Display => cleanDisplay(parsed(text));

/// The record with a category's setting; a normal one takes the category out.
export function setCategory(display: Display, category: string, setting: DisplaySetting): Display {
  const { [category]: _, ...others } = display.byCategory;
  return { ...display, byCategory: isNormal(setting) ? others : { ...others, [category]: setting } };
}

/// The same for single elements. `null` gives them back to their category.
export function setElements(display: Display, guids: readonly string[], setting: DisplaySetting | null): Display {
  const byElement = { ...display.byElement };
  for (const guid of guids) {
    if (setting) byElement[guid] = setting;
    else delete byElement[guid];
  }
  return { ...display, byElement };
}

/// The setting that changes how an element looks, or null.
export function displayOf({ byElement, byCategory }: Display, guid: string, category?: string | null): DisplaySetting | null {
  const setting = Object.hasOwn(byElement, guid) ? byElement[guid] : category && Object.hasOwn(byCategory, category) ? byCategory[category] : null;
  return setting && !isNormal(setting) ? { halftone: !!setting.halftone, seeThrough: Math.round(setting.seeThrough) || 0 } : null;
}

const LISTS = ['walls', 'through', 'cut', 'below', 'above', 'symbols'] as const;
type Item = PlanScene[(typeof LISTS)[number]][number];

/// The scene with a view's settings on its items. Items without one are the very same records, by which the canvas
/// knows what it need not draw anew; the given scene is not changed.
export function applyDisplayToScene(scene: PlanScene, display: Display, who: (item: Item) => Shown | null): PlanScene;
export function applyDisplayToScene(scene: PlanScene | null, display: Display, who?: (item: Item) => Shown | null): PlanScene | null;
export function applyDisplayToScene(scene: PlanScene | null, display: Display, who?: (item: Item) => Shown | null): PlanScene | null {
  if (!scene || isEmptyDisplay(display) || typeof who !== 'function') return scene;
  const marked = <T extends Item>(item: T): T => {
    if (!item || ('mark' in item && item.mark) || ('callout' in item && item.callout)) return item;
    const what = who(item);
    const setting = what && displayOf(display, what.guid, what.category);
    if (!setting) return item;
    return { ...item, ...(setting.halftone && { ht: true }), ...(setting.seeThrough && { seeAlpha: fillAlpha(setting) }) };
  };
  const lists = LISTS.filter((name) => scene[name]).map((name) => [name, (scene[name] as Item[]).map(marked)]);
  return { ...scene, ...Object.fromEntries(lists) };
}
