/// The fix-up panel: files come in, a fix-up or a set of them is tried and run, and the new files are saved or
/// opened. It stays as it was left while the page is open.

import { frame, show } from '../../../../shell/dialogs/dialog';
import type { Host } from '../../../../shell/files/host';
import { fromFile, type HostFile } from '../../../../shell/files/host-file';
import { icon, iconNames } from '../../../../shell/icons/icon';
import { h } from '../../../../shell/look/h';
import { has, t } from '../../../../shell/texts/i18n';
import { callFixups, FixFailure } from './call';
import { parseSet, type FixFile, type FixMessage, type FixSet, type Plan, type Run, type SetRun } from './fixups';
import { RECIPES, type Recipe } from './recipes';
import { setFileName, setText, storedSets, storeSet } from './sets';
import { lineText, sizeWords, type AnyLine } from './words';
import './fixups.css';

/**
 * Builds the panel once and keeps its state in the closure: the files, the steps of the set, the
 * results and the job in progress. Handlers change that state and then call the draw functions,
 * which rebuild their part of the page from it. Previews and runs both pass through `work`, which
 * admits one job at a time and sets up the abort signal that `call` hands on. Reports are added to
 * the page as each call returns, and the result list is drawn when the job ends.
 */
const [plusIcon, addIcon, folderIcon] = iconNames('plus', 'playlist-add', 'folder-open');
const TRIED = 200; // MB that the fix-ups are known to bear
const MB = 1024 * 1024;

/**
 * A run's message without its files; `runOne` adds those for each group.
 */
type Work = { op: 'run'; id: string; inputs: Record<string, string> } | { op: 'set'; set: FixSet };

