/// The tools that an outside assistant may call, in the manner of the Model Context Protocol: each is checked
/// when it is added, listed with its schema, and run with arguments that fit it. A call never throws to the
/// assistant; whatever goes wrong becomes an answer with `isError`.

import type { Dispose } from './dispose';
import { type JsonSchema, schemaFault } from './json-schema';

export const TOOL_GROUPS = ['read', 'edit', 'save', 'export'] as const;
export type ToolGroup = (typeof TOOL_GROUPS)[number];

export type Fields = Record<string, unknown>;

export interface CallContext {
  preview: boolean; // nothing may be written
  client?: string; // name of the calling assistant
  session: { id: string };
  signal: AbortSignal;
  /// Tells how far the call is. Gives whether the assistant was told.
  progress(done: number, total?: number, message?: string): boolean;
}

export interface ToolDefinition {
  name: string;
  title?: string;
  description?: string;
  group: ToolGroup;
  kind?: string; // a short word such as "check"
  after?: readonly string[]; // tools that this one follows
  inputSchema?: JsonSchema;
  outputSchema?: JsonSchema;
  run(args: Fields, context: CallContext): unknown;
  preview?(args: Fields, context: CallContext): unknown;
  previewTarget?: unknown;
  rollbackPreview?: boolean; // previewed by running it and taking its change back
  dryRun?: boolean; // minds `preview` itself
  untrusted?: boolean; // its results carry what others wrote
  /// Whether these arguments touch what the person did: then they are asked first, whatever is allowed.
  asks?(args: Fields): boolean;
}

export type Tool = ToolDefinition & Required<Pick<ToolDefinition, 'title' | 'description' | 'inputSchema'>>;

export interface ListedTool {
  name: string;
  title: string;
  description: string;
  inputSchema: JsonSchema;
  outputSchema?: JsonSchema;
  annotations?: Partial<Record<'readOnlyHint' | 'destructiveHint' | 'idempotentHint' | 'openWorldHint', boolean>>;
  _meta?: Fields;
}

/// Under this key a listed tool says its group.
export const TOOL_META = 'orvane/group';

export interface Rpc {
  jsonrpc: '2.0';
  id?: string | number | null;
  method?: string;
  params?: Fields;
  result?: unknown;
  error?: { code: number; message: string };
}

export interface ToolAnswer {
  content: Fields[];
  structuredContent?: Fields;
  isError?: true;
}

/// One line of the list of what assistants did.
export interface CallEntry {
  tool: string;
  args: unknown; // shortened
  at: number; // ms since 1970
  ms: number;
  outcome: 'ok' | 'suggested' | 'error' | 'refused';
  client?: string;
  message?: string;
  sent?: unknown; // what the outgoing filter says of the result
  undo?: string; // name of the undo step that the call made
}

// ---- refusals

export const ERROR_CODES = ['failed', 'busy', 'invalid_argument', 'not_found', 'unsupported', 'not_open', 'not_allowed'] as const;
export type ErrorCode = (typeof ERROR_CODES)[number];

/// An element that a refused call was about.
export interface NamedElement {
  guid: string;
  class?: string;
  name?: string;
  found: boolean;
}

export interface ErrorExtras {
  next?: readonly string[]; // calls to make next
  retry?: 'never' | 'later' | 'after_change';
  group?: string; // the permission that is missing
  refused?: boolean; // by the person's permissions
  elements?: readonly NamedElement[];
}

/// A refusal with words for the assistant.
export class ToolError extends Error {
  override name = 'ToolError';
  readonly code: ErrorCode;
  readonly next: readonly string[];
  readonly retry: NonNullable<ErrorExtras['retry']>;
  readonly group?: string;
  readonly refused?: boolean;
  readonly elements?: readonly NamedElement[];

  constructor(code: string, message: string, extras: ErrorExtras = {}) {
    super(message);
    this.code = knownCode(code);
    this.next = extras.next ?? [];
    this.retry = extras.retry ?? usualRetry(this.code);
    if (extras.group) this.group = extras.group;
    if (extras.refused) this.refused = true;
    if (extras.elements) this.elements = extras.elements;
  }
}

const knownCode = (code: unknown): ErrorCode => ERROR_CODES.find((known) => known === code) ?? 'failed';
const usualRetry = (code: ErrorCode) => (code === 'busy' ? 'later' : 'never');

// ---- the dispatcher

