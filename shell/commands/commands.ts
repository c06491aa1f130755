/// The one command registry of an application. Ribbon, toolbox, menus, keys and assistants run a command
/// by its id; whether it can run now, and why not, is answered here for all of them. A command is a
/// function, or a control of the page that it presses. The person can give it other keys.

import type { Dispose } from '../../base/dispose';
import type { Command, CommandRegistry } from '../context';
import { dialogIsOpen } from '../dialogs/dialog';
import { say } from '../dialogs/message';
import { t } from '../texts/i18n';
import { cleanKeys, keysOf, type KeyPress } from './keys';

export interface Commands extends CommandRegistry {
  /// The command that a key event asks for, if any.
  shortcutCommand(event: KeyEvent, state?: { tool?: string }): string | undefined;
  isTextEntry: typeof isTextEntry;
  /// The keys in force: the person's own, else those the command came with.
  keys(id: string): string[];
  /// Gives a command other keys; null brings its own back. Keys that another command had leave it:
  /// the ids of those commands come back.
  setKeys(id: string, keys: string[] | null): string[];
  hasOwnKeys(id: string): boolean;
  /// Called after commands came or went and after keys changed.
  onChange(listener: () => void): Dispose;
}

export interface KeyEvent extends KeyPress {
  target?: unknown;
  defaultPrevented?: boolean;
  isComposing?: boolean;
  getModifierState?(key: string): boolean;
}

/// A command in the form in which an application hands its own controls to the input service.
export interface InputCommand {
  id: string;
  group?: string;
  icon?: string;
  sel: string; // the control that it presses
  label: string; // text key
  defKeys?: string | string[];
  why?: () => string;
}

/// `app` names the application whose keys are kept.
export function createCommands(app = ''): Commands {
  const commands = new Map<string, Command>();
  const listeners = new Set<() => void>();
  followFields();
  const kept = `wj-keys:${app}`;
  const own = readKeys(kept);
  let byKeys: Map<string, string[]> | null = null;

  const changed = () => {
    byKeys = null;
    for (const listener of [...listeners]) listener();
  };
  const keys = (id: string) => own.get(id) ?? [commands.get(id)?.keys ?? []].flat().map(cleanKeys).filter(Boolean);
  const idsOf = (pressed: string) => {
    if (!byKeys) {
      byKeys = new Map();
      for (const id of commands.keys()) for (const each of keys(id)) byKeys.set(each, [...(byKeys.get(each) ?? []), id]);
    }
    return byKeys.get(pressed) ?? [];
  };
  const describe = (id: string) => availability(commands.get(id));

  const self: Commands = {
    add(command) {
      if (commands.has(command.id)) throw new Error(`There is already a command "${command.id}".`);
      if (!command.run === !command.sel) throw new Error(`The command "${command.id}" needs either run or sel.`);
      commands.set(command.id, command);
      changed();
      return () => {
        if (commands.get(command.id) === command && commands.delete(command.id)) changed();
      };
    },
    ids: () => [...commands.keys()],
    get: (id) => commands.get(id),
    describe,
    async execute(id, from) {
      const command = commands.get(id);
      if (!command) throw new Error(`There is no command "${id}".`);
      const { enabled, reason } = describe(id);
      if (!enabled) say(reason);
      else if (command.run) await command.run(from);
      else engineTarget(command)?.click();
    },

    keys,
    setKeys(id, given) {
      const wanted = given?.map(cleanKeys).filter(Boolean);
      const losing = commands.size && wanted ? [...new Set(wanted.flatMap(idsOf))].filter((other) => other !== id) : [];
      for (const other of losing) own.set(other, keys(other).filter((each) => !wanted?.includes(each)));
      if (wanted) own.set(id, wanted);
      else own.delete(id);
      writeKeys(kept, own);
      changed();
      return losing;
    },
    hasOwnKeys: (id) => own.has(id),
    onChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    isTextEntry,
    shortcutCommand(event, state) {
      if (event.defaultPrevented || event.isComposing || event.getModifierState?.('AltGraph')) return undefined;
      const pressed = keysOf(event);
      const ids = pressed ? idsOf(pressed) : [];
      if (!ids.length || belongsToControl(pressed, event.target)) return undefined;
      if (state?.tool && state.tool !== 'select' && TOOL_KEYS.has(pressed)) return undefined;
      if (typeof document !== 'undefined' && dialogIsOpen()) return undefined;
      // several commands may share keys as long as only one of them can run
      return ids.find((id) => describe(id).enabled) ?? ids[0];
    },
  };

  globalThis.wjInput = {
    add: (list) => {
      const added = list.map(({ id, icon, sel, label, defKeys, why }) => self.add({ id, icon, sel, label, keys: defKeys, why }));
      return () => added.forEach((remove) => remove());
    },
    why: (id) => describe(id).reason,
  };
  return self;
}

