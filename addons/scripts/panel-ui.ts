/// The panel to write, record, keep and run scripts in.

import type { HalvynApi, PanelHandle } from '../../shell/addons/api';
import { download, iconButton, make, pick } from './dom';
import { EXAMPLES } from './examples';
import { freeId, readPluginFolder, type ScriptStore, type StoredScript } from './folders';
import { askInputs } from './form-ui';
import { type Answers, parseHeader, setHeaderLine } from './headers';
import { Stopped, scriptHost } from './host';
import { createRecorder } from './record';
import { keeper, type LoadRecord, PYTHON_MB } from './runtimes';
import { describeTools, type Language, template, type ToolEntry } from './tools';
import './scripts.css';

type Tone = 'info' | 'error' | 'success' | '';

const MOST_LINES = 2000; // of the console
const MOST_TOOLS = 300; // listed at once
const LARGEST_FILE = 1024 * 1024; // bytes
const SETTLED = 800; // ms after an edit until the steps of a recording are counted again
const ENDINGS: Record<Language, string> = { python: '.py', lua: '.lua' };

/**
 * The handle of the tab, with a way to run a kept script that is not in the editor. The commands
 * for kept scripts show the panel first and then call it.
 */
export interface ScriptsPanel extends PanelHandle {
  runStored(script: StoredScript): void;
}

/**
 * Builds all elements once and returns the handle. Many handlers name constants that are declared
 * further down, which works because they run only after this function has reached its end; a call
 * moved up among the declarations could throw. Whoever changes the store here also calls
 * storeChanged, so that the commands are offered anew.
 */
