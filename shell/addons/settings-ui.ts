/// Settings › Add-ons: the list of add-ons with their switches, installing and removing, and which of them may offer
/// tools to assistants.

import type { Dispose } from '../../base/dispose';
import { ask } from '../dialogs/dialog';
import type { Host } from '../files/host';
import { icon, iconNames } from '../icons/icon';
import { h } from '../look/h';
import { has, t } from '../texts/i18n';
import type { AddonEntry, AddonLoader } from './loader';
import { readPackageJson } from './package-file';
import './settings.css';

const [plusIcon, puzzleIcon, warnIcon] = iconNames('plus', 'puzzle', 'alert-triangle');

type Tell = (text: string, isBad?: boolean) => void;

/// Fills the page of the settings dialog that waits for it. Without one in the page it does nothing.
export function mountAddonSettings(loader: AddonLoader, host: Pick<Host, 'openFile'>, root: HTMLElement | null = document.querySelector('[data-addons-set]')): Dispose {
  // The caller gets a Dispose either way and needn't ask whether the page was there.
  if (!root) return () => {};
  const [list, none, tools] = ['list', 'none', 'dev'].map((name) => root.querySelector<HTMLElement>(`[data-addons-${name}]`)!);
  // the status line lies behind the dialog
  const said = h('span', { role: 'status' });
  const tell: Tell = (text, isBad = false) => {
    said.classList.toggle('bad', isBad);
    said.textContent = text;
  };
  // The old message is cleared first. `choosePackage` calls `openFile` before its first await, so
  // still within the click, which browsers ask for before they show a file picker.
  const install = h('button', { type: 'button', class: 'button small', onclick: () => (tell(''), void choosePackage(loader, host, tell)) }, icon(plusIcon, 'small'), t('addons.install'));
  root.prepend(h('p', { class: 'muted' }, t('addons.about')));
  tools.before(h('div', { class: 'addon-install' }, install, said));
  root.hidden = false;
  const draw = () => {
    // Redrawing replaces the focused element, which would drop keyboard focus. The name of its
    // control, such as "on:sample", is kept to find the new one at the end.
    const focused = document.activeElement?.closest<HTMLElement>('[data-addon-control]')?.dataset.addonControl;
    const entries = [...loader.entries.values()];
    // Waiting packages without an entry are new installs and get rows of their own. One that
    // updates an existing add-on is shown in that add-on's row instead.
    const fresh = [...loader.waiting.values()].filter(({ id }) => !loader.entries.has(id));
    // `off` is asked with `hasOwn` because an id like "constructor" is a valid one and would
    // otherwise be found on the prototype.
    list.replaceChildren(
      ...entries.map((entry) => row(loader, entry)),
      ...fresh.map(({ id, manifest, signature }) => frame(manifest.name, manifest.version, t(signature ? 'addons.from.signed' : 'addons.from.unsigned'), manifest.description, [], reloadLine(t(Object.hasOwn(loader.prefs().off, id) ? 'addons.reload.off' : 'addons.reload.start')), removeButton(loader, id, manifest.name))),
    );
    none.hidden = entries.length + fresh.length > 0;
    // Add-ons without tools drop out here, and with none left the whole section is hidden.
    const offering = entries.flatMap((entry) => {
      const own = loader.toolHub.toolsOf(entry.id);
      return own.length ? [{ entry, own }] : [];
    });
    tools.hidden = !offering.length;
    tools.replaceChildren(
      h('h3', null, t('addons.tools')),
      h('p', { class: 'muted' }, t('addons.tools.about')),
      ...offering.map(({ entry: { id, manifest }, own }) => {
        // The box has already changed when `onchange` runs, so `allow.checked` is the new wish:
        // ticked grants, cleared revokes.
        const allow = h('input', { type: 'checkbox', checked: loader.toolHub.granted(id), onchange: () => loader.toolHub[allow.checked ? 'grant' : 'revoke'](id) });
        return h('div', { 'data-addon-control': `tools:${id}` }, h('label', { class: 'field check' }, allow, h('span', null, t('addons.tools.allow', { name: manifest?.name }))), h('ul', null, own.map(({ title, description }) => h('li', null, h('b', null, title), ` ${description}`))));
      }),
    );
    // The name sits on a wrapper, so the selector looks for the input or button inside it. When
    // that control is gone after the redraw, focus isn't moved.
    if (focused) root.querySelector<HTMLElement>(`[data-addon-control="${CSS.escape(focused)}"] :is(input, button)`)?.focus();
  };
  draw();
  // The first drawing is done by hand; later ones come from the loader, and ending that
  // subscription is what the returned Dispose is for.
  return loader.on(draw);
}

