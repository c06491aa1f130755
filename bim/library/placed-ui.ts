/// Placed items in the properties panel and among the schedules.

import { h } from '../../shell/look/h';
import { icon, iconNames } from '../../shell/icons/icon';
import type { HalvynContext, Picked, SectionContent } from '../core/state';
import { rowsOf } from '../plan/tools/rows-ui';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { fmtLen, lenMark } from '../core/units';
import { PSETS, type Placement } from '../write/placer';
import { changePlaced, type PlacedChange } from './placed';

/**
 * Shows placed items in two ways: as editable rows for a selection, and as a schedule of
 * everything placed. Both read the placements anew from the writer at each call and keep nothing
 * between calls. Edits leave through changePlaced, by guid.
 */
const [swapIcon] = iconNames('replace');

export function placedSection(app: HalvynContext, kit: () => DrawKit, swap: (guid: string, name: string) => void): (picked: Picked) => SectionContent | null {
  const { t } = app;
  return ({ entry, ids }) => {
    if (entry !== app.cur() || entry.link) return null;
    const w = kit().writer();
    // Tests the first id alone, before the full list of placements is read; the count below deals
    // with the rest.
    if (!w.psetsOf(ids[0])[PSETS.placement]) return null;
    const chosen = new Set(ids);
    const all = w.placements();
    const own = all.filter(({ id }) => chosen.has(id));
    // One selected thing that is no placed item hides the whole section, so an edit can't reach
    // just part of a selection.
    if (own.length !== ids.length) return null;
    const rows = rowsOf<Placement, PlacedChange>(kit(), own, own[0].name, ({ guid }, change) => changePlaced(guid, change));
    const number = rows.text('library.no', ({ itemNumber }) => itemNumber, (itemNumber) => ({ itemNumber: itemNumber.trim() }));
    // A number may be shared by items of one name only. If an unselected sofa has 12, typing 12
    // for a chair is refused, but another chair with 12 is no obstacle.
    const name = (text: string) => {
      const taken = all.find((each) => !chosen.has(each.id) && each.itemNumber === text.trim() && each.name !== own[0].name);
      if (taken) return app.status(t('library.err.number', { no: taken.name }), true);
      return number.edit!(text);
    };
    const quantity = rows.text('library.quantity', (one) => String(one.quantity), (text) => ({ quantity: Number(text) }));
    // Lets through whole numbers from 1 to 9999999 without leading zeros, so 0, 2.5 and 007 never
    // reach Number.
    const count = (text: string) => (/^[1-9]\d{0,6}$/.test(text.trim()) ? quantity.edit!(text.trim()) : app.status(t('library.err.quantity'), true));
    const button = h('button', { type: 'button', class: 'button small', 'data-tip': t('library.swap.tip'), onclick: () => swap(own[0].guid, own[0].name) }, icon(swapIcon, 'small'), t('library.swap'));
    return {
      id: PSETS.placement,
      title: t('library.item'),
      rows: [{ ...number, edit: name }, { ...quantity, edit: count }, rows.text('library.notes', ({ notes }) => notes, (notes) => ({ notes }))],
      ...(own.length === 1 ? { element: h('div', { class: 'library-swap-row' }, button) } : {}),
    };
  };
}

/// The placed items, those of one number in one row.
export const placedSchedule = (kit: () => DrawKit): DrawExtension => ({
  tools: [],
  schedules() {
    const { t, writer, units, S } = kit();
    const w = writer();
    const levels = new Map((S.data?.levels ?? w.info().storeys).map(({ id, name }) => [id, name]));
    const groups = new Map<string, Placement[]>();
    for (const one of w.placements()) {
      // Both values go into the key as JSON, so that different pairs can't run together into one
      // string.
      const key = JSON.stringify([one.itemNumber, one.name]);
      groups.set(key, [...(groups.get(key) ?? []), one]);
    }
    if (!groups.size) return {};
    // Compares digits as numbers, which puts 2 before 10.
    const found = [...groups.values()].sort(([a], [b]) => a.itemNumber.localeCompare(b.itemNumber, undefined, { numeric: true }));
    const counts = found.map((all) => all.reduce((sum, { quantity }) => sum + quantity, 0));
    const size = ({ equipment }: Placement) => {
      const [x, y, z] = [equipment.Width, equipment.Depth, equipment.Height].map((value) => Number(value) * w.unitMm);
      // A missing dimension becomes NaN, fails the comparison and leaves the cell blank.
      return x > 0 && y > 0 && z > 0 ? `${fmtLen(x, units)} × ${fmtLen(y, units)} × ${lenMark(z, units)}` : '';
    };
    // The rows, nums and ids all follow the order of found, so an index means the same group in
    // each.
    return {
      equipment: {
        title: t('library.sched'),
        head: [t('library.no'), t('plan.sched.name'), t('library.sched.size'), t('library.sched.maker'), t('plan.sched.level'), t('plan.sched.count'), t('library.notes')],
        rows: found.map((all, i) => {
          const [{ itemNumber, name, equipment }] = all;
          const maker = [equipment.Maker, equipment.Model].filter(Boolean).join(' ');
          return [itemNumber, name, size(all[0]), maker, [...new Set(all.map(({ storey }) => levels.get(storey ?? 0) ?? ''))].join(', '), String(counts[i]), [...new Set(all.map(({ notes }) => notes).filter(Boolean))].join('; ')];
        }),
        nums: counts.map((count) => ({ count })),
        ids: found.map((all) => all.map(({ id }) => id)),
        total: [t('plan.sched.total', { n: found.length }), '', '', '', '', String(counts.reduce((sum, n) => sum + n, 0)), ''],
      },
    };
  },
});
