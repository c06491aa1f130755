/// A panel to write a script in, Lua or Python, and run it. All that a run draws is one undo step, and a run that fails or is stopped
/// leaves the model as it was.

import type { HalvynApi, PanelHandle } from '../../shell/addons/api';
import type { ScriptTool } from './lua';
import type { FromScript, ToScript } from './script.worker';

const LONGEST = 120_000; // ms of a run
const MOST_SAID = 100_000; // characters
type Language = 'lua' | 'python';
const FIRST: Record<Language, string> = {
  lua: `-- A room with a door. wj.help(wj.walls_add) says what a tool takes.
local room = wj.walls_add{ points = { {0, 0}, {5000, 0}, {5000, 4000}, {0, 4000} }, closed = true }
wj.opening_add{ wall = room.walls[1], kind = "door", offset = 2000 }
print(#room.walls .. " walls")
`,
  python: `# A room with a door. help(wj.walls_add) says what a tool takes.
import orvane as wj
room = wj.walls_add(points=[[0, 0], [5000, 0], [5000, 4000], [0, 4000]], closed=True)
wj.opening_add(wall=room["walls"][0], kind="door", offset=2000)
print(len(room["walls"]), "walls")
`,
};

interface Schema {
  properties?: Record<string, { type?: string; description?: string; enum?: unknown[] }>;
  required?: string[];
}

export function activate(api: HalvynApi): void {
  let panel: PanelHandle | null = null;
  api.commands.add('open', () => (panel ??= makePanel(api)).show(), { label: api.t('open'), tip: api.t('tip'), icon: 'file-code' });
}

function makePanel(api: HalvynApi): PanelHandle {
  const { t } = api;
  let stop: ((why: string) => void) | null = null;
  api.onDeactivate(() => stop?.(t('stopped')));

  const language = make('select', { className: 'select' }, new Option('Lua', 'lua'), new Option('Python', 'python'));
  language.setAttribute('aria-label', t('language'));
  language.value = api.storage.get('language') === 'python' ? 'python' : 'lua';
  const chosen = () => language.value as Language;
  const kept = () => String(api.storage.get(`source.${chosen()}`, FIRST[chosen()]));
  const source = make('textarea', { className: 'input', spellcheck: false, rows: 16, value: kept() });
  source.setAttribute('aria-label', t('source'));
  source.style.cssText = 'width: 100%; min-height: 24rem; resize: vertical; font-family: ui-monospace, monospace; white-space: pre; tab-size: 2';
  source.oninput = () => api.storage.set(`source.${chosen()}`, source.value);
  // Tab indents; Escape lets the keyboard go on
  source.onkeydown = (event) => {
    if (event.key === 'Escape') source.blur();
    if (event.key === 'Enter' && event.ctrlKey) void run();
    if (event.key !== 'Tab' || event.shiftKey) return;
    event.preventDefault();
    source.setRangeText('  ', source.selectionStart, source.selectionEnd, 'end');
  };
  const output = make('pre', { className: 'muted' });
  output.setAttribute('role', 'log');
  output.setAttribute('aria-label', t('output'));
  output.style.cssText = 'white-space: pre-wrap; overflow-wrap: anywhere';
  const say = (text: string) => (output.textContent = `${output.textContent}${text}\n`.slice(-MOST_SAID));

  const button = make('button', { type: 'button', className: 'button small primary', onclick: () => (stop ? stop(t('stopped')) : void run()) }, t('run'));
  const insert = make('select', { className: 'select' }, new Option(t('insert'), ''));
  insert.setAttribute('aria-label', t('insert'));
  insert.onchange = () => {
    source.setRangeText(insert.value, source.selectionStart, source.selectionEnd, 'end');
    insert.value = '';
    source.focus();
    source.dispatchEvent(new Event('input'));
  };
  language.onchange = () => {
    api.storage.set('language', chosen());
    source.value = kept();
    source.setSelectionRange(0, 0);
    source.scrollTo(0, 0);
    insert.length = 1; // they are written otherwise
  };
  const offer = async () => {
    if (insert.length > 1 || !api.model.current()) return;
    for (const { name, inputSchema } of await api.draw.tools()) insert.add(new Option(name, template(name, inputSchema as Schema, chosen())));
  };
  insert.onpointerdown = insert.onfocus = () => void offer().catch(() => {});

  let worker: Worker | null = null; // stays for the next run, as the Python interpreter takes long to come
  const dismiss = () => {
    worker?.terminate();
    worker = null;
  };
  api.onDeactivate(dismiss);
  const run = async () => {
    if (stop) return;
    output.textContent = '';
    const python = chosen() === 'python';
    if (python && !('Suspending' in WebAssembly)) return say(t('nojspi'));
    let timer = 0;
    const stopped = new Promise<never>((_, fail) => (stop = (why) => fail(new Stopped(why))));
    stopped.catch(() => {});
    button.textContent = t('stop');
    try {
      const tools = await api.draw.tools();
      const folder = python ? (await import('./python-files')).pythonFolder() : undefined;
      if (python && !worker) say(t('loading'));
      await api.model.steps(t('step'), () => {
        const own = (worker ??= new Worker(new URL('./script.worker.ts', import.meta.url), { type: 'module' }));
        timer = window.setTimeout(() => stop?.(t('late', { n: LONGEST / 1000 })), LONGEST);
        const answer = (message: ToScript) => own.postMessage(message);
        const ended = new Promise<void>((done, fail) => {
          own.onerror = ({ message }) => fail(new Stopped(t('crashed', { why: message ?? '' })));
          own.onmessage = async ({ data }: MessageEvent<FromScript>) => {
            if (data.t === 'print') say(data.text);
            else if (data.t === 'end') return data.fault === undefined ? done() : fail(new Error(data.fault));
            else {
              const { id, tool, args } = data;
              const schema = tools.find(({ name }) => name === tool)?.inputSchema;
              try {
                answer({ t: 'answer', id, value: await api.draw.run(tool, fitEmpty(schema, args) as Record<string, unknown>) });
              } catch (error) {
                answer({ t: 'answer', id, fault: error instanceof Error ? error.message : String(error) });
              }
            }
          };
        });
        answer({ t: 'run', source: source.value, python: folder, tools: tools.map(({ name, description, inputSchema }): ScriptTool => ({ name, args: Object.keys((inputSchema as Schema).properties ?? {}), help: helpOf(name, description, inputSchema as Schema, chosen()) })) });
        return Promise.race([ended, stopped]);
      });
      say(t('done'));
    } catch (error) {
      const why = error instanceof Error ? error.message : String(error);
      say(error instanceof Stopped ? why : t('failed', { why }));
      if (error instanceof Stopped) dismiss(); // it may still run
    } finally {
      clearTimeout(timer);
      stop = null;
      button.textContent = t('run');
    }
  };

  return api.ui.panelTab({
    id: 'scripts',
    title: api.name,
    render: (element) => element.append(source, make('div', { className: 'line' }, button, language), insert, output),
  });
}

