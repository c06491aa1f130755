/// What add-ons read and write of the open model. It comes with the application, and `joinAddons` makes it known.

import { BufferAttribute, BufferGeometry, DoubleSide, Group, Mesh, MeshLambertMaterial } from 'three';
import { dispose, type Dispose } from '../../base/dispose';
import { createDispatcher, type Fields, type ToolDefinition } from '../../base/tool-dispatcher';
import { segmentDistance, type Point, type Polygon } from '../../base/plane';
import type { Body, Building, ElementId, ElementProperties, ExporterEntry, ModelReader, ModelWriter as PublicWriter, NewElement, PlainValue, RoomPlan } from '../../shell/addons/api';
import { fileKinds } from '../../shell/addons/file-kinds';
import type { OwnAddon } from '../../shell/addons/loader';
import { MODEL_CHANGED } from '../../shell/addons/shared-api';
import { busy } from '../../shell/busy/busy';
import { putDrafting } from '../annotation/drafting/items';
import { planSettled } from '../plan/draw/settled';
import { pickedRecord, removal } from '../building/plan/picking';
import { addDesignProvider, designChanged } from '../checks/design/design-findings';
import { readElement, words } from '../core/element-data';
import type { HalvynContext, ModelEntry } from '../core/state';
import { writerOf } from '../core/writer-of';
import { buildingsOf, hull } from '../edit/buildings/buildings';
import type { EditorChange, IfcEditor, Maker } from '../model/editor';
import { readLevels } from '../model/levels';
import { planMap } from '../model/storey-frames';
import { levelRooms, roomOpenings } from '../spaces/level-rooms';
import { modelFrame } from '../view3d/saved/model-frame';
import { wallGeom } from '../walls/wall-geometry';
import { readWalls } from '../walls/wall-model';
import { addElement, setBody, storeyId } from '../write/elements';
import { op, type Operation, type OpResult } from '../write/operation';
import { ModelWriter } from '../write/writer';
import { ADDONS_CHANGED, join } from './join';
import { planPick } from './plan-pick';
import { noteAddon, readDoc } from './project-record';
import { elementsSide } from './elements-side';
import { servicesSide } from './services-side';

export type JoinedModel = ReturnType<typeof modelSide>;

/// Once, when the application is put together.
export function joinAddons(app: HalvynContext, tools: ToolsFor): void {
  // Runs the registrations that have waited in `whenJoined` straight away, so the model side has
  // to be complete before it is handed over.
  join({ app, model: modelSide(app, tools) });
  const tell = (why: string) => dispatchEvent(new CustomEvent(MODEL_CHANGED, { detail: { why } }));
  app.on('edit', ({ how }) => tell({ done: 'edit', undone: 'undo', redone: 'redo' }[how]));
  app.on('active', () => tell('document'));
  offerExporters(app);

  // a project may need what isn't here
  const missing = app.problems.source({
    id: 'halvyn.addons',
    run() {
      const open = app.cur();
      const loader = globalThis.wjAddons?.loader;
      if (!open || !loader) return [];
      // Compares the add-ons recorded in the open project, by id and version, with those the
      // loader has. An entry that has `run` yields no finding, a known one without `run` is
      // reported as off, and an unknown id as missing, under its bare id because no manifest gives
      // a name.
      return Object.entries(readDoc(writerOf(open)).addons).flatMap(([id, version]) => {
        const entry = loader.entries.get(id);
        const key = entry ? 'addons.used.off' : 'addons.used.missing';
        const vars = { name: entry?.manifest?.name ?? id, version };
        return entry?.run ? [] : [{ id, code: 'addon.missing', severity: 'info' as const, text: app.t(key, vars), msg: { key, vars } }];
      });
    },
  });
  app.on('active', () => missing.invalidate());
  addEventListener(ADDONS_CHANGED, () => missing.invalidate());
}

