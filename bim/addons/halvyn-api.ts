/// Halvyn's part of the add-on API. It is small, since add-ons start with the page: what works on models comes with the
/// application (`model-side.ts`), and what shows in its workspace waits until that is there.

import type { Dispose } from '../../base/dispose';
import { iconNames } from '../../shell/icons/icon';
import { say } from '../../shell/dialogs/message';
import type { BuildingMethod, DesignFinding, ElementId, HalvynApi, PanelHandle, PanelPart } from '../../shell/addons/api';
import type { AddonLoader, OwnAddon } from '../../shell/addons/loader';
import { SAFE_ID } from '../../shell/addons/manifest';
import { type ApplicationSide, sharedApi } from '../../shell/addons/shared-api';
import { useRegulations } from '../checks/regs/in-use';
import type { RulesProvider } from '../checks/regulations';
import { defaults } from '../core/policies';
import { setPlanOverlay } from '../plan/overlays';
import { addons } from './addons';
import { defaultOptions } from './default-options';
import { joinedNow, openModel, whenJoined } from './join';

/**
 * Shown for commands that name no icon, or one that the icon set does not have.
 */
const [puzzle] = iconNames('puzzle');
const MOST_PICTURE = 200_000; // characters
/**
 * Allows 1 to 41 characters. A colon cannot occur, so it can part the add-on's id from the group
 * in the keys built below.
 */
const GROUP = /^[a-z0-9][a-z0-9-]{0,40}$/;

/**
 * Makes the empty panel only; its content is drawn afterwards by the add-on's render function.
 */
export type MakePanel = (part: Pick<PanelPart, 'id' | 'title' | 'below'>) => PanelHandle;

/**
 * Builds the API object for one add-on. The side object holds what the shared API needs from the
 * application; the shared API is then spread into the result and widened with the parts on models.
 * What an add-on registers passes its undo function through own.track, and the add-on is handed
 * what track returns. Ids are prefixed with the add-on's own, so that two add-ons may use the same
 * names.
 */
