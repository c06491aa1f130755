/// The window's side of assistant control: what the person lets outside assistants do, the tools that they may
/// call within that, their sessions, and what the other windows and the desktop host hear of it all.
///
/// With "suggest" but not "edit", a change is not made: the person gets it as a suggestion, which they accept
/// or refuse. Tools of the kind "show" only point at things, so suggesting is enough for them.

import { CHANGE_KINDS, type ChangeKind, grants, HUB, listRevision, onlyLevels, type PermissionLevel, plainLine, type WindowStatus } from '../../../base/control-channel';
import type { Dispose } from '../../../base/dispose';
import { type CallContext, createDispatcher, type Fields, isRecord, type ListedTool, type Rpc, type Tool, type ToolAnswer, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import type { Host } from '../../../shell/files/host';
import { type AssistantFiles, makeAssistantFiles } from './files';
import { holdBack, type Person } from './personal';
import { type InForce, type RuleSource, ruleOf } from './prefs';

declare module '../../../shell/files/host' {
  interface HostControl extends Partial<Omit<AssistantControl, 'files'>> {}
}

export interface ControlState extends RuleSource {
  enabled: boolean;
  roots: string[] | null; // folders of a host that was started without a window of the person's
  /// The open document's name.
  document?: () => string | null | undefined;
  /// The people that the document names, whom no answer names.
  people?: () => readonly Person[];
  personal: boolean; // the person lets personal data out
  /// Notes where the document's steps stand, for previews that are taken back.
  mark?: () => () => Promise<void>;
  /// Whether another open model than the active one has a file.
  taken?: (path: string) => boolean;
  /// Runs a task while the application counts as busy, or not at all.
  hold?: (task: () => Promise<void>) => Promise<void>;
}

export interface Suggestion {
  id: number;
  title: string; // of the tool
  about: string; // what would change, in words
  client: string;
  elements: readonly string[]; // GlobalIds of what it is about
  changes: readonly SuggestedChange[];
}

/// What an element says now, and what it would say.
export interface SuggestedChange {
  name: string; // of the element
  column: string;
  old: unknown;
  value: unknown;
}

/// What became of a suggestion.
export interface SuggestionEnd {
  id: number;
  title: string;
  about: string;
  state: 'waiting' | 'accepted' | 'refused' | 'failed';
  why?: string; // it failed
}

export interface ControlEvents {
  change: string; // what changed
  disconnect: string; // session id
  suggest: readonly Suggestion[];
  connect: string; // name of the assistant
  called: string; // name of the tool
}

export interface AssistantControl {
  readonly enabled: boolean;
  readonly groups: readonly PermissionLevel[];
  readonly folders: readonly string[];
  readonly personal: boolean;
  readonly connected: readonly string[]; // names of the assistants
  readonly suggestions: readonly Suggestion[];
  readonly files: AssistantFiles;
  configure(change: Partial<ControlState>): void;
  on<K extends keyof ControlEvents>(event: K, handler: (value: ControlEvents[K]) => void): Dispose;
  add(...tools: ToolDefinition[]): Dispose;
  /// The tools that assistants see now.
  list(): ListedTool[];
  /// Calls a tool as an assistant would.
  call(name: string, args?: Fields, client?: string): Promise<ToolAnswer>;
  /// What holds for the open file.
  rule(): InForce;
  /// Tells the others of a change. False when nobody is told.
  changed(kind: ChangeKind, info?: ChangeInfo): boolean;
  status(to?: string): void;
  /// Ends one session or all, and gives their ids.
  disconnect(session?: string): string[];
  /// What became of the last suggestions, newest first.
  suggested(): SuggestionEnd[];
  accept(suggestion: number): Promise<ToolAnswer | null>;
  refuse(suggestion: number): void;
}

export interface ChangeInfo {
  ids?: unknown;
  step?: unknown; // name of the undo step
  final?: boolean;
}

const SESSION = 'desktop:'; // before the host's own id of a session
const MOST_SUGGESTIONS = 20;
const MOST_ENDS = 50;
const CLIENT_INFO = 'io.modelcontextprotocol/clientInfo';

export function makeControl(host: Host, title: string, chosen: Pick<ControlState, 'enabled' | 'groups' | 'folders'> & Partial<ControlState>): AssistantControl {
  const channel = host.desktop?.control;
  const state: ControlState = { roots: null, personal: false, ...chosen };
  const sessions = new Map<string, string>(); // id to the assistant's name
  const handlers = new Map<keyof ControlEvents, Set<(value: never) => void>>();
  const waiting: (Suggestion & { tool: Tool; args: Fields })[] = [];
  const accepted = new WeakSet<Fields>(); // arguments of calls that the person has accepted
  const ends: SuggestionEnd[] = []; // newest first
  let suggested = 0;
  let focusedAt = host.doc?.hasFocus?.() ? Date.now() : 0;

  const emit = <K extends keyof ControlEvents>(event: K, value: ControlEvents[K]) => {
    for (const handler of [...(handlers.get(event) ?? [])]) {
      try {
        (handler as (value: ControlEvents[K]) => void)(value);
      } catch (error) {
        console.error(`A listener of assistant control ("${event}") failed.`, error);
      }
    }
  };
  const post = (name: string, data: unknown, to?: string) => {
    try {
      channel?.post(name, data, to);
    } catch {
      // a closed channel hears nothing
    }
  };

  const dispatcher = createDispatcher({
    permit,
    outgoing: (value) => (state.personal ? {} : holdBack(value, state.people?.() ?? [])),
    mark: () => state.mark?.() ?? (async () => {}),
    send: ({ params }) => post('control.progress', { rid: params?.progressToken, note: { ...params, progressToken: undefined } }, HUB),
    done(entry, { tool, args, answer }) {
      post('control.entry', entry, HUB);
      emit('called', tool.name);
      announceCall(tool, args, answer);
    },
  });

  // ---- permission

  function permit(tool: Tool, args: Fields, context: CallContext): void | (() => unknown) {
    if (accepted.has(args)) return;
    const { groups } = self.rule();
    if (state.enabled && grants(groups, tool.group)) {
      // what is the person's own they decide about themselves
      return tool.asks?.(args) && !context.preview ? () => suggest(tool, args, context) : undefined;
    }
    if (state.enabled && tool.group === 'edit' && grants(groups, 'suggest')) {
      if (tool.kind === 'show' || context.preview) return;
      return () => suggest(tool, args, context);
    }
    const narrowed = state.enabled && grants(state.groups, tool.group);
    const message = !state.enabled
      ? `The person does not let assistants into ${title}.`
      : `The person has not allowed assistants to ${DOING[tool.group]}${narrowed ? ' in this file' : ` in ${title}`}.`;
    throw new ToolError('not_allowed', message, { group: tool.group, refused: true, retry: 'after_change', next: [`Ask the person to allow it in ${title}: Settings › Assistants.`] });
  }

  async function suggest(tool: Tool, args: Fields, context: CallContext): Promise<Fields> {
    if (waiting.length >= MOST_SUGGESTIONS) throw new ToolError('busy', 'The person has not answered the earlier suggestions yet.');
    // also finds out whether it could be done at all
    const would = await dispatcher.preview(tool, args, context);
    if (isRecord(would) && would.total === 0) return would; // there is nothing to decide
    const about = isRecord(would) && typeof would.summary === 'string' ? would.summary : '';
    const changes = isRecord(would) && Array.isArray(would.changes) ? (would.changes as SuggestedChange[]) : [];
    const id = ++suggested;
    waiting.push({ id, title: tool.title, about, client: context.client ?? '', elements: Array.isArray(args.guids) ? args.guids : [], changes, tool, args });
    ends.unshift({ id, title: tool.title, about, state: 'waiting' });
    ends.splice(MOST_ENDS);
    emit('suggest', waiting);
    return { suggested: true, applied: false, suggestion: id, ...(would !== undefined && { would }), note: 'The person sees this suggestion and decides. Nothing has changed yet: suggestions_read says later what became of it.' };
  }

  const end = (id: number, state: SuggestionEnd['state'], why?: string) => {
    const found = ends.find((each) => each.id === id);
    if (found) Object.assign(found, { state, why });
  };

  const take = (id: number) => {
    const at = waiting.findIndex((each) => each.id === id);
    const [found] = at < 0 ? [] : waiting.splice(at, 1);
    if (found) emit('suggest', waiting);
    return found;
  };

  // ---- telling others

  function documentName(): string | null {
    try {
      return plainLine(state.document?.() ?? host.lastFile?.name, 200) || null;
    } catch {
      return null;
    }
  }

  function announceCall({ name, group, kind }: Tool, args: Fields, { structuredContent: result, isError }: ToolAnswer): void {
    if (group === 'read' || !result || isError || args.preview === true) return;
    if (result.applied === false || result.suggested === true || result.preview === true) return;
    const what = kind === 'show' ? 'selection' : kindOfTool(name, group);
    const found = idsIn(result);
    if (what) self.changed(what, { ids: found.length ? found : idsIn({ ids: args.ids, id: args.id }), step: result.undo });
  }

  const self: AssistantControl = {
    get enabled() {
      return state.enabled;
    },
    get groups() {
      return state.groups;
    },
    get folders() {
      return state.folders;
    },
    get personal() {
      return state.personal;
    },
    get connected() {
      return [...sessions.values()];
    },
    suggestions: waiting,
    files: makeAssistantFiles({
      host,
      title,
      folders: () => self.rule().folders,
      windowless: () => state.roots !== null,
      taken: (path) => state.taken?.(path) === true,
      hold: (task) => (state.hold ? state.hold(task) : task()),
    }),

    configure(change) {
      const was = state.enabled;
      Object.assign(state, change);
      if (change.groups) state.groups = onlyLevels(change.groups);
      if (was && !state.enabled) {
        self.disconnect();
        waiting.length = 0;
        emit('suggest', waiting);
      }
      emit('change', 'configure');
      self.status();
    },
    on(event, handler) {
      const all = handlers.get(event) ?? new Set();
      handlers.set(event, all.add(handler));
      return () => void all.delete(handler);
    },
    add(...tools) {
      const remove = dispatcher.add(...tools);
      self.status();
      return () => {
        remove();
        self.status();
      };
    },
    list: () => (state.enabled ? dispatcher.list() : []),
    call: (name, args = {}, client) => dispatcher.call(name, args, { client }),
    rule: () => ruleOf({ ...state, folders: [...new Set([...(state.roots ?? []), ...state.folders])] }),

    changed(kind, { ids, step, final } = {}) {
      if (!CHANGE_KINDS.includes(kind) || !channel || !state.enabled || !grants(self.rule().groups, 'read')) return false;
      const known = idsIn(ids);
      const name = typeof step === 'string' ? step.slice(0, 40) : '';
      post('control.change', { kind, file: documentName(), ...(known.length && { ids: known }), ...(name && { step: name }), ...(final === true && { final }) });
      return true;
    },

    status(to) {
      const { enabled } = state;
      const tools = self.list();
      const record: WindowStatus = {
        app: host.app,
        title,
        enabled,
        groups: enabled ? [...state.groups] : [],
        tools: tools.length,
        rev: listRevision(tools),
        focusedAt,
        connected: sessions.size,
        document: enabled ? documentName() : null, // nobody's business while assistants are kept out
      };
      try {
        if (to && to !== HUB) post('control.status', record, to);
        else channel?.status(record);
      } catch {
        // a closed channel hears nothing
      }
    },

    disconnect(session) {
      const ended = [...sessions.keys()].filter((id) => session === undefined || id === session);
      for (const id of ended) {
        sessions.delete(id);
        emit('disconnect', id);
        post('control.disconnect', { sid: id.slice(SESSION.length) }, HUB);
      }
      if (ended.length) {
        emit('change', 'disconnect');
        self.status();
      }
      return ended;
    },

    async accept(id) {
      const found = take(id);
      if (!found) return null;
      accepted.add(found.args);
      const answer = await dispatcher.call(found.tool.name, found.args, { client: found.client });
      if (isRecord(answer.structuredContent?.error) && answer.structuredContent.error.code === 'busy') {
        waiting.push(found); // for another try
        emit('suggest', waiting);
      } else end(id, answer.isError ? 'failed' : 'accepted', answer.isError ? String(answer.content[0].text) : undefined);
      return answer;
    },
    refuse(id) {
      if (take(id)) end(id, 'refused');
    },
    suggested: () => ends.map((each) => ({ ...each })),
  };

  // ---- what arrives

  channel?.onMessage((message, reply, sid) => {
    const session = `${SESSION}${sid || 'shell'}`;
    const meta = isRecord(message.params?._meta) ? message.params._meta : {};
    const client = isRecord(meta[CLIENT_INFO]) ? plainLine(meta[CLIENT_INFO].name, 100) : '';
    if (message.method === 'tools/call' && state.enabled && !sessions.has(session)) {
      sessions.set(session, client);
      emit('connect', client);
      emit('change', 'connect');
      self.status();
    }
    const list = (): Rpc => ({ jsonrpc: '2.0', id: message.id, result: { tools: self.list() } });
    const answer = message.method === 'tools/list' ? Promise.resolve(list()) : dispatcher.handle(message, { session, client });
    answer.then((given) => given && reply(given)).catch(() => {});
  });
  channel?.receive((name, data, { from }) => {
    if (name === 'control.who') return self.status(from);
    if (from !== HUB || !isRecord(data)) return;
    const session = `${SESSION}${data.sid}`;
    if (name === 'control.cancel') dispatcher.cancel(session, data.requestId);
    else if (name === 'control.ended' && sessions.delete(session)) emit('change', 'ended');
  });
  host.win?.addEventListener('focus', () => {
    focusedAt = Date.now();
    self.status();
  });
  return self;
}

const DOING = { read: 'read the model', edit: 'change the model', save: 'save files', export: 'export files' };

/// What a finished call did to the file, by the tool's name. An export leaves the person's file as it is.
export function kindOfTool(name: string, group: Tool['group']): ChangeKind | null {
  if (group === 'save') return 'saved';
  if (group === 'export') return null;
  const parts = name.split('_');
  const last = parts.at(-1);
  const has = (...words: string[]) => words.some((word) => parts.includes(word));
  if (last === 'undo' || last === 'redo') return last;
  if (has('open', 'import')) return 'opened';
  if (last === 'close') return 'closed';
  if (has('delete', 'remove', 'erase')) return 'deleted';
  return has('add', 'create', 'place', 'insert', 'draw') ? 'added' : 'changed';
}

const ID_FIELDS = ['ids', 'id', 'guid', 'handle', 'handles', 'created', 'changed', 'moved', 'deleted', 'removed', 'added', 'member', 'object'];
const MOST_IDS = 50;

/// The ids that a result names, down to three levels below it.
export function idsIn(value: unknown, found: (string | number)[] = [], level = 0): (string | number)[] {
  if (found.length >= MOST_IDS || level > 3) return found;
  if (typeof value === 'number' || (typeof value === 'string' && value && value.length <= 80)) found.push(value);
  else if (Array.isArray(value)) for (const item of value) idsIn(item, found, level + 1);
  else if (isRecord(value)) for (const field of ID_FIELDS) if (field in value) idsIn(value[field], found, level + 1);
  return found;
}
