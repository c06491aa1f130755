/// The panel of named lengths and numbers. Wherever a value is typed, "=wall" takes the one of that name.

import { say } from '../../shell/dialogs/message';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { calculate, CALC_ERRORS, type CalcCode } from '../units/lencalc';
import { calcMessage } from '../units/typed-value';
import { formatLength } from '../units/units';
import { addVariable, type Edited, lookupOf, nameKey, parseCsv, removeVariable, renameVariable, setText } from '../units/variables';
import { askName, dots, more, rename, renew } from './fields-ui';
import type { Panel, PanelHost } from './panels-ui';

const [variableIcon] = iconNames('variable');

/**
 * Tells errors of the calculation from those of the list of variables, and narrows the type so
 * that `calcMessage` accepts the code.
 */
const isCalc = (code: string): code is CalcCode => code === 'name' || CALC_ERRORS.includes(code as (typeof CALC_ERRORS)[number]);

/// `table` gives the text of a table that the person picks.
export function createVariables(host: PanelHost, table: () => Promise<string | null>): Panel {
  const list = h('ul', { class: 'wexlan-list', 'aria-label': t('wexlan.panel.variables') });
  const empty = h('div', { class: 'empty' }, icon(variableIcon), h('p', null, t('wexlan.variables.empty')));
  const names = () => host.model.variables.map(({ name }) => name);
  // Errors of calculation get their message with the known names at hand. The code 'long' is left
  // out and is worded here, like the other errors of the list.
  const why = ({ code, text }: Extract<Edited, { ok: false }>) => (isCalc(code) && code !== 'long' ? calcMessage({ code, text, pos: 0 }, { names: names() }) : t(`m3d.vars.err.${code}`, { text }));
  /// Makes an edit a step, or says what is wrong with it.
  const take = (edited: Edited): boolean => {
    // The edit has already made the new list, so the step only puts it in place of the old one; a
    // refused edit leaves the model as it was.
    if (edited.ok) host.change(t('wexlan.undo.variable'), (_, model) => (model.variables = edited.vars));
    else say(why(edited), 'bad');
    return edited.ok;
  };
  const add = async () => {
    const typed = await askName(t('wexlan.variables.add'), t('wexlan.variables.form'), '', 250);
    if (!typed) return;
    // Splits at the first "=" or ":", so "wall=3 m" gives "wall" and "3 m". Without either sign
    // the text is empty. The pattern matches any string, hence the `!`.
    const [, name, text] = /^([^=:]*)[=:]?(.*)$/s.exec(typed)!;
    take(addVariable(host.model.variables, name, text, host.units));
  };
  const read = async () => {
    const text = await table();
    if (text === null) return;
    const before = host.model.variables;
    let vars = before;
    // a row may need one that stands below it
    let left = parseCsv(text);
    const refused: string[] = [];
    // Goes over the refused rows again until a pass takes none. If the first of two rows needs the
    // second, pass one leaves 1 of 2 and pass two leaves 0. Two rows that need each other stay at
    // 2, and the loop ends.
    for (let tried = -1; left.length && left.length !== tried; ) {
      tried = left.length;
      left = left.filter((row) => {
        // A name that is already there, from the model or from an earlier row, gets the new text
        // instead of a second entry.
        const known = vars.some(({ name }) => nameKey(name) === nameKey(row.name));
        const edited = known ? setText(vars, row.name, row.text, host.units) : addVariable(vars, row.name, row.text, host.units);
        if (edited.ok) vars = edited.vars;
        return !edited.ok;
      });
    }
    refused.push(...left.map(({ name }) => name));
    // The whole table becomes one undo step. An unchanged list is still the same array, so nothing
    // is recorded.
    if (vars !== before) take({ ok: true, vars });
    // Names at most five of the refused rows, but counts them all.
    if (refused.length) say(t('wexlan.variables.refused', { names: refused.slice(0, 5).join(', '), n: refused.length }), 'bad');
    else say(vars === before ? t('wexlan.variables.none') : t('wexlan.variables.read'), vars === before ? 'bad' : 'done');
  };
  const element = h('div', null, list, empty, more(t('wexlan.variables.add'), () => void add()), more(t('wexlan.variables.table'), () => void read()));

  const refresh = () => {
    const { variables } = host.model;
    const look = lookupOf(variables, host.units);
    renew(
      list,
      variables.map(({ name, text }) => {
        const input = h('input', { class: 'input', type: 'text', value: text, autocomplete: 'off', spellcheck: false, 'aria-label': name });
        input.onchange = () => {
          // Reads the list when the edit happens, not when the row was drawn; a refused text gives
          // way to the old one.
          if (!take(setText(host.model.variables, name, input.value, host.units))) input.value = text;
        };
        // Leaving the field makes the browser fire `change`, so Enter takes the text by the same
        // way as a click elsewhere.
        input.onkeydown = (event) => void (event.key === 'Enter' && input.blur());
        const result = calculate(text, host.units, look);
        // A dash for what can't be calculated, a length in the host's units, or a plain number.
        // Ten digits hide the noise of floating point: 0.30000000000000004 shows as 0.3.
        const value = !result.ok ? '–' : result.num === undefined ? formatLength(result.v, host.units) : String(Number(result.num.toPrecision(10)));
        const others = dots(name, () => [
          rename(name, (next) => take(renameVariable(host.model.variables, name, next))),
          { label: t('wexlan.delete'), action: () => void take(removeVariable(host.model.variables, name)) },
        ]);
        // The result is left out where it would only repeat the text typed.
        return h('li', { class: 'item wexlan-variable' }, h('span', { title: name }, name), input, h('em', null, value === text ? '' : value), others);
      }),
    );
    empty.hidden = variables.length > 0;
  };
  return { element, refresh };
}
