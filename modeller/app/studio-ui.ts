/// The modeller's workspace: the view with its tools, the value box, the panels, and the document behind them with its
/// file and its recovery copy.

import { Refusal } from '../../base/refusal';
import { busy as busyCard } from '../../shell/busy/busy';
import type { Autosave, AutosaveDoc, Copy } from '../../shell/autosave/autosave';
import type { Commands } from '../../shell/commands/commands';
import { keysLabel } from '../../shell/commands/keys';
import { ask, dialogIsOpen } from '../../shell/dialogs/dialog';
import { menu } from '../../shell/dialogs/menu';
import { say } from '../../shell/dialogs/message';
import type { Host } from '../../shell/files/host';
import { partStore } from '../../shell/files/part-links';
import type { HostFile } from '../../shell/files/host-file';
import { h } from '../../shell/look/h';
import { createProblems } from '../../shell/problems/problems';
import { t } from '../../shell/texts/i18n';
import { read as readUnits } from '../../shell/units/preferences';
import { lerpCam, VIEWS } from '../../shell/view/camera';
import { orbitView, reducedMotion, viewForTarget } from '../../shell/view/cube-geometry';
import { mountViewCube } from '../../shell/view/view-cube-ui';
import { createRibbon } from '../../shell/workspace/ribbon-content';
import { createStage } from '../../shell/workspace/stage';
import { mountWorkspaces, type Workspace } from '../../shell/workspace/wj-workspace';
import type { Placement } from '../geometry/def';
import type { Item } from '../geometry/selection';
import { mix } from '../geometry/vec';
import { ENDING, readFile, writeFile } from '../model/file';
import { readImages, usedImages } from '../model/images';
import { LONGEST_TEXT, Model, type Snap, type Step } from '../model/model';
import { captureVis } from '../model/visibility';
import { makeTool } from '../tools/all';
import { Tools } from '../tools/controller';
import type { Overlay, Pointer, ToolHost } from '../tools/tool';
import { localeUnits } from '../units/units';
import { View3D, type ViewStyle } from '../view/view3d';
import { createClipboard } from './clipboard-ui';
import { addCommands, type Desk } from './commands';
import { IMPORTED, importFile, isImported } from './import-ui';
import { PICTURE_ENDINGS, takePicture } from './pictures';
import { openPart, returnPart, takePart } from './part';
import { askName } from './fields-ui';
import { createInfo, createOutline, createScenes, createTags, type PanelHost } from './panels-ui';
import { ribbonPlan, TOOL_ICONS, toolbox } from './ribbon-plan';
import { openReport } from './report-ui';
import { createValueBox } from './value-box-ui';
import { createPanes, MODES } from './panes-ui';
import { askPicture } from './picture-ui';
import { createStereoBar } from './stereo-ui';
import { createSections } from './sections-ui';
import { createStoreys } from './storeys-ui';
import { createSun } from './sun-ui';
import { createVariables } from './variables-ui';
import './wexlan.css';

export interface Studio {
  /**
   * Takes the first file of the list and leaves the others.
   */
  open(files: HostFile[]): Promise<void>;
  create(): Promise<void>;
  /**
   * Gives false when the user stays with the open document or the copy cannot be read.
   */
  recover(copy: Copy): Promise<boolean>;
  /// Opens an element that Halvyn sent, with the way back.
  part(link: string): Promise<void>;
  isOpen(): boolean;
}

export interface StudioParts {
  root: HTMLElement;
  host: Host;
  commands: Commands;
  autosave: Promise<Autosave | null>;
  closed(): void; // the document was closed: the start screen comes back
}

const FILES = [{ description: 'Wexlan', extensions: [ENDING] }];
const UNITS = ['mm', 'cm', 'm', 'ft-in', 'in', 'ft'];
const KEPT_UNITS = 'wexlan-units';

interface Doc {
  name: string;
  file: HostFile | null;
  /**
   * Handed to the host with the next save, which can then tell that the file was changed by
   * someone else in the meantime.
   */
  stamp: string;
  /**
   * Compared by identity with lastState(). null stands for a model without a step, as after
   * opening a file or starting anew; undefined equals neither null nor a Snap, so a recovered
   * document counts as unsaved until it is saved.
   */
  saved: Snap | null | undefined; // the state that its file holds; undefined: none does
  copy?: AutosaveDoc;
}

/**
 * Builds the workspace once and keeps it for one document after another: model, view and tools
 * stay, and put() swaps what belongs to the document. The selection, the open group's path and the
 * units live in this closure; tools and panels read them through getters and change them through
 * setSel and setPath. After a change of the model settled() runs follow(), which trims the
 * selection and redraws, and then tells the recovery copy. Several parts refer to ones made
 * further down, which works because they do so inside functions that run later.
 */
