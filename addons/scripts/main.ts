/// A panel to write a Lua script in and run it. All that a run draws is one undo step, and a run that fails or is stopped
/// leaves the model as it was.

import type { HalvynApi, PanelHandle } from '../../shell/addons/api';
import type { ScriptTool } from './lua';
import type { FromScript, ToScript } from './lua.worker';

const LONGEST = 120_000; // ms of a run
const MOST_SAID = 100_000; // characters
const FIRST = `-- A room with a door. wj.help(wj.walls_add) says what a tool takes.
local room = wj.walls_add{ points = { {0, 0}, {5000, 0}, {5000, 4000}, {0, 4000} }, closed = true }
wj.opening_add{ wall = room.walls[1], kind = "door", offset = 2000 }
print(#room.walls .. " walls")
`;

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

  const source = make('textarea', { className: 'input', spellcheck: false, rows: 16, value: String(api.storage.get('source', FIRST)) });
  source.setAttribute('aria-label', t('source'));
  source.style.cssText = 'width: 100%; min-height: 24rem; resize: vertical; font-family: ui-monospace, monospace; white-space: pre; tab-size: 2';
  source.oninput = () => api.storage.set('source', source.value);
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
  const offer = async () => {
    if (insert.length > 1 || !api.model.current()) return;
    for (const { name, inputSchema } of await api.draw.tools()) insert.add(new Option(name, template(name, inputSchema as Schema)));
  };
  insert.onpointerdown = insert.onfocus = () => void offer().catch(() => {});

  const run = async () => {
    if (stop) return;
    output.textContent = '';
    let worker: Worker | null = null;
    let timer = 0;
    const stopped = new Promise<never>((_, fail) => (stop = (why) => fail(new Stopped(why))));
    stopped.catch(() => {});
    button.textContent = t('stop');
    try {
      const tools = await api.draw.tools();
      await api.model.steps(t('step'), () => {
        const own = (worker = new Worker(new URL('./lua.worker.ts', import.meta.url), { type: 'module' }));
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
        answer({ t: 'run', source: source.value, tools: tools.map(({ name, description, inputSchema }): ScriptTool => ({ name, args: Object.keys((inputSchema as Schema).properties ?? {}), help: helpOf(name, description, inputSchema as Schema) })) });
        return Promise.race([ended, stopped]).finally(() => own.terminate());
      });
      say(t('done'));
    } catch (error) {
      const why = error instanceof Error ? error.message : String(error);
      say(error instanceof Stopped ? why : t('failed', { why }));
    } finally {
      clearTimeout(timer);
      (worker as Worker | null)?.terminate();
      stop = null;
      button.textContent = t('run');
    }
  };

  return api.ui.panelTab({
    id: 'scripts',
    title: api.name,
    render: (element) => element.append(source, make('div', { className: 'line' }, button, insert), output),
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
export function template(name: string, { properties = {}, required = [] }: Schema): string {
  const blank = (key: string) => (properties[key]?.enum ? JSON.stringify(properties[key].enum![0]) : (BLANKS[properties[key]?.type ?? ''] ?? 'nil'));
  return required.length ? `wj.${name}{ ${required.map((key) => `${key} = ${blank(key)}`).join(', ')} }` : `wj.${name}()`;
}

const helpOf = (name: string, description: string, schema: Schema): string =>
  [description, '', template(name, schema), ...Object.entries(schema.properties ?? {}).map(([key, { type = 'any', enum: words, description: about }]) => `  ${key} (${words ? words.join(' | ') : type}${schema.required?.includes(key) ? ', needed' : ''})${about ? `: ${about}` : ''}`)].join('\n');

function make<K extends keyof HTMLElementTagNameMap>(tag: K, properties: Partial<HTMLElementTagNameMap[K]>, ...children: (Node | string)[]): HTMLElementTagNameMap[K] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}
