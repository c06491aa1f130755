/// The display unit at the end of the status bar: what lengths are read and typed in.

import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { unitMark } from '../../shell/units/display';
import { onUnitsChange } from '../../shell/units/preferences';
import { fillUnitSelect, UNITS } from '../core/units';
import { displayUnit, setDisplayUnit } from '../core/lengths';

export function createUnitChoice(): HTMLSelectElement {
  const label = t('new.units');
  const select = h(
    'select',
    { class: 'quiet-select', 'aria-label': label, 'data-tip': label },
    UNITS.map((unit) => h('option', { value: unit }, unit === 'ftin' ? 'ft-in' : unitMark(unit))),
  );
  const fill = () => {
    // While the select has the focus it is left alone, so a units change from elsewhere can't move
    // the choice under the person's hand.
    if (document.activeElement !== select) fillUnitSelect(select, displayUnit());
  };
  select.onchange = () => setDisplayUnit(select.value as (typeof UNITS)[number]);
  onUnitsChange(fill);
  // The listener runs only on later changes, so the unit in force now has to be filled in here.
  fill();
  return select;
}