/// A command among the exports for each kind of file that an add-on writes.
function offerExporters(app: HalvynContext): void {
  // Keyed by the entry object itself, not its id: an exporter registered again as a new object
  // loses its old command and gets a new one.
  const offered = new Map<ExporterEntry, Dispose>();
  const save = ({ write, extension, mime }: ExporterEntry) =>
    app.guard(async () => {
      const { name } = app.cur()!;
      // Only the last ending is replaced: "house.v2.ifc" with the extension "csv" becomes
      // "house.v2.csv".
      const file = `${name.replace(/\.\w+$/, '')}.${extension}`;
      const saved = await app.host.download(await busy({ title: app.t('export.making', { file }) }, () => write({ name })), file, mime);
      if (saved) app.status(app.t('save.done', { file: saved }), false, true);
    });
  const follow = () => {
    const now = fileKinds.exporters();
    // What has gone is taken down before anything new is added, so a replacement with the same id
    // finds its command id free. Deleting the current key while iterating a Map does not disturb
    // the loop.
    for (const [entry, off] of offered) {
      if (now.includes(entry)) continue;
      offered.delete(entry);
      off();
    }
    for (const entry of now) {
      if (offered.has(entry)) continue;
      const id = `export.${entry.id}`;
      const why = () => (app.cur() ? '' : app.t('app.why.nomodel'));
      offered.set(entry, dispose(app.commands.add({ id, label: entry.label, icon: 'puzzle', why, run: () => save(entry) }), app.ribbon.add({ id, group: 'export' })));
    }
  };
  fileKinds.onChange(follow);
  // Picks up exporters registered before this listener existed; `onChange` reports only what comes
  // later.
  follow();
}

const BY_DOOR = 700; // mm from a room's edge to the middle of a door that belongs to it
const BY_WALL = 60; // mm between a room's edge and the face of a wall round it

/// The building tools, whose steps are somebody's.
export type ToolsFor = (by: Maker) => Promise<ToolDefinition[]>;