export function makeHalvynApi(loader: AddonLoader, own: OwnAddon, { panelTab, panelSection }: Record<'panelTab' | 'panelSection', MakePanel>): HalvynApi {
  const { id, manifest, track } = own;
  // Counts the commands in each group, so that the group comes with the first of them and goes
  // with the last.
  const groups = new Map<string, { undo: Dispose; uses: number }>(); // of the ribbon

  /// A command in a group of the ribbon's Add-ons tab, which is there as long as something is in it.
  const ribbonTool = (tool: { id: string; label: string; icon?: string; tip?: string; run(): unknown }, group: { id: string; label: string }, big: boolean): Dispose =>
    whenJoined(({ app }) => {
      // The command is added before its ribbon button, which refers to it by id, and they are
      // taken away in the opposite order.
      const off = app.commands.add({ ...tool, icon: tool.icon && globalThis.wjIconSet?.node(tool.icon) ? tool.icon : puzzle });
      // The group is added to the ribbon only if the map has none yet, as the right side of ??
      // runs only then.
      const place = groups.get(group.id) ?? { undo: app.ribbon.addGroup('addons', group), uses: 0 };
      groups.set(group.id, place);
      place.uses++;
      const away = app.ribbon.add({ id: tool.id, group: group.id, big });
      return () => {
        away();
        off();
        // With three tools the count goes 3, 2, 1, 0, and only the last removal passes this line
        // and takes the group off the ribbon.
        if (--place.uses) return;
        groups.delete(group.id);
        place.undo();
      };
    });

  const panel = (part: PanelPart, make: MakePanel, what: string) => {
    if (!SAFE_ID.test(part?.id) || typeof part.render !== 'function') throw new Error(`${what}: { id, title, render(element) }`);
    // The prefix comes after the spread so that it replaces the add-on's bare id.
    const made = make({ ...part, id: `${id}:${part.id}` });
    const remove = track(made.remove);
    try {
      part.render(made.element);
    } catch (error) {
      // An add-on whose render fails leaves no empty panel behind; the error still reaches it.
      remove();
      throw error;
    }
    // The tracked removal replaces the panel's own, so that closing it by hand goes through the
    // same function.
    return { ...made, remove };
  };

  // Some functions in here use shownGroups and hidden, which are declared further down. That works
  // because nothing calls them until those lines have run; sharedApi must therefore stay below
  // both.
  const side: ApplicationSide = {
    // Until the application has joined there is no status line, so the text is shown as a message.
    status: (text, isError) => (joinedNow() ? joinedNow()!.app.status(text, isError) : say(text, isError ? 'bad' : 'info')),
    ui: {
      panelTab: (part) => panel(part, panelTab, 'ui.panelTab'),
      panelSection: (part) => panel(part, panelSection, 'ui.panelSection'),
      toolbarGroup({ id: group, label, tools }) {
        // All tools are checked before the first is registered, so a faulty one does not leave
        // half a group on the ribbon.
        if (!SAFE_ID.test(group) || !tools?.length || tools.some((tool) => !SAFE_ID.test(tool.id) || typeof tool.run !== 'function')) throw new Error('ui.toolbarGroup: { id, label, tools: [{ id, label, run }] }');
        // Each tool is tracked by itself, and only the first gets a big button.
        const undo = tools.map((tool, at) => track(ribbonTool({ ...tool, id: `${id}:${tool.id}` }, { id: `${id}:${group}`, label: label || manifest.name }, at === 0)));
        return () => undo.forEach((each) => each());
      },
    },
    rules: {
      provide(provider) {
        if (typeof provider !== 'object' || provider === null) throw new Error('rules.provide: (provider)');
        return track(addons.provideRules(provider as RulesProvider));
      },
    },
    problems: {
      available: () => joinedNow() !== null,
      source({ id: source, kind, label }) {
        if (!SAFE_ID.test(source)) throw new Error('problems.source: { id, kind, label }');
        // Keeps the latest list, since an add-on may report problems before the application is
        // there.
        let list: Parameters<ReturnType<HalvynApi['problems']['source']>['set']>[0] = [];
        let set = (_: typeof list) => {};
        const remove = track(
          whenJoined(({ app }) => {
            const made = app.problems.source({ id: `addon.${id}.${source}`, kind, label: label || manifest.name });
            set = (next) => made.set(next);
            // Hands over what was set before joining. If set([a]) was called early, it only filled
            // the list; here [a] reaches the new source, and later calls go to it directly.
            set(list);
            return () => made.dispose();
          }),
        );
        return { set: (next) => set((list = next)), remove };
      },
    },
    model: {
      current() {
        // Gives only the name, and null as long as nothing is open or the application has not
        // joined.
        const open = joinedNow()?.app.cur();
        return open ? { name: open.name } : null;
      },
      read: (look) => openModel().model.read(look),
      write: async (label, change) => openModel().model.write(own, label, change),
      addBodies(group, bodies, options) {
        if (!GROUP.test(group)) throw new Error('model.addBodies: group id (lower case letters, digits, hyphens)');
        if (!Array.isArray(bodies)) throw new Error('model.addBodies: (group, bodies)');
        const { model } = openModel();
        const key = `${id}:${group}`;
        const shown = model.addBodies(key, bodies, options);
        // A group is tracked once, however often its bodies are set again. Its undo also takes the
        // key out of the map, so that a group added later under the same name is tracked anew.
        if (!shownGroups.has(key)) shownGroups.set(key, track(() => (shownGroups.delete(key), model.removeBodies(key))));
        return shown;
      },
      // A group that this add-on does not show is passed over without an error.
      removeBodies: (group) => shownGroups.get(`${id}:${group}`)?.(),
      setVisible(given, visible) {
        // A single id may be given as a text; it is wrapped so that the rest deals with lists
        // only.
        const ids: unknown = typeof given === 'string' ? [given] : given;
        if (!Array.isArray(ids) || typeof visible !== 'boolean') throw new Error('model.setVisible: (ids, visible)');
        const { model } = openModel();
        const keys = model.keysOf(ids as ElementId[]);
        // The set is made, and its undo tracked, at the first call only. The undo reads the set
        // when it runs, so it covers what is hidden later as well, and it does nothing if no model
        // is open.
        if (!hidden) {
          hidden = new Set();
          track(() => void (hidden?.size && joinedNow()?.app.cur() && model.setVisible([...hidden], true)));
        }
        // Showing takes a key out again. After hiding 5 and 7 and showing 5, the set holds 7, and
        // only that is shown again by the undo.
        for (const key of keys) hidden[visible ? 'delete' : 'add'](key);
        return model.setVisible(keys, visible);
      },
    },
  };
  const shownGroups = new Map<string, Dispose>();
  let hidden = null as Set<number> | null; // by this add-on

  const shared = sharedApi(loader, own, side);
  const names = new Set<string>(); // of its commands
  // Filled by draw.run. It limits draw.made and draw.remove to what this add-on drew with tools.
  const drawn = new Set<string>(); // GlobalIds
  const api: HalvynApi = {
    ...shared,
    model: {
      ...shared.model,
      // The model is asked for in each call and not kept from when the API was made.
      levels: () => openModel().model.levels(),
      selection: () => openModel().model.selection(),
      select(ids, also = []) {
        const { app, model } = openModel();
        // Both lists are joined into one selection.
        app.select(model.keysOf([...ids, ...also]));
      },
      frame(ids) {
        const { app, model } = openModel();
        app.ST.viewer.frameKeys(new Set(model.keysOf(ids)));
      },
      walls: () => openModel().model.walls(),
      buildings: () => openModel().model.buildings(),
      roomPlans: () => openModel().model.roomPlans(),
      // The async arrow turns an error thrown by openModel into a rejected promise, whereas the
      // plain functions above throw it at once.
      properties: async (element) => openModel().model.properties(element),
      steps: async (label, work) => openModel().model.steps(own, label, work),
      addElement: (w, element) => openModel().model.newElement(w, element),
    },
    drafting: {
      async put(tag, items, { label = 'drawing' } = {}) {
        if (!Array.isArray(items)) throw new Error('drafting.put: (tag, items)');
        const { model } = openModel();
        // All items go in with one commit. A commit that reports no removed count is taken as 0.
        const { removed = 0 } = await model.commit(own, `${manifest.name}: ${label.slice(0, 120)}`, model.drafting(String(tag), items));
        return { n: items.length, removed };
      },
      overlay: (level, picture) => track(setPlanOverlay(id, String(level), picture)),
    },
    edit: {
      async setProperty(element, set, name, value) {
        const { model } = openModel();
        return model.setProperty(own, element, set, name, value);
      },
      async setAttribute(element, name, value) {
        const { model } = openModel();
        return model.setAttribute(own, element, name, value);
      },
    },
    commands: {
      add(name, run, { label = name, icon, tip } = {}) {
        if (!SAFE_ID.test(name) || typeof run !== 'function') throw new Error('commands.add: name and fn');
        // Checked before anything is registered, so the earlier command of that name stays as it
        // was.
        if (names.has(name)) throw new Error(`commands.add: "${name}" is already added`);
        names.add(name);
        // All commands added this way share one group, labelled with the add-on's name. The
        // function receives the full API, which is complete by the time anyone can run the
        // command.
        const off = ribbonTool({ id: `${id}:${name}`, label, icon, tip, run: () => run(api) }, { id: `${id}:`, label: manifest.name }, true);
        // Frees the name too, so that the command can be added again.
        return track(() => {
          names.delete(name);
          off();
        });
      },
    },
    props: {
      section({ key = id, label = manifest.name, fields }) {
        // For an add-on with the id 'acme', 'acme' and 'acme.pumps' pass, but 'acmeplus' does not.
        // The dot is what keeps out ids that merely begin alike. A second section under the same
        // key is refused by the registry.
        if (key !== id && !String(key).startsWith(`${id}.`)) throw new Error(`props.section: the key must be "${id}" or start with "${id}."`);
        if (typeof fields !== 'function') throw new Error('props.section: fields(selection, model)');
        return track(addons.section({ key, label, fields: (ids) => fields(ids) }));
      },
    },
    wizard: {
      provide(method) {
        if (!manifest.permissions?.includes('wizard')) throw new Error('wizard.provide: needs the wizard permission');
        // Renamed because id already stands for the add-on. The type is made partial since add-ons
        // may pass anything, and the next line checks it.
        const { id: own_, name, start, next } = (method ?? {}) as Partial<BuildingMethod>;
        if (typeof own_ !== 'string' || !SAFE_ID.test(own_) || typeof name !== 'string' || !name.trim() || typeof start !== 'function') throw new Error('wizard.provide: ({ id, name, summary, picture?, start(ctx) })');
        // Registers a new object with cut texts and a checked picture instead of the one given, so
        // replacing the name or summary afterwards changes nothing. Only a true value of exactly
        // true sets next.
        return track(addons.method({ id: `${id}:${own_}`, name: name.slice(0, 80), summary: String(method.summary ?? '').slice(0, 400), picture: pictureOf(method.picture), next: next === true, start: (building) => start(building) }));
      },
    },
    defaults: {
      provide: (provider) => track(defaults.provide(provider)),
      options: defaultOptions,
      changed: () => defaults.changed(),
    },
    draw: {
      // Fills gaps for the add-on: a tool without a title shows its name, and a group other than
      // 'edit' is given as 'read'.
      tools: async () => (await openModel().model.tools(own)).map(({ name, title = name, description = '', group, inputSchema = {} }) => ({ name, title, description, group: group === 'edit' ? group : 'read', inputSchema })),
      async run(tool, args = {}) {
        const { model } = openModel();
        const { result, guids } = await model.runTool(own, tool, args);
        // Remembered only after the tool has finished, so a run that fails adds nothing.
        for (const guid of guids) drawn.add(guid);
        return result;
      },
      // Leaves out what the open model no longer has. The GlobalIds stay in the set, so an element
      // that comes back, for instance by redo, is listed again.
      made: () => [...drawn].filter((guid) => openModel().model.read((w) => w.productByGuid(guid) !== null)),
      // GlobalIds that this add-on did not draw are dropped from the request without an error.
      remove: async (guids) => openModel().model.removeDrawn(own, guids.filter((guid) => drawn.has(guid))),
    },
    planPick: {
      current: () => joinedNow()?.model.picking.current() ?? null,
      start(session) {
        const parts = ['move', 'click', 'typed', 'cancel', 'outline'] as const;
        if (typeof session?.storey !== 'string' || parts.some((part) => typeof session[part] !== 'function')) throw new Error('planPick.start: ({ storey, move, click, typed, cancel, outline })');
        // Gives null, not an error, when the application has not joined or picking does not start,
        // so the caller has to check the result.
        const stop = joinedNow()?.model.picking.start(session, manifest.name);
        return stop ? { stop: track(stop) } : null;
      },
    },
    mep: {
      runs: () => openModel().model.services.runs(),
      ports: () => openModel().model.services.ports(),
      placeRun: async (run) => openModel().model.services.placeRun(own, run),
      setRunSizes: async (changes) => openModel().model.services.setRunSizes(own, changes),
      setRunInstruments: async (changes) => openModel().model.services.setRunInstruments(own, changes),
      addPorts: (w, element, ports) => openModel().model.services.addPorts(w, element, ports),
      placeEquipment: async (piece) => openModel().model.elements.placeEquipment(own, piece),
      changeEquipment: async (guid, changes) => openModel().model.elements.changeEquipment(own, guid, changes),
      removeEquipment: async (guids) => openModel().model.elements.removeEquipment(own, guids),
      placeLineSet: async (a, b) => openModel().model.elements.placeLineSet(own, a, b),
    },
    fixtures: {
      families: () => openModel().model.elements.fixtureFamilies(),
      list: () => openModel().model.elements.fixtures(),
      place: async (fixture) => openModel().model.elements.placeFixture(own, fixture),
    },
    elec: {
      changeDevice: async (guid, changes) => openModel().model.elements.changeDevice(own, guid, changes),
      removeDevices: async (guids) => openModel().model.elements.removeDevices(own, guids),
    },
    analysis: { read: async () => openModel().model.elements.analysis() },
    designChecks: {
      provide(provider) {
        if (typeof provider?.check !== 'function') throw new Error('designChecks.provide: ({ check() })');
        // The provider waits until the application has joined. It is wrapped so that the findings
        // of each check are cleaned before the model sees them.
        return track(whenJoined(({ model }) => model.addDesignProvider({ check: () => ({ findings: findingsOf(provider.check()) }) })));
      },
      changed: () => joinedNow()?.model.designChanged(),
    },
    regulations: {
      use: () => track(useRegulations()),
      // The application may have no regulationRows at all; the list is then empty.
      rows: async () => (await openModel().app.regulationRows?.()) ?? [],
    },
    guards: {
      delete(guard) {
        if (typeof guard !== 'function') throw new Error('guards.delete: (fn)');
        return track(addons.guardDelete(guard));
      },
    },
  };
  return api;
}

