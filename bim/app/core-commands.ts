/// The commands that every model needs: undo and redo, saving and closing, selecting, and what the 3D view
/// shows. All others come with their features.

import { dispose, type Dispose } from '../../base/dispose';
import { Refusal } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { type Core, wordsOf } from './context';
import { stepText } from './step-text';
import { keepEdits, saveEntry, unsaved } from './saving';

export function installCoreCommands(core: Core, close: { one(): Promise<void>; all(): Promise<void> }): Dispose {
  const { app, events } = core;
  const { ST, commands, ribbon } = app;
  const { viewer } = ST;
  // A why function gives the reason that a command can't run, or an empty text when it can. That
  // is why the checks are chained with ||: the first reason found is the one shown.
  const model = () => (app.cur() ? '' : t('app.why.nomodel'));
  const picked = () => model() || (viewer.selection.size ? '' : t('app.why.noselection'));
  // Each command that changes what is shown ends here: changes to vis are applied to the view
  // first, and then the listeners are told.
  const visible = () => {
    viewer.applyVisibility();
    void events.emit('visibility', null);
  };
  // A failed redo becomes a Refusal, which guard shows to the person without logging it. The cause
  // is therefore logged here. The refusal of a shared editor passes unchanged, as it has its own
  // words.
  const redo = () => {
    try {
      return ST.editor!.redo();
    } catch (error) {
      if (error instanceof Refusal && ST.editor!.shared) throw error; // others have gone on from it, and it says so
      console.error(error);
      throw new Refusal('edit.redo.failed', { why: wordsOf(error) });
    }
  };
  // Gives back the function to run, so undo and redo share one path. afterEdit writes the text of
  // a step only for 'done', so the status for 'undone' and 'redone' is set here, after the view
  // has followed the change.
  const step = (how: 'undone' | 'redone') => () =>
    app.guard(async () => {
      const change = how === 'undone' ? ST.editor!.undo() : redo();
      if (!change) return;
      await app.afterEdit(how, change);
      app.status(t(`edit.${how}`, { what: stepText(change) }), false, true);
    });
  // Read anew at each call, since ST.editor changes with the active model.
  const list = () => ST.editor;

  const parts: Dispose[] = [
    commands.add({ id: 'edit.undo', label: 'edit.undo', icon: 'arrow-back-up', keys: 'Ctrl+Z', run: step('undone'), why: () => model() || (list()?.changes.length ? '' : t('edit.undo.none')) }),
    commands.add({ id: 'edit.redo', label: 'edit.redo', icon: 'arrow-forward-up', keys: ['Ctrl+Y', 'Ctrl+Shift+Z'], run: step('redone'), why: () => model() || (list()?.undone.length ? '' : t('edit.redo.none')) }),
    commands.add({
      id: 'file.save',
      label: 'file.save',
      icon: 'device-floppy',
      keys: 'Ctrl+S',
      run: () => app.guard(() => saveEntry(core, app.cur()!)),
      // Saving is offered for unsaved work, for a dirty editor, and for a model that has no file
      // yet. One that has a file and neither of the others gets the reason instead.
      why: () => model() || (unsaved(app.cur()!) || app.cur()!.editor.dirty || !app.cur()!.file ? '' : t('save.why.saved')),
    }),
    commands.add({ id: 'file.saveas', label: 'file.saveas', icon: 'file-export', keys: 'Ctrl+Shift+S', run: () => app.guard(() => saveEntry(core, app.cur()!, { as: true })), why: model }),
    commands.add({ id: 'file.close', label: 'file.close', icon: 'x', run: () => app.guard(close.one), why: model }),
    commands.add({ id: 'file.closeall', label: 'file.closeall', icon: 'x', run: () => app.guard(close.all), why: () => model() || (app.models.length > 1 ? '' : t('close.all.one')) }),

    commands.add({ id: 'clear', label: 'select.clear', icon: 'deselect', run: () => app.select([]), why: picked }),
    commands.add({ id: 'edit.select-all', label: 'select.all', icon: 'select-all', keys: 'Ctrl+A', run: () => selectAll(), why: model }),
    commands.add({ id: 'view.fit', label: 'view.fit', icon: 'maximize', keys: 'Shift+F', run: () => viewer.view('iso'), why: model }),
    commands.add({ id: 'view.zoom', label: 'view.zoom', icon: 'zoom-in-area', keys: 'Shift+Z', run: () => viewer.frameKeys(viewer.selectedWhole), why: picked }),

    commands.add({ id: 'show.hide', label: 'show.hide', icon: 'eye-off', keys: 'Shift+H', why: picked, run: () => (viewer.vis.hide(viewer.selectedWhole), visible()) }),
    commands.add({ id: 'show.isolate', label: 'show.isolate', icon: 'eye-check', keys: 'Shift+E', why: picked, run: () => (viewer.vis.isolate(viewer.selectedWhole), visible()) }),
    commands.add({ id: 'show.ghost', label: 'show.ghost', icon: 'ghost', keys: 'Shift+G', why: picked, run: () => (viewer.vis.isolate(viewer.selectedWhole, { ghost: true }), visible()) }),
    commands.add({ id: 'show.all', label: 'show.all', icon: 'eye', keys: 'Shift+A', why: () => model() || (viewer.vis.plain ? t('show.all.none') : ''), run: () => (viewer.vis.showAll(), visible()) }),
    commands.add({
      id: 'show.rooms',
      label: 'show.rooms',
      icon: 'room',
      // Counts the room meshes whether they are visible or not, so rooms that are switched off can
      // be switched on again.
      why: () => model() || (viewer.spaceMeshes.length ? '' : t('show.rooms.none')),
      pressed: () => viewer.spacesOn,
      run: () => (viewer.setSpacesVisible(!viewer.spacesOn), visible()),
    }),
  ];
  // a view that shows no model has things of its own to select
  const selectAll = () => app.select((ST.modelUi?.kit.ask('allHere') as number[] | undefined) ?? shownKeys().filter(storeyOfPlan()));
  /// A plan means what stands on its storey, unless the 3D view beside it was the last that the person clicked in.
  let in3D = false;
  // Keeps in mind which view was clicked last. A view tab decides by its data-view, otherwise the
  // view around the target does. A press elsewhere, say on the ribbon, changes nothing, so that
  // Select all started there still knows the view.
  const pressed = ({ target }: PointerEvent) => {
    if (!(target instanceof Element)) return;
    const tab = target.closest<HTMLElement>('[data-view]');
    if (tab) in3D = tab.dataset.view === '3d';
    else if (viewer.canvas.parentElement?.contains(target)) in3D = true;
    else if (ST.modelUi?.kit.pv.element.contains(target)) in3D = false;
  };
  // Listening in the capture phase hears the press before a handler further in can stop it.
  // Removing the listener needs the same capture flag, or it would stay.
  addEventListener('pointerdown', pressed, { capture: true });
  parts.push(() => removeEventListener('pointerdown', pressed, { capture: true }));
  // Makes the test that Select all filters by. Everything passes when the 3D view was clicked
  // last, when no storey is on, when the plan isn't visible or when no model is active. Otherwise
  // a key must belong to the active model and stand on the plan's level, so objects of other open
  // models are left out.
  const storeyOfPlan = (): ((key: number) => boolean) => {
    const { S, pv } = ST.modelUi?.kit ?? {};
    const entry = app.cur();
    if (in3D || !S?.on || !pv?.element.checkVisibility() || !entry) return () => true;
    return (key) => app.entryOf(key) === entry && entry.model.storeyOf.get(key - entry.model.keyBase) === S.level;
  };
  // Hidden objects are left out, and so are rooms while they are switched off. The pattern is
  // closed at both ends, so a class such as IfcSpaceHeater isn't taken for a room.
  const shownKeys = () => viewer.allKeys().filter((key) => !viewer.vis.isHidden(key) && (viewer.spacesOn || !/^IfcSpace$/.test(classOf(key))));
  const classOf = (key: number) => {
    const entry = app.entryOf(key);
    // A key that belongs to no open model gives an empty class, which the room test lets through.
    return entry?.model.classOf.get(key - entry.model.keyBase) ?? '';
  };

  for (const [group, ids] of Object.entries({
    file: ['file.new*', 'file.open*', 'file.save*', 'file.saveas', 'file.folder', 'file.close'],
    select: ['edit.select-all', 'clear', 'view.zoom'],
    show: ['show.hide', 'show.isolate', 'show.ghost', 'show.all', 'show.rooms'],
    views: ['view.fit*'],
  })) {
    // The star marks a big button and is no part of the id: 'file.save*' adds file.save with big
    // true, 'file.saveas' adds a button with big false.
    for (const id of ids) parts.push(ribbon.add({ id: id.replace('*', ''), group, big: id.endsWith('*') }));
  }
  return dispose(...parts);
}

/// Closes every model and gives the person a clean page. Nothing happens when they go on editing.
export async function closeModels(core: Core, closeDocuments: () => unknown): Promise<void> {
  const { app } = core;
  // keepEdits comes before anything is closed, so that a person who goes on editing loses nothing.
  if (!app.models.length || !(await keepEdits(core))) return;
  // A rejected promise from closeDocuments is dropped, so it doesn't keep the page from closing.
  await Promise.resolve(closeDocuments()).catch(() => {});
  app.ST.leaving = true;
  app.status(t('close.going'));
  const address = new URL(location.href);
  // Only these parameters and the hash are taken off the address; others stay for the new page.
  for (const name of ['open', 'handoff', 'live', 'sample']) address.searchParams.delete(name);
  address.hash = '';
  // a download that a save has just started needs a moment to get away
  if (!app.models.some(unsaved)) await new Promise((resolve) => setTimeout(resolve, 800));
  // Replaces the history entry of this page, so the Back button doesn't lead to it again.
  location.replace(address);
}
