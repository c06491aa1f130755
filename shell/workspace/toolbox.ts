/// The toolbox: the application's tools in groups of small squares at the left edge. What a group has
/// beyond them opens from its More button.

import { words } from '../commands/words';
import { icon } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import { rove } from './roving';
import type { ToolButton, Tools } from './tools';
import type { ToolboxGroup } from './types';

export interface ToolboxView {
  element: HTMLElement;
  /// Draws the groups anew when they have changed, else only brings the buttons up to date.
  refresh(groups: ToolboxGroup[]): void;
}

export function createToolbox(tools: Tools): ToolboxView {
  const element = h('div', { class: 'toolbox', role: 'toolbar', 'aria-orientation': 'vertical', 'aria-label': t('ws.toolbox'), 'data-toolbar': 'toolbox' });
  const roving = rove(element);
  let buttons: ToolButton[] = [];
  let drawn = '';

  const drawGroup = ({ id, label, tools: ids, more = [] }: ToolboxGroup) => {
    const name = words(label);
    const members = ids.map((tool) => tools.button(tool, 'toolbox', 'icon-button'));
    buttons.push(...members);
    const rest =
      more.length > 0 &&
      h(
        'button',
        {
          type: 'button',
          class: 'icon-button',
          'aria-haspopup': 'menu',
          'aria-label': t('ws.toolbox.more', { name }),
          'data-tip': t('ws.toolbox.more', { name }),
          onclick: (event) => tools.menu(event.currentTarget as Element, name, more, 'toolbox'),
        },
        icon('dots', 'small'),
      );
    return h(
      'div',
      { class: 'toolbox-group', role: 'group', 'aria-label': name, 'data-group': id },
      h('span', { class: 'toolbox-name', 'aria-hidden': 'true' }, name),
      members.map((member) => member.element),
      rest,
    );
  };

  return {
    element,
    refresh(groups) {
      const now = JSON.stringify(groups);
      if (now === drawn) return buttons.forEach((button) => button.update());
      drawn = now;
      buttons = [];
      element.replaceChildren(...groups.filter((group) => group.tools.length || group.more?.length).map(drawGroup));
      roving.update();
    },
  };
}
