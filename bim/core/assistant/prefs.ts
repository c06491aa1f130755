/// What the person lets outside assistants do, as it is kept in the page's storage, and what of it holds for
/// the file that is open. A file's own rule can only take away.

import { grants, onlyLevels, type PermissionLevel, plainLine } from '../../../base/control-channel';
import { isRecord } from '../../../base/tool-dispatcher';
import { LONGEST_PATH, pathInside, pathParts } from './paths';

export interface FileRule {
  groups: PermissionLevel[];
  folders?: string[]; // absent: those of the application
  note: string; // for the assistants
}

export interface AssistantPrefs {
  enabled: boolean;
  groups: PermissionLevel[];
  folders: string[];
  personal?: true; // personal data may go out
  projects: Record<string, FileRule>;
}

export const MOST_FOLDERS = 20;
const MOST_RULES = 200;
const LONGEST_KEY = 120;

export const prefsKey = (app: string): string => `wj-assistants:${app}`;

export function assistantPrefs(app: string, storage: () => Storage | undefined = pageStorage): AssistantPrefs {
  let kept: unknown = null;
  try {
    kept = JSON.parse(storage()?.getItem(prefsKey(app)) ?? 'null');
  } catch {
    // as if nothing were kept
  }
  const record = isRecord(kept) ? kept : {};
  return {
    enabled: record.enabled === true,
    groups: Array.isArray(record.groups) ? onlyLevels(record.groups) : ['read'],
    folders: cleanFolders(record.folders),
    ...(record.personal === true && { personal: true }),
    projects: cleanRules(record.projects),
  };
}

/// Keeps the choices. What is not given stays as it is kept.
export function saveAssistantPrefs(app: string, prefs: Omit<AssistantPrefs, 'projects'> & Partial<AssistantPrefs>, storage: () => Storage | undefined = pageStorage): void {
  const before = assistantPrefs(app, storage);
  const record: AssistantPrefs = {
    enabled: prefs.enabled,
    groups: onlyLevels(prefs.groups),
    folders: cleanFolders(prefs.folders),
    projects: prefs.projects ? cleanRules(prefs.projects) : before.projects,
    ...(('personal' in prefs ? prefs : before).personal && { personal: true }),
  };
  try {
    storage()?.setItem(prefsKey(app), JSON.stringify(record));
  } catch {
    // a private window keeps nothing
  }
}

const pageStorage = () => globalThis.localStorage;

export function cleanFolders(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const usable = value.filter((path): path is string => typeof path === 'string' && path.length <= LONGEST_PATH && !!pathParts(path)?.root);
  return [...new Set(usable)].slice(0, MOST_FOLDERS);
}

function cleanRules(value: unknown): Record<string, FileRule> {
  const rules: [string, FileRule][] = [];
  for (const [key, rule] of Object.entries(isRecord(value) ? value : {}).slice(0, MOST_RULES)) {
    if (!key || key.length > LONGEST_KEY || !isRecord(rule)) continue;
    rules.push([key, { groups: onlyLevels(rule.groups), ...(Array.isArray(rule.folders) && { folders: cleanFolders(rule.folders) }), note: plainLine(rule.note, 300) }]);
  }
  return Object.fromEntries(rules);
}

export interface InForce {
  groups: PermissionLevel[];
  folders: string[];
}

export interface RuleSource extends InForce {
  /// The rule of the file now open, or nothing.
  rules?: () => unknown;
}

/// What assistants may do now. A rule that can't be read lets them do nothing.
export function ruleOf({ groups, folders, rules }: RuleSource): InForce {
  let rule: unknown;
  try {
    rule = rules?.();
  } catch {
    return { groups: [], folders: [] };
  }
  if (!isRecord(rule)) return { groups: [...groups], folders: [...folders] };
  return {
    groups: onlyLevels(rule.groups).filter((level) => grants(groups, level)),
    folders: Array.isArray(rule.folders) ? rule.folders.filter((folder) => typeof folder === 'string' && folders.some((outer) => pathInside(folder, outer))) : [...folders],
  };
}