export function modelSide(app: HalvynContext, toolsFor: ToolsFor) {
  const { ST } = app;
  // Asked afresh at each use instead of being kept, because another model can come to the front
  // between two calls. It throws when none is open or the mode is not 'ifc'.
  const entry = (): ModelEntry => {
    const open = app.cur();
    if (!open || ST.mode !== 'ifc') throw new Error('no IFC model is open');
    return open;
  };
  const w = () => writerOf(entry());

  /// The line of an element, or null when the model has none like that.
  const lineOf = (id: ElementId): number | null => (typeof id === 'string' ? w().productByGuid(id) : w().file.has(id) ? id : null);
  const keysOf = (ids: readonly ElementId[]) => ids.flatMap((id) => lineOf(id) ?? []).map((id) => entry().model.keyBase + id);

  // ---- changing

  const settled = () => planSettled(app);
  /// Changes of add-ons go one after the other.
  let last: Promise<unknown> = Promise.resolve();
  // Queues `work` behind the previous change and lets the plan settle before and after it.
  // `commit` and `editValue` both go through here, so their changes do not overlap.
  const inTurn = <T>(own: OwnAddon, work: (open: ModelEntry) => T): Promise<T> => {
    let open: ModelEntry;
    try {
      // The model is fixed at the moment of the call, not when its turn comes. A change that
      // waited while the person switched models is then refused below instead of landing in the
      // wrong one.
      open = entry();
    } catch (error) {
      return Promise.reject(error);
    }
    const mine = last.then(async () => {
      await settled();
      // Tested after the waiting, since the add-on may have been switched off in the meantime.
      if (!own.alive()) throw new Error('This add-on is switched off.');
      if (app.cur() !== open) throw new Error('Another model is in front now.');
      const result = work(open);
      await settled();
      return result;
    });
    // The tail of the queue swallows the failure so that the next change still runs; the caller
    // gets the rejection through `mine`.
    last = mine.catch(() => {});
    return mine;
  };

  /// One undo step through the plan editor. What it refuses reaches the add-on, and the person on the status line.
  const commit = <R extends OpResult & object>(own: OwnAddon, label: string, operation: Operation<R>): Promise<R> =>
    inTurn(own, () => {
      // `kit.commit` reports a failure through `onError`, which stores it here to be thrown again
      // below. The wrapping object makes even a thrown undefined or null count as a failure.
      let failure: { error: unknown } | null = null;
      const { kit } = ST.modelUi!;
      const result = kit.commit(operation, {
        label,
        by: makerOf(own),
        onError(error, text) {
          failure = { error };
          // An empty change is no news for the person, so it stays off the status line. It is
          // still thrown on, and `write` catches it.
          if (!(error instanceof NothingWritten)) kit.status(app.t('model.err.failed', { why: `${label}: ${text}` }), true);
        },
      });
      if (failure) throw (failure as { error: unknown }).error;
      return result!;
    });

  /// Single values, by the editor's own roads.
  const editValue = (own: OwnAddon, work: (editor: IfcEditor) => boolean): Promise<boolean> =>
    inTurn(own, ({ editor }) => {
      const before = editor.changes.length;
      const done = work(editor);
      // The maker is noted and the follow-up started only if the editor really recorded a change.
      // A value it refused, or that left the list as long as before, passes `done` back without
      // touching an earlier step.
      if (editor.changes.length > before) {
        editor.changes.at(-1)!.by = makerOf(own);
        void app.guard(() => app.afterEdit());
      }
      return done;
    });

  const write = async <T>(own: OwnAddon, label: string, change: (writer: PublicWriter) => T): Promise<{ value: T; guids: string[] }> => {
    if (typeof label !== 'string' || !label.trim() || typeof change !== 'function') throw new Error('model.write: (label, (w) => …)');
    let value!: T;
    // The add-on's function runs inside the operation, and its result leaves through `value`,
    // because the operation itself returns an empty object.
    const operation = op((writer) => {
      value = change(writer as PublicWriter);
      // An async function would go on writing after the operation has ended, so a promise as the
      // result counts as a failure.
      if (value instanceof Promise) throw new Error('model.write: the function must do its work at once, without await');
      const { journal } = writer;
      // Nothing created and nothing altered means there is no step to keep. This has to come
      // before `noteAddon`, which gets the same writer and could fill the journal itself.
      if (journal && !journal.created.length && !journal.before.size) throw new NothingWritten();
      noteAddon(writer, own.id, own.manifest.version);
      return {};
    });
    try {
      const { made } = await commit(own, label.trim().slice(0, 200), operation);
      return { value, guids: [...made.keys()] };
    } catch (error) {
      if (!(error instanceof NothingWritten)) throw error;
      // A function that only read something still gets its result back, with an empty list of
      // guids and no error.
      return { value, guids: [] };
    }
  };

  // Runs work that may make several commits and joins them into one undo step, or takes them back
  // if it fails. It does not take a place in the queue itself: the commits inside `work` queue
  // there, and would wait forever for a turn held by this call.
  const steps = async <T>(own: OwnAddon, label: string, work: () => T | Promise<T>): Promise<T> => {
    const open = entry();
    // Both lists are fetched once and read again later, which relies on the editor changing these
    // arrays in place.
    const { changes, undone } = open.editor;
    const mine = ({ by }: EditorChange) => by?.kind === 'addon' && by.id === own.id;
    await settled();
    // Taken after settling, so that earlier work still finishing is not counted. With 5 changes
    // here and 8 afterwards, the slice from 5 holds three steps, and they are grouped only if all
    // three are this add-on's. A single change is left ungrouped.
    const mark = changes.length;
    try {
      const value = await work();
      await settled();
      // what the person did in between stays a step of theirs
      if (changes.length - mark > 1 && changes.slice(mark).every(mine)) Object.assign(open.editor.group(mark, label)!, { by: makerOf(own) });
      return value;
    } catch (error) {
      await settled();
      // Undoes from the end backwards and stops at the mark, at the first change that is not this
      // add-on's, or when another model is in front. Own changes lying beneath a step of the
      // person therefore stay.
      for (let last = changes.at(-1); app.cur() === open && changes.length > mark && last && mine(last); last = changes.at(-1)) {
        await app.commands.execute('edit.undo');
        // If undo left the same change on top, the loop would otherwise run forever.
        if (changes.at(-1) === last) break;
        // Drops the step from the redo list as well, so that redo cannot bring back part of the
        // failed work.
        if (undone.at(-1) === last) undone.pop();
      }
      throw error;
    } finally {
      ST.workspace?.refresh();
    }
  };

  // ---- what only shows

  const bodies = new Map<string, { group: Group; of: ModelEntry }>(); // by add-on and group
  // An unknown key is no error, which lets `addBodies` call this before every new group.
  const removeBodies = (key: string) => {
    const found = bodies.get(key);
    if (!found) return;
    bodies.delete(key);
    ST.viewer.root.remove(found.group);
    // Taking a group out of a three.js scene does not free its GPU buffers, so each geometry and
    // material is disposed of by hand. The cast holds because `addBodies` puts nothing but such
    // meshes into a group.
    for (const mesh of found.group.children as Mesh<BufferGeometry, MeshLambertMaterial>[]) {
      mesh.geometry.dispose();
      mesh.material.dispose();
    }
    ST.viewer.render();
  };
  app.on('active', (open) => {
    // Groups of closed models are freed; those of models still open are kept and merely hidden
    // while another is in front.
    for (const [key, { group, of }] of bodies) {
      if (!app.models.includes(of)) removeBodies(key);
      else group.visible = of === open;
    }
  });
  const addBodies = (key: string, given: Body[], { visible = true } = {}): number => {
    const open = entry();
    // One key holds one group, so adding again replaces the former. `entry()` comes first: without
    // an open model it throws and the old group stays.
    removeBodies(key);
    const group = new Group();
    group.visible = visible;
    // three.js would otherwise rebuild the matrix from position, rotation and scale and overwrite
    // the model frame copied in next.
    group.matrixAutoUpdate = false;
    group.matrix.copy(modelFrame(ST.viewer, open));
    for (const { positions, indices, color = '#8a93a0', opacity = 1 } of given) {
      const geometry = new BufferGeometry();
      // Positions come in millimetres and the scene is in metres: 2500 becomes 2.5.
      geometry.setAttribute('position', new BufferAttribute(Float32Array.from(positions, (mm) => mm / 1000), 3));
      geometry.setIndex(new BufferAttribute(Uint32Array.from(indices), 1));
      geometry.computeVertexNormals();
      // Only see-through bodies skip writing depth, so that what lies behind them can still be
      // drawn afterwards.
      group.add(new Mesh(geometry, new MeshLambertMaterial({ color, side: DoubleSide, ...(opacity < 1 && { transparent: true, opacity, depthWrite: false }) })));
    }
    ST.viewer.root.add(group);
    bodies.set(key, { group, of: open });
    ST.viewer.render();
    return given.length;
  };
  const setVisible = (keys: readonly number[], visible: boolean): number => {
    const { viewer } = ST;
    const n = visible ? viewer.vis.unhide(keys) : viewer.vis.hide(keys);
    viewer.applyVisibility();
    app.properties.refresh();
    return n;
  };

  // ---- reading

  const roomPlans = (): RoomPlan[] => {
    const { editor } = entry();
    const writer = w();
    return readLevels(writer).flatMap(({ id, guid, name, elevation }) => {
      const rooms = levelRooms(editor, guid);
      if (!rooms.length) return [];
      const { doors, windows } = roomOpenings(editor, guid);
      const walls = readWalls(writer, id).map((wall) => {
        const { at, L } = wallGeom(wall);
        // Measured from the middle of the wall's line, so half the thickness is added to the
        // allowance: a wall of 200 mm reaches 160 mm, one without a thickness 60 mm.
        return { guid: wall.guid, middle: at(L / 2), reach: (wall.t || 0) / 2 + BY_WALL };
      });
      return rooms.map(({ index, poly, holes, area }): RoomPlan => {
        const near = ({ x, y }: { x: number; y: number }) => onEdge(poly, [x, y], BY_DOOR);
        // The outlines are cloned so that an add-on altering them does not touch what `levelRooms`
        // returned. The index counts from 0, the name from 1.
        return {
          storey: guid, storeyName: name, index, name: `${name}: ${index + 1}`, poly: structuredClone(poly), holes: structuredClone(holes), area, z: elevation,
          doors: doors.filter(near), windows: windows.filter(near), walls: walls.filter(({ middle, reach }) => onEdge(poly, middle, reach)).map((wall) => wall.guid),
        };
      });
    });
  };
  const buildings = (): Building[] => {
    const writer = w();
    const levels = new Map(readLevels(writer).map(({ id, guid }) => [id, guid]));
    return buildingsOf(writer).map(({ id, guid, name, storeys }) => {
      // Storeys that `readLevels` does not list are left out here, which is why the guid lookup
      // below can rely on finding each one.
      const own = storeys.filter((storey) => levels.has(storey));
      const [first] = own;
      const corners = own.flatMap((storey) => {
        // Storeys may have frames of their own. Every wall end is brought into the frame of the
        // first storey, so that one hull can be drawn round them all.
        const toFirst = planMap(writer, storey, first);
        return readWalls(writer, storey).flatMap(({ a, b }) => [a, b].map((p) => toFirst(p)));
      });
      const placement = writer.read.r(id, 'ObjectPlacement');
      // Items 12 and 13 of the placement matrix are its x and y shift, turned from file units into
      // millimetres: 4.5 in a file in metres gives 4500. Without a placement the origin is 0, 0.
      const [x, y] = placement === undefined ? [0, 0] : writer.read.placement(placement).slice(12, 14).map((value) => value * writer.unitMm);
      return { guid, name, storeys: own.map((storey) => levels.get(storey)!), origin: [x, y], hull: hull(corners) };
    });
  };
  const properties = async (id: ElementId): Promise<ElementProperties> => {
    const open = entry();
    const line = lineOf(id);
    if (line === null) throw new Error(`model.properties: there is no element "${id}"`);
    // A row is marked `edit` only if it has a `ref`, which `setProperty` needs to find it, and the
    // model is not a link. Otherwise the key is left out instead of being false.
    const { guid, cls, attributes, sets } = readElement(open, line);
    return {
      guid, class: cls, name: attributes.Name ?? '',
      sets: sets.map(({ name, rows }) => ({ name, rows: rows.map((row) => ({ name: row.name, value: plainOf(row.value), ...(row.ref && !open.link && { edit: true as const }) })) })),
    };
  };

  const setProperty = (own: OwnAddon, id: ElementId, setName: string, name: string, value: string | number | boolean): Promise<boolean> => {
    const line = lineOf(id);
    // Quantity sets and rows without a `ref` are passed over. An unknown element, set or name ends
    // in false below, not in an error.
    const ref = line === null ? undefined : readElement(entry(), line).sets.find((set) => set.name === setName && !set.quantities)?.rows.find((row) => row.name === name && row.ref)?.ref;
    // The editor is given text, so true arrives as 'true' and 2.5 as '2.5'.
    return line === null || !ref ? Promise.resolve(false) : editValue(own, (editor) => (editor.setProperty(line, ref, String(value)), true));
  };
  const setAttribute = (own: OwnAddon, id: ElementId, name: string, value: string): Promise<boolean> => {
    const line = lineOf(id);
    return line === null ? Promise.resolve(false) : editValue(own, (editor) => editor.setAttribute(line, name, value));
  };

  // ---- the building tools

  const tools = (own: OwnAddon) => toolsFor(makerOf(own));
  const runTool = async (own: OwnAddon, name: string, args: Fields): Promise<{ result: Fields; guids: string[] }> => {
    const dispatcher = createDispatcher();
    // A new dispatcher for each call, filled with tools made for this add-on, so that the steps
    // they record carry its name.
    dispatcher.add(...(await tools(own)));
    await settled();
    if (!own.alive()) throw new Error('This add-on is switched off.');
    const { editor } = entry();
    // Marks the end of the change list; what the tool adds beyond it is searched for new elements.
    const before = editor.changes.length;
    const { structuredContent: result = {}, isError, content } = await dispatcher.call(name, args);
    // The dispatcher returns a tool's failure as a result, which is turned into an exception here
    // with its first text as the message.
    if (isError) throw new Error(String(content[0].text));
    const writer = w();
    // Changes can also list lines that are no products or are no longer in the file, and both are
    // filtered out before guids are looked up.
    const made = editor.changes.slice(before).flatMap(({ ids = [] }) => ids).filter((id) => writer.file.has(id) && writer.read.is(id, 'IFCPRODUCT'));
    return { result, guids: made.flatMap((id) => writer.guidOf(id) ?? []) };
  };
  const removeDrawn = async (own: OwnAddon, guids: readonly string[]): Promise<number> => {
    await settled();
    const keys = keysOf(guids);
    if (!keys.length) return 0;
    const { kit, extensions } = ST.modelUi!;
    // `removal` works with line numbers, so the base is taken off the viewer keys again.
    await commit(own, app.t('model.elements', { n: keys.length }), removal(pickedRecord(kit, extensions, app.nameOf, keys), keys.map((key) => key - kit.kb)));
    return keys.length;
  };

  return {
    steps, picking: planPick(app), tools, runTool, removeDrawn, newElement, setProperty, setAttribute, keysOf, write, commit, addBodies, removeBodies, setVisible, roomPlans, buildings, properties,
    services: servicesSide(w, commit),
    elements: elementsSide(w, commit),
    addDesignProvider, designChanged,
    read: <T>(look: (reader: ModelReader) => T): T => look(w() as ModelReader),
    levels: () => readLevels(w()).map(({ guid, name, elevation, height }) => ({ guid, name, elevation, height })),
    walls: () => readWalls(w()).map(({ id, guid }) => ({ id, guid })),
    // The viewer's selection can span several models. Only keys of the one in front are kept, and
    // they are turned back into line numbers.
    selection: () => [...ST.viewer.selection].filter((key) => app.entryOf(key) === app.cur()).map((key) => key - entry().model.keyBase),
    drafting: (tag: string, items: object[]) => putDrafting(tag, items as Parameters<typeof putDrafting>[1]),
  };
}

