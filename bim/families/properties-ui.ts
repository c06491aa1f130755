/// What the properties panel says of elements of a family: their size, the values of it, and those that are their own.

import { inputParams, isWordKind, paramLabel, sizeParams, type Param, type Value } from '../../engines/family';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import { changeAll, rowsFor } from '../plan/tools/rows-ui';
import { readOpenings } from '../walls/openings/opening-records';
import { readInstance } from './family-elements';
import { resizeFamilyElements, setFamilyInstance, setFamilySize } from './family-ops';
import { sizeOfType, sizesOf } from './family-store';
import { rehostPicked } from './placing-ui';

const [editIcon] = iconNames('pencil');

/**
 * One picked element as the rows see it: the values that apply to it, and the guids by which the
 * operations find it.
 */
interface Own {
  id: number;
  guid: string;
  values: Record<string, Value>;
  size: string; // GlobalId of its type
}

/**
 * Returns the function that makes the section for a selection. It gives null unless the selection
 * lies in the current, unlinked model and all of it belongs to one family.
 */
export function familySection(app: HalvynContext, kit: () => DrawKit, edit: (key: string, size?: string) => void): (picked: Picked) => SectionContent | null {
  const { t } = app;
  return ({ entry, ids }) => {
    if (entry !== app.cur() || entry.link) return null;
    const w = kit().writer();
    const found = ids.map((id) => {
      const type = w.typeOf(id);
      return { id, of: type === null ? null : sizeOfType(w, type) };
    });
    const family = found[0]?.of?.family.fam;
    // Sizes may differ within a selection, families may not, because the rows are built from the
    // parameters of a single one. An empty selection ends here too, as `found[0]` is undefined.
    if (!family || found.some(({ of }) => of?.family.key !== family.key)) return null;
    // what a door or window has of its own stands with its opening
    const openings = family.host === 'wall' ? new Map(readOpenings(w).map((opening) => [opening.id, opening.instance as Record<string, Value>])) : null;
    // The element's own values are spread last and so win over those of its size. The `of!` holds
    // because of the check above.
    const own = found.map(({ id, of }): Own => ({ id, guid: w.guidOf(id) ?? '', size: of!.size.guid, values: { ...of!.size.values, ...(openings ? openings.get(id) : readInstance(w, id, family)) } }));
    const guids = own.map(({ guid }) => guid);
    // An instance parameter is written to the elements themselves, any other goes through a
    // resize. Both get the guids of the whole selection, so one edit changes all of it.
    const rows = rowsFor<Own, { param: Param; value: Value }>(kit(), own, ({ param, value }) => {
      const values = { [param.key]: value };
      changeAll(kit(), own, family.name, param.instance ? setFamilyInstance(guids, values) : resizeFamilyElements(guids, values));
    });
    const rowOf = (param: Param): PropertyRow => {
      const { key, kind } = param;
      // A value that neither the size nor the element has falls back to the default of the
      // parameter.
      const value = (one: Own) => one.values[key] ?? param.value;
      const label = paramLabel(param);
      // The row builders want a label key, so they all get the same one; the real label of the
      // parameter replaces it in the return below. Yes and no are kept as 1 and 0, hence the
      // `Number(on)`.
      const row =
        kind === 'length' ? rows.length('fam.size', (one) => Number(value(one)), (mm) => ({ param, value: mm }), 0)
        : kind === 'yesno' ? rows.flag('fam.size', (one) => !!value(one), (on) => ({ param, value: Number(on) }))
        : isWordKind(kind) ? rows.text('fam.size', (one) => String(value(one)), (text) => ({ param, value: text }))
        : rows.number('fam.size', (one) => Number(value(one)), (number) => ({ param, value: number }), [-1e7, 1e7], kind === 'angle' ? '°' : '');
      return { ...row, label };
    };
    // The choices cover all sizes of the family, not just those in the selection. With two
    // different sizes picked the row has an empty value and is marked as mixed, and choosing one
    // gives it to all.
    const sizes = sizesOf(w, family.key);
    const mixed = new Set(own.map(({ size }) => size)).size > 1;
    const size: PropertyRow = {
      label: t('fam.size'),
      ...(mixed ? { value: '', mixed } : { value: own[0].size }),
      choices: sizes.map(({ guid, name }) => ({ value: guid, label: name })),
      edit: (guid) => changeAll(kit(), own, family.name, setFamilySize(guids, guid)),
    };
    // the opening's own rows change the width and the height of a door or window
    const shown = inputParams(family).filter(({ key }) => family.host !== 'wall' || (key !== 'Width' && key !== 'Height'));
    // With mixed sizes the editor opens on the size of the first element.
    const button = h('button', { type: 'button', class: 'button small', onclick: () => edit(family.key, own[0].size) }, icon(editIcon, 'small'), t('fam.edit.go'));
    return {
      id: 'family',
      title: family.name,
      rows: [...(sizeParams(family).length ? [size] : []), ...shown.map(rowOf)],
      element: h('div', { class: 'library-swap-row line' }, button, family.host !== 'wall' && h('button', { type: 'button', class: 'button small', 'data-tip': t('fam.rehost.tip'), onclick: () => rehostPicked(app, kit, guids) }, t('fam.rehost'))),
    };
  };
}