export function mountStudio({ root, host, commands, autosave, closed }: StudioParts): Studio {
  const element = h('div', { class: 'wexlan' });
  root.append(element);
  const stage = createStage();
  element.append(stage.element);
  const model = new Model();
  let doc: Doc | null = null;
  let sel: Item[] = [];
  let path: number[] = [];
  let units = keptUnits();
  let hint = '';
  let workspace: Workspace | null = null;
  let busy = false;

  const state = {
    get sel() {
      return sel;
    },
    get path() {
      return path;
    },
    get units() {
      return units;
    },
    // The view is made after this object and takes it as an argument, so its style can be read
    // only when someone asks.
    get softDashed(): boolean {
      return view.style.unseen;
    },
  };
  /// Tools and panels read the same state, as it is at that moment.
  const withState = <T extends object>(own: Omit<T, keyof typeof state>): T => Object.assign(Object.create(state), own);
  const view = new View3D(stage.view3d, model, state);
  const tip = h('div', { class: 'wexlan-tip', hidden: true });
  stage.view3d.append(tip);
  const trail = h('nav', { class: 'wexlan-trail', 'aria-label': t('wexlan.trail'), hidden: true });
  stage.view3d.append(trail);
  // desk is made much further down; the arrow looks it up when the cross is pressed.
  const stereo = createStereoBar(view, () => desk.setStyle({ stereo: false }));
  stage.view3d.append(stereo.element);
  const typed = (text: string): boolean => {
    const taken = tools.value(text);
    settled(); // the tool may have been busy until now
    return taken;
  };
  const valueBox = createValueBox({
    value: typed,
    left: () => view.canvas.focus({ preventScroll: true }),
    // No file chosen changes nothing, and a picture that cannot be taken is reported. The paint
    // tool comes in hand after the picture is there, so a failure leaves the present tool as it
    // is.
    async picture() {
      const [file] = await host.openFile([{ description: t('wexlan.paint.picture'), extensions: PICTURE_ENDINGS }]);
      if (!file) return;
      try {
        tools.picture = await takePicture(model.images, file);
        tools.set('paint');
      } catch (error) {
        refused(file, error);
      }
    },
  });

  // ---- what follows a change

  let seen = -1;
  const lastState = (): Snap | null => model.lastStep?.a ?? null;
  // Without a document there is nothing to lose, so this is false then, whatever the model holds.
  const unsaved = () => !!doc && doc.saved !== lastState();
  /// Keeps selection and open group to what is still there to see, and lets panels, title and copy follow.
  const follow = () => {
    const open = model.context(path);
    // The path leads nowhere, for instance after undoing the making of the group: one level is
    // closed, and setPath empties the selection with it.
    if (!open) setPath(path.slice(0, -1));
    else {
      const away = new Set(model.tags.filter((tag) => tag.hidden).map(({ name }) => name));
      const unseen = ({ hidden, tag }: Placement) => hidden || (!!tag && away.has(tag));
      // The letter of an item's kind picks the collection that must still hold its id. A placement
      // needs more: it also leaves the selection when it is hidden itself or carries a tag that
      // is.
      const left = sel.filter(({ t: kind, id }) => !(kind === 'i' && open.def.insts.has(id) && unseen(open.def.insts.get(id)!)) && ({ e: open.def.edges, f: open.def.faces, i: open.def.insts, g: model.guides, d: model.dims, s: model.sections, l: model.lights })[kind].has(id));
      if (left.length !== sel.length) sel = left;
    }
    refresh();
  };
  // May be called as often as one likes: it returns at once when the version is known or the tool
  // is in the middle of something. Whoever ends a tool's work must therefore call it again, as
  // pointerup and typed() do.
  const settled = () => {
    if (seen === model.version || tools.tool.busy) return;
    // Noted before follow(), since that may come back here through setPath; the other way round
    // the two would call each other again for the same version.
    seen = model.version;
    follow();
    // Undoing back to the saved state counts as unchanged too, and then the copy is cleaned
    // instead of written.
    if (unsaved()) doc?.copy?.changed();
    else void doc?.copy?.clean();
  };
  // Who leaves a field by pressing something beside the view means both: the value, and what is pressed. The panels follow
  // when that is done, as it would be gone if they were drawn anew at once.
  let [beside, leaving, waiting] = [false, false, false];
  const isSelect = (at: EventTarget | null) => at instanceof HTMLSelectElement; // its list is open beyond the press
  const done = () => {
    leaving = false;
    if (waiting) refresh();
  };
  // Runs in the capture phase, before the field loses its focus, so activeElement is still the
  // field being left. A redraw left over from an earlier press is made up for here, unless this
  // press leaves a field as well.
  const press = ({ target }: PointerEvent) => {
    const at = document.activeElement;
    beside = !stage.element.contains(target as Node);
    leaving = beside && at !== target && at instanceof HTMLInputElement && element.contains(at);
    if (waiting && !leaving) refresh();
  };
  const release = () => {
    // the next key is meant for the model: Space would press the button again
    if (beside && document.activeElement instanceof HTMLButtonElement) view.canvas.focus({ preventScroll: true });
    // The click follows the release, so the timer lets it go first. If the click has already
    // called done(), the second call finds nothing waiting and does no more.
    if (leaving && !isSelect(document.activeElement)) setTimeout(done); // when no click comes through
  };
  element.addEventListener('pointerdown', press, { capture: true });
  for (const event of ['pointerup', 'pointercancel'] as const) addEventListener(event, release, { capture: true });
  // Bubbling brings the click here after the pressed button's own handler, so the panels are drawn
  // anew when the button has done its work. Example: a width is typed and a delete button pressed;
  // the width is stored, the redraw waits, the button acts, then the panels follow.
  element.addEventListener('click', ({ target }) => void (leaving && !isSelect(target) && done()));
  // A select that got the press keeps its list open after the click, and a redraw would take it
  // away. It ends with a choice or with the loss of focus; the timer lets the other handlers of
  // that event finish.
  for (const event of ['change', 'focusout'] as const) element.addEventListener(event, ({ target }) => void (leaving && isSelect(target) && setTimeout(done)));
  // A function and not an array, as the panels are made further down.
  const panels = () => [info, outline, tags, scenes, sections, storeys, variables, sun, panes, stereo];
  const refresh = () => {
    // While a field is being left the panels keep their elements and the redraw is remembered;
    // trail, ribbon and view follow at once.
    waiting = leaving;
    if (!leaving) for (const panel of panels()) panel.refresh();
    drawTrail();
    workspace?.refresh();
    view.invalidate();
  };

  // Replaces the selection as a whole; there is no check against the model here, follow() does
  // that after the next change.
  const setSel = (items: Item[]) => {
    sel = items;
    refresh();
  };
  // Opens or closes groups: next holds the ids from the outermost placement to the innermost, and
  // [] is the model itself. A mesh is not entered; it gets the sculpt tool, and path and selection
  // stay.
  const setPath = (next: number[]) => {
    if (next.join() === path.join()) return;
    if (model.context(next)?.def.kind === 'mesh') {
      say(t('wexlan.mesh.opened'));
      return void tools.set('sculpt');
    }
    // Looked up while path is still the old one. The group is handed to dropEmpty after the
    // switch, so that it is no longer the open one, and settled() below picks up what that may
    // have changed.
    const left = model.context(path)?.def;
    [path, sel] = [next, []];
    if (left) model.dropEmpty(left);
    refresh();
    settled();
  };
  // With the path [3, 7] there are three buttons: the model closes to [], the first group to [3],
  // and the last is the current place.
  const drawTrail = () => {
    trail.hidden = !path.length;
    if (!path.length) return;
    const names = path.map((_, i) => {
      const placed = model.placementAt(path.slice(0, i + 1));
      // The placement's own name goes before the name of its definition, and the general word
      // stands in when both are empty.
      return placed?.inst.name || (placed && model.def(placed.inst.def)?.name) || t('wexlan.group');
    });
    trail.replaceChildren(
      ...[t('wexlan.model'), ...names].map((name, i) => h('button', { type: 'button', class: 'button quiet small', 'aria-current': i === path.length ? 'true' : null, onclick: () => setPath(path.slice(0, i)) }, name)),
    );
  };

  // ---- the tools' host

  const toolHost = withState<ToolHost>({
    model,
    cam: view.cam,
    scene: () => view.pickScene(),
    setSel,
    setPath,
    overlay(overlay) {
      view.overlay = overlay;
      showTip(overlay);
      view.invalidate();
    },
    vcb: (label, value) => valueBox.show(label, value),
    // The same text again costs no redraw of the workspace.
    tip(text) {
      if (text === hint) return;
      hint = text;
      workspace?.refresh();
    },
    askText: (title, label, value) => askName(title, label, value, LONGEST_TEXT),
    print: (text, kind = 'info') => say(text, kind),
    // A moved camera needs a new frame but has not touched the model, so the check for changes is
    // left out.
    changed(cameraOnly) {
      view.invalidate();
      if (!cameraOnly) settled();
    },
    toolSet(name) {
      view.canvas.dataset.tool = name;
      valueBox.tool(name, tools);
      workspace?.refresh();
    },
  });
  // the controller calls its host while it is made
  let tools!: Tools;
  // The last place of the pointer in pixels from the canvas's corner: written by at(), read by
  // showTip().
  const pointer = { x: 0, y: 0 };
  const showTip = (overlay: Overlay | null) => {
    const { snap } = overlay ?? {};
    // A note goes before the name of the snap, and a snap to a plane gets no word. A word without
    // a note can thus come just from a snap, which is what the snap! below relies on.
    const word = overlay?.note || (snap && snap.kind !== 'plane' ? t(`m3d.snap.${snap.kind}`) : '');
    tip.hidden = !word && !overlay?.tip;
    tip.replaceChildren(...(overlay?.tip ? [h('b', null, overlay.tip)] : []), ...(word ? [h('span', { 'data-kind': overlay?.note ? null : snap!.kind }, word)] : []));
    const [w, hgt] = [view.cam.w, view.cam.h];
    // Beside the pointer, but held back from the right edge: with a view 800 wide and the pointer
    // at 700 it stands at 670, not at 718.
    tip.style.left = `${Math.min(pointer.x + 18, w - 130)}px`;
    tip.style.top = `${Math.min(pointer.y + 20, hgt - 50)}px`;
  };

  // True between the first call of show() for a drag and the one that is done.
  let showing = false;
  let set: { value: string; step: Step | null } | null = null; // what a panel set last, and the step that it took
  const panelHost = withState<PanelHost>({
    model,
    setSel,
    setPath,
    // One finished change under one label. As in edit(), what the tool has in hand is dropped
    // first.
    change(label, work) {
      tools.drop();
      tools.step(label, work);
    },
    edit(work) {
      tools.drop();
      tools.run(work);
    },
    refresh: () => refresh(),
    // For controls that are dragged: the first call begins a preview, further ones change it
    // through frame(), and the one with done makes it a step. It also begins afresh when the
    // preview was ended by something else in between, which model.previewing tells.
    show(label, value, frame, done) {
      if (!showing || !model.previewing) {
        tools.drop();
        model.begin();
      }
      showing = !done;
      frame();
      if (done) {
        // Asked before commit(), which may replace lastStep. Two drags of the sun in a row have
        // the same value, 'sun', and nothing between them, so the second step is joined to the
        // first; with another step in between they stay two.
        const again = !!set?.step && set.value === value && set.step === model.lastStep;
        const step = model.commit(label);
        // A commit without a step leaves the memory as it is.
        if (step) set = { value, step: again ? model.joinLast() : step };
      }
      view.invalidate();
      if (done) settled();
    },
    goTo(at) {
      const scene = model.scenes[at];
      if (!scene) return;
      // Compared as text, so a scene that shows the same things as now just moves the camera and
      // does not touch the model.
      if (JSON.stringify(captureVis(model)) !== JSON.stringify(scene.vis)) {
        tools.drop();
        model.look(scene.vis);
        settled();
      }
      const from = view.cam.saved();
      const began = performance.now();
      const step = () => {
        // The flight takes 600 ms: after 150 ms k is 0.25. Who asked the system for less motion
        // gets k = 1 at once, a single jump.
        const k = reducedMotion() ? 1 : Math.min(1, (performance.now() - began) / 600);
        // At the end the scene's own camera is set, not an interpolated one, so no rounding is
        // left over.
        view.cam.set(k < 1 ? lerpCam(from, scene.cam, k) : scene.cam);
        view.invalidate();
        if (k < 1) requestAnimationFrame(step);
      };
      step();
    },
    // Without at a scene is added, and with two there it is numbered 3. With at the scene keeps
    // its place and name and takes the present camera and visibility.
    keepScene(at) {
      const vis = captureVis(model);
      const cam = view.cam.saved();
      panelHost.change(t('wexlan.undo.scene'), (_, m) => {
        const name = at === undefined ? t('wexlan.scene.name', { n: m.scenes.length + 1 }) : m.scenes[at].name;
        const scene = { name, cam, vis };
        m.scenes = at === undefined ? [...m.scenes, scene] : m.scenes.map((each, i) => (i === at ? scene : each));
      });
    },
  });
  const info = createInfo(panelHost);
  const outline = createOutline(panelHost);
  const tags = createTags(panelHost);
  const scenes = createScenes(panelHost);
  const sections = createSections(panelHost);
  const storeys = createStoreys(panelHost);
  // The panel gets the text of the chosen file, or null when none was chosen.
  const variables = createVariables(panelHost, async () => {
    const [file] = await host.openFile([{ description: 'CSV', extensions: ['.csv', '.txt'] }]);
    return file ? file.text() : null;
  });
  const sun = createSun({
    sun: () => model.sun,
    shadows: () => view.style.shadows,
    setShadows: (on) => desk.setStyle({ shadows: on }),
    // The fixed value 'sun' lets drags that follow each other become one undo step, see show().
    show: (next, done) => panelHost.show(t('wexlan.undo.sun'), 'sun', () => model.preview((m) => (m.sun = next), []), done),
  });
  const panes = createPanes({ stage, view, model, lookFrom: (side) => (side === 'iso' ? view.fit(VIEWS.iso) : view.turnTo(viewForTarget(side)!)), goTo: (scene) => panelHost.goTo(scene) });
  tools = new Tools(toolHost, makeTool);
  const clipboard = createClipboard({
    model,
    tools,
    sel: () => sel,
    pasted(items) {
      setSel(items);
      // where it was, and in hand
      tools.set('move');
      const box = tools.selBox();
      // Tests two opposite corners and the middle of what was pasted. If the view does not show
      // them, or there is no box, the camera is fitted, so that the paste does not happen out of
      // sight.
      if (!box || !view.shows([box.min, box.max, mix(box.min, box.max, 0.5)])) view.fit();
    },
  });
  // ---- pointer and keys

  const at = (event: PointerEvent | MouseEvent): Omit<Pointer, 'count' | 'dragged' | 'dragging'> => {
    const box = view.canvas.getBoundingClientRect();
    [pointer.x, pointer.y] = [event.clientX - box.left, event.clientY - box.top];
    return { ...pointer, time: event.timeStamp, shift: event.shiftKey, ctrl: event.ctrlKey || event.metaKey, alt: event.altKey };
  };
  const { canvas } = view;
  canvas.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    canvas.focus({ preventScroll: true });
    // Keeps move and release coming to the canvas when the pointer leaves it during a drag.
    canvas.setPointerCapture(event.pointerId);
    tools.touch = event.pointerType === 'touch';
    tools.down(at(event));
  });
  canvas.addEventListener('pointermove', (event) => {
    // buttons is a set of bits, the main button being 1: hovering (0) and dragging with it (1) go
    // on to the tool, while the right (2) and the middle one (4) end here.
    if (event.buttons & ~1) return; // the camera's
    tools.move({ ...at(event), dragging: (event.buttons & 1) > 0 });
  });
  canvas.addEventListener('pointerup', (event) => {
    if (event.button === 0) tools.up(at(event));
    // During the drag the tool may have been busy and the change passed over, so it is looked for
    // again here.
    settled();
  });
  canvas.addEventListener('pointerleave', () => {
    // A tool that is busy keeps its overlay, as its work goes on when the pointer comes back.
    if (!tools.tool.busy) toolHost.overlay(null);
  });
  canvas.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    // The mark says that the button was used for dragging, so this one menu is left out and the
    // mark taken off.
    if (canvas.dataset.dragged === 'yes') {
      canvas.dataset.dragged = '';
      return;
    }
    const pointed = { ...at(event), count: 1, dragged: false, dragging: false };
    const item = tools.pickAt(pointed);
    // An item outside the selection becomes the selection; one that belongs to it leaves the whole
    // selection as it is, so the menu acts on all of it.
    if (item && !sel.some((each) => each.t === item.t && each.id === item.id)) setSel([item]);
    const ids = item ? ['group.make', 'group.component', 'group.open', 'group.explode', 'group.unique', 'edit.soften', 'edit.reverse', 'edit.hide', 'edit.isolate', 'edit.copy', 'edit.cut', 'edit.delete'] : ['edit.paste', 'edit.all', 'edit.unhide', 'view.fit', 'group.close'];
    menu(
      { x: event.clientX, y: event.clientY },
      '',
      ids.flatMap((id) => {
        const command = commands.get(id);
        // Asked after the selection was changed above, so it is judged by what was pointed at.
        // Commands that are unknown or not possible now are left out of the menu.
        const { enabled } = commands.describe(id);
        return command && enabled ? [{ label: t(command.label), icon: command.icon, keys: keysLabel(commands.keys(id)[0] ?? ''), action: () => run(id) }] : [];
      }),
    );
  });

  // Whether a key is meant for the model: no dialog, text field or open popover has it, and the
  // focus is in the stage or nowhere in particular.
  const atStage = (event: KeyboardEvent) => !dialogIsOpen() && !commands.isTextEntry(event.target) && !document.querySelector(':popover-open') && (event.target === document.body || stage.element.contains(event.target as Node));
  // In this order a key goes to the value box, to the browser's paste, to the tool. The capture
  // phase puts this before handlers on the elements, and a key that is not taken here travels on.
  addEventListener(
    'keydown',
    (event) => {
      if (!doc || event.isComposing || element.hidden || dialogIsOpen() || commands.isTextEntry(event.target)) return;
      const plain = !event.ctrlKey && !event.metaKey && !event.altKey;
      // What can begin a number, a formula or a length starts the value box, even with the focus
      // on a panel's button. Shift is not excluded, as many keyboards need it for ( or +.
      if (plain && /^[\d.,=(+\-'"]$/.test(event.key) && !document.querySelector(':popover-open')) {
        event.preventDefault();
        return valueBox.type(event.key);
      }
      // left to the browser, which hands over the clipboard then
      if (atStage(event) && commands.shortcutCommand(event) === 'edit.paste' && event.key.toLowerCase() === 'v') return event.stopImmediatePropagation();
      // Pressing Ctrl already sets ctrlKey, so the key would not pass as plain; held lets the
      // modifiers themselves through to the tool, once and not with each repeat. Chords such as
      // Ctrl+S stay with the commands.
      const held = /^(Shift|Control|Alt)$/.test(event.key);
      if (!atStage(event) || (event.repeat && held) || (!held && !plain)) return;
      if (tools.key(event.key)) event.preventDefault();
      settled();
    },
    { capture: true },
  );
  addEventListener('paste', (event) => {
    if (!doc || element.hidden || dialogIsOpen() || commands.isTextEntry(event.target)) return;
    event.preventDefault();
    tools.drop();
    void clipboard.paste(event.clipboardData?.getData('text/plain') ?? '');
  });
  // The false tells the tool that the key was let go, which matters for those that are held down.
  addEventListener('keyup', (event) => doc && atStage(event) && tools.key(event.key, false), { capture: true });

  // ---- the document

  let partBar: HTMLElement | null = null; // while the model is an element of a building
  // Makes the model, which the caller has already loaded or reset, the open document. The old
  // recovery copy is closed, selection, path and picture are cleared, and the select tool is
  // taken; callers who want another tool or camera set them afterwards.
  const put = async (name: string, file: HostFile | null, saved: Doc['saved']) => {
    void doc?.copy?.close();
    partBar?.remove();
    tools.picture = null; // it was one of the model before
    doc = { name, file, stamp: file?.stamp ?? '', saved };
    [sel, path, seen] = [[], [], -1];
    tools.set('select');
    const own = doc;
    const keeper = await autosave;
    // The store may arrive late. If another document was opened meanwhile, this one gets no copy
    // any more.
    if (keeper && doc === own) {
      own.copy = keeper.doc({ name, snapshot: () => ({ json: JSON.stringify(model.toJSON()), units, images: usedImages(model) }), meta: () => ({ changes: model.undoStack.length, path: own.file?.path ?? null, handle: own.file?.handle ?? null, stamp: own.stamp }) });
      // Covers a recovered document, which is unsaved from the start, and edits made while the
      // store was awaited.
      if (unsaved()) own.copy.changed();
    }
    refresh();
  };

  // True when the file was written. as asks for a place, and replace is the second try after the
  // user agreed to overwrite a file that had changed.
  const save = async (as = false, replace = false): Promise<boolean> => {
    if (!doc) return false;
    const own = doc;
    tools.drop();
    if (!as && own.file) await host.allowWriting(own.file);
    // Taken before the waits below: an edit made while the file is being written gives another
    // state, and the document stays unsaved.
    const state = lastState();
    // The preview picture is optional; when it fails the model is saved without one.
    const picture = await view.picture().then((blob) => blob.arrayBuffer()).catch(() => null);
    const bytes = await writeFile(model, { units, cam: view.cam.saved() }, picture ? new Uint8Array(picture) : undefined);
    const name = own.name.endsWith(ENDING) ? own.name : `${own.name}${ENDING}`;
    const result = as ? await host.saveAs(bytes, name, FILES, undefined, false, own.file) : await host.saveInner(own.file, bytes, name, FILES, undefined, replace ? '' : own.stamp);
    if (result.changed) {
      const answer = await ask(t('wexlan.changed.title', { file: name }), t('wexlan.changed.text'), [
        { id: 'as', label: t('wexlan.saveas') },
        { id: 'replace', label: t('wexlan.replace'), kind: 'danger' },
      ]);
      // Closing the question without an answer saves nothing and counts as not saved, so
      // mayLeave() stays too.
      return answer === 'as' ? save(true) : answer === 'replace' ? save(false, true) : false;
    }
    if (result.error) {
      say(t('wexlan.save.failed', { file: name, why: result.error.message }), 'bad');
      return false;
    }
    if (!result.ok) return false;
    // Goes to own and not to doc, which may be another document by now. Where the host names no
    // target, the earlier file and stamp remain.
    Object.assign(own, { saved: state, file: result.target ?? own.file, stamp: result.target?.stamp ?? own.stamp, name: result.name ?? name });
    await own.copy?.clean();
    await own.copy?.rename(own.name);
    say(t(result.how === 'downloaded' ? 'wexlan.save.downloaded' : 'wexlan.save.done', { file: own.name }), 'done');
    workspace?.refresh();
    return true;
  };

  /// Asks about unsaved work before something else takes its place.
  const mayLeave = async (): Promise<boolean> => {
    if (!doc || !unsaved()) return true;
    const answer = await ask(t('wexlan.keep.title', { file: doc.name }), t('wexlan.keep.text'), [
      { id: 'cancel', label: t('shell.cancel'), kind: 'plain' },
      { id: 'drop', label: t('wexlan.keep.drop'), kind: 'danger' },
      { id: 'save', label: t('wexlan.keep.save') },
    ]);
    return answer === 'drop' || (answer === 'save' && (await save()));
  };

  const create = async () => {
    if (!(await mayLeave())) return;
    model.reset();
    model.images.clear();
    // Empty and without a step, so null marks it as saved and leaving it at once asks nothing.
    // put() takes the select tool, hence the rectangle comes after it.
    await put(t('wexlan.untitled'), null, null);
    view.fit(VIEWS.iso);
    tools.set('rect');
    canvas.focus({ preventScroll: true });
  };

  // A Refusal carries the key of a translated text; other errors show their own message.
  const refused = (file: HostFile, error: unknown) => say(t('wexlan.open.failed', { file: file.name, why: error instanceof Refusal ? t(error.key, error.fill) : error instanceof Error ? error.message : String(error) }), 'bad');

  /// Puts a drawing or a mesh into the open model, or into a new one.
  const bring = async (file: HostFile) => {
    try {
      const found = await importFile(file);
      if (!found) return;
      if (!doc) await create();
      // Back to the top level before the import, as the new item is selected there; follow() would
      // drop it from the selection if another group were open.
      tools.set('select');
      setPath([]);
      // Asked before the import fills the model: an empty one gets the camera fitted, while work
      // in progress keeps its view.
      const empty = !model.box();
      const bring = () => model.change(t('wexlan.undo.import'), found.put);
      // Long work blocks the page, so the card gets a frame to appear before it begins. bring here
      // is the function of the line above, which hides the outer one.
      const { item, said } = found.long ? await busyCard({ title: found.long, atOnce: true }, async () => (await painted(), bring())) : bring();
      setSel([item]);
      settled();
      if (empty) view.fit(VIEWS.iso);
      say(said, 'done');
    } catch (error) {
      refused(file, error);
    }
  };

  const open = async (files: HostFile[]) => {
    const [file] = files;
    // Something to import joins the open model and replaces nothing, so there is no question about
    // unsaved work.
    if (file && isImported(file.name)) return bring(file);
    if (!file || !(await mayLeave())) return;
    busy = true;
    workspace?.refresh();
    try {
      // A file that cannot be read fails here, before the open model is touched.
      const { json, view: kept, images } = await readFile(await file.bytes());
      model.load(json);
      model.images = readImages(images);
      if (kept.units && UNITS.includes(kept.units)) units = kept.units;
      // put() comes after the loading, since it ties the document to the model's present state;
      // the camera follows, as the file may bring its own.
      await put(file.name, file, null);
      if (kept.cam) view.cam.set(kept.cam);
      else view.fit(VIEWS.iso);
      host.noteFile(file.size, file.name);
    } catch (error) {
      await host.recent.refused(file);
      refused(file, error);
    } finally {
      busy = false;
      refresh();
    }
  };

  addEventListener('beforeunload', (event) => {
    // Makes the browser ask before the page is left.
    if (unsaved()) event.preventDefault();
  });

  // ---- commands and workspace

  const desk: Desk = {
    model,
    tools,
    clipboard,
    view,
    commands,
    host,
    state,
    setSel,
    setPath,
    save,
    create,
    isOpen: () => !!doc,
    name: () => doc?.name ?? '',
    unsaved,
    follow,
    async close() {
      if (!(await mayLeave())) return;
      await doc?.copy?.close();
      partBar?.remove();
      doc = null;
      model.reset();
      closed();
    },
    // Takes part of a style and merges it into the view's. It is no change of the model, so just
    // the two panels that show the style are refreshed, not all of them.
    setStyle(style: Partial<ViewStyle>) {
      Object.assign(view.style, style);
      sun.refresh();
      stereo.refresh();
      view.invalidate();
      workspace?.refresh();
    },
    panes,
    askPicture,
    keepScene: () => panelHost.keepScene(),
    addTag: () => tags.add(),
    report: () =>
      openReport(model, units, (items) => {
        tools.set('select');
        // setPath clears the selection when it closes a group, so the items are selected after it.
        setPath([]);
        setSel(items);
      }),
    async import() {
      const [file] = await host.openFile([{ description: t('wexlan.import.about'), extensions: IMPORTED }]);
      if (file) await bring(file);
    },
  };
  addCommands(desk);
  const run = async (id: string, block = 'menu') => {
    // While a tool can take back a stage of its own, undo goes there and the model's last step
    // stays.
    if (id === 'edit.undo' && tools.back()) return;
    // who goes on with a command has done with the tool
    if (!id.startsWith('tool.') && !id.startsWith('view.')) tools.drop();
    await commands.execute(id, { block });
  };

  workspace = mountWorkspaces(
    {
      state: () => ({
        document: doc ?? undefined,
        name: doc?.name ?? 'Wexlan',
        dirty: unsaved(),
        busy,
        selection: sel,
        tool: tools.name === 'select' ? 'select' : `tool.${tools.name}`,
        toolLabel: t(`wexlan.tool.${tools.name}`),
        kinds: [...new Set(sel.map((item) => item.t))],
        mode: '3d',
        views: ['3d'],
      }),
      toolbox,
      tool(id) {
        const command = commands.get(id);
        if (!command) return { label: id, icon: 'point', built: false };
        // The tip of undo and redo names the step that would be undone or redone.
        const step = id === 'edit.undo' ? model.undoStack.at(-1) : id === 'edit.redo' ? model.redoStack.at(-1) : undefined;
        return { label: t(command.label), icon: command.icon ?? 'point', tip: step ? `${t(command.label)}: ${step.label}` : command.tip ? t(command.tip) : '', built: true, pressed: command.pressed?.() };
      },
      can: (id) => commands.describe(id),
      options: () => ({ title: t(`wexlan.tool.${tools.name}`), icon: TOOL_ICONS[tools.name] ?? 'pointer', text: hint, cls: tools.name === 'select' ? '' : 'ws-placing' }),
      toolOptions: () => valueBox.element,
      // One thing for each press, from the innermost outwards: what the tool has begun, the
      // selection, the tool, the open group. With a face selected in an open group and the idle
      // line tool, the first press clears the selection, the second takes the select tool, the
      // third closes the group. False says that nothing was left to do.
      escape() {
        if (tools.escape()) return true;
        if (sel.length) {
          setSel([]);
          return true;
        }
        if (tools.name !== 'select') {
          tools.set('select');
          return true;
        }
        if (path.length) {
          setPath(path.slice(0, -1));
          return true;
        }
        return false;
      },
      entered(context) {
        const { detail, status } = context.places;
        if (!context.has('palettes')) return;
        // Filled just once: a place that already has its options, or the select for units below,
        // is left alone, so entering again makes no doubles.
        if (!detail.options.length) {
          detail.append(...MODES.map((mode) => h('option', { value: mode }, t(`wexlan.style.${mode}`))));
          detail.onchange = () => desk.setStyle({ mode: detail.value as ViewStyle['mode'] });
        }
        if (!status.querySelector('select')) {
          const choose = h('select', { class: 'quiet-select', 'aria-label': t('wexlan.units') }, UNITS.map((id) => h('option', { value: id }, t(`wexlan.units.${id}`))));
          choose.value = units;
          choose.onchange = () => {
            // The choice holds for this document and is kept as the beginning for the next visit.
            units = choose.value;
            keepUnits(units);
            tools.tool.relock();
            refresh();
          };
          status.append(choose);
        }
      },
    },
    () => (doc ? [{ key: '3d', name: t('wexlan.view'), kind: '3d' }] : []),
    run,
    {
      root: element,
      app: 'wexlan',
      icon: 'cube',
      stage,
      ribbon: createRibbon(ribbonPlan),
      palettes: [
        { id: 'info', label: 'wexlan.panel.info', side: 'right', icon: 'list-details', element: info.element },
        { id: 'outline', label: 'wexlan.panel.outline', side: 'right', icon: 'list-tree', element: outline.element },
        { id: 'tags', label: 'wexlan.panel.tags', side: 'right', icon: 'tag', element: tags.element, with: 'outline' },
        { id: 'scenes', label: 'wexlan.panel.scenes', side: 'right', icon: 'camera', element: scenes.element, with: 'outline' },
        { id: 'sections', label: 'wexlan.panel.sections', side: 'right', icon: 'section', element: sections.element, with: 'outline' },
        { id: 'variables', label: 'wexlan.panel.variables', side: 'right', icon: 'variable', element: variables.element, with: 'outline' },
        { id: 'storeys', label: 'wexlan.panel.storeys', side: 'right', icon: 'stairs', element: storeys.element, with: 'outline' },
        { id: 'sun', label: 'wexlan.panel.sun', side: 'right', icon: 'sun', element: sun.element, with: 'outline' },
      ],
      commands,
      problems: createProblems('wexlan'),
      showProblem: () => {},
      quick: ['edit.undo', 'edit.redo', 'file.save'],
      corner: ['app.settings', 'help'].filter((id) => commands.get(id)),
    },
  );

  const cube = mountViewCube(stage.view3d, {
    app: 'wexlan',
    getView: () => view.view(),
    setView: (to, { animate }) => view.turnTo(to, animate),
    // A drag turns the view at once; an animation for each small movement would lag behind the
    // hand.
    onDrag: (dx, dy) => view.turnTo(orbitView(view.view(), dx, dy), false),
    home: () => view.fit(VIEWS.iso),
  });
  // The cube turns with the frames that the view draws, whoever moved the camera.
  view.afterFrame = () => cube.update();
  globalThis.wexlanApp = { model, view, tools, copied: () => !!doc?.copy?.savedAt && !doc.copy.dirty };

  return {
    open,
    create,
    isOpen: () => !!doc,
    async part(link) {
      const store = partStore();
      const part = await takePart(store, link);
      if (!part) return say(t('wexlan.part.none'), 'bad');
      // The element becomes the whole model, and null below marks it as saved until the first
      // edit. It has no file of its own; the bar's button is its way back.
      openPart(model, part);
      const { name, file } = part.source;
      await put(name, null, null);
      const own = doc;
      view.fit(VIEWS.iso);
      const back = async () => {
        tools.drop();
        const state = lastState();
        try {
          await returnPart(store, model, part, async (mesh) => {
            // Loaded when returnPart asks for an exact solid, so the kernel costs nothing before.
            const [{ exactSolid }, { loadBooleanKernel }] = await Promise.all([import('../exchange/exact-solid'), import('../../base/boolean-kernel')]);
            return exactSolid(mesh, await loadBooleanKernel());
          });
          // Sending the element back counts as saving: the state from before the waits is noted,
          // and the copy is cleaned unless something was edited in the meantime.
          if (own) own.saved = state;
          if (!unsaved()) await own?.copy?.clean();
          workspace?.refresh();
          say(t('wexlan.part.returned', { name, file }), 'done');
        } catch (error) {
          say(error instanceof Refusal ? t(error.key, error.fill) : String(error), 'bad');
        }
      };
      partBar = h('div', { class: 'part-bar', role: 'status' }, h('span', null, t('wexlan.part.about', { name, file })), h('button', { type: 'button', class: 'button primary', onclick: () => void back() }, t('wexlan.part.return')));
      document.body.append(partBar);
    },
    async recover(copy) {
      if (!(await mayLeave())) return false;
      try {
        const { json, units: kept, images } = copy.data as { json: string; units: string; images?: unknown };
        model.load(JSON.parse(json));
        model.images = readImages(images);
        if (UNITS.includes(kept)) units = kept;
        // undefined and not null: no file holds this work, so it must count as unsaved although
        // the model has just been loaded.
        await put(copy.name, null, undefined);
        view.fit(VIEWS.iso);
        // The recovered work starts a copy of its own without waiting for an edit, and the old
        // copy is discarded after that.
        doc!.copy?.write();
        await (await autosave)?.discard(copy.key);
        return true;
      } catch (error) {
        say(t('wexlan.open.failed', { file: copy.name, why: error instanceof Refusal ? t(error.key, error.fill) : String(error) }), 'bad');
        return false;
      }
    },
  };
}

declare global {
  /// The running modeller, for assistants and tests.
  var wexlanApp: { model: Model; view: View3D; tools: Tools; copied(): boolean /* the recovery copy is up to date */ } | undefined;
}

/// After the page has shown what it was told to.
const painted = (): Promise<void> => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));

function keptUnits(): string {
  let kept: string | null = null;
  try {
    kept = localStorage.getItem(KEPT_UNITS);
  } catch {
    // a browser without storage begins with what is usual
  }
  // else what is starred in the settings
  return [kept, readUnits().star.length].find((id) => id && UNITS.includes(id)) ?? localeUnits(navigator.language);
}

function keepUnits(units: string): void {
  try {
    localStorage.setItem(KEPT_UNITS, units);
  } catch {
    // it holds until the page is left
  }
}

