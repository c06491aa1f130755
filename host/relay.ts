/// The hub between outside assistants and the application's windows. It knows what every window last said of
/// itself, lists the tools of all of them as one list, hands each call to the right window, and brings back
/// its answer and its progress. What an assistant may do is decided by the window, where the person allowed it.

import { type Activity, type Envelope, listRevision, onlyLevels, type PermissionLevel, plainLine, type WindowStatus } from '../base/control-channel';
import { createDispatcher, failure, type Fields, isRecord, type ListedTool, type Rpc, rpcError, ToolError } from '../base/tool-dispatcher';
import { version } from '../package.json';
import { createNotices } from './notices';

/// The applications of the suite; `key` begins the names of their tools.
const SUITE = [{ app: 'halvyn', key: 'halvyn', title: 'Halvyn' }];

const PROTOCOLS = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05']; // newest first

const GREETING =
  'Halvyn opens and edits buildings as IFC files, in a window that the person has in front of them. Begin with ' +
  'halvyn_model_describe. When there are no halvyn tools, the person has not let assistants in yet: they can in ' +
  'Settings › Assistants. Every change is a step that the person can undo.';

const ANSWER_TIME = 150; // ms that windows have to say what they are
const LIST_TIME = 3000; // ms for a list of tools
const CALL_TIME = 60_000; // ms for a call, counted anew with each progress
const LONGEST_CALL = 30 * 60_000; // ms after which progress helps no more
const MOST_SESSIONS = 200; // whose client names are remembered
const MOST_ENTRIES = 200;

export interface WindowRecord extends Omit<WindowStatus, 'connected'> {
  window: string; // id of the host
  seenAt: number; // ms since 1970
}

/// What assistants of a service elsewhere may do, who don't connect on this machine.
export interface Hosted {
  on: boolean;
  levels: PermissionLevel[];
}

export interface RelayParts {
  hosted?: Hosted; // absent when the host can't tell
  /// To one window, or to all.
  post(name: string, data: unknown, to?: string): void;
  /// A notification to one session, or to all.
  notify(message: Rpc, session?: string): void;
}

interface Pending {
  to: string;
  session: string;
  request: unknown; // the assistant's own id of it
  since: number;
  timer: NodeJS.Timeout;
  expire: () => void;
  progress?: (note: Fields) => void;
  done: (answer: Rpc) => void;
}

interface Client {
  name: string;
  version: string;
  calls: number;
  startedAt: number;
  lastAt: number;
}

export type ControlRelay = ReturnType<typeof createControlRelay>;

