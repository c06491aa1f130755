/// Marks and names that are missing: doors, windows and devices without a mark of their own, rooms without a number or
/// a name. Each gets a proposal that goes on as the others are written; a room is named after what stands in it.

import { inPolygon } from '../../base/plane';
import { runInSlices } from '../../base/slices';
import { readingDesign } from '../checks/design/design-input';
import { furnitureIds, furnitureOn } from '../checks/fit/furniture';
import type { ModelEntry } from '../core/state';
import { shortName } from '../core/names';
import { writerOf } from '../core/writer-of';
import { readDevices } from '../electrical/devices';
import { nextTurn } from '../ifc/api';
import type { CellEdit } from '../quantities/cells/cells';
import { ownMark } from '../write/elements';

export interface Tagged {
  guid: string;
  kind: 'door' | 'window' | 'device' | 'room';
  tag: string;
  label: string;
}

export interface Fix extends Pick<CellEdit, 'guid'> {
  kind: 'mark' | 'number' | 'name';
  label: string; // of the element
  before: string;
  proposed: string; // empty when nobody can tell
}

const FIRST: Readonly<Record<Tagged['kind'], string>> = { door: 'D1', window: 'W1', device: 'E1', room: '1' };

/// The mark after those that there are, in the form that most of them have: "D07" after "D06".
export function nextTag(taken: ReadonlySet<string>, first: string): string {
  const forms = new Map<string, { n: number; highest: number; digits: number }>();
  for (const tag of taken) {
    const [, before, digits] = /^(.*?)(\d{1,9})$/.exec(tag) ?? [];
    if (digits === undefined) continue;
    const form = forms.get(before) ?? { n: 0, highest: 0, digits: 1 };
    forms.set(before, { n: form.n + 1, highest: Math.max(form.highest, Number(digits)), digits: Math.max(form.digits, digits.startsWith('0') ? digits.length : 1) });
  }
  const [usual] = [...forms].sort(([, a], [, b]) => b.n - a.n);
  if (!usual) return first;
  const [before, { highest, digits }] = usual;
  return `${before}${String(highest + 1).padStart(digits, '0')}`;
}

/// Proposals for what has no mark, and for all but the first of those that share one.
export function proposeTags(items: readonly Tagged[]): Fix[] {
  const fixes: Fix[] = [];
  for (const kind of Object.keys(FIRST) as Tagged['kind'][]) {
    const own = items.filter((each) => each.kind === kind);
    const taken = new Set(own.map(({ tag }) => tag).filter(Boolean));
    const seen = new Set<string>();
    for (const { guid, tag, label } of own) {
      if (tag && !seen.has(tag)) {
        seen.add(tag);
        continue;
      }
      const proposed = nextTag(taken, FIRST[kind]);
      taken.add(proposed);
      fixes.push({ guid, kind: kind === 'room' ? 'number' : 'mark', label, before: tag, proposed });
    }
  }
  return fixes;
}

/// What a room is, by what stands in it; the first that fits.
const BY_CONTENT: readonly (readonly [kind: string, pattern: RegExp])[] = [
  ['bath', /\b(toilet|wc|bath|bathtub|shower)\b/i],
  ['kitchen', /\b(kitchen|worktop|cooker|range|hob|stove|refrigerator|fridge|dishwasher)\b/i],
  ['bedroom', /\bbed\b/i],
  ['living', /\b(sofa|couch)\b/i],
  ['dining', /\bdining\b/i],
  ['study', /\bdesk\b/i],
  ['utility', /\b(washer|washing machine|dryer|boiler)\b/i],
];
export const kindByContent = (names: readonly string[]): string => BY_CONTENT.find(([, pattern]) => names.some((name) => pattern.test(name.replaceAll('_', ' '))))?.[0] ?? '';

const NAMELESS = /^(room|space|raum|\d*)$/i;

/// `t` names the kinds of rooms.
export async function findFixes(entry: ModelEntry, t: (key: string) => string): Promise<Fix[]> {
  const w = writerOf(entry);
  const text = (id: number, name: string) => w.read.str(w.read.a(id, name)) ?? '';
  const storeys = new Map(entry.model.storeys.map(({ id, name }) => [id, name]));
  const placed = (id: number, name: string) => [name, storeys.get(w.storeyOfId(id) ?? -1) ?? ''].filter(Boolean).join(', ');
  const devices = readDevices(w);
  const openings = [...entry.model.classOf].flatMap(([id, cls]): Tagged[] => {
    const kind = /^IfcDoor/.test(cls) ? 'door' : /^IfcWindow/.test(cls) ? 'window' : null;
    return kind ? [{ guid: w.guidOf(id) ?? '', kind, tag: ownMark(text(id, 'Tag'), text(id, 'Name')), label: placed(id, shortName(text(id, 'Name')) || t(`lod.fix.${kind}`)) }] : [];
  });
  const spaces = [...entry.model.classOf].filter(([, cls]) => cls === 'IfcSpace').map(([id]) => ({ id, guid: w.guidOf(id) ?? '', number: text(id, 'Name'), name: text(id, 'LongName') }));
  const tags = proposeTags([
    ...openings,
    ...devices.map(({ id, guid, tag, name }): Tagged => ({ guid, kind: 'device', tag, label: placed(id, name || t('lod.fix.device')) })),
    ...spaces.map(({ id, guid, number, name }): Tagged => ({ guid, kind: 'room', tag: number, label: placed(id, name || t('lod.fix.room')) })),
  ]);

  const nameless = spaces.filter(({ name }) => NAMELESS.test(name.trim()));
  if (!nameless.length) return tags;
  const { rooms } = await runInSlices(readingDesign(entry, { room: '', floor: '', stair: '', ramp: '' }), nextTurn);
  const furniture = furnitureIds(entry);
  const names = nameless.map(({ id, guid, number, name }): Fix => {
    const room = rooms.find((each) => each.guid === guid);
    const pieces = room ? furnitureOn(entry, room.storey, furniture.get(room.storey) ?? []).filter(({ x, y }) => inPolygon(room.poly, [x, y])) : [];
    const kind = kindByContent(pieces.map(({ label }) => label));
    return { guid, kind: 'name', label: placed(id, `${t('lod.fix.room')} ${number}`.trim()), before: name, proposed: kind && t(`mw64.kind.${kind}`) };
  });
  return [...tags, ...names];
}
