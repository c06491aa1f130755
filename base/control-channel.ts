/// What the application windows and the desktop host say to each other about outside assistants: who may do
/// what, what a window is, and which messages go between them.
///
/// The host's hub is where assistants connect. It asks a window with "control.call", whose answer comes back
/// as "control.answer"; both carry the hub's number of the call. All other messages are data by their name.

import type { Dispose } from './dispose';
import { hashText } from './hash';
import type { CallEntry, Rpc } from './tool-dispatcher';

/// What the person can allow. A level of the first three brings those before it along.
export const PERMISSION_LEVELS = ['read', 'suggest', 'edit', 'save', 'export'] as const;
export type PermissionLevel = (typeof PERMISSION_LEVELS)[number];

const ABOVE: Partial<Record<PermissionLevel, readonly PermissionLevel[]>> = { read: ['suggest', 'edit'], suggest: ['edit'] };

export const grants = (levels: readonly PermissionLevel[], level: PermissionLevel): boolean =>
  levels.includes(level) || !!ABOVE[level]?.some((above) => levels.includes(above));

export const onlyLevels = (value: unknown): PermissionLevel[] =>
  Array.isArray(value) ? PERMISSION_LEVELS.filter((level) => value.includes(level)) : [];

/// What can happen to an open file.
export const CHANGE_KINDS = ['added', 'changed', 'deleted', 'drag', 'selection', 'opened', 'saved', 'closed', 'undo', 'redo'] as const;
export type ChangeKind = (typeof CHANGE_KINDS)[number];

export interface ChangeReport {
  kind: ChangeKind;
  file: string | null;
  ids?: (string | number)[];
  step?: string; // name of the undo step
  final?: true; // the drag has ended
}

/// What a window reports of itself.
export interface WindowStatus {
  app: string;
  title: string;
  enabled: boolean; // assistants are let in
  groups: PermissionLevel[];
  tools: number; // shown now
  rev: string; // `listRevision` of them
  focusedAt: number; // ms since 1970
  connected: number; // sessions of assistants
  document: string | null;
}

export interface Envelope {
  from: string; // the sending window, or "hub"
  app: string;
}

export const HUB = 'hub';

/// An entry of the host's one list of what assistants did.
export interface Activity extends CallEntry {
  app: string;
  document: string | null;
}

/// The desktop host's part of assistant control, as the page finds it.
export interface DesktopControl {
  /// Takes every status of the window.
  status(record: WindowStatus): void;
  /// Delivers what assistants ask of this window. `reply` takes the answer.
  onMessage(callback: (message: Rpc, reply: (answer: Rpc) => void, session: string) => void): Dispose;
  /// To one window, or to the hub and all other windows. What can't be sent is dropped.
  post(name: string, data: unknown, to?: string): void;
  receive(callback: (name: string, data: unknown, envelope: Envelope) => void): Dispose;
  /// What assistants did since the host started, newest first.
  activity(): Promise<Activity[]>;
  /// The command by which an assistant connects.
  command(): Promise<string>;
  /// The assistants' folders that the host was started with, or null when the window is the person's.
  roots(): Promise<string[] | null>;
}

declare module './desktop' {
  interface OrvaneDesktop {
    control?: DesktopControl;
    /// Where a path really leads once links are followed, also for a file that isn't there yet.
    realPath?(path: string): Promise<string>;
  }
}

/// Changes whenever a list of tools does: a hash over their names, descriptions and inputs.
export function listRevision(tools: readonly { name: string; description?: string; inputSchema?: unknown }[]): string {
  return hashText(JSON.stringify(tools.map(({ name, description, inputSchema }) => [name, description, inputSchema])));
}

/// Outside text on one line, shortened.
// oxlint-disable-next-line no-control-regex
export const plainLine = (value: unknown, longest: number): string => (typeof value === 'string' ? value.replace(/[\u0000-\u001f]/g, ' ').slice(0, longest) : '');
