/// Lets outside assistants into Halvyn, as far as the person allows: the control surface and its page in the
/// settings from the page's start, and the open model once the application is put together.

import { grants, HUB, PERMISSION_LEVELS, plainLine } from '../../../base/control-channel';
import { mountAssistantSettings } from '../../../shell/dialogs/assistants-ui';
import { say } from '../../../shell/dialogs/message';
import { type SettingsDialog, settingsSection } from '../../../shell/dialogs/settings-ui';
import type { Host } from '../../../shell/files/host';
import { h } from '../../../shell/look/h';
import { preload, t } from '../../../shell/texts/i18n';
import type { Core } from '../context';
import { words } from '../../core/element-data';
import type { ModelEntry } from '../../core/state';
import { mountActivity } from './activity-ui';
import { type AssistantControl, makeControl } from '../../core/assistant/control';
import { mountFileRules } from './file-rules-ui';
import { mountPresence } from './presence-ui';
import { mountAssistantFolders } from './folders-ui';
import type { Person } from '../../core/assistant/personal';
import { assistantPrefs, type FileRule, prefsKey, saveAssistantPrefs } from '../../core/assistant/prefs';
import { markSteps } from './steps';
import { mountSuggestions } from './suggest-ui';
import './assistant.css';

let core: Core | null = null;
let control: AssistantControl | null = null;
let addTools: (() => Promise<void>) | null = null;
let sign: HTMLElement | null = null; // that an assistant is connected

const ONCE_SHOWN = 300; // ms after a file has come until the tools do
const WITHOUT_FILE = 2000;
const LOOK = 3000; // ms between two looks at what assistants do elsewhere

/// The tools bring much of what works on models, so they come when an assistant or a file does.
const loadTools = () => import('./model-tools');

/// At the page's start.
export async function installAssistants(host: Host, settings: SettingsDialog): Promise<void> {
  let { projects, ...chosen } = assistantPrefs(host.app);
  // an assistant that is let in finds the tools there from the first
  if (chosen.enabled) await loadTools();
  const own = makeControl(host, 'Halvyn', chosen);
  control = host.control = own;
  const rule = (): FileRule | null => {
    const entry = core?.app.cur();
    return (entry && projects[ruleKey(entry)]) ?? null;
  };
  let added: Promise<void> | null = null;
  const add = (addTools = () =>
    (added ??= loadTools().then(
      ({ modelTools }) => void own.add(...modelTools({ core: () => core, files: own.files, note: () => rule()?.note ?? '', people: () => (own.personal ? null : peopleIn(core?.app.cur())), suggested: own.suggested })),
      (error: unknown) => {
        added = null; // asked for again the next time
        console.error('The tools for assistants did not load.', error);
      },
    )));
  const save = () => {
    saveAssistantPrefs(host.app, { enabled: own.enabled, groups: [...own.groups], folders: [...own.folders], personal: own.personal || undefined, projects });
    if (own.enabled) void add();
  };
  if (chosen.enabled) await add();
  own.configure({
    rules: rule,
    document: () => core?.app.cur()?.name,
    people: () => peopleIn(core?.app.cur()),
    taken: (path) => !!core?.app.models.some((entry) => entry !== core!.app.cur() && entry.file?.path === path),
    mark: () => (core ? markSteps(core.app) : async () => {}),
    hold: (task) => (core ? core.app.guard(task) : task()),
  });
  // what is taken away in one window is taken away in all
  addEventListener('storage', ({ key }) => {
    if (key !== null && key !== prefsKey(host.app)) return;
    ({ projects, ...chosen } = assistantPrefs(host.app));
    own.configure({ personal: false, ...chosen });
    if (own.enabled) void add();
  });
  followApplication();

  const desktop = host.desktop?.control;
  if (!desktop) return; // a plain web page has no door for assistants
  // without a window of the person's, naming the folders was the permission
  void desktop.roots().then(async (roots) => {
    if (!roots) return;
    await add();
    own.configure({ roots, enabled: true, groups: [...PERMISSION_LEVELS] });
  });
  addEventListener('wj-undo-report', ({ detail }) => {
    if (own.enabled && grants(own.rule().groups, 'read')) desktop.post(detail.type, detail.data, HUB);
  });
  own.on('connect', (name) => say(t('assistant.connected', { name: name || t('assistant.unnamed') })));

  await preload();
  const { folders } = mountAssistantSettings(settings, own, save);
  const page = folders.parentElement!;
  const [connect, fileRules, did] = [h('div'), h('div'), h('div')];
  const personal = h('input', { type: 'checkbox', onchange: () => (own.configure({ personal: !personal.checked }), save()) });
  own.on('change', () => (personal.checked = !own.personal));
  personal.checked = !own.personal;
  folders.before(
    settingsSection(t('assistant.personal'), h('label', { class: 'field check' }, personal, h('span', null, t('assistant.personal.hold'))), h('p', { class: 'muted' }, t('assistant.personal.about'))),
    connect,
  );
  settings.element.addEventListener('wj-settings-reset', () => (own.configure({ personal: false }), save()));
  folders.after(fileRules, did);
  mountAssistantFolders(host, own, folders);
  const drawRules = mountFileRules(
    own,
    {
      file: () => core?.app.cur()?.name ?? null,
      read: rule,
      write(next) {
        const entry = core?.app.cur();
        if (!entry) return;
        const { [ruleKey(entry)]: _, ...others } = projects;
        projects = next ? { [ruleKey(entry)]: next, ...others } : others;
        save();
        ({ projects } = assistantPrefs(host.app));
        own.configure({});
      },
    },
    fileRules,
  );
  const titles = () => new Map(own.list().map(({ name, title }) => [name, title]));
  const drawActivity = mountActivity(desktop, (tool) => titles().get(tool) ?? tool, { connect, did });
  page.addEventListener('wj-settings-page', () => {
    drawRules();
    void drawActivity();
  });
  // true for as long as it is looked at, also of what assistants do in other windows
  const redraw = () => void (page.checkVisibility() && drawActivity());
  own.on('called', () => setTimeout(redraw, 100)); // the host lists it first
  setInterval(redraw, LOOK);
  sign = mountPresence(own, () => settings.open('assistants'));
  followApplication();
  mountSuggestions(own, {
    openRules: () => settings.open('assistants'),
    async show(guids) {
      const { linesOf } = await loadTools();
      const entry = core?.app.cur();
      if (entry) core!.app.select(linesOf(entry, guids).map((id) => entry.model.keyBase + id), { frame: true });
    },
  });
}