export function makePanel(api: HalvynApi, store: ScriptStore, storeChanged: () => void): ScriptsPanel {
  const { t, storage } = api;
  const icon = (name: string) => globalThis.wjIconSet?.node(name);

  // ---- the console

  const output = make('div', { className: 'scripts-console' });
  output.setAttribute('role', 'log');
  output.setAttribute('aria-label', t('output'));
  const say = (text: string, tone: Tone = '', show = true): HTMLElement => {
    const line = make('div', { className: tone }, text);
    const at = Number(/\bline (\d+)/.exec(tone === 'error' ? text : '')?.[1]);
    if (at) {
      line.setAttribute('role', 'button');
      line.tabIndex = 0;
      line.onclick = () => goTo(at);
      line.onkeydown = ({ key }) => {
        if (key === 'Enter') goTo(at);
      };
      gutterMarks.fault = at;
      paintGutter();
    }
    put([line], show);
    return line;
  };
  // Drops the oldest lines once the new ones are in: with 2,000 lines there and 5 added, the first
  // 5 go. The scroll comes last, when the height is final.
  const put = (lines: HTMLElement[], show = true) => {
    output.append(...lines);
    if (show) showOutput();
    while (output.childElementCount > MOST_LINES) output.firstElementChild!.remove();
    output.scrollTop = output.scrollHeight;
  };
  const clear = () => {
    output.replaceChildren();
    gutterMarks.fault = 0;
    paintGutter();
  };

  // ---- the text

  const language = make('select', { className: 'select' }, new Option('Python', 'python'), new Option('Lua', 'lua'));
  language.setAttribute('aria-label', t('language'));
  const gutter = make('div', { className: 'scripts-gutter' });
  gutter.setAttribute('aria-hidden', 'true');
  const source = make('textarea', { spellcheck: false });
  source.setAttribute('aria-label', t('source'));
  source.setAttribute('autocapitalize', 'off');
  const editor = make('div', { className: 'scripts-editor' }, gutter, source);
  // Lines counted from 1, with 0 for no mark. If both fall on one line, the place where the script
  // rests wins over the fault.
  const gutterMarks = { here: 0, fault: 0 };
  // Adds or removes just the rows by which the gutter differs from the text, then sets the classes
  // of all rows. A text that ends in a line break has an empty last line, which gets a number too.
  const paintGutter = () => {
    const lines = source.value.split('\n').length;
    while (gutter.childElementCount > lines) gutter.lastElementChild!.remove();
    while (gutter.childElementCount < lines) gutter.append(make('div', {}, String(gutter.childElementCount + 1)));
    [...gutter.children].forEach((row, i) => (row.className = i + 1 === gutterMarks.here ? 'here' : i + 1 === gutterMarks.fault ? 'fault' : ''));
    gutter.scrollTop = source.scrollTop;
  };
  source.onscroll = () => (gutter.scrollTop = source.scrollTop);

  const chosen = (): Language => (language.value === 'lua' ? 'lua' : 'python');
  const storedAs = (of: Language) => `source.${of}`;
  // Replaces the whole text. Setting the value from code fires no input event, so edited is called
  // by hand. That saves the text under the language now chosen, so the language has to be switched
  // before this is called.
  const write = (text: string) => {
    source.value = text;
    source.setSelectionRange(0, 0);
    source.scrollTo(0, 0);
    edited();
  };
  const edited = () => {
    storage.set(storedAs(chosen()), source.value);
    gutterMarks.fault = 0;
    paintGutter();
  };
  source.oninput = edited;
  // The line, from 1, that holds a character position: in "a\nb", position 2 has one break before
  // it and gives 2.
  const lineAt = (place: number) => source.value.slice(0, place).split('\n').length;
  const goTo = (line: number) => {
    const start = source.value.split('\n').slice(0, line - 1).join('\n').length + (line > 1 ? 1 : 0);
    source.focus();
    source.setSelectionRange(start, start);
    // Leaves about four lines in sight above the target. For the first lines the result is
    // negative, which the browser takes as 0.
    source.scrollTop = (line - 5) * (source.scrollHeight / Math.max(1, lineAt(source.value.length)));
  };
  // Tab indents; Escape lets the keyboard go on
  source.onkeydown = (event) => {
    if (event.key === 'Escape') source.blur();
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      if (event.shiftKey) runSelection();
      else runAll();
    }
    if (event.key !== 'Tab' || event.shiftKey) return;
    event.preventDefault();
    insert('  ');
  };
  /// As typed, so that the browser's own undo takes it back.
  const insert = (text: string) => {
    source.focus();
    // The second way is for browsers that refuse the command. It fires no input event, hence the
    // call of edited below; after the first way that call merely repeats the same saving.
    if (!document.execCommand('insertText', false, text)) source.setRangeText(text, source.selectionStart, source.selectionEnd, 'end');
    edited();
  };

  let open: StoredScript | null = null; // the stored script in the editor
  // Puts the text last kept for a language into the editor, or its first example if there is none
  // or it is empty. The text that it replaces is not saved here: callers do that first. The select
  // changes before write, which saves under the chosen language.
  const choose = (next: Language) => {
    storage.set('lang', next);
    language.value = next;
    const kept = storage.get(storedAs(next));
    open = null;
    write(typeof kept === 'string' && kept ? kept : EXAMPLES[next][0].source);
    paintLists();
  };
  // The language of the text now in the editor. When the change event comes, the select already
  // holds the new value, so the old text could not be filed under its own language without this.
  let before: Language = storage.get('lang') === 'lua' ? 'lua' : 'python';
  language.onchange = () => {
    storage.set(storedAs(before), source.value);
    before = chosen();
    choose(before);
  };
  // The same change made from code, where the select fires no event; so it saves the old text and
  // moves "before" along itself. If the language is the same already, nothing happens, and the
  // open script stays as it is.
  const switchTo = (next: Language) => {
    if (next === chosen()) return;
    storage.set(storedAs(chosen()), source.value);
    before = next;
    choose(next);
  };

  // ---- running

  const progress = make('progress', { className: 'progress', max: 1, hidden: true });
  // The latest record of each file, so that a newer one replaces the older instead of being added
  // to it.
  const loads: Record<Language, Map<string, LoadRecord>> = { python: new Map(), lua: new Map() };
  const loadLines: Partial<Record<Language, HTMLElement>> = {};
  // Shows one progress for all files of a language: with 3 of 10 bytes of one and 10 of 10 of
  // another, it is 13 of 20, so 65%. Records without a total are passed over, which also keeps the
  // division from 0. The bar hides when all files known so far are in, and shows again if another
  // one starts.
  const load = (record: LoadRecord) => {
    if (!record.total) return;
    const of: Language = record.file === 'lua.wasm' ? 'lua' : 'python';
    loads[of].set(record.file, record);
    const sum = (part: 'loaded' | 'total') => [...loads[of].values()].reduce((all, each) => all + each[part], 0);
    const [loaded, total] = [sum('loaded'), sum('total')];
    const [mb, done] = [of === 'lua' ? 1 : PYTHON_MB, loaded >= total];
    progress.hidden = done;
    progress.value = Math.min(1, loaded / total);
    const line = (loadLines[of] ??= say('', 'info')); // one line for each download
    line.textContent = t(`run.${of === 'lua' ? 'lua.' : ''}${done ? 'loaded' : 'loading'}`, { mb, pct: Math.round((loaded / total) * 100) });
  };
  const host = scriptHost(api, {
    // One print may hold many lines. Those beyond what the console can keep are cut off before
    // elements are made for them.
    print: (text) => put(text.split('\n').slice(-MOST_LINES).map((line) => make('div', {}, line))),
    load,
    held(line) {
      gutterMarks.here = line;
      paintGutter();
      say(t('run.held', { line }), 'info');
    },
  });

  // What was last answered, by the name of the script, to fill its form the next time. Text that
  // belongs to no kept script shares the name ''.
  const lastAnswers = new Map<string, Answers>();
  interface Wanted {
    source: string;
    language: Language;
    name?: string; // of a stored script
    offset?: number;
    hold?: number;
  }
  // Takes a script through the checks, its header and its form to the host, and reports the end.
  // The checks come before clear, so a refused run leaves the earlier output in place. The name
  // here is that of the kept script; the host gets another one, for the undo step, in which the
  // button name of the header comes first.
  const run = async ({ name = '', hold, ...script }: Wanted): Promise<void> => {
    if (host.busy) return void say(t('run.busy'), 'info');
    if (!script.source.trim()) return void say(t('run.empty'), 'info');
    // The Python path needs WebAssembly to be able to wait for a promise; Suspending is the sign
    // that the browser has this.
    if (script.language === 'python' && !('Suspending' in WebAssembly)) return void say(t('run.nojspi'), 'error');
    if (!api.model.current()) return void say(t('run.nomodel'), 'info');
    clear();
    const header = parseHeader(script.source, script.language);
    for (const { key, values } of header.errors) say(t(key, values), 'error');
    // a script that expects answers never runs without them
    if (header.errors.some(({ input }) => input)) return void say(t('scripts.header.bad'), 'error');
    const label = header.button || name || t('panel.title');
    let inputs: Answers | null = {};
    if (header.inputs.length) {
      inputs = await askInputs(t, label, header.inputs, lastAnswers.get(name));
      // No answers means that the form was given up, which ends the run before anything has
      // started.
      if (!inputs) return;
      lastAnswers.set(name, inputs);
    }
    // Asked again because another run may have begun while the form was open.
    if (host.busy) return void say(t('run.busy'), 'info');
    // Each run counts its downloads from nothing and gets new progress lines, as clear has taken
    // the old ones out of the console.
    for (const each of Object.values(loads)) each.clear();
    delete loadLines.python;
    delete loadLines.lua;
    paintRun(true);
    try {
      await host.run({ ...script, name: header.button || name || t('source'), inputs, hold });
      say(t('done'), 'success');
    } catch (error) {
      const why = error instanceof Error ? error.message : String(error);
      // A run ended from outside is told as information, in its own words; a fault of the script
      // is told as an error, which lets say look for its line.
      say(error instanceof Stopped ? why : t('failed', { why }), error instanceof Stopped ? 'info' : 'error');
    } finally {
      progress.hidden = true;
      gutterMarks.here = 0;
      paintGutter();
      paintRun(false);
    }
  };
  const whole = (): Wanted => ({ source: source.value, language: chosen(), name: open?.name });
  const runAll = () => void run(whole());
  const runSelection = () => {
    const { selectionStart: from, selectionEnd: to } = source;
    void run(from === to ? whole() : { ...whole(), source: source.value.slice(from, to), offset: lineAt(from) - 1 });
  };
  // Starts a run that rests before the cursor's line, or, if one rests already, sends it on to
  // that line. The mark is taken away before it goes on, since the next rest sets its own. A run
  // that is busy but not resting is turned down by run.
  const runToCursor = () => {
    if (chosen() === 'lua') return void say(t('lang.lua.nostep'), 'info');
    const line = lineAt(source.selectionStart);
    if (!host.resting) return void run({ ...whole(), hold: line });
    gutterMarks.here = 0;
    paintGutter();
    host.goOn(line);
  };

  // Asks the host at the time of the click, so one button serves to run and to stop.
  const runButton = make('button', { type: 'button', className: 'button small primary', onclick: () => (host.busy ? host.stop() : runAll()) }, t('run'));
  runButton.title = t('run.tip');
  const paintRun = (busy: boolean) => (runButton.textContent = t(busy ? 'stop' : 'run'));

  // ---- recording

  const recorder = createRecorder((tool, args) => api.draw.run(tool, args));
  const recordButton = make('button', { type: 'button', className: 'button small', onclick: () => void record() }, t('record'));
  recordButton.title = t('record.tip');
  let counting = 0;
  const paintRecord = (steps?: number) => {
    recordButton.textContent = recorder.active ? t('record.stop', { n: steps ?? 0 }) : t('record');
    recordButton.setAttribute('aria-pressed', String(recorder.active));
  };
  // Starts or ends a recording, depending on the recorder's state. The button is disabled while
  // either is under way, so a second click can't begin the other half too early.
  const record = async () => {
    if (!api.model.current()) return void say(t('run.nomodel'), 'info');
    if (host.busy) return void say(t('run.busy'), 'info');
    recordButton.disabled = true;
    try {
      if (!recorder.active) {
        showOutput();
        await recorder.start();
        say(t('record.started'), 'info', false); // the person may have turned to another page meanwhile
      } else {
        clearTimeout(counting);
        const { text, steps, comments } = await recorder.stop();
        // Comments alone are worth keeping even when no step was found. The switch to Python comes
        // before write, or the text would be saved as Lua. As the switch does nothing if Python is
        // chosen already, the open script is let go separately; otherwise keeping the recording
        // would replace that script.
        if (steps || comments) {
          switchTo('python');
          open = null;
          write(text);
          say(t('record.done', { n: steps }), 'success');
        } else say(t('record.nothing'), 'info');
      }
    } catch (error) {
      say(error instanceof Error ? error.message : String(error), 'error');
    } finally {
      recordButton.disabled = false;
      paintRecord();
    }
  };
  api.model.onChange((why) => {
    if (!recorder.active) return;
    if (why === 'document') {
      recorder.cancel(); // its first picture is of another model
      say(t('record.lost'), 'info');
      return paintRecord();
    }
    clearTimeout(counting);
    // Each change starts the wait anew, so a burst of edits leads to one count, 800 ms after the
    // last. By the time the count arrives the recording may be over, so that is checked before
    // painting.
    counting = window.setTimeout(() => void recorder.count().then((n) => recorder.active && paintRecord(n)).catch(() => {}), SETTLED);
  });

  // ---- files

  const saveFile = () => download(source.value, `${(open?.name ?? 'script').replace(/[^\p{L}\p{N} _-]+/gu, '').trim() || 'script'}${ENDINGS[chosen()]}`, chosen() === 'lua' ? 'text/x-lua' : 'text/x-python');
  const openFile = async () => {
    const [file] = await pick({ accept: '.py,.lua,text/plain' });
    if (!file) return;
    const text = file.size > LARGEST_FILE ? null : await file.text().catch(() => null);
    // Too large, unreadable and binary files get the same message; a zero character is taken as
    // the sign of a binary one.
    if (text === null || text.includes('\0')) return void say(t('file.bad', { name: file.name }), 'error');
    // The ending decides the language, and the switch comes before write so that the text is saved
    // in the right place. With another ending, such as .txt, the chosen language stays.
    if (/\.lua$/i.test(file.name)) switchTo('lua');
    if (/\.py$/i.test(file.name)) switchTo('python');
    open = null;
    write(text);
  };
  const openFolder = async () => {
    const files = await pick({ webkitdirectory: true, multiple: true });
    if (!files.length) return;
    const folder = files[0].webkitRelativePath.split('/')[0] || 'folder';
    // Paths lose the chosen folder itself: "tools/a/b.py" becomes "a/b.py". Files that are not
    // Python, are too large or can't be read stay in the list with null as their text.
    const inside = await Promise.all(files.map(async (file) => ({
      path: file.webkitRelativePath.split('/').slice(1).join('/') || file.name,
      text: file.size <= LARGEST_FILE && /\.py$/i.test(file.name) ? await file.text().catch(() => null) : null,
    })));
    // Comes before the ids are listed below, so new ids are weighed against the store as it is
    // after the removal.
    store.removePlugin(folder);
    const { plugins, skipped } = readPluginFolder(folder, inside, store.list().map(({ id }) => id));
    let n = 0;
    for (const script of plugins) {
      // A script that the store refuses is told and the rest go on; n counts those that were
      // taken.
      const kept = store.put(script);
      if ('error' in kept) say(`${script.name}: ${t(kept.error.key, kept.error.values)}`, 'error');
      else n++;
    }
    say(t('scripts.folder.done', { n, folder }), n ? 'success' : 'info');
    for (const { name, key, values } of skipped) if (/\.py$/i.test(name)) say(`  ${name}: ${t(key, values)}`, 'info');
    storeChanged();
    paintLists();
  };
  const outside = async () => {
    try {
      const answer = await fetch(api.url('files/orvane.py.txt')!);
      // fetch does not reject for an answer such as 404, so without this check the error page
      // would be saved as the module.
      if (!answer.ok) throw new Error(String(answer.status));
      download(await answer.text(), 'orvane.py', 'text/x-python');
    } catch {
      say(t('outside.failed'), 'error');
    }
  };

  // ---- scripts that are kept as buttons

  const keep = () => {
    const { button, command } = parseHeader(source.value, chosen());
    const last = button || command || open?.name;
    void askInputs(t, t('scripts.keep.title'), [{ id: 'name', type: 'text', def: last ?? '', choices: [], min: null, max: null, label: t('scripts.name'), hint: t('scripts.name.hint') }], {}, t('scripts.keep.do')).then((answers) => {
      const name = String(answers?.name ?? '').trim().slice(0, 60);
      if (!name) return;
      // Writes the name into the header, unless it equals the command name there and no button
      // name is set. This happens before the script is put together, so the kept source includes
      // the new line.
      if (name !== command || button) write(setHeaderLine(source.value, 'button', name, chosen()));
      // Keeping again replaces: the id of the open script, or of one with this name that came from
      // no folder, is used once more. Otherwise a free id is made from the name.
      const known = store.list().find((each) => each.id === open?.id || (!each.plugin && each.name === name));
      const script: StoredScript = { id: known?.id ?? freeId(name, new Set(store.list().map(({ id }) => id))), name, source: source.value, language: chosen() };
      const kept = store.put(script);
      if ('error' in kept) return void say(t(kept.error.key, kept.error.values), 'error');
      open = script;
      say(t('scripts.kept', { name }), 'success');
      storeChanged();
      paintLists();
    });
  };
  const kept = make('div', { className: 'stack' });

  // ---- what stands beside the editor: one of its pages at a time

  const tabs = make('div', { className: 'tabs' });
  tabs.setAttribute('role', 'tablist');
  const pages = make('div', { className: 'scripts-pages' });
  // Adds a tab with its content and returns the function that shows it, which also runs "shown" so
  // that a page can refresh itself. A role that the content has already is left alone, which keeps
  // the console a log.
  const page = (title: string, content: HTMLElement, shown?: () => void) => {
    const tab = make('button', { type: 'button', tabIndex: -1 }, title);
    tab.setAttribute('role', 'tab');
    content.hidden = true;
    if (!content.hasAttribute('role')) content.setAttribute('role', 'tabpanel');
    const show = () => {
      for (const each of tabs.children) each.setAttribute('aria-selected', String(each === tab));
      // Only the chosen tab can be reached with the Tab key; the arrow keys lead to the others. At
      // either end there is no neighbour, and the key does nothing.
      for (const each of tabs.children) (each as HTMLElement).tabIndex = each === tab ? 0 : -1;
      for (const each of pages.children) (each as HTMLElement).hidden = each !== content;
      shown?.();
    };
    tab.onclick = show;
    tab.onkeydown = ({ key }) => {
      const next = key === 'ArrowRight' ? tab.nextElementSibling : key === 'ArrowLeft' ? tab.previousElementSibling : null;
      (next as HTMLElement | null)?.focus();
      (next as HTMLElement | null)?.click();
    };
    tabs.append(tab);
    pages.append(content);
    return show;
  };

  const search = make('input', { className: 'input', type: 'search', placeholder: t('panel.tools.search') });
  search.setAttribute('aria-label', t('panel.tools.search'));
  const tools = make('div', { className: 'scripts-tools' });
  let entries: ToolEntry[] = [];
  const paintTools = () => {
    const wanted = search.value.trim().toLowerCase();
    const lua = chosen() === 'lua';
    const nameOf = (entry: ToolEntry) => (lua ? entry.name : entry.py);
    // Searches name, summary and arguments as they are spelled in the chosen language. An empty
    // search matches all entries.
    const found = entries.filter((entry) => [nameOf(entry), entry.summary, ...entry.args.map((arg) => (lua ? arg.name : arg.py))].join(' ').toLowerCase().includes(wanted));
    tools.replaceChildren(
      ...found.slice(0, MOST_TOOLS).map((entry) => {
        const args = entry.args.map((arg) => `${lua ? arg.name : arg.py}${arg.required ? '*' : ''}`).join(', ') || t('panel.none');
        const row = make('button', { type: 'button', title: t('panel.tools.insert'), onclick: () => insertCall(entry) }, make('code', {}, `wj.${nameOf(entry)}`), make('span', {}, `${entry.summary} · ${t(`panel.group.${entry.group}`)}`), make('small', {}, args));
        return row;
      }),
      ...(found.length ? [] : [make('p', { className: 'muted' }, t('panel.tools.none'))]),
    );
  };
  search.oninput = paintTools;
  // Puts a call at the cursor, on a line of its own if there is text before the cursor. A Python
  // script that lacks the import gets it at the top.
  const insertCall = (entry: ToolEntry) => {
    const line = source.value.slice(0, source.selectionStart).split('\n').at(-1)!;
    insert(`${line.trim() ? '\n' : ''}${template(entry, chosen())}\n`);
    if (chosen() !== 'python' || /^\s*import\s+orvane\b/m.test(source.value)) return;
    const at = source.selectionStart;
    source.setRangeText('import orvane as wj\n', 0, 0, 'preserve');
    // The import is 20 characters long with its break, so a cursor at 30 has to move to 50 to stay
    // behind the call. setRangeText fires no input event, hence edited.
    source.setSelectionRange(at + 20, at + 20);
    edited();
  };
  const toolPage = make('div', { className: 'stack' }, search, tools);
  const offerTools = () => {
    if (!api.model.current()) return void tools.replaceChildren(make('p', { className: 'muted' }, t('run.nomodel')));
    void api.draw.tools().then((found) => {
      entries = describeTools(found);
      paintTools();
    }, (error: Error) => say(error.message, 'error'));
  };

  const examples = make('div', { className: 'stack' });
  const paintLists = () => {
    examples.replaceChildren(
      make('p', { className: 'muted' }, t('examples.hint')),
      ...EXAMPLES[chosen()].map(({ id, source: text }) => {
        const name = t(`examples.${id}`);
        const show = () => {
          open = null;
          write(text);
          source.focus();
          say(t('examples.opened', { name }), 'info');
        };
        return make('div', { className: 'line' }, make('span', { className: 'grow', title: t(`examples.${id}.tip`) }, `${name} · `, make('small', { className: 'muted' }, t(`examples.${id}.tip`))), make('button', { type: 'button', className: 'button small', title: t('examples.open.tip'), onclick: show }, t('examples.open')));
      }),
    );
    // A hidden tool page is left out, since it is painted anew when it is shown.
    if (!toolPage.hidden) paintTools();
    const list = store.list();
    kept.replaceChildren(
      ...list.map((script) => {
        const { id, name, plugin } = script;
        const show = () => {
          // The switch comes first because it clears the open script and writes other text; the
          // two lines after it then set the right ones.
          switchTo(script.language ?? 'python');
          open = script;
          write(script.source);
          source.focus();
        };
        const remove = () => {
          store.remove(id);
          // The text stays in the editor but no longer belongs to a kept script.
          if (open?.id === id) open = null;
          storeChanged();
          paintLists();
        };
        return make('div', { className: 'line' }, make('span', { className: 'grow' }, name, ...(plugin ? [' ', make('small', { className: 'muted' }, plugin)] : [])), iconButton(icon('player-play'), t('scripts.run', { name }), () => runStored(script)), iconButton(icon('code'), t('scripts.edit', { name }), show), iconButton(icon('trash'), t('scripts.remove', { name }), remove));
      }),
      ...(list.length ? [] : [make('p', { className: 'muted' }, t('scripts.none'))]),
      make('div', { className: 'line' }, make('button', { type: 'button', className: 'button small', onclick: keep }, t('scripts.keep')), make('button', { type: 'button', className: 'button small', title: t('scripts.folder.tip'), onclick: () => void openFolder() }, t('scripts.folder'))),
    );
  };
  const runStored = (script: StoredScript) => void run({ source: script.source, language: script.language ?? 'python', name: script.name });

  const device = make('div', { className: 'stack' });
  // Builds the page from what is kept at this moment, and is called again after keeping or
  // forgetting to show the new state. If the check fails, the files count as not kept.
  const paintDevice = async (): Promise<void> => {
    const files = (await import('./python-files')).pythonFiles();
    const is = await keeper.kept(files).catch(() => false);
    const button = (text: string, tip: string, onclick: () => unknown) => make('button', { type: 'button', className: 'button small', title: tip, onclick: onclick as () => void }, text);
    const said = make('span', { className: 'grow muted' }, is ? `✓ ${t('offline.kept')}` : t('offline.not', { mb: PYTHON_MB }));
    const act = is
      ? button(t('offline.forget'), '', () => keeper.forget().then(paintDevice))
      : button(t('offline.keep'), t('offline.keep.tip'), async () => {
          act.disabled = true;
          const now = new Map<string, LoadRecord>();
          try {
            await keeper.keep(files, (one) => {
              now.set(one.file, one);
              const loaded = [...now.values()].reduce((sum, each) => sum + each.loaded, 0);
              // The share of the expected size, in percent: with 10 MB expected, 5,000,000 bytes /
              // 10 / 10,000 gives 50. The cap holds it at 100 if more than expected comes in.
              said.textContent = t('offline.progress', { pct: Math.min(100, Math.round(loaded / PYTHON_MB / 1e4)) });
            });
            say(t('offline.done'), 'success');
          } catch (error) {
            say(t('offline.failed', { why: error instanceof Error ? error.message : String(error) }), 'error');
          }
          return paintDevice();
        });
    device.replaceChildren(make('div', { className: 'line' }, said, act), make('div', { className: 'line' }, make('span', { className: 'grow muted' }, t('outside.hint')), button(t('outside.get'), t('outside.tip'), outside)));
  };

  // The order of these calls is the order of the tabs. The function for the output is kept because
  // put and record turn to that page themselves.
  const showOutput = page(t('output'), output);
  page(t('panel.scripts'), kept);
  page(t('panel.examples'), examples);
  page(t('panel.tools'), toolPage, offerTools);
  if (keeper.available()) page(t('panel.device'), device, () => void paintDevice().catch((error: Error) => say(error.message, 'error')));

  const handle = api.ui.panelTab({
    id: 'scripts',
    title: t('panel.title'),
    below: true,
    // Only places elements that exist already, so text and output don't depend on when the tab is
    // drawn.
    render(element) {
      const gap = make('span', { className: 'grow' });
      const bar = make('div', { className: 'scripts-bar' }, runButton, iconButton(icon('cursor-text'), t('run.selection'), runSelection), iconButton(icon('arrow-bar-to-down'), t('run.cursor'), runToCursor), recordButton, gap,
        iconButton(icon('folder-open'), t('panel.open'), () => void openFile()), iconButton(icon('device-floppy'), t('panel.save'), saveFile), language);
      element.append(make('div', { className: 'scripts' }, make('div', { className: 'scripts-text' }, bar, editor), make('div', { className: 'scripts-side' }, tabs, progress, pages)));
    },
  });
  showOutput();
  // Fills the editor for the first time. It has to come this late because it paints the gutter and
  // the lists, whose elements must exist by then.
  choose(before);
  return { ...handle, runStored };
}


