/// The part of the add-on API that only needs a page. What the application itself must do comes in as its side.

import { busy } from '../busy/busy';
import { h } from '../look/h';
import type { AddonApi, AddonModel, AddonProblems, AddonRules, AddonUi, HelpDocument, SettingsSection } from './api';
import { makeFiles } from './file-kinds';
import { makeJobs } from './jobs';
import type { AddonLoader, OwnAddon } from './loader';
import { SAFE_ID } from './manifest';
import { makeToolsApi } from './tool-hub';

/// What an application puts behind the shared members, for one add-on. It registers through `own.track`.
export interface ApplicationSide {
  status(text: string, isError?: boolean): void;
  ui: Pick<AddonUi, 'panelTab' | 'panelSection' | 'toolbarGroup'>;
  rules: AddonRules;
  problems: AddonProblems;
  model: Omit<AddonModel, 'onChange'>;
}

/// Fired on the page after every change of the open model, with the reason in `detail.why`.
export const MODEL_CHANGED = 'wj-addon-model-changed';

/**
 * Builds the object that one add-on gets. Members that need the application come from `side`, the
 * rest from `loader` and `own`. Help pages, settings sections and model listeners go through
 * `track`, which takes the function that undoes them.
 */
export function sharedApi(loader: AddonLoader, own: OwnAddon, side: ApplicationSide): AddonApi {
  const { id, manifest, track } = own;
  const { app, apiVersion, storage, toolHub, options } = loader;
  // The key holds application and add-on, so two add-ons may both use `size`: app `a` and add-on
  // `regs` give `wj-addon:a:regs:size`.
  const keyOf = (key: string) => `wj-addon:${app}:${id}:${key}`;
  const log = (message: string, ...values: unknown[]) => console.info(`[${id}] ${message}`, ...values);
  return {
    id,
    name: manifest.name,
    version: manifest.version,
    app: { id: app, api: apiVersion, locale: options.locale },
    t: own.t,
    url: own.url,
    log,
    status: side.status,
    help: (page: HelpDocument) => void track(loader.addHelp(id, page)),
    onDeactivate: (run) => void track(run),
    storage: {
      get(key, missing) {
        try {
          // Without storage this is null too, and so gives `missing`. A stored null is the text
          // `null`, not an absent entry, so it comes back as null and not as `missing`.
          const kept = storage?.getItem(keyOf(key)) ?? null;
          return kept === null ? missing : JSON.parse(kept);
        } catch {
          return missing;
        }
      },
      set(key, value) {
        try {
          if (!storage) return false;
          // JSON has no undefined: unreplaced, it would be stored as the word `undefined`, which
          // `get` can't parse. So a value set to undefined reads back as null.
          storage.setItem(keyOf(key), JSON.stringify(value ?? null));
          return true;
        } catch {
          return false;
        }
      },
      remove: (key) => storage?.removeItem(keyOf(key)),
    },
    ui: {
      ...side.ui,
      settingsSection: (section) => settingsSection(own, section, log),
      // `title` comes after the spread, so it wins over one in `settings`. Wrong `work` gives a
      // rejected promise instead of a throw, so a caller can handle it like any failed promise.
      busy: (title, work, settings) => (typeof work === 'function' ? busy({ ...settings, title: title || manifest.name }, work) : Promise.reject(new Error('busy: work must be a function'))),
    },
    files: makeFiles(own),
    rules: side.rules,
    problems: side.problems,
    tools: makeToolsApi({ id, toolHub, track }),
    jobs: makeJobs(own.url, track),
    model: {
      ...side.model,
      onChange(listener) {
        if (typeof listener !== 'function') throw new Error('model.onChange: (fn)');
        const hear = (event: Event) => {
          try {
            listener(String((event as CustomEvent<{ why?: string } | null>).detail?.why ?? 'change'));
          } catch (error) {
            log('onChange threw', error);
          }
        };
        addEventListener(MODEL_CHANGED, hear);
        // Removal needs the very function that was added, hence `hear` and not `listener`.
        return track(() => removeEventListener(MODEL_CHANGED, hear));
      },
    },
  };
}

function settingsSection({ id: addon, manifest, track }: OwnAddon, { id, title, render, reset, scope }: SettingsSection, log: AddonApi['log']): HTMLElement | null {
  if (typeof id !== 'string' || !SAFE_ID.test(id)) throw new Error('settingsSection: id');
  const dialog = document.querySelector('[data-app-settings]');
  if (!dialog) return null;
  const pane = (name: string) => dialog.querySelector(`[data-settings-pane="${name}"]`);
  // A global section goes to the general pane first, any other to the app pane; each falls back to
  // the other pane.
  const place = (scope === 'global' && pane('general')) || pane('app') || pane('general');
  if (!place) return null;
  const element = h('fieldset', { class: 'shell-set shell-addon-set stack bare', 'data-addon-settings': `${addon}:${id}` }, h('legend', null, title || manifest.name));
  // The element is in the dialog before `render` runs, so a throw has to take it out again.
  place.append(element);
  try {
    render?.(element);
  } catch (error) {
    element.remove();
    throw error;
  }
  const backToDefaults = () => {
    try {
      reset?.();
    } catch (error) {
      log('reset failed', error);
    }
  };
  dialog.addEventListener('wj-settings-reset', backToDefaults);
  // Reached only when `render` went through, so a section that failed leaves nothing to undo.
  track(() => {
    element.remove();
    dialog.removeEventListener('wj-settings-reset', backToDefaults);
  });
  return element;
}
