/// The History palette: every step of the active model, with who made it when it was not the person. A click on
/// one takes the model to where it stood after that step.

import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import { t } from '../../shell/texts/i18n';
import { soon } from '../../shell/workspace/soon';
import type { EditorChange } from '../model/editor';
import type { HalvynContext } from '../core/state';
import { stepText } from './step-text';

const [stepIcon, robotIcon, partIcon, historyIcon, startIcon] = iconNames('point', 'robot', 'puzzle', 'history', 'flag');
const SHOWN = 200; // steps

export function createHistory(app: HalvynContext): HTMLElement {
  const list = h('ol', { class: 'history', 'aria-label': t('panel.history') });
  const empty = h('div', { class: 'empty' }, icon(historyIcon), h('p', null, t('history.none')));
  const element = h('div', null, list, empty);

  /// Undoes or repeats until so many steps stand.
  const goTo = async (length: number) => {
    const { editor } = app.ST;
    while (editor && editor === app.ST.editor && editor.changes.length !== length) {
      const before = editor.changes.length;
      await app.commands.execute(before > length ? 'edit.undo' : 'edit.redo');
      if (editor.changes.length === before) return; // refused, with the reason told
    }
  };
  const row = (symbol: string, text: string, length: number, now: number) =>
    h(
      'li',
      null,
      h('button', { type: 'button', class: length > now ? 'item dim' : 'item', 'aria-current': length === now ? 'step' : null, onclick: () => void goTo(length) }, icon(symbol, 'small'), h('span', { title: text }, text)),
    );
  const draw = () => {
    const { editor } = app.ST;
    const now = editor?.changes.length ?? 0;
    const steps = editor ? [...editor.changes, ...editor.undone.toReversed()] : [];
    empty.hidden = steps.length > 0;
    const symbolOf = ({ by }: EditorChange) => (by?.kind === 'assistant' ? robotIcon : by ? partIcon : stepIcon);
    const rows = steps.map((step, at) => () => row(symbolOf(step), stepText(step), at + 1, now)).slice(-SHOWN);
    const first = steps.length > 0 && steps.length <= SHOWN ? [row(startIcon, t('history.opened'), 0, now)] : [];
    list.replaceChildren(...rows.reverse().map((make) => make()), ...first);
  };
  const refresh = soon(draw);
  for (const event of ['edit', 'active'] as const) app.on(event, refresh);
  draw();
  return element;
}
