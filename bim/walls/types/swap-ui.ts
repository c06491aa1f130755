/// Giving the picked walls another type, from a list that can be searched, and what that did to the model: walls,
/// doors and rooms that changed with them.

import { h } from '../../../shell/look/h';
import type { HalvynContext, Picked, SectionContent } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { lenMark } from '../../core/units';
import { planSwap, reportText, swapChoices, swapLabel, swapWallType, type SwapReport } from '../type-swap';
import { wallTypes } from '../wall-types';
import './swap.css';

/**
 * Builds the section for the current pick: a search field, the matching types as buttons, and the
 * report of the last swap. Pressing a button plans the swap, commits it and refreshes the
 * properties. The search text and the report live outside the returned function, so they outlast
 * that rebuild.
 */
const MOST = 12; // types shown at a time

export function swapSection(app: HalvynContext, kit: () => DrawKit): (picked: Picked) => SectionContent | null {
  const { t } = app;
  let query = '';
  let told: { report: SwapReport; walls: string } | null = null;

  return ({ entry, ids, keys }) => {
    if (entry !== app.cur() || !ids.length) return null;
    const { S, units, writer, commit, status } = kit();
    const wanted = new Set(ids);
    const walls = (S.data?.walls ?? []).filter(({ id }) => wanted.has(id));
    // One picked thing that is not a wall is enough to leave the section out.
    if (!walls.length || walls.length < ids.length) return null;
    const guids = walls.map(({ guid }) => guid);
    const types = wallTypes(writer());
    const list = h('div', { class: 'type-swap-list', role: 'list' });

    const swap = (typeKey: string) => {
      // Planned first, so that choosing the type they already have commits nothing.
      if (!planSwap(walls, guids, typeKey).change.length) return status(t('typeswap.already'));
      const result = commit(swapWallType(guids, typeKey), {
        label: t('typeswap.title'),
        verb: t('model.verb.changed'),
        select: keys,
        onError: (_, why) => status(t('typeswap.refused', { why }), true),
      });
      if (!result) return;
      // The walls are stored with the report, so it shows only while exactly these are picked.
      // Their order comes from the model data, not from the picking.
      told = { report: result.swap, walls: guids.join() };
      // This fill holds the values for the text and hides the function of that name.
      const { key, fill } = result.swap.summary;
      status(t(key, fill));
      app.properties.refresh();
    };
    const fill = () => {
      // Types beyond the first 12 are reached by searching. A button counts as pressed only when
      // all the walls have its type: 2 of 3 is not enough.
      const rows = swapChoices(types, walls, { query });
      list.replaceChildren(
        ...rows.slice(0, MOST).map((row) =>
          h('div', { role: 'listitem' },
            h('button', { type: 'button', class: 'button quiet small', ariaPressed: String(row.current === walls.length), onclick: () => swap(row.key) },
              h('span', null, swapLabel(row)), h('i', null, lenMark(row.t, units)))),
        ),
        ...(rows.length ? [] : [h('p', null, t('typeswap.none'))]),
      );
    };
    const search = h('input', { class: 'input', type: 'search', value: query, placeholder: t('typeswap.search'), ariaLabel: t('typeswap.search'), autocomplete: 'off' });
    search.addEventListener('input', () => {
      query = search.value;
      fill();
    });
    fill();
    // Must come after told was set, which is why swap refreshes last.
    const lines = told?.walls === guids.join() ? reportText(told.report, { units }) : [];
    const report = lines.length ? h('ul', { class: 'type-swap-report' }, lines.map(({ text }) => h('li', null, text))) : null;
    return { id: 'type-swap', title: t('typeswap.title'), folded: true, element: h('div', { class: 'type-swap' }, search, list, report) };
  };
}
