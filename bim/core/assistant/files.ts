/// The files that assistants may reach: those inside the folders that the person gave them, and nothing that a
/// path or a link leads to outside. While an operation runs `into` a path, whatever the application saves or
/// downloads lands there, and the application stays busy, so that the person's own save can't land there too.

import type { DirEntry } from '../../../base/desktop';
import { ToolError } from '../../../base/tool-dispatcher';
import { type FileData, toBytes } from '../../../shell/files/data';
import type { Host, SaveResult } from '../../../shell/files/host';
import { lastPart, pathFile } from '../../../shell/files/host-file';
import { joinParts, pathInside, pathParts } from './paths';

export interface FilesParts {
  host: Host;
  title: string; // of the application
  folders(): string[]; // in force now
  /// Whether the desktop host was started without a window of the person's, who then named the folders.
  windowless(): boolean;
  /// Whether another open model than the one that is saved has this file.
  taken?(path: string): boolean;
  /// Runs a task while the application is busy with it, or not at all when it is busy already.
  hold(task: () => Promise<void>): Promise<void>;
}

export interface Written<T> {
  result: T;
  written: string[]; // full paths
  errors: string[];
}

export interface AssistantFiles {
  readonly available: boolean;
  readonly saving: boolean;
  /// The full path, or a refusal with words for the assistant. A relative path lies in the first folder.
  resolve(path: string): Promise<string>;
  write(path: string, data: FileData, overwrite?: boolean): Promise<string>;
  open(path: string): Promise<string>;
  /// What lies in a folder; without a path, in each of those that assistants may use.
  list(path?: string): Promise<{ folder: string; entries: DirEntry[] }[]>;
  into<T>(path: string, operation: () => Promise<T> | T, overwrite?: boolean): Promise<Written<T>>;
  takeSave(data: FileData, name: string): Promise<SaveResult> | null;
}

interface SaveRun {
  path: string;
  overwrite: boolean;
  written: string[];
  errors: string[];
  pending: Set<Promise<unknown>>;
  count: number; // files handed over so far
}

export function makeAssistantFiles({ host, title, folders, windowless, taken = () => false, hold }: FilesParts): AssistantFiles {
  const { desktop } = host;
  const own = new Map<string, string>(); // stamps of what assistants have written in this page, by path
  let run: SaveRun | null = null;

  const outside = (path: string, inForce: string[]) =>
    new ToolError('not_allowed', `"${path}" is outside the folders assistants may use: ${inForce.join(', ')}.`, { refused: true });

  async function resolve(path: string): Promise<string> {
    if (!self.available) throw new ToolError('unsupported', 'File paths work only in the desktop host.');
    const inForce = folders();
    if (!inForce.length) {
      const message = windowless()
        ? 'This Tarsel was started with no folder: start it again with --root <folder> (it may be given more than once).'
        : `The person has not given assistants any folder: they can add one in ${title}: Settings › Assistants › Folders.`;
      throw new ToolError('not_allowed', message, { refused: true, retry: 'after_change' });
    }
    const given = pathParts(path);
    if (!given) throw new ToolError('invalid_argument', `"${String(path).slice(0, 200)}" is not a usable path (".." and control characters are refused).`);
    const first = pathParts(inForce[0])!;
    const full = joinParts(given.root ? given : { ...first, parts: [...first.parts, ...given.parts] });
    if (!inForce.some((folder) => pathInside(full, folder))) throw outside(full, inForce);
    const [real, ...reals] = await Promise.all([full, ...inForce].map((each) => desktop!.realPath!(each)));
    if (!reals.some((folder) => pathInside(real, folder))) throw outside(full, inForce);
    return full;
  }

  /// Null when there is no such file; where the host knows no stamps, all states of a file are one.
  const stampOf = async (path: string): Promise<string | null> => (desktop!.stamp ? desktop!.stamp(path) : (await desktop!.exists!(path)) ? '' : null);

  async function handOver(into: SaveRun, data: FileData, name: string): Promise<SaveResult> {
    const folder = into.path.slice(0, -lastPart(into.path).length);
    const path = into.count++ ? folder + (lastPart(name) || 'Untitled') : into.path;
    try {
      const full = await self.write(path, data, into.overwrite);
      into.written.push(full);
      const target = pathFile(full, desktop!);
      await host.recent.add(target, 'save');
      return { ok: true, how: 'written', target, name: target.name, path: full };
    } catch (error) {
      const failure = error instanceof Error ? error : new Error(String(error));
      into.errors.push(failure.message);
      return { ok: false, error: failure };
    }
  }

  const self: AssistantFiles = {
    // without knowing where links lead, no folder could be kept to
    available: !!(desktop?.writeFile && desktop.readFile && desktop.exists && desktop.realPath),
    get saving() {
      return run !== null;
    },
    resolve,

    async write(path, data, overwrite = false) {
      const full = await resolve(path);
      const name = lastPart(full);
      if (taken(full)) throw new ToolError('failed', `${name} is open as a model of its own, which would lose what it shows. Write to another path.`);
      const now = await stampOf(full);
      // its own last state an assistant may replace, but not what somebody has made of it since
      if (!overwrite && now !== null && now !== own.get(full)) {
        throw new ToolError('failed', `${name} already exists in ${full.slice(0, -name.length - 1) || full.slice(0, -name.length)}. Pass overwrite: true to replace it.`);
      }
      const written = await desktop!.writeFile!(full, await toBytes(data));
      own.set(full, written || ((await stampOf(full)) ?? ''));
      return full;
    },

    async open(path) {
      const full = await resolve(path);
      if (!host.openHandlers.length) throw new ToolError('unsupported', `${title} cannot open files from a path.`);
      if (!(await desktop!.exists!(full))) throw new ToolError('not_found', `There is no file ${full}.`);
      const file = pathFile(full, desktop!);
      void host.recent.add(file, 'open');
      await Promise.all(host.openHandlers.map((handler) => Promise.resolve([file]).then(handler)));
      return full;
    },

    async list(path) {
      const wanted = path === undefined ? folders() : [path];
      const found = await Promise.all((wanted.length ? wanted : ['.']).map(async (each) => {
        const folder = await resolve(each);
        const entries = await desktop!.listDir?.(folder);
        if (!entries) throw new ToolError('not_found', `There is no folder ${folder}.`);
        return { folder, entries: entries.filter(({ name }) => !name.startsWith('.')).sort((a, b) => a.name.localeCompare(b.name, 'en', { numeric: true })) };
      }));
      return found;
    },

    async into(path, operation, overwrite = false) {
      const full = await resolve(path);
      type Outcome = { done: Written<Awaited<ReturnType<typeof operation>>> } | { error: unknown };
      const outcomes: Outcome[] = [];
      await hold(async () => {
        const own: SaveRun = { path: full, overwrite, written: [], errors: [], pending: new Set(), count: 0 };
        run = own;
        try {
          const result = await operation();
          // a download that the operation began writes after it
          while (own.pending.size) await Promise.all(own.pending);
          outcomes.push({ done: { result, written: [...own.written], errors: [...own.errors] } });
        } catch (error) {
          outcomes.push({ error });
        } finally {
          run = null;
        }
      });
      const [outcome] = outcomes;
      if (!outcome) throw new ToolError('busy', `${title} is busy: try again in a moment.`);
      if ('error' in outcome) throw outcome.error;
      return outcome.done;
    },

    takeSave(data, name) {
      const into = run;
      if (!into) return null;
      const writing = handOver(into, data, name).finally(() => into.pending.delete(writing));
      into.pending.add(writing);
      return writing;
    },
  };
  return self;
}
