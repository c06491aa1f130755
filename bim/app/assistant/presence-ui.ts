/// The sign that an assistant is connected. It stands in the status bar while there is one, and on the start screen
/// while nothing is open; it leads to what assistants may do and have done.

import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import type { AssistantControl } from '../../core/assistant/control';

const [robot] = iconNames('robot');

export function mountPresence(control: AssistantControl, open: () => void): HTMLElement {
  const text = h('span');
  const sign = h('button', { type: 'button', class: 'button small quiet assistant-here', hidden: true, onclick: open }, icon(robot, 'small'), text);
  const draw = () => {
    const names = [...new Set(control.connected.map((name) => name || t('assistant.unnamed')))];
    sign.hidden = !names.length;
    text.textContent = names.join(', ');
    const label = t('assistant.here', { names: names.join(', ') });
    sign.setAttribute('aria-label', label);
    sign.dataset.tip = label;
  };
  control.on('change', draw);
  document.querySelector('.start .bar')?.prepend(sign);
  draw();
  return sign;
}
