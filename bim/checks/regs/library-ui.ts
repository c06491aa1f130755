/// The countries whose packs are installed, with a field for another one. One thing is done at a time.

import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { library, takeLibrary } from './regulations-store';

const [removeIcon] = iconNames('trash');

/**
 * `draw` is handed out as well, so that the owner can show changes made somewhere else.
 */
export function librarySection({ t, status }: HalvynContext): { element: HTMLElement; draw(): void } {
  let working = false;
  const code = h('input', { class: 'input', maxLength: 2, placeholder: 'SE', 'aria-label': t('regs.lib.code'), autocomplete: 'off' });
  const list = h('ul', { class: 'regs-packs', 'aria-label': t('regs.lib') });
  // Runs one task and drops any other that is asked for meanwhile. Tasks report failure by
  // throwing, and the message is shown here.
  const work = async (task: () => Promise<void>) => {
    if (working) return;
    working = true;
    draw();
    try {
      await task();
    } catch (error) {
      status(t('regs.lib.failed', { why: wordsOf(error) }), true);
    } finally {
      // Done after a failure too, since an update may have renewed some countries before another
      // one failed. `working` is cleared before the drawing, or the buttons would stay disabled.
      working = false;
      takeLibrary();
      draw();
    }
  };
  const install = () => {
    // ' se ' is accepted as 'SE'; anything but two letters from A to Z is turned down before the
    // service is asked.
    const wanted = code.value.trim().toUpperCase();
    if (!/^[A-Z]{2}$/.test(wanted)) return status(t('regs.lib.bad'), true);
    return void work(async () => {
      const { ok, name, packs, failed } = await library.install(wanted);
      // The library returns what failed with a pack instead of throwing it, so it is thrown here
      // to reach the message in `work`. The field then keeps its code for another try.
      if (!ok) throw new Error(failed.join('; '));
      code.value = '';
      status(t('regs.lib.done', { name, n: packs.length }), false, true);
    });
  };
  const update = () =>
    void work(async () => {
      // An age of 0 passes over the waiting time of several hours, so the button really asks.
      const { updated, failed } = await library.refreshInstalled({ maxAgeMs: 0 });
      if (failed.length) throw new Error(failed.join('; '));
      status(updated.length ? t('regs.lib.updated', { names: updated.join(', ') }) : t('regs.lib.same'), false, true);
    });
  const add = h('button', { type: 'button', class: 'button small', onclick: install }, t('regs.lib.install'));
  const renew = h('button', { type: 'button', class: 'button quiet small', onclick: update }, t('regs.lib.update'));
  // Disabling the button doesn't stop the Enter key; the test in `work` does.
  code.onkeydown = ({ key }) => {
    if (key === 'Enter') install();
  };
  const draw = () => {
    const regions = [...library.installed()];
    add.disabled = renew.disabled = working;
    renew.hidden = !regions.length;
    list.replaceChildren(
      ...regions.map(([id, { name, packs }]) => {
        const label = t('regs.lib.remove', { name });
        // Needs no waiting, so it doesn't go through `work`, but it holds back while a task runs
        // that may write the same record.
        const remove = () => {
          if (working) return;
          library.remove(id);
          takeLibrary();
          draw();
        };
        return h('li', { class: 'line' }, h('span', { class: 'grow', title: packs.map(({ pack }) => pack.name).join('\n') }, name), h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, onclick: remove }, icon(removeIcon, 'small')));
      }),
    );
  };
  // Fills the list and sets the buttons before the section is shown for the first time.
  draw();
  const element = h('details', { class: 'section regs-library' }, h('summary', null, t('regs.lib')), h('p', { class: 'muted' }, t('regs.lib.about')), list, h('div', { class: 'line regs-search' }, code, add, renew));
  return { element, draw };
}