/// When the application is there, with or without an open file.
export function joinAssistants(application: Core): void {
  core = application;
  followApplication();
}

let following = false;

function followApplication(): void {
  if (!core || !control) return;
  const { app } = core;
  const own = control;
  if (sign) app.ST.workspace?.context.places.status.after(sign);
  if (following) return;
  following = true;
  // a file that is being opened is shown first
  setTimeout(() => void addTools?.(), WITHOUT_FILE);
  app.on('models', () => void setTimeout(() => void addTools?.(), ONCE_SHOWN));
  for (const event of ['active', 'models', 'saved'] as const) app.on(event, () => own.status());
  own.status();
}

const people = new WeakMap<ModelEntry, { revision: number; found: Person[] }>();

/// The people that a model lists. Answers are many, changes few.
function peopleIn(entry: ModelEntry | null | undefined): readonly Person[] {
  if (!entry) return [];
  const { ifc, editor } = entry;
  const known = people.get(entry);
  if (known?.revision === editor.revision) return known.found;
  const file = ifc.api.file(ifc.mid);
  const word = (id: number, name: string) => words(file.attr(id, name)).trim();
  const found = [...file.ofType('IFCPERSON')].slice(0, 500).map((id) => ({ given: word(id, 'GivenName'), family: word(id, 'FamilyName') }));
  // who wrote the file, as its header says
  const { author = '' } = ifc.projectInfo();
  for (const family of new Set([author, ...author.split(', ')])) found.push({ given: '', family });
  people.set(entry, { revision: editor.revision, found });
  return found;
}

/// By the project, not by the file's name: a copy under another name has the same rules.
function ruleKey({ ifc, name }: ModelEntry): string {
  const file = ifc.api.file(ifc.mid);
  const [project] = file.ofType('IFCPROJECT');
  return plainLine((project !== undefined && words(file.attr(project, 'GlobalId'))) || name, 120);
}

declare global {
  interface WindowEventMap {
    'wj-undo-report': CustomEvent<{ type: 'edit.done'; data: unknown }>;
  }
}