/// The change wrote nothing, so there is nothing to undo.
class NothingWritten extends Error {}

/**
 * `steps` recognises an add-on's own changes by the kind and id set here.
 */
export const makerOf = ({ id, manifest }: OwnAddon): Maker => ({ kind: 'addon', id, name: manifest.name });

/**
 * The modulo closes the ring: with four corners the last edge runs from corner 3 back to corner 0.
 * Being inside the room does not count, only the distance to an edge.
 */
const onEdge = (ring: Polygon, p: Point, most: number): boolean => ring.some((a, at) => segmentDistance(p, a, ring[(at + 1) % ring.length]) <= most);

const plainOf = (value: Parameters<typeof words>[0]): PlainValue => (typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' || value === null ? value : words(value));

/// An element of upright prisms.
function newElement(given: unknown, { class: className, name, level, x, y, z = 0, angle = 0, body, material }: NewElement): { id: number; guid: string } {
  // A writer without a journal is not inside an operation. All three checks come before the first
  // write, so refused input adds nothing to the model.
  if (!(given instanceof ModelWriter) || !given.journal) throw new Error('model.addElement: call it inside model.write(label, (w) => …) with that w');
  if (!given.fileSchema().isA(String(className).toUpperCase(), 'IFCELEMENT')) throw new Error(`model.addElement: "${className}" is no class of elements`);
  // Written as negated comparisons so that a missing or NaN height fails too, as does an outline
  // of fewer than three points.
  if (!body?.length || body.some(({ outline, height }) => !(outline?.length > 2) || !(height > 0))) throw new Error('model.addElement: body [{ outline, height }]');
  const made = addElement(given, { className: className.toUpperCase(), storey: storeyId(given, level), name, at: [x, y], z, angle });
  // Each part becomes a prism of its own, and `from` defaults to 0, so a body can be stacked from
  // several outlines.
  setBody(given, made.id, body.map(({ outline, height, from = 0 }) => given.extrude(given.profile(outline), from, height)));
  if (material) given.associateMaterial(made.id, given.material(material));
  return made;
}