export function createFixups(host: Host): { open(): void } {
  const files: FixFile[] = [];
  let steps: FixSet['steps'] = [];
  let results: FixFile[] = [];
  // Null while idle. It is both the lock against a second job and the source of the stop signal.
  let running: AbortController | null = null;

  // The promise of an async `run` is not awaited here, so nothing in this helper reports its
  // failure.
  const button = (hook: string, key: string, run: () => unknown, symbol?: string, look = '') => {
    const control = h('button', { type: 'button', class: `button ${look}`, onclick: () => void run() }, symbol && icon(symbol, 'small'), t(key));
    control.setAttribute(`data-fx-${hook}`, '');
    return control;
  };
  const section = (title: string, control: HTMLElement, ...parts: HTMLElement[]) => h('section', null, h('header', null, h('h3', null, t(title)), control), ...parts);

  // ---- what is worked on
  const fileList = h('ul', { 'data-fx-filelist': '' });
  const limit = h('p', { class: 'muted', 'data-fx-limit': '' });
  const recipes = h('select', { class: 'select', 'aria-label': t('ifcfix.recipe'), 'data-fx-recipe': '' }, RECIPES.map(({ id }) => h('option', { value: id }, t(`ifcfix.name.${id}`))));
  const description = h('p', { class: 'muted', 'data-fx-desc': '' });
  const inputs = h('div', { class: 'stack', 'data-fx-inputs': '' });

  // ---- the set
  const stored = h('select', { class: 'select', 'aria-label': t('ifcfix.set.pick'), 'data-fx-set-pick': '' });
  const stepList = h('ol', { 'aria-label': t('ifcfix.set.steps'), 'data-fx-set-steps': '' });
  const setName = h('input', { class: 'input', 'aria-label': t('ifcfix.set.name'), placeholder: t('ifcfix.set.name'), maxLength: 100, 'data-fx-set-name': '' });
  const saveButton = button('set-save', 'ifcfix.set.save', () => saveSet());
  // `theSet` is declared further down, so it may only be touched on click, not while the button is
  // built.
  const runSetButton = button('set-run', 'ifcfix.set.run', () => runOne({ op: 'set', set: theSet() }));

  // ---- what comes of it
  const out = h('div', { class: 'fix-report', 'aria-label': t('ifcfix.out'), role: 'group', tabIndex: 0, 'data-fx-out': '' });
  const resultList = h('section', { hidden: true, 'data-fx-result': '' });
  const status = h('span', { class: 'note', role: 'status' });
  const bar = h('progress', { class: 'progress', max: 1, value: 0, 'aria-label': t('ifcfix.working'), 'data-fx-progress': '' });
  // Aborting makes the pending call reject, and the job then ends through the error path of
  // `work`.
  const cancel = button('cancel', 'ifcfix.cancel', () => running?.abort());
  const previewButton = button('preview', 'ifcfix.preview', () => preview());
  const runButton = button('run', 'ifcfix.run', () => runOne({ op: 'run', id: recipe().id, inputs: given() }), undefined, 'primary');

  const element = frame(
    t('ifcfix.title'),
    ['fixups'],
    h(
      'div',
      { class: 'content' },
      h(
        'div',
        { class: 'fix-work' },
        section('ifcfix.files', button('add', 'ifcfix.files.add', () => pick(), plusIcon, 'quiet small'), fileList, limit),
        section('ifcfix.recipe', button('set-add', 'ifcfix.set.add', () => addStep(), addIcon, 'quiet small'), recipes, description, inputs),
        section(
          'ifcfix.set',
          button('set-file', 'ifcfix.set.file', () => pickSet(), folderIcon, 'quiet small'),
          stored,
          stepList,
          h('div', { class: 'line' }, setName, saveButton, runSetButton),
        ),
      ),
      h('div', { class: 'fix-made' }, resultList, out),
    ),
    bar,
    h('footer', null, status, cancel, previewButton, runButton),
  );

  // The options are made from RECIPES too, so the lookup finds one for each value the list can
  // have.
  const recipe = (): Recipe => RECIPES.find(({ id }) => id === recipes.value)!;
  // Reads the fields as they are now, by the name in their data attribute. Empty fields are
  // included as empty strings.
  const given = (): Record<string, string> =>
    Object.fromEntries([...inputs.querySelectorAll<HTMLInputElement | HTMLSelectElement>('[data-fx-in]')].map((field) => [field.dataset.fxIn!, field.value]));
  const theSet = (): FixSet => ({ name: setName.value.trim() || t('ifcfix.set.name.default'), steps });
  const say = (text: string, bad = false) => {
    status.textContent = text;
    status.classList.toggle('bad', bad);
  };

  function drawFiles(): void {
    const total = files.reduce((sum, { bytes }) => sum + bytes.length, 0);
    fileList.replaceChildren(
      ...files.map((file) => {
        const label = t('ifcfix.files.remove', { name: file.name });
        const remove = () => {
          // Removed by identity, so of two files with the same name the one clicked goes.
          files.splice(files.indexOf(file), 1);
          drawFiles();
        };
        return h('li', { class: 'item' }, icon('building'), h('span', { 'data-tip': file.name }, `${file.name} (${sizeWords(file.bytes.length)})`), h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: remove }, icon('x', 'small')));
      }),
    );
    limit.classList.toggle('fix-drop', !files.length);
    // Going over the limit adds a sentence but blocks nothing: with 250 MB loaded the buttons
    // still work.
    limit.textContent = !files.length
      ? t('ifcfix.files.none')
      : [t('ifcfix.limit', { mb: TRIED }), total > TRIED * MB && t('ifcfix.limit.over', { mb: Math.round(total / MB) })].filter(Boolean).join(' ');
    // The buttons depend on whether there are files, so they are set again, with the present state
    // of the job kept.
    setBusy(running !== null);
  }

  // Makes fresh fields for the chosen fix-up, so what was typed for the one before is gone. The
  // report and results are cleared as well, because they belong to the earlier choice.
  function drawInputs(): void {
    const { id } = recipe();
    description.textContent = t(`ifcfix.desc.${id}`);
    inputs.replaceChildren(
      ...recipe().inputs.map(({ name, choices, def }) => {
        const placeholder = `ifcfix.ph.${id}.${name}`;
        // A fixed list of choices becomes a select with its default chosen, anything else a free
        // text field. A choice without a text of its own is shown as it is.
        const control = choices
          ? h('select', { class: 'select', 'data-fx-in': name }, choices.map((choice) => h('option', { value: choice, selected: choice === def }, has(`ifcfix.opt.${choice}`) ? t(`ifcfix.opt.${choice}`) : choice)))
          : h('input', { class: 'input', 'data-fx-in': name, placeholder: has(placeholder) ? t(placeholder) : '' });
        return h('label', { class: 'field row' }, h('span', null, t(`ifcfix.in.${id}.${name}`)), control);
      }),
    );
    clear();
  }

  function drawResults(): void {
    resultList.hidden = !results.length;
    resultList.replaceChildren(
      h('h3', null, t('ifcfix.results')),
      h(
        'ul',
        null,
        results.map((file) =>
          h(
            'li',
            { class: 'item', 'data-fx-res': file.name },
            icon('building'),
            h('span', { 'data-tip': file.name }, `${file.name} (${sizeWords(file.bytes.length)})`),
            button('save', 'ifcfix.save', () => save(file.bytes, file.name, 'application/x-step'), undefined, 'small'),
            button('open', 'ifcfix.open', () => openResult(file), undefined, 'small'),
          ),
        ),
      ),
    );
  }

  function drawSet(): void {
    const names = Object.keys(storedSets()).sort((a, b) => a.localeCompare(b));
    // Rebuilding the options puts the list back on its empty entry, so picking the same set again
    // still fires a change.
    stored.replaceChildren(h('option', { value: '' }, t('ifcfix.set.pick')), ...names.map((name) => h('option', { value: name }, name)));
    stored.hidden = !names.length;
    const label = t('ifcfix.set.remove');
    stepList.replaceChildren(
      ...(steps.length ? [] : [h('li', { class: 'muted none' }, t('ifcfix.set.none'))]),
      ...steps.map((step) => {
        const values = Object.values(step.inputs).filter((value) => value !== '');
        const remove = () => {
          // Compares objects, not ids, so a fix-up that stands twice in the set loses only the
          // step clicked. The array is replaced, not altered, and a set already handed to a job
          // keeps its steps.
          steps = steps.filter((other) => other !== step);
          drawSet();
        };
        return h('li', { class: 'item', 'data-fx-step': step.id }, h('span', null, [t(`ifcfix.name.${step.id}`), values.join(', ')].filter(Boolean).join(' — ')), h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: remove }, icon('x', 'small')));
      }),
    );
    setBusy(running !== null);
  }

  // Trying and running need a file and no job in progress; running a set also needs a step. Saving
  // a set needs steps only. The bar goes back to 0 on each call.
  function setBusy(on: boolean): void {
    const idle = !on && files.length > 0;
    previewButton.disabled = runButton.disabled = !idle;
    runSetButton.disabled = !idle || !steps.length;
    saveButton.disabled = !steps.length;
    cancel.hidden = bar.hidden = !on;
    bar.value = 0;
  }

  function clear(): void {
    results = [];
    drawResults();
    out.replaceChildren(h('div', { class: 'empty' }, icon('file-settings'), h('p', null, t('ifcfix.out.none'))));
    say('');
  }

  // ---- files and sets coming in

  async function take(some: HostFile[]): Promise<void> {
    // Files are read one after the other, which keeps their order. One with another ending is
    // named in the status line and the rest are still taken.
    for (const file of some) {
      if (/\.ifc$/i.test(file.name)) files.push({ name: file.name, bytes: await file.bytes() });
      else say(t('ifcfix.files.other', { name: file.name }), true);
    }
    drawFiles();
  }

  const pick = async () => take(await host.openFile([{ description: t('ifcfix.files.kind'), extensions: ['.ifc'] }], true));

  async function pickSet(): Promise<void> {
    const [file] = await host.openFile([{ description: t('ifcfix.set.kind'), extensions: ['.json'] }]);
    if (file) takeSet(await file.text());
  }

  // Parses before it touches anything, so a text that can't be used leaves the present set as it
  // was.
  function takeSet(text: string): void {
    const set = parseSet(text);
    if ('error' in set) return say(lineText({ code: set.error }), true);
    steps = set.steps;
    setName.value = set.name;
    say('');
    drawSet();
  }

  function addStep(): void {
    // The values are taken now; editing the fields later doesn't reach into the step.
    steps = [...steps, { id: recipe().id, inputs: given() }];
    drawSet();
  }

  async function saveSet(): Promise<void> {
    const set = theSet();
    // Stored before the download is offered, so the set is in the list even if no file gets saved.
    storeSet(set);
    drawSet();
    if (await save(setText(set), setFileName(set.name), 'application/json')) say(t('ifcfix.set.saved', { name: set.name }));
  }

  // ---- calls of the engine

  const call = (message: FixMessage) => callFixups(message, { progress: (done) => (bar.value = done), stop: running!.signal });

  /// One call for each file, but for fix-ups that take all of them together.
  const groups = (together: boolean): FixFile[][] => (together ? [[...files]] : files.map((file) => [file]));
  const heading = (group: FixFile[]) => (group.length === 1 ? group[0].name : t('ifcfix.group', { n: group.length }));

  async function preview(): Promise<void> {
    const { id, several } = recipe();
    await work('', async () => {
      for (const group of groups(!!several)) {
        // The cast rests on the operation asked for; the shape of the answer isn't checked here.
        const plan = (await call({ op: 'plan', id, files: group, inputs: given() })) as Plan;
        report(heading(group), plan.ok ? plan.lines : [], plan.refused, plan.examples);
      }
      say(t('ifcfix.previewed'));
    });
  }

  async function runOne(payload: Work): Promise<void> {
    // A merge anywhere in a set needs all files in one call. Otherwise three files mean three
    // calls, and if the second fails, the first one's results stay and the third isn't tried.
    const together = payload.op === 'set' ? payload.set.steps.some(({ id }) => id === 'merge') : !!recipe().several;
    await work(t('ifcfix.fail'), async () => {
      for (const group of groups(together)) {
        const run = (await call({ ...payload, files: group })) as Run | SetRun;
        // A run that succeeded without changing anything offers no file, only its report.
        const made = run.ok && !run.none ? run.files : [];
        report(run.ok ? `${heading(group)} — ${t(made.length ? 'ifcfix.report' : 'ifcfix.nochange')}` : heading(group), run.report.lines, run.refused);
        results.push(...made);
      }
      say(t('ifcfix.done', { n: results.length }));
    });
  }

  /// What was made before a failure stays.
  async function work(failed: string, steps: () => Promise<void>): Promise<void> {
    // Ignores a call while another job runs or when there is no file.
    if (running || !files.length) return;
    clear();
    // `clear` has just put up the placeholder for an empty report; it makes way for the reports to
    // come.
    out.replaceChildren();
    // Must exist before the steps start, as `call` reads its signal.
    running = new AbortController();
    setBusy(true);
    try {
      await steps();
    } catch (error) {
      // Errors of any other kind get the code for unreadable files, with their message as the
      // reason.
      const { code, why } = error instanceof FixFailure ? error : new FixFailure('fixup.unreadable', error instanceof Error ? error.message : '');
      // The signal decides, not the error's code, so whatever fails after a stop is told as
      // cancelled. It has to be read before `running` is emptied below.
      const stopped = running.signal.aborted;
      say(stopped ? t('ifcfix.cancelled') : '');
      out.append(h('p', { class: stopped ? 'muted' : 'bad' }, stopped ? t('ifcfix.cancelled') : `${failed} ${lineText({ code, why })}`.trim()));
    } finally {
      // Emptied first, so that a new job can start once the buttons are back. The results are
      // drawn after a failure too.
      running = null;
      setBusy(false);
      drawResults();
    }
  }

  function report(title: string, lines: readonly AnyLine[], refused?: AnyLine, examples: readonly AnyLine[] = []): void {
    // A step line carries the id of its fix-up, which is swapped for the name shown in the list
    // before the text is put together.
    const named = (line: AnyLine) => (line.code === 'fixup.set.step' ? lineText({ ...line, id: t(`ifcfix.name.${String(line.id)}`) }) : lineText(line));
    out.append(
      h('h3', null, title),
      h(
        'ul',
        null,
        lines.map((line) => h('li', { class: line.code === 'fixup.set.step' ? 'step' : '' }, named(line))),
        refused && h('li', { class: 'bad' }, named(refused)),
        examples.map((line) => h('li', { class: 'example' }, named(line))),
      ),
    );
  }

  // ---- files going out

  async function save(data: Uint8Array | string, name: string, type: string): Promise<boolean> {
    // False stands for a download that didn't happen as well as for one that failed; only a
    // failure puts its message in the status line.
    try {
      return !!(await host.download(data, name, type));
    } catch (error) {
      say(error instanceof Error ? error.message : String(error), true);
      return false;
    }
  }

  function openResult({ name, bytes }: FixFile): void {
    // Only closes the panel; the results stay in it and are there when it is opened again.
    element.close();
    void host.deliver([fromFile(new File([bytes.slice()], name, { type: 'application/x-step' }))]);
  }

  // files dropped here are for the panel; the page behind it would open them
  element.addEventListener('dragover', (event) => {
    event.stopPropagation();
    // Without this on dragover the browser would not allow a drop here at all.
    event.preventDefault();
  });
  element.addEventListener('drop', (event) => {
    event.stopPropagation();
    event.preventDefault();
    // `fromDrop` is called within the event itself, because the browser empties the transfer data
    // once the handler is over.
    void host.fromDrop(event.dataTransfer).then(take);
  });
  recipes.onchange = drawInputs;
  // A stored set is turned into text and read back like a file, so it passes the same checks and
  // shares no objects with the store. The empty entry does nothing.
  stored.onchange = () => stored.value && takeSet(setText(storedSets()[stored.value]));
  // The first drawing also disables the buttons, as there are no files or steps yet.
  drawInputs();
  drawFiles();
  drawSet();
  document.body.append(element);
  return { open: () => show(element) };
}