declare global {
  /// The shell's input service, for applications that bring their commands as controls of the page.
  var wjInput: { add(commands: InputCommand[]): Dispose; why(id: string): string } | undefined;
}

// ------------------------------------------------------------------------------------------------

/// While a tool runs, these end a step of it.
const TOOL_KEYS = new Set(['Enter', 'Backspace', 'Esc']);

/// Editing keys that a text field needs for itself, of those with Ctrl.
const TEXT_KEYS = /^Ctrl\+(Shift\+)?([ABCIUVXYZ]|Left|Right|Up|Down|Home|End|Backspace|Delete|Enter)$/;

/// Whether typing into this element writes text.
export function isTextEntry(target: unknown): boolean {
  const element = target as Partial<HTMLInputElement> | null | undefined;
  const tag = element?.tagName?.toLowerCase();
  if (tag === 'input') return !/^(button|checkbox|color|file|image|radio|range|reset|submit)$/.test(element?.type ?? '');
  return tag === 'textarea' || tag === 'select' || element?.isContentEditable === true;
}

/// Undo and redo of the browser are one list for the whole page, so a field keeps them only while something
/// stands in it that nobody has taken yet.
const STEP_KEYS = /^Ctrl\+(Y|(Shift\+)?Z)$/;
const taken = new WeakMap<object, string>(); // what stood in a field when it got the focus or was last committed
const typedIn = new WeakSet<object>(); // fields that the person has typed in since

const textOf = (field: Partial<HTMLInputElement>): string => field.value ?? field.textContent ?? '';
const edited = (field: object): boolean => !taken.has(field) || (typedIn.has(field) && taken.get(field) !== textOf(field));

function followFields(): void {
  if (typeof document === 'undefined') return;
  const settle = ({ target }: Event) => {
    if (!target || !isTextEntry(target)) return;
    taken.set(target, textOf(target as HTMLInputElement));
    typedIn.delete(target);
  };
  for (const event of ['focusin', 'change']) document.addEventListener(event, settle, true);
  document.addEventListener('input', ({ target }) => void (target && typedIn.add(target)), true);
  // commands rest while a dialog is open, and the browser would undo in some field behind it
  document.addEventListener('keydown', (event) => {
    const { target } = event;
    if (target && dialogIsOpen() && STEP_KEYS.test(keysOf(event)) && isTextEntry(target) && !edited(target)) event.preventDefault();
  });
}

function belongsToControl(pressed: string, target: unknown): boolean {
  if (isTextEntry(target) && STEP_KEYS.test(pressed)) return edited(target as object);
  if (isTextEntry(target)) return !/^(Ctrl\+|(Shift\+)?F\d)/.test(pressed) || TEXT_KEYS.test(pressed);
  if (pressed !== 'Enter' && pressed !== 'Space') return false;
  return (target as Partial<Element> | null | undefined)?.matches?.('a, button, input, summary, [role="button"], [role="tab"]') ?? false;
}

/// Whether a command can run now, and in words why not.
export function availability(command: Command | undefined): { enabled: boolean; reason: string } {
  const reason = command ? reasonOf(command) : t('ws.why.notbuilt');
  return { enabled: !reason, reason };
}

/// The control of the page that a command presses, where it is one.
function engineTarget({ sel }: Command): HTMLElement | null {
  return sel && typeof document !== 'undefined' ? document.querySelector<HTMLElement>(sel) : null;
}

/// One feature's broken answer must not take the ribbon down, so it only switches that command off.
function reasonOf(command: Command): string {
  try {
    const own = command.why?.();
    if (own || !command.sel) return own ?? '';
  } catch (error) {
    console.error(`The command "${command.id}" could not say whether it can run.`, error);
    return t('ws.why.off');
  }
  return engineWhy(engineTarget(command));
}

/// Why a control can't be pressed, or an empty text.
function engineWhy(control: HTMLElement | null): string {
  if (!control) return t('ws.why.nothere');
  const off = control.matches(':disabled, [aria-disabled="true"]');
  return off ? control.title || control.dataset.tip || t('ws.why.off') : '';
}

function readKeys(name: string): Map<string, string[]> {
  try {
    const record: unknown = JSON.parse(localStorage.getItem(name) ?? '{}');
    const pairs = Object.entries(record ?? {}).filter((pair): pair is [string, string[]] => Array.isArray(pair[1]));
    return new Map(pairs.map(([id, keys]) => [id, keys.map(String).map(cleanKeys).filter(Boolean)]));
  } catch {
    return new Map();
  }
}

function writeKeys(name: string, keys: Map<string, string[]>): void {
  try {
    localStorage.setItem(name, JSON.stringify(Object.fromEntries(keys)));
  } catch {
    // without storage the keys hold until the page closes
  }
}