export interface DispatcherOptions {
  /// Refuses a call by throwing, or gives what runs in the tool's place.
  permit?(tool: Tool, args: Fields, context: CallContext): void | (() => unknown);
  /// Looks through all that leaves: `value` goes out instead, `sent` is a note for the list of calls.
  outgoing?(value: unknown, about: { tool: string; group: ToolGroup; client?: string }): void | { value?: unknown; sent?: unknown };
  /// Notes where the document's steps stand. What it gives takes back all that assistants did since.
  mark?(): () => Promise<void>;
  /// Called after every call.
  done?(entry: CallEntry, call: { tool: Tool; args: Fields; answer: ToolAnswer }): void;
  /// Sends a notification to a session.
  send?(message: Rpc, session: string): void;
}

export interface Dispatcher {
  add(...tools: ToolDefinition[]): Dispose;
  list(): ListedTool[];
  get(name: string): Tool | undefined;
  call(name: string, args: unknown, from?: Partial<Caller>): Promise<ToolAnswer>;
  /// What a call would do. Nothing when the tool can't say.
  preview(tool: Tool, args: Fields, context: CallContext): Promise<unknown>;
  /// Answers a JSON-RPC message; notifications have no answer.
  handle(message: Rpc, from: Pick<Caller, 'session' | 'client'>): Promise<Rpc | null>;
  /// Stops a call. Gives whether it was under way.
  cancel(session: string, request: unknown): boolean;
  notify(message: Rpc, session: string): void;
}

export interface Caller {
  session: string;
  client?: string;
  request?: unknown; // id by which the call can be stopped
  token?: string | number; // under which it hears of progress
}

export function createDispatcher(options: DispatcherOptions = {}): Dispatcher {
  const tools = new Map<string, Tool>();
  const running = new Map<string, AbortController>();
  const callKey = (session: string, request: unknown) => JSON.stringify([session, request]);
  const canPreview = (tool: Tool) => !!(tool.preview || tool.dryRun || (tool.rollbackPreview && options.mark));
  const schemaOf = (tool: Tool) => listedSchema(tool, canPreview(tool));

  const self: Dispatcher = {
    add(...given) {
      const added = given.map(checkedTool);
      for (const tool of added) {
        if (tools.has(tool.name)) throw new Error(`There is already a tool ${tool.name}.`);
        tools.set(tool.name, tool);
      }
      return () => {
        for (const tool of added) if (tools.get(tool.name) === tool) tools.delete(tool.name);
      };
    },
    get: (name) => tools.get(name),
    list: () =>
      [...tools.values()].map((tool) => ({
        name: tool.name,
        title: tool.title,
        description: tool.description,
        inputSchema: schemaOf(tool),
        ...(tool.outputSchema && { outputSchema: tool.outputSchema }),
        annotations: groupHints[tool.group],
        _meta: { [TOOL_META]: tool.group },
      })),

    async call(name, given, { session = '', client, request, token } = {}) {
      const tool = tools.get(name);
      if (!tool) return failure(new ToolError('not_found', `There is no tool "${String(name).slice(0, 80)}".`), (text) => text);
      const args = (isRecord(given) ? given : {}) as Fields;
      const stop = new AbortController();
      const key = callKey(session, request);
      if (request !== undefined) running.set(key, stop);
      const entry: CallEntry = { tool: name, args: logArgs(args), at: Date.now(), ms: 0, outcome: 'ok', ...(client && { client }) };
      const began = performance.now();
      const pass = <T>(value: T, recorded: boolean): T => {
        const found = throughFilter(options, value, { tool: name, group: tool.group, ...(client && { client }) });
        if (recorded && found.sent !== undefined) entry.sent = found.sent;
        return found.value as T;
      };
      const context: CallContext = {
        preview: args.preview === true && canPreview(tool),
        client,
        session: { id: session },
        signal: stop.signal,
        progress: progressTo(token, stop.signal, (message) => self.notify(message, session)),
      };
      let answer: ToolAnswer;
      try {
        const fault = given === undefined || isRecord(given) ? schemaFault(args, schemaOf(tool), 'The input') : 'The input must be an object.';
        if (fault) throw new ToolError('invalid_argument', fault);
        const instead = options.permit?.(tool, args, context);
        const result = await (instead ? instead() : context.preview ? self.preview(tool, args, context) : tool.run(args, context));
        answer = wrapResult(result, pass, entry);
        if (answer.structuredContent?.suggested === true) entry.outcome = 'suggested';
      } catch (error) {
        entry.outcome = error instanceof Error && (error as Partial<ToolError>).refused ? 'refused' : 'error';
        answer = failure(error, (text) => pass(text, false));
        entry.message = String(answer.content[0].text);
      } finally {
        if (running.get(key) === stop) running.delete(key);
      }
      entry.ms = Math.round(performance.now() - began);
      try {
        options.done?.(entry, { tool, args, answer });
      } catch {
        // telling others is no part of the call
      }
      return answer;
    },

    async handle({ id, method, params = {} }, { session, client }) {
      if (method === 'notifications/cancelled') self.cancel(session, params.requestId);
      if (id === undefined || id === null || !method) return null;
      const reply = (result: unknown): Rpc => ({ jsonrpc: '2.0', id, result });
      if (method === 'ping') return reply({});
      if (method === 'tools/list') return reply({ tools: self.list() });
      if (method !== 'tools/call') return rpcError(id, -32601, `There is no method ${method.slice(0, 80)}.`);
      const { name, arguments: args, _meta } = params;
      if (typeof name !== 'string' || !tools.has(name)) return rpcError(id, -32602, `There is no tool "${String(name).slice(0, 80)}".`);
      const token = isRecord(_meta) ? _meta.progressToken : undefined;
      const caller = { session, client, request: id, token: typeof token === 'string' || typeof token === 'number' ? token : undefined };
      return reply(await self.call(name, args, caller));
    },

    async preview(tool, args, given) {
      const context = { ...given, preview: true };
      if (tool.preview) return tool.preview(args, context);
      if (tool.dryRun) return tool.run(args, context);
      if (!tool.rollbackPreview || !options.mark) return undefined;
      const takeBack = options.mark();
      try {
        const result = await tool.run(args, { ...given, preview: false });
        if (!isRecord(result)) return result;
        // the step is taken back, and its name says what would be done
        const { undo, ...would } = result;
        return { applied: false, ...(typeof undo === 'string' && { summary: undo.replace(/^Assistant: /, '') }), ...would };
      } finally {
        await takeBack();
      }
    },

    cancel(session, request) {
      const call = running.get(callKey(session, request));
      call?.abort();
      return call !== undefined;
    },
    notify: (message, session) => options.send?.(message, session),
  };

  return self;
}

