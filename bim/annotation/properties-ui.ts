/// What the properties panel says of drafting items that are picked; notes and dimensions say it themselves.

import { distance, type Polygon } from '../../base/plane';
import type { HalvynContext, Picked, SectionContent } from '../core/state';
import { rowsOf } from '../plan/tools/rows-ui';
import type { DrawKit } from '../plan/draw/kit';
import type { DrawnHere } from './drafting/here-ui';
import { changeDrafting, DRAFT_PSET, redrawDrafting, specOf, type DraftingChange, type DraftingItem } from './drafting/items';
import { PATTERN_KEYS } from './drafting/patterns';
import { annoSection } from './notes/anno-rows-ui';
import type { NotesHere } from './notes/context-ui';

/**
 * Picked keys are turned into drafting items and annotations, and a section is returned only if
 * one kind of content accounts for all of them. Keys that are neither drop out of the lists, so
 * comparing lengths with the keys exposes a mixed pick, which gives null, as does a pick from
 * another entry. Annotations go on to their own section; items must share one kind, whose rows
 * then edit them together. Most rows send only the changed property, but a radius redraws the item
 * from its whole spec.
 */
export function drawnSection(app: HalvynContext, kit: DrawKit, here: DrawnHere, notes: NotesHere, { entry, keys }: Picked): SectionContent | null {
  const { t } = app;
  if (entry !== app.cur()) return null;
  const items = keys.flatMap((key) => here.item(key) ?? []);
  const annos = keys.flatMap((key) => here.anno(key) ?? []);
  if (annos.length && annos.length === keys.length) return annoSection(kit, notes, annos);
  const [first] = items;
  if (!first || items.length !== keys.length || items.some(({ kind }) => kind !== first.kind)) return null;
  const rows = rowsOf<DraftingItem, DraftingChange>(kit, items, t(`model.dr.${first.kind}`), ({ guid }, changes) => changeDrafting([guid], changes));
  const sized = rowsOf<DraftingItem, number>(kit, items, t(`model.dr.${first.kind}`), (item, radius) => redrawDrafting(item.guid, { ...specOf(item), radius } as ReturnType<typeof specOf>));
  // These are functions so that only the rows of the picked kind are built; the others would read
  // properties that the items lack.
  const byKind = {
    // A closed line does not repeat its first point, so it is added for the last side: a square of
    // 1000 mm gives 4000, not 3000.
    lines: () => [rows.length('struct.length', ({ pts, closed }) => lengthOf(closed ? [...pts, pts[0]] : pts))],
    circle: () => [sized.length('model.dr.radius', ({ radius }) => radius, (radius) => radius, 0.1)],
    arc: () => [sized.length('model.dr.radius', ({ radius }) => radius, (radius) => radius, 0.1)],
    hatch: () => [
      rows.choice('model.dr.pattern', ({ pattern }) => pattern, PATTERN_KEYS.map((key) => [key, t(`model.dr.pattern.${key}`)]), (pattern) => ({ pattern })),
      rows.number('model.dr.scale', ({ scale }) => scale, (scale) => ({ scale }), [0.001, 1000]),
    ],
    mask: () => [rows.flag('model.dr.edge', ({ edge }) => edge, (edge) => ({ edge }))],
    piece: () => [
      rows.number('model.dp.angle', ({ angle }) => angle, (angle) => ({ angle }), [-360, 360], '°'),
      rows.flag('model.dp.mirror', ({ mirror }) => mirror, (mirror) => ({ mirror })),
    ],
  };
  return { id: DRAFT_PSET, title: t(`model.dr.${first.kind}`), rows: byKind[first.kind]() };
}

/**
 * Dropping the first point shifts the index by one, so `pts[i]` is the point before `p`. A single
 * point gives 0.
 */
const lengthOf = (pts: Polygon) => pts.slice(1).reduce((sum, p, i) => sum + distance(pts[i], p), 0);