export function createControlRelay({ hosted, post, notify }: RelayParts) {
  const windows = new Map<string, WindowRecord>();
  const lists = new Map<string, { rev: string; tools: ListedTool[] }>(); // by window
  const known = new Map<string, ListedTool[]>(); // by application, also while it has no window
  const silent = new Set<string>(); // windows that gave no list when last asked
  const pending = new Map<string, Pending>(); // by the hub's number of the call
  const clients = new Map<string, Client>();
  const clientOf = new Map<string, string>(); // by session
  const entries: Activity[] = []; // newest first
  const revisions = new Map<string, string>(); // by application
  let calls = 0;
  let revision: string;
  const notices = createNotices((notice, session) =>
    notify({ jsonrpc: '2.0', method: 'notifications/message', params: { level: 'info', logger: notice.app, data: notice } }, session),
  );

  // ---- windows

  const newestFirst = (list: Iterable<WindowRecord>) => [...list].sort((a, b) => b.focusedAt - a.focusedAt || b.seenAt - a.seenAt);
  const windowsOf = (app: string) => newestFirst(windows.values()).filter((each) => each.app === app);

  /// Ids that say which window is meant: "halvyn:tower a.ifc", and with a number for the next of that name.
  function stableIds(): Map<string, string> {
    const ids = new Map<string, string>();
    const taken = new Set<string>();
    const inOrder = [...windows.values()].sort((a, b) => a.window.localeCompare(b.window, 'en', { numeric: true }));
    for (const { window, app, document } of inOrder) {
      const base = `${app || 'app'}:${document?.toLowerCase().replace(/\s+/g, ' ').trim() || 'untitled'}`;
      let id = base;
      for (let n = 2; taken.has(id); n++) id = `${base}#${n}`;
      taken.add(id);
      ids.set(window, id);
    }
    return ids;
  }

  /// The window that an id means: its own, a stable one, or that of an application. Without one, the last used.
  function pick(id?: string): WindowRecord | null {
    if (!id) return newestFirst(windows.values())[0] ?? null;
    const own = windows.get(id);
    if (own) return own;
    const wanted = id.toLowerCase().trim();
    for (const [window, stable] of stableIds()) if (stable === wanted) return windows.get(window)!;
    const all = windowsOf(wanted);
    return all.find(({ enabled }) => enabled) ?? all[0] ?? null;
  }

  async function askWindows(): Promise<void> {
    post('control.who', null);
    await new Promise((done) => setTimeout(done, ANSWER_TIME));
  }

  function takeStatus(data: unknown, { from, app }: Envelope): void {
    if (!isRecord(data)) return;
    const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
    windows.set(from, {
      window: from,
      app: plainLine(data.app || app, 40),
      title: plainLine(data.title, 200),
      enabled: data.enabled === true,
      groups: onlyLevels(data.groups),
      tools: Math.max(0, Math.floor(number(data.tools))),
      rev: plainLine(data.rev, 32),
      focusedAt: number(data.focusedAt),
      seenAt: Date.now(),
      document: plainLine(data.document, 200) || null,
    });
    tellRevision();
  }

  /// What the whole list of tools hangs on. An application that has no window now keeps what it had.
  function revisionNow(): string {
    for (const { app } of SUITE) {
      const open = windowsOf(app);
      const enabled = open.find((each) => each.enabled);
      if (enabled) revisions.set(app, `${enabled.groups.join()}|${enabled.tools}|${enabled.rev}`);
      else if (open.length) revisions.delete(app);
    }
    return listRevision([{ name: 'hub', description: listRevision(dispatcher.list()), inputSchema: [...revisions.values()].sort() }]);
  }

  function tellRevision(): void {
    const now = revisionNow();
    if (now !== revision) notify({ jsonrpc: '2.0', method: 'notifications/tools/list_changed' });
    revision = now;
  }

  // ---- tools

  /// The hub's own tools, then those of every application that lets assistants in.
  async function listTools(_session: string, request: Rpc): Promise<Rpc> {
    await Promise.all([...windows.values()].filter((each) => each.enabled && lists.get(each.window)?.rev !== each.rev).map(learnTools));
    for (const { app } of SUITE) {
      const open = windowsOf(app);
      if (!open.length) continue;
      const found = new Map<string, ListedTool>();
      for (const { window, enabled } of open) {
        if (enabled) for (const tool of lists.get(window)?.tools ?? []) if (!found.has(tool.name)) found.set(tool.name, tool);
      }
      known.set(app, [...found.values()]);
    }
    const theirs = SUITE.flatMap(({ app, key, title }) => (known.get(app) ?? []).map((tool) => publicTool(tool, key, title)));
    const tools = [...dispatcher.list(), ...theirs].sort((a, b) => (a.name < b.name ? -1 : 1));
    return { jsonrpc: '2.0', id: request.id, result: { tools, ...(isNewer(request) && { ttlMs: 5000, cacheScope: 'private' }) } };
  }

  async function learnTools({ window, rev }: WindowRecord): Promise<void> {
    const { result } = await ask(window, '', { jsonrpc: '2.0', id: 'list', method: 'tools/list' }, { time: LIST_TIME });
    if (!isRecord(result) || !Array.isArray(result.tools)) return void silent.add(window);
    silent.delete(window);
    const tools = result.tools.filter((tool) => isRecord(tool) && typeof tool.name === 'string' && isRecord(tool.inputSchema));
    lists.set(window, { rev, tools });
  }

  /// Hands a message to a window and gives its answer.
  function ask(to: string, session: string, message: Rpc, { time = CALL_TIME, progress }: { time?: number; progress?: Pending['progress'] } = {}): Promise<Rpc> {
    return new Promise((resolve) => {
      const rid = String(++calls);
      const done = (answer: Rpc) => {
        const call = pending.get(rid);
        if (!call) return;
        clearTimeout(call.timer);
        pending.delete(rid);
        resolve({ ...answer, id: message.id });
      };
      const expire = () => {
        post('control.cancel', { sid: session, requestId: message.id }, to);
        done(rpcError(message.id, -32001, 'The window did not answer in time.'));
      };
      pending.set(rid, { to, session, request: message.id, since: Date.now(), timer: setTimeout(expire, time), expire, progress, done });
      // the hub's number also names the progress of the call
      const params = { ...message.params, _meta: { ...(message.params?._meta as Fields), progressToken: rid } };
      post('control.call', { rid, sid: session, message: { ...message, params } }, to);
    });
  }

  async function forward(request: Rpc, session: string, tell: (message: Rpc) => void): Promise<Rpc | null> {
    const { name, arguments: given, _meta } = request.params ?? {};
    const owner = SUITE.find(({ key }) => typeof name === 'string' && name.startsWith(`${key}_`));
    if (!owner) return null;
    const { window: wanted, ...args } = (isRecord(given) ? given : {}) as Fields & { window?: unknown };
    const target = pick(typeof wanted === 'string' && wanted ? wanted : owner.app);
    const refuse = (error: ToolError): Rpc => ({ jsonrpc: '2.0', id: request.id, result: failure(error, (text) => text) });
    if (!windowsOf(owner.app).length) return refuse(new ToolError('not_open', `${owner.title} has no open window.`, { retry: 'after_change', next: [`Ask the person to open ${owner.title}.`] }));
    if (target?.app !== owner.app) {
      const ids = stableIds();
      const open = windowsOf(owner.app).map(({ window }) => ids.get(window)!);
      return refuse(new ToolError('not_found', `There is no ${owner.title} window "${String(wanted).slice(0, 100)}".`, { next: [`Use one of these windows: ${open.join(', ')}.`] }));
    }

    const token = isRecord(_meta) ? _meta.progressToken : undefined;
    const progress = (note: Fields) => {
      if (token !== undefined) tell({ jsonrpc: '2.0', method: 'notifications/progress', params: { ...note, progressToken: token } });
    };
    const client = clients.get(clientOf.get(session) ?? '');
    const message: Rpc = {
      jsonrpc: '2.0',
      id: request.id,
      method: 'tools/call',
      params: { name: (name as string).slice(owner.key.length + 1), arguments: args, _meta: client ? { [CLIENT_INFO]: { name: client.name, version: client.version } } : {} },
    };
    return ask(target.window, session, message, { progress });
  }

  /// Stops a call and answers it. False when there is none.
  function cancelCall(session: string, requestId: unknown): boolean {
    const call = [...pending.values()].find((each) => each.session === session && each.request === requestId);
    if (!call) return false;
    post('control.cancel', { sid: session, requestId }, call.to);
    call.done(rpcError(null, -32800, 'The call was canceled.'));
    return true;
  }

  /// Stops all calls of a session, or those to one window.
  function cancelCalls(session: string, window?: string): void {
    for (const call of [...pending.values()]) if (call.session === session && (!window || call.to === window)) cancelCall(session, call.request);
  }

  // ---- clients

  /// Who sends a request, as far as they have said. Counts their calls.
  function noteClient(request: Rpc, session: string): string | null {
    const { _meta, clientInfo } = request.params ?? {};
    const info = isRecord(_meta) && isRecord(_meta[CLIENT_INFO]) ? _meta[CLIENT_INFO] : request.method === 'initialize' ? clientInfo : null;
    if (isRecord(info)) {
      clientOf.delete(session);
      clientOf.set(session, plainLine(info.name, 100) || 'unknown');
      if (clientOf.size > MOST_SESSIONS) clientOf.delete(clientOf.keys().next().value!);
    }
    const name = clientOf.get(session) ?? (isNewer(request) ? 'unknown' : null);
    if (name === null) return null;
    const now = Date.now();
    const client = clients.get(name) ?? { name, version: '', calls: 0, startedAt: now, lastAt: now };
    clients.set(name, client);
    client.lastAt = now;
    if (isRecord(info)) client.version = plainLine(info.version, 40) || client.version;
    if (request.method === 'tools/call' || request.method === 'tools.call') client.calls++;
    return name;
  }

  // ---- the hub's own tools

  const dispatcher = createDispatcher();
  dispatcher.add(
    {
      name: 'windows',
      title: 'Open windows',
      description: 'The open windows of the suite, with what assistants may do in each. Other tools take the id in `window`; without it they use the window that the person used last.',
      group: 'read',
      async run() {
        await askWindows();
        const ids = stableIds();
        const last = pick()?.window;
        return {
          windows: [...windows.values()].map(({ window, app, document, title, enabled, groups, tools }) => ({
            window: ids.get(window),
            app,
            document,
            title,
            assistants: enabled,
            allowed: groups,
            tools,
            usedLast: window === last,
            tarselLabel: window,
            ...(silent.has(window) && { answering: false }),
          })),
        };
      },
    },
    {
      name: 'applications',
      title: 'Applications',
      description: 'The applications of the suite: whether they are open, and what the person lets assistants do there.',
      group: 'read',
      async run() {
        await askWindows();
        const apps = SUITE.map(({ app, key }) => {
          const open = windowsOf(app);
          const enabled = open.filter((each) => each.enabled);
          const allowed: PermissionLevel[] = [...new Set(enabled.flatMap(({ groups }) => groups))];
          const tools = known.get(app)?.length ?? Math.max(0, ...enabled.map((each) => each.tools));
          const hostedAllowed = hosted && (hosted.on ? allowed.filter((level) => hosted.levels.includes(level)) : []);
          return { app, key, open: open.length > 0, windows: open.length, assistants: enabled.length > 0, allowed, ...(hostedAllowed && { hostedAllowed }), tools };
        });
        return { apps, toolsRevision: revisionNow(), ...(hosted && { hosted }) };
      },
    },
    {
      name: 'watch',
      title: 'Watch changes',
      description: 'Says which changes you want to hear of: kinds such as "changed", "added", "deleted", "saved", "undo", and applications. Without lists, all. Read them with notices.',
      group: 'read',
      inputSchema: { type: 'object', properties: { kinds: words, apps: words }, additionalProperties: false },
      run: ({ kinds = [], apps = [] }, { session }) => notices.watch(session.id, { kinds: kinds as string[], apps: apps as string[] }),
    },
    {
      name: 'notices',
      title: 'What has changed',
      description: 'What happened in the open files after the notice with the number `seq`, by the person or by assistants. Go on with the `last` of the answer.',
      group: 'read',
      after: ['watch'],
      inputSchema: {
        type: 'object',
        properties: { seq: { type: 'integer', minimum: 0, default: 0 }, limit: { type: 'integer', minimum: 1, maximum: 1000, default: 200 } },
        additionalProperties: false,
      },
      run: ({ seq = 0, limit = 200 }, { session }) => notices.after(session.id, seq as number, limit as number),
    },
  );

  revision = revisionNow();

  return {
    stableIds,
    pick,
    revisionNow,
    listTools,
    cancelCall,
    noteClient,
    /// What assistants did, newest first.
    activity: entries as readonly Activity[],

    /// A message of a window.
    receive(name: string, data: unknown, envelope: Envelope): void {
      const { from } = envelope;
      const record = windows.get(from);
      const source = () => ({ app: record?.app || plainLine(envelope.app, 40), window: from, stable: stableIds().get(from) ?? from });
      if (name === 'control.status') takeStatus(data, envelope);
      else if (name === 'control.change') notices.changed(source(), data);
      else if (name === 'edit.done') notices.stepped(source(), record?.document ?? null, data);
      if (!isRecord(data)) return;
      const call = pending.get(String(data.rid));
      if (name === 'control.answer') {
        if (call?.to === from && isRecord(data.answer)) call.done(data.answer as unknown as Rpc);
      } else if (name === 'control.progress') {
        if (call?.to !== from || !isRecord(data.note)) return;
        if (Date.now() - call.since < LONGEST_CALL) {
          clearTimeout(call.timer);
          call.timer = setTimeout(call.expire, CALL_TIME);
        }
        try {
          call.progress?.(data.note);
        } catch {
          // an assistant that has gone hears nothing
        }
      } else if (name === 'control.entry' && typeof data.tool === 'string') {
        entries.unshift({ ...(data as unknown as Activity), app: source().app, document: record?.document ?? null });
        entries.splice(MOST_ENTRIES);
      } else if (name === 'control.disconnect' && typeof data.sid === 'string') {
        cancelCalls(data.sid, from);
      }
    },

    /// A window has closed: nobody will answer what it was asked.
    left(window: string): void {
      windows.delete(window);
      lists.delete(window);
      silent.delete(window);
      notices.left(window);
      for (const call of [...pending.values()]) if (call.to === window) call.done(rpcError(null, -32001, 'The window was closed.'));
      tellRevision();
    },

    /// Answers a message of an assistant. `tell` sends it notifications about this very message.
    async handle(request: Rpc, session: string, tell: (message: Rpc) => void): Promise<Rpc | null> {
      noteClient(request, session);
      const { id, method, params } = request;
      if (method === 'notifications/cancelled') return void cancelCall(session, params?.requestId), null;
      if (id === undefined || id === null) return null;
      if (method === 'initialize') {
        const asked = params?.protocolVersion;
        const protocolVersion = PROTOCOLS.find((version) => version === asked) ?? PROTOCOLS[0];
        const capabilities = { tools: { listChanged: true }, logging: {} };
        return { jsonrpc: '2.0', id, result: { protocolVersion, capabilities, serverInfo: { name: 'halvyn', title: 'Halvyn', version }, instructions: GREETING } };
      }
      if (method === 'logging/setLevel') return { jsonrpc: '2.0', id, result: {} };
      if (method === 'tools/list') return listTools(session, request);
      return (method === 'tools/call' && (await forward(request, session, tell))) || dispatcher.handle(request, { session, client: clientOf.get(session) });
    },

    /// An assistant has gone.
    ended(session: string): void {
      cancelCalls(session);
      notices.ended(session);
      clientOf.delete(session);
      post('control.ended', { sid: session });
    },

    close(): void {
      notices.close();
      for (const call of [...pending.values()]) call.done(rpcError(null, -32001, 'Halvyn was closed.'));
    },
  };
}

const words = { type: 'array', items: { type: 'string', maxLength: 40 }, maxItems: 20 } as const;

const CLIENT_INFO = 'io.modelcontextprotocol/clientInfo';

/// Clients of the newer protocol say with every request who they are.
const isNewer = ({ params }: Rpc): boolean => isRecord(params?._meta) && (CLIENT_INFO in params._meta || 'io.modelcontextprotocol/protocolVersion' in params._meta);

function publicTool(tool: ListedTool, key: string, title: string): ListedTool {
  const window = { type: 'string', maxLength: 300, description: `Which ${title} window, by its id from windows. Without it, the one that was used last.` } as const;
  const { inputSchema } = tool;
  return { ...tool, name: `${key}_${tool.name}`, inputSchema: { ...inputSchema, properties: { ...inputSchema.properties, window } } };
}
