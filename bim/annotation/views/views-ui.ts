/// The dialogs that make, change, copy and delete drafting views. A refusal shows in the dialog, which stays open.

import { openDialog } from '../../../shell/dialogs/dialog';
import { h } from '../../../shell/look/h';
import { wordsOf } from '../../core/words-of';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { sheetsOfView } from '../../views/records/sheets';
import type { Operation } from '../../write/operation';
import type { DrawnHere } from '../drafting/here-ui';
import { DEFAULT_SCALE, draftingKey, freeName, parseScale } from '../../views/records/draft-records';
import { scalesFor, scaleText } from '../../views/records/scales';
import { displayUnit } from '../../core/lengths';
import { copyToDraftingView, deleteDraftingView, duplicateDraftingView, saveDraftingView } from './drafting-views';

/**
 * Drives the dialogs for drafting views from one shared form and one shared way of writing. A
 * button press runs the dialog's `accept`, which reads the form and commits an operation. Both
 * steps give either an object or a string, and a string is a refusal: it goes into the form's
 * error line and `accept` returns false. What follows a success, such as opening the view or a
 * status message, waits for the dialog's `closed` promise and works from variables that `accept`
 * has set. Views are looked up in the app state at each call, not kept here.
 */
const LONGEST = 80;

/**
 * The calls that take an id look the view up first. For an id that is no longer there they put a
 * message in the status line and open no dialog.
 */
export interface DraftingDialogs {
  create(): void;
  edit(id: string): void;
  duplicate(id: string): void;
  askDelete(id: string): void;
  /// Copies what is drawn into a new view, or into one that there is.
  copy(guids: readonly string[]): void;
}

/**
 * `kit` is a function and is called at each use, so a dialog that stays open for long still
 * commits to the kit of that moment. `open` tells by its result whether the view came up; messages
 * about a new view depend on it.
 */