export const rpcError = (id: Rpc['id'], code: number, message: string): Rpc => ({ jsonrpc: '2.0', id, error: { code, message } });

// ---- definitions

const NAME = /^[a-z][a-z0-9_]{0,63}$/;
const KIND = /^[a-z][a-z-]{0,30}$/;

function checkedTool(given: ToolDefinition): Tool {
  const { name, group, kind, after } = given ?? {};
  if (typeof name !== 'string' || !NAME.test(name)) throw new Error(`A tool name is lower case letters, digits and _: ${name}`);
  if (!TOOL_GROUPS.includes(group)) throw new Error(`Tool ${name}: group must be one of ${TOOL_GROUPS.join(', ')}`);
  if (typeof given.run !== 'function') throw new Error(`Tool ${name} has no run().`);
  if (kind !== undefined && !(typeof kind === 'string' && KIND.test(kind))) throw new Error(`Tool ${name}: kind is a short lower case word, e.g. check.`);
  const named = Array.isArray(after) && after.length <= 8 && after.every((each) => typeof each === 'string' && NAME.test(each));
  if (after !== undefined && !named) throw new Error(`Tool ${name}: after is a list of up to 8 tool names.`);
  return {
    ...given,
    title: given.title || name,
    description: given.description ?? '',
    inputSchema: given.inputSchema ?? { type: 'object', properties: {}, additionalProperties: false },
    ...(after && { after: [...after] }),
  };
}

const PREVIEW: JsonSchema = {
  type: 'boolean',
  default: false,
  description: 'true = do everything except the change and say what would happen (nothing is written, no undo step).',
};

function listedSchema({ group, inputSchema }: Tool, canPreview: boolean): JsonSchema {
  if (group === 'read') return inputSchema;
  const properties = { ...inputSchema.properties };
  if (canPreview && !properties.preview) properties.preview = PREVIEW;
  return { ...inputSchema, properties };
}

const groupHints: Record<ToolGroup, NonNullable<ListedTool['annotations']>> = {
  read: { readOnlyHint: true, destructiveHint: false, idempotentHint: true, openWorldHint: false },
  edit: { readOnlyHint: false, destructiveHint: true, idempotentHint: false, openWorldHint: false },
  save: { readOnlyHint: false, destructiveHint: true, idempotentHint: true, openWorldHint: false },
  export: { readOnlyHint: false, destructiveHint: true, idempotentHint: true, openWorldHint: false },
};

// ---- answers