function row(loader: AddonLoader, entry: AddonEntry): HTMLElement {
  const { id, manifest, pkg, state, reason, reloadNeeded } = entry;
  const name = manifest?.name || id;
  // The switch also shows on while the entry still has a `run`, even if its state isn't "active".
  // A refused add-on can't be switched.
  const input = h('input', { type: 'checkbox', role: 'switch', class: 'switch', checked: state === 'active' || !!entry.run, disabled: state === 'refused', 'aria-label': t('addons.on', { name }) });
  input.onchange = () => {
    const { checked } = input;
    void loader.setEnabled(id, checked);
  };
  // A waiting update comes before `reloadNeeded`, so a row has at most one line that asks for a
  // reload.
  const next = loader.waiting.get(id);
  // An entry without `pkg` is labelled as coming with the app and gets no remove button. The app's
  // name is read from the page, or else from the loader.
  return frame(
    name,
    manifest?.version ?? '',
    pkg ? t(pkg.signature ? 'addons.from.signed' : 'addons.from.unsigned') : t('addons.from.bundled', { app: document.querySelector<HTMLElement>('[data-app-name]')?.dataset.appName ?? loader.app }),
    manifest?.description,
    [h('span', { 'data-addon-control': `on:${id}` }, input)],
    reason && h('p', { class: 'addon-why' }, icon(warnIcon, 'small'), whyText(entry)),
    next ? reloadLine(t('addons.reload.update', { version: next.manifest.version })) : reloadNeeded && reloadLine(t('addons.reload.leave')),
    pkg && removeButton(loader, id, name),
  );
}

function whyText({ reason, detail, manifest, id, state }: AddonEntry): string {
  const key = `addons.why.${reason}`;
  // A reason without a text of its own is shown as it stands. For "api" the key is
  // "addons.why.api", with the detail filled in.
  const why = has(key) ? t(key, { detail }).trim() : reason;
  return state === 'refused' ? t('addons.refused', { name: manifest?.name || id, why }) : why;
}

/**
 * Lines may be false, null or empty, so callers can write `condition && element`. A missing
 * version is filtered out before joining, which leaves no stray dot in front of the origin.
 */
const frame = (name: string, version: string, from: string, about: string | undefined, controls: HTMLElement[], ...lines: (HTMLElement | string | false | null)[]) =>
  h('div', { class: 'addon-row' }, icon(puzzleIcon), h('div', null, h('b', null, name), h('span', { class: 'muted' }, [version && t('addons.version', { version }), from].filter(Boolean).join(' · ')), about && h('p', null, about), lines), controls);

const reloadLine = (text: string) => h('p', { class: 'addon-why' }, text, h('button', { type: 'button', class: 'button small', onclick: () => location.reload() }, t('addons.reload')));

function removeButton(loader: AddonLoader, id: string, name: string): HTMLElement {
  const remove = async () => {
    // Any answer but "yes" leaves the add-on installed.
    const answer = await ask(t('addons.remove.ask', { name }), t('addons.remove.about'), [{ id: 'no', label: t('shell.cancel') }, { id: 'yes', label: t('addons.remove'), kind: 'danger' }]);
    if (answer === 'yes') await loader.uninstall(id);
  };
  return h('p', null, h('button', { type: 'button', class: 'button small quiet', onclick: () => void remove() }, t('addons.remove')));
}

/**
 * Takes a chosen file through reading, checking and installing, and reports the outcome through
 * `tell`. Cancelling, in the picker or at the question about unsigned packages, ends it without a
 * message.
 */
async function choosePackage(loader: AddonLoader, host: Pick<Host, 'openFile'>, tell: Tell): Promise<void> {
  const [file] = await host.openFile([{ description: t('addons.kind'), extensions: ['.addon'] }]);
  if (!file) return;
  let raw: unknown;
  try {
    // When reading or parsing fails, `raw` stays undefined and `readPackageJson` refuses it as
    // "format", so a broken file needs no path of its own.
    raw = JSON.parse(await (await file.file()).text());
  } catch {
    // no JSON, so no package
  }
  const refuse = (name: string, reason: string, detail = '') => tell(t('addons.refused', { name, why: t(`addons.why.${reason}`, { detail }).trim() }), true);
  const read = readPackageJson(raw);
  if (!read.ok) return refuse(file.name, read.reason);
  const { pkg } = read;
  // The manifest hasn't been checked yet at this point, so its name may be of any type or length.
  // The file name stands in when it is no string.
  const name = typeof pkg.manifest.name === 'string' ? pkg.manifest.name.slice(0, 80) : file.name;
  // The first try never passes `unsigned`, so the loader's answer decides whether the question is
  // needed.
  let done = await loader.installPackage({ ...pkg, source: file.name });
  if (!done.ok && done.reason === 'unsigned') {
    const answer = await ask(t('addons.unsigned'), t('addons.unsigned.about', { name }), [{ id: 'no', label: t('shell.cancel') }, { id: 'yes', label: t('addons.unsigned.yes'), kind: 'danger' }]);
    if (answer !== 'yes') return;
    // Only a "yes" leads here, and the same package is handed over again with the consent added.
    // This second try can still be refused, so its result replaces the first and is reported
    // below.
    done = await loader.installPackage({ ...pkg, source: file.name, unsigned: true });
  }
  if (done.ok) tell(t('addons.installed', { name }));
  else refuse(name, done.reason, done.detail);
}
