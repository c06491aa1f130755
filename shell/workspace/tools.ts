/// Buttons for tools, wherever they stand. The adapter says what a tool is called, how it looks and
/// whether it can run; a greyed one keeps its place and says why. Buttons are made once and kept in step.

import { say } from '../dialogs/message';
import { menu, type Anchor, type MenuItem } from '../dialogs/menu';
import { icon } from '../icons/icon';
import { h } from '../look/h';
import { t } from '../texts/i18n';
import type { Block, Dispatch, WorkspaceAdapter, WorkspaceState } from './types';

export interface ToolButton {
  id: string;
  element: HTMLButtonElement;
  update(): void;
}

export interface Tools {
  button(id: string, block: Block, look: 'tool big' | 'tool' | 'icon-button' | 'toggle'): ToolButton;
  menu(anchor: Anchor, caption: string, ids: string[], block: Block): void;
  run(id: string, block: Block): Promise<void>;
  /// Shows a tool pressed, whatever the adapter says, until it is told otherwise.
  setPressed(id: string, on: boolean): void;
}

export interface ToolsOptions {
  adapter: WorkspaceAdapter;
  dispatch: Dispatch;
  state(): WorkspaceState;
  keys(id: string): string; // as the keyboard names them
  after(): void; // when an action has ended
  release(): void; // gives the focus to the stage
}

export function createTools({ adapter, dispatch, state, keys, after, release }: ToolsOptions): Tools {
  const pressed = new Map<string, boolean>();
  const isPressed = (id: string, own?: boolean) => pressed.get(id) ?? own ?? (state().tool === id ? true : undefined);

  const run = async (id: string, block: Block) => {
    const { enabled, reason } = adapter.can(id, block);
    if (!enabled) return say(reason);
    try {
      await dispatch(id, block);
    } catch (error) {
      say(error instanceof Error ? error.message : String(error), 'bad');
      console.error(`"${id}" failed.`, error);
    }
    after();
  };

  return {
    run,
    setPressed(id, on) {
      pressed.set(id, on);
      after();
    },
    button(id, block, look) {
      const press = (event: MouseEvent) => {
        // after a click the next keys are meant for the drawing; who chose by key stays in the bar, unless a tool runs now
        const before = adapter.state().tool;
        if (event.detail) release();
        void run(id, block).then(() => {
          const { tool } = adapter.state();
          if (!event.detail && tool !== before && tool && tool !== 'select') release();
        });
      };
      const element = h('button', { type: 'button', class: look, 'data-tool': id, onclick: press });
      let drawn = '';
      const update = () => {
        const { label, icon: name, tip = '', pressed: own, changed } = adapter.tool(id, block);
        const { enabled, reason } = adapter.can(id, block);
        const on = isPressed(id, own);
        const shortcut = keys(id);
        const now = [label, name, tip, enabled, reason, on, shortcut, changed].join('\n');
        if (now === drawn) return;
        drawn = now;
        const named = look === 'icon-button' ? null : h('span', null, label);
        element.replaceChildren(icon(name, look === 'tool big' ? 'large' : 'small'), ...(named ? [named] : []));
        set(element, 'aria-label', named ? null : label);
        set(element, 'aria-disabled', enabled ? null : 'true');
        set(element, 'aria-pressed', on === undefined ? null : String(on));
        set(element, 'data-changed', changed ? String(changed) : null);
        const words = enabled ? tip || (named && !shortcut ? '' : label) : reason;
        set(element, 'data-tip', words || null);
        set(element, 'data-tip-keys', (enabled && shortcut) || null);
      };
      update();
      return { id, element, update };
    },
    menu(anchor, caption, ids, block) {
      const items = ids.map((id): MenuItem => {
        const { label, icon: name, pressed: own } = adapter.tool(id, block);
        const { enabled, reason } = adapter.can(id, block);
        return { label, icon: name, keys: keys(id), why: enabled ? undefined : reason || t('ws.why.off'), checked: own, action: () => run(id, block) };
      });
      menu(anchor, caption, items);
    },
  };
}

function set(element: Element, name: string, value: string | null): void {
  if (value === null) element.removeAttribute(name);
  else if (element.getAttribute(name) !== value) element.setAttribute(name, value);
}