class Stopped extends Error {}

// ---- tools as scripts see them

/// An empty Lua table may be a list or a record: the schema says which.
export function fitEmpty(schema: unknown, value: unknown, depth = 0): unknown {
  if (depth > 40 || typeof schema !== 'object' || schema === null || typeof value !== 'object' || value === null) return value;
  const { type, items, properties = {}, additionalProperties } = schema as { type?: string | string[]; items?: unknown; properties?: Record<string, unknown>; additionalProperties?: unknown };
  const types = [type].flat();
  const only = (wanted: string, other: string) => types.includes(wanted) && !types.includes(other);
  if (Array.isArray(value)) return !value.length && only('object', 'array') ? {} : value.map((each) => fitEmpty(items, each, depth + 1));
  const entries = Object.entries(value);
  if (!entries.length) return only('array', 'object') ? [] : value;
  return Object.fromEntries(entries.map(([key, each]) => [key, fitEmpty(Object.hasOwn(properties, key) ? properties[key] : additionalProperties, each, depth + 1)]));
}

const BLANKS: Record<string, string> = { number: '0', integer: '0', string: "''", boolean: 'false', array: '{}', object: '{}' };

/// A call with what the tool must be told.
export function template(name: string, { properties = {}, required = [] }: Schema, language: Language): string {
  const python = language === 'python';
  const blank = (key: string) => {
    const { type = '', enum: words } = properties[key] ?? {};
    if (words) return JSON.stringify(words[0]);
    return (python ? { boolean: 'False', array: '[]' }[type] : undefined) ?? BLANKS[type] ?? (python ? 'None' : 'nil');
  };
  if (python) return `wj.${name}(${required.map((key) => `${key}=${blank(key)}`).join(', ')})`;
  return required.length ? `wj.${name}{ ${required.map((key) => `${key} = ${blank(key)}`).join(', ')} }` : `wj.${name}()`;
}

const helpOf = (name: string, description: string, schema: Schema, language: Language): string =>
  [description, '', template(name, schema, language), ...Object.entries(schema.properties ?? {}).map(([key, { type = 'any', enum: words, description: about }]) => `  ${key} (${words ? words.join(' | ') : type}${schema.required?.includes(key) ? ', needed' : ''})${about ? `: ${about}` : ''}`)].join('\n');

function make<K extends keyof HTMLElementTagNameMap>(tag: K, properties: Partial<HTMLElementTagNameMap[K]>, ...children: (Node | string)[]): HTMLElementTagNameMap[K] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}