export function draftingDialogs(app: HalvynContext, kit: () => DrawKit, here: DrawnHere, open: (id: string) => boolean): DraftingDialogs {
  const { t } = app;
  // Read from the state at each call, so a name freed or taken by an earlier change counts at
  // once. While there is no view state the list is empty.
  const all = () => app.ST.views?.now.dviews ?? [];
  const named = (id: string) => all().find((view) => view.id === id);
  const free = (wanted: string) => freeName(all().map(({ name }) => name), wanted);

  /// Writes a change; the refusal in words, or what came of it.
  const write = <R extends object>(operation: Operation<R>, label: string, verb: string): R | string => {
    // `commit` has to call `onError` before it returns, because the next line decides by
    // `refused`. An error that came later would be taken for a success.
    let refused = '';
    const done = kit().commit(operation as unknown as Operation, { label, verb: t(verb), onError: (error) => (refused = wordsOf(error)) });
    return refused || (done as unknown as R);
  };

  // Builds the fields and a `read` that checks them. A `scale` of null leaves the scale field out,
  // and `read` then answers with DEFAULT_SCALE, which callers without a scale field must not take
  // for a choice.
  const form = (name: string, scale: number | null) => {
    const text = h('input', { class: 'input', value: name, maxLength: LONGEST, autocomplete: 'off', autofocus: true });
    // Each option has an empty text and carries the scale as its value, so the value is what the
    // browser offers and fills in.
    const list = h('datalist', { id: 'drafting-scales' }, scalesFor(displayUnit(), true).map((each) => new Option('', scaleText(each, displayUnit()))));
    const typed = h('input', { class: 'input', value: scale === null ? '' : scaleText(scale, displayUnit()), maxLength: 20, autocomplete: 'off' });
    // The DOM's `list` property of an input is read-only, so the tie to the datalist is made by
    // attribute and id.
    typed.setAttribute('list', list.id);
    const error = h('p', { class: 'bad', role: 'alert' });
    const field = (label: string, input: HTMLElement) => h('label', { class: 'field' }, h('span', null, label), input);
    return {
      element: [field(t('model.dv.name'), text), scale !== null && field(t('model.dv.scale'), typed), list, error],
      error,
      read(): { name: string; scale: number } | string {
        // The name is trimmed and checked first: with a blank name and a bad scale, the message is
        // the one about the name. A scale that parses to null or 0 is refused as well.
        const [given, ratio] = [text.value.trim(), scale === null ? DEFAULT_SCALE : parseScale(typed.value)];
        if (!given) return t('model.err.dv.name');
        return ratio ? { name: given, scale: ratio } : t('model.err.dv.scale');
      },
    };
  };

  return {
    create() {
      const { levels } = app.ST.views?.now ?? { levels: [] };
      // a new view hangs on the level shown
      const level = kit().level ?? levels[0];
      // The level's guid is saved with the view, so without a level there is nothing to make and
      // the dialog does not open.
      if (!level) return app.status(t('model.err.nolevels'), true);
      const fields = form(free(t('model.dv.first')), DEFAULT_SCALE);
      // Stays as it is unless a write succeeds, so after closing, `made.view` tells a view that
      // was made from a dialog that was cancelled.
      let made = { view: '', name: '' };
      void openDialog({
        title: t('model.dv.new'),
        size: 'small',
        content: h('div', { class: 'stack' }, h('p', null, t('model.dv.lede')), fields.element),
        buttons: [{ id: 'bring', label: t('model.dv.bring.more'), kind: 'plain' }, { id: '', label: t('model.gp.cancel'), kind: 'plain' }, { id: 'make', label: t('model.dv.make') }],
        accept(button) {
          // Cancel and 'bring' give null here. Null is neither an object to write nor a string to
          // show, so it passes through the next lines and the dialog may close.
          const given = button === 'make' ? fields.read() : null;
          const done = given && typeof given === 'object' ? write(saveDraftingView({ ...given, level: level.guid }), given.name, 'model.verb.made') : given;
          if (done && typeof done === 'object') made = done;
          fields.error.textContent = typeof done === 'string' ? done : '';
          return typeof done !== 'string';
        },
      }).closed.then((answer) => {
        // Runs after the dialog is gone. On this path no view was made, so the next line ends the
        // function.
        if (answer === 'bring') void app.commands.execute('drafting.bring');
        if (!made.view || !open(made.view)) return;
        app.ST.workspace?.showTab('annotate');
        kit().status(t('model.dv.made', { name: made.name }));
      });
    },

    // The delete button closes this dialog and then calls `this.askDelete`, so `edit` must be
    // called on the object that holds both; taken off it as a bare function it would lose `this`.
    edit(id) {
      const view = named(id);
      if (!view) return app.status(t('model.err.dv.gone'), true);
      const fields = form(view.name, view.scale);
      void openDialog({
        title: t('model.dv.edit', { name: view.name }),
        size: 'small',
        content: h('div', { class: 'stack' }, fields.element),
        buttons: [{ id: 'delete', label: t('model.dv.deletebtn'), kind: 'danger' }, { id: '', label: t('model.gp.cancel'), kind: 'plain' }, { id: 'save', label: t('model.dv.save') }],
        accept(button) {
          if (button !== 'save') return true;
          const given = fields.read();
          // Unchanged values are not committed. A view "Base" with scale 50, saved again as "Base"
          // and 50, passes `given` on as if it had been written, and the dialog closes.
          const same = typeof given === 'object' && given.name === view.name && given.scale === view.scale;
          const done = typeof given === 'string' || same ? given : write(saveDraftingView({ id, ...given }), given.name, 'model.verb.changed');
          fields.error.textContent = typeof done === 'string' ? done : '';
          return typeof done !== 'string';
        },
      }).closed.then((answer) => answer === 'delete' && this.askDelete(id));
    },

    duplicate(id) {
      const view = named(id);
      if (!view) return app.status(t('model.err.dv.gone'), true);
      // Null hides the scale field, and just the name goes on to `duplicateDraftingView`.
      const fields = form(free(t('model.copy.name', { name: view.name })), null);
      let made = '';
      void openDialog({
        title: t('model.dup.title', { name: view.name }),
        size: 'small',
        content: h('div', { class: 'stack' }, fields.element),
        buttons: [{ id: '', label: t('model.gp.cancel') }, { id: 'ok', label: t('model.dup.ok') }],
        accept(button) {
          // Cancel has an empty id, so it reads as false and the form is not checked.
          const given = button ? fields.read() : null;
          const done = given && typeof given === 'object' ? write(duplicateDraftingView(id, given.name), given.name, 'model.verb.made') : given;
          if (done && typeof done === 'object') made = done.view;
          fields.error.textContent = typeof done === 'string' ? done : '';
          return typeof done !== 'string';
        },
      }).closed.then(() => made && open(made));
    },

    copy(guids) {
      // The proposed scale is that of the plan, but no more than 200: a plan at 500 proposes 200,
      // one at 100 proposes 100.
      const fields = form(free(t('model.dv.first')), Math.min(kit().pv.scene.scale, 200));
      const into = h('select', { class: 'select' }, [new Option(t('model.dv.copy.new'), ''), ...all().map(({ id, name }) => new Option(name, id))]);
      const made = h('div', { class: 'stack' }, fields.element);
      // Name and scale belong to a new view. With an existing view picked, `into.value` is its id
      // and the fields are hidden.
      into.onchange = () => (made.hidden = !!into.value);
      let done: ReturnType<typeof copied> | null = null;
      // A new view has no target and brings its name in `given`. For an existing one `given` is
      // empty, so the label takes the name of the view that was picked.
      const copied = (given: { name?: string; scale?: number }) =>
        write(copyToDraftingView({ guids, target: into.value || undefined, level: kit().level?.guid, from: kit().pv.scene.scale, ...given }), given.name ?? named(into.value)!.name, 'model.verb.changed');
      void openDialog({
        title: t('model.dv.copy'),
        size: 'small',
        content: h('div', { class: 'stack' }, h('label', { class: 'field' }, h('span', null, t('model.dv.copy.into')), into), made),
        buttons: [{ id: '', label: t('model.gp.cancel') }, { id: 'ok', label: t('model.dv.copy.ok') }],
        accept(button) {
          if (!button) return true;
          const given = into.value ? {} : fields.read();
          done = typeof given === 'string' ? given : copied(given);
          fields.error.textContent = typeof done === 'string' ? done : '';
          // The error line sits inside `made`. After a refusal the form is therefore shown even
          // when an existing view is picked, or the message would stay hidden.
          made.hidden = !!into.value && typeof done !== 'string';
          return typeof done !== 'string';
        },
      }).closed.then(() => {
        // Null means that nothing was tried, a string that the last try was refused and the dialog
        // then cancelled. Neither leaves a view to open.
        if (!done || typeof done === 'string') return;
        const { view, copied: n, skipped } = done;
        if (open(view)) kit().status(t('model.dv.copied', { n }) + (skipped ? ` ${t('model.dv.skipped', { n: skipped })}` : ''));
      });
    },

    askDelete(id) {
      const view = named(id);
      if (!view) return app.status(t('model.err.dv.gone'), true);
      const key = draftingKey(id);
      // Items and annotations are counted together under the view's key: 3 items and 2 annotations
      // give 5. The sheets are counted apart, for a second note that appears when there is at
      // least one.
      const [n, sheets] = [here.itemsIn(key).length + here.annosIn(key).length, sheetsOfView(app.ST.views?.now.sheets ?? [], key).length];
      void openDialog({
        title: t('model.dv.delete', { name: view.name }),
        size: 'small',
        content: h('div', { class: 'stack' }, h('p', null, t('model.dv.delete.note', { n })), sheets > 0 && h('p', null, t('model.dv.delete.sheets', { n: sheets }))),
        buttons: [{ id: '', label: t('model.gp.cancel') }, { id: 'delete', label: t('model.dv.deletebtn'), kind: 'danger' }],
      }).closed.then((answer) => {
        if (answer !== 'delete') return;
        const { S, showKind } = kit();
        // When the view to be deleted is the one that `S.callout` names, the display goes to the
        // level and kind first, while the view's record still exists.
        if (S.callout === id) showKind(S.level, S.kind);
        const done = write(deleteDraftingView(id), view.name, 'model.verb.deleted');
        // The dialog has closed by now, so a refusal goes to the status line.
        if (typeof done === 'string') app.status(done, true);
      });
    },
  };
}