/// Findings that can be shown.
function findingsOf(given: ReturnType<Parameters<HalvynApi['designChecks']['provide']>[0]['check']>) {
  // An add-on that returns nothing, or something that is no list, counts as having no findings.
  const list = Array.isArray(given?.findings) ? (given.findings as readonly DesignFinding[]) : [];
  return list.flatMap((each) => {
    const { id, level, title, why, figures, guids, basis, fix } = each ?? {};
    // A finding without id, title or known level is left out, and the others are still shown. An
    // empty list from flatMap adds nothing.
    if (!id || !title || !['act', 'look', 'ok'].includes(level)) return [];
    const texts = (values: unknown) => (Array.isArray(values) ? values.map(String) : []);
    // Everything shown is turned into text, so an id of 7 becomes '7'. A fix is passed on only
    // with both a label and a function; otherwise the spread adds no field.
    return [{ id: String(id), level, title: String(title), why: String(why ?? ''), figures: texts(figures), guids: texts(guids), basis, ...(fix?.label && typeof fix.run === 'function' && { fix }) }];
  });
}

/// A picture that can do nothing but show, or an empty text.
function pictureOf(picture: unknown): string {
  if (typeof picture !== 'string' || picture.length > MOST_PICTURE) return ''; // half of one shows nothing
  // Takes https addresses and data addresses of four image types. Anything else, such as plain
  // http or a data address holding HTML, gives the empty text.
  return /^https:\/\//i.test(picture) || /^data:image\/(png|jpeg|webp|svg\+xml);/i.test(picture) ? picture : '';
}
