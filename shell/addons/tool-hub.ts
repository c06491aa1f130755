/// Tools that add-ons bring for outside assistants. They are published only while their add-on runs and the person has
/// allowed it, and a grant holds for one version in one signing state: an update asks again.

import type { Dispose } from '../../base/dispose';
import type { JsonSchema } from '../../base/json-schema';
import { isRecord, TOOL_GROUPS, type ToolDefinition } from '../../base/tool-dispatcher';
import type { AddonTool, AddonTools } from './api';

export interface Grant {
  version: string;
  signed: boolean;
  at: string; // ISO 8601
}

export interface Grants {
  all(): Record<string, Grant>;
  has(id: string, version: unknown, signed: unknown): boolean;
  grant(id: string, version: unknown, signed: unknown, at?: Date): Grant;
  revoke(id: string): void;
}

/// What the person allowed, in the page's key-value store. Where that keeps nothing, it lasts as long as the page.
export function makeGrants(storage: Pick<Storage, 'getItem' | 'setItem'> | null, key: string): Grants {
  let own: Record<string, Grant> | null = null;
  const all = (): Record<string, Grant> => {
    if (own) return { ...own };
    try {
      const record: unknown = JSON.parse(storage?.getItem(key) ?? '{}');
      return isRecord(record) ? (record as Record<string, Grant>) : {};
    } catch {
      return {};
    }
  };
  const write = (next: Record<string, Grant>) => {
    try {
      if (!storage || own) throw new Error('There is no storage.');
      storage.setItem(key, JSON.stringify(next));
    } catch {
      own = next;
    }
  };
  return {
    all,
    has(id, version, signed) {
      const grants = all();
      const found: unknown = Object.hasOwn(grants, id) ? grants[id] : null;
      return isRecord(found) && found.version === String(version) && !!found.signed === !!signed;
    },
    grant(id, version, signed, at = new Date()) {
      const given = { version: String(version), signed: !!signed, at: at.toISOString() };
      write({ ...all(), [id]: given });
      return given;
    },
    revoke(id) {
      const { [id]: _, ...others } = all();
      write(others);
    },
  };
}

/// An add-on that runs now.
export interface Running {
  name: string;
  version: string;
  signed: boolean;
}

/// Whoever lists tools to assistants.
export interface ToolRelay {
  add(...tools: ToolDefinition[]): Dispose;
}

export interface ToolHub {
  add(id: string, tool: AddonTool): Dispose;
  granted(id: string): boolean;
  grant(id: string): void;
  revoke(id: string): void;
  /// Its tools, by the names under which assistants see them.
  toolsOf(id: string): { name: string; title: string; description: string }[];
  /// Brings what is published in step, after an add-on came or went.
  refresh(): void;
  connect(relay: ToolRelay): void;
}

export function makeToolHub({ grants, info, changed }: { grants: Grants; info(id: string): Running | null; changed(): void }): ToolHub {
  interface Held {
    id: string;
    tool: AddonTool;
    name: string; // published
    withdraw: Dispose | null;
  }
  const held = new Set<Held>();
  let relay: ToolRelay | null = null;

  const granted = (id: string) => {
    const running = info(id);
    return !!running && grants.has(id, running.version, running.signed);
  };
  const refresh = () => {
    for (const each of held) {
      const wanted = relay && granted(each.id);
      if (!wanted) {
        each.withdraw?.();
        each.withdraw = null;
      } else if (!each.withdraw) {
        const { name, title, description, group, kind, after, inputSchema, outputSchema, run } = each.tool;
        try {
          each.withdraw = relay!.add({
            name: each.name, title: (title || name).slice(0, 80), description: description.slice(0, 1000), group, run: (args) => run(args), untrusted: true,
            ...(kind === 'check' && { kind }),
            ...(Array.isArray(after) && { after: after.slice(0, 8).map((other) => String(other).slice(0, 64)) }),
            ...(inputSchema && { inputSchema: inputSchema as JsonSchema }),
            ...(outputSchema && { outputSchema: outputSchema as JsonSchema }),
          });
        } catch (error) {
          console.warn(`[add-ons] ${each.id}: the tool "${name}" can't be offered.`, error);
        }
      }
    }
  };
  return {
    add(id, tool) {
      const own: Held = { id, tool, name: publishedName(id, tool.name, new Set([...held].map(({ name }) => name))), withdraw: null };
      held.add(own);
      refresh();
      changed();
      return () => {
        if (!held.delete(own)) return;
        own.withdraw?.();
        changed();
      };
    },
    granted,
    grant(id) {
      const running = info(id);
      if (running) grants.grant(id, running.version, running.signed);
      refresh();
      changed();
    },
    revoke(id) {
      grants.revoke(id);
      refresh();
      changed();
    },
    toolsOf: (id) => [...held].filter((each) => each.id === id).map(({ name, tool }) => ({ name, title: (tool.title || tool.name).slice(0, 80), description: tool.description })),
    refresh,
    connect(given) {
      relay = given;
      refresh();
    },
  };
}

const LONGEST = 64; // characters of a tool's name

/// "addon_regs_check" for the tool "check" of the add-on "regs". Ids may hold characters that names can't, so two
/// add-ons can come to one name: the later one gets a number.
export function publishedName(id: string, tool: string, taken: ReadonlySet<string>): string {
  const whole = `addon_${id.replace(/[^a-z0-9]/g, '_')}_${tool}`;
  for (let n = 1; ; n++) {
    const end = n > 1 ? `_${n}` : '';
    const name = whole.slice(0, LONGEST - end.length) + end;
    if (!taken.has(name)) return name;
  }
}

const TOOL_NAME = /^[a-z][a-z0-9_]{0,63}$/;

export function makeToolsApi({ id, toolHub, track }: { id: string; toolHub: Pick<ToolHub, 'add' | 'granted'>; track(cleanUp: Dispose): Dispose }): AddonTools {
  return {
    add(tool) {
      const { name, description, group, run } = (tool ?? {}) as Partial<AddonTool>;
      if (typeof name !== 'string' || !TOOL_NAME.test(name) || typeof run !== 'function' || !group || !TOOL_GROUPS.includes(group) || typeof description !== 'string' || !description.trim()) {
        throw new Error('tools.add: { name (a-z, 0-9, _), description, group read | edit | save | export, inputSchema?, run(args) }');
      }
      return track(toolHub.add(id, tool));
    },
    granted: () => toolHub.granted(id),
  };
}