/// A result whose content blocks go out as they are, such as a picture.
export interface RawResult {
  raw: true;
  content: Fields[];
  structured?: Fields;
  undo?: string;
}

const isRaw = (result: unknown): result is RawResult => isRecord(result) && result.raw === true && Array.isArray(result.content);

type Pass = <T>(value: T, recorded: boolean) => T;

function wrapResult(result: unknown, pass: Pass, entry: CallEntry): ToolAnswer {
  if (isRecord(result) && typeof result.undo === 'string') entry.undo = result.undo;
  if (isRaw(result)) {
    const content = result.content.map((block) => (block.type === 'text' ? { ...block, text: pass(block.text, false) } : block));
    return { content, ...(result.structured && { structuredContent: pass(result.structured, true) }) };
  }
  const record = result === undefined || result === null ? { ok: true } : isRecord(result) ? result : { result };
  const structuredContent = pass(record, true);
  return { content: [{ type: 'text', text: JSON.stringify(structuredContent) }], structuredContent };
}

const MOST_ELEMENTS = 10;

/// An error as an answer. All of its words go through `pass`: names of elements and next calls may hold as
/// much of a person as the message does.
export function failure(error: unknown, pass: (text: string) => string): ToolAnswer {
  const known = error instanceof Error && error.name === 'ToolError' ? (error as Partial<ToolError>) : {};
  const code = knownCode(known.code);
  const message = pass(error instanceof Error ? error.message : String(error));
  const next = (known.next ?? []).map(pass);
  const elements = known.elements?.slice(0, MOST_ELEMENTS).map((each) => ({ ...each, ...(each.name && { name: pass(each.name) }) }));
  const details = { code, message, next, retry: known.retry ?? usualRetry(code), ...(known.group && { group: known.group }), ...(elements && { elements }) };
  let text = message;
  if (next.length) text += ` Try: ${next.join(' ')}`;
  if (elements?.length) text += ` Elements: ${elements.map(elementWords).join(', ')}.`;
  return { content: [{ type: 'text', text }], structuredContent: { isError: true, error: details }, isError: true };
}

function elementWords({ guid, class: cls, name, found }: NamedElement): string {
  if (!found) return `${guid} (not in the model)`;
  const words = [cls, name].filter(Boolean).join(' ');
  return words ? `${guid} (${words})` : guid;
}

/// When the filter itself fails, nothing unchecked goes out.
function throughFilter({ outgoing }: DispatcherOptions, value: unknown, about: Parameters<NonNullable<DispatcherOptions['outgoing']>>[1]): { value: unknown; sent?: unknown } {
  if (!outgoing) return { value };
  try {
    const found = outgoing(value, about);
    return { value: found && 'value' in found ? found.value : value, sent: found?.sent };
  } catch {
    return { value: typeof value === 'string' ? '' : { held: 'This result could not be checked for personal data, so it was not sent.' } };
  }
}

// ---- progress

const PAUSE = 100; // ms between two reports

function progressTo(token: Caller['token'], signal: AbortSignal, send: (message: Rpc) => void): CallContext['progress'] {
  let last = -Infinity;
  let sentAt = -Infinity;
  return (done, given, message) => {
    if (token === undefined || signal.aborted || !Number.isFinite(done) || done <= last) return false;
    const total = given !== undefined && Number.isFinite(given) && given > 0 ? given : undefined;
    const now = performance.now();
    if (now - sentAt < PAUSE && !(total !== undefined && done >= total)) return false;
    last = done;
    sentAt = now;
    const params = { progressToken: token, progress: done, ...(total !== undefined && { total }), ...(message && { message: message.slice(0, 200) }) };
    send({ jsonrpc: '2.0', method: 'notifications/progress', params });
    return true;
  };
}

// ---- the list of calls

const LONGEST = 200; // characters of a text
const MOST = 20; // items or fields

/// Arguments as they are kept in the list of calls: enough to recognise the call by.
export function logArgs(value: unknown, level = 0): unknown {
  if (typeof value === 'string') return value.length > LONGEST ? `${value.slice(0, LONGEST)}…` : value;
  if (typeof value !== 'object' || value === null) return value;
  if (level >= 2) return Array.isArray(value) ? `[${value.length} items]` : '{…}';
  if (Array.isArray(value)) return value.slice(0, MOST).map((item) => logArgs(item, level + 1));
  return Object.fromEntries(Object.entries(value).slice(0, MOST).map(([field, inner]) => [field, logArgs(inner, level + 1)]));
}

export const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null && !Array.isArray(value);
