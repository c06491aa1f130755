/// What an application hands to its features. A feature is one function that takes this context,
/// registers what it brings and returns its clean-up. Types only; the shell's parts stand behind them.

import type { Dispose } from '../base/dispose';
import type { Translate } from '../base/texts';

/// A command of the one registry. Ribbon, menus, toolbox, keys and assistants all run it by its id.
export interface Command {
  id: string; // dotted: "file.save", "modify.move"
  label: string; // text key
  icon?: string; // name in the icon set
  tip?: string; // text key of a longer explanation
  keys?: string | string[]; // "Ctrl+S", "Shift+X"; the person can change them
  keyOnly?: boolean; // not offered in menus
  /// What it does: a function, or the control it presses.
  run?: (from?: CommandSource) => unknown;
  sel?: string;
  /// Why it can't run now, in words, or an empty text when it can.
  why?: () => string;
  /// Whether it is switched on, for commands that stay pressed.
  pressed?: () => boolean;
  /// How many things behind it wait for the person; shown on its buttons.
  changed?: () => number;
}

export interface CommandSource {
  block?: string; // where the tool stands: "ribbon", "toolbox", "options"
}

export interface CommandRegistry {
  add(command: Command): Dispose;
  ids(): string[];
  get(id: string): Command | undefined;
  execute(id: string, from?: CommandSource): Promise<void>;
  describe(id: string): { enabled: boolean; reason: string };
}

export type Severity = 'error' | 'warning' | 'info';

export interface Problem {
  id: string; // the source's id, a colon, and more
  code: string;
  severity: Severity;
  text: string;
  msg?: { key: string; vars?: Record<string, unknown> };
  about?: { kind: string; id: string | number; label?: string }[];
  fixes?: { id: string; action: 'run'; text: string }[];
  source?: string;
}

/// What a source may give: its list, or nothing to keep the last one.
export type ProblemRun = () => Problem[] | null | void | Promise<Problem[] | null | void>;

export interface ProblemSource {
  set(list: Problem[]): void;
  invalidate(): void;
  clear(): void;
  recheck(): void;
  dispose(): void;
}

export interface ProblemsStore {
  source(spec: {
    id: string;
    kind?: string;
    label?: string;
    debounceMs?: number;
    budgetMs?: number;
    run?: ProblemRun;
    summary?: () => string;
  }): ProblemSource;
  store: { list(filter?: { accepted?: 'show'; source?: string; severity?: Severity }): Problem[] };
}

export interface AppContext {
  /// The application's root element.
  root: HTMLElement;
  t: Translate;
  commands: CommandRegistry;
  problems: ProblemsStore;
  /// The status line. An error is marked as one; a finished action's message passes by itself.
  status(text: string, isError?: boolean, finished?: boolean): void;
  /// Runs one action of the person at a time; a failure goes to the status line.
  guard(task: () => unknown): Promise<void>;
}
