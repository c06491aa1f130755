/// Where add-ons join: what they say of selected elements, what they want asked before walls go, the regulations that
/// apply, and further ways to begin a building. Every registration gives the function that takes it back.

import type { Dispose } from '../../base/dispose';
import type { ModelEntry } from '../core/state';
import type { IfcModel } from '../model/ifc-model';
import type { RulesProvider } from '../checks/regulations';

export interface AddonField {
  label: string;
  value: string;
  edit?(value: string): unknown; // it can be changed
}

/// A section of the properties panel.
export interface AddonSection {
  key: string; // the add-on's id, or that id, a point and more
  label: string;
  fields(ids: readonly number[], model: IfcModel): AddonField[];
}
export type FilledSection = Omit<AddonSection, 'fields'> & { fields: AddonField[] };

/// What is asked before walls are deleted.
export interface DeleteQuestion {
  title: string;
  lines: string[];
  yes: string; // the button that deletes
}
type Guard = (walls: readonly string[]) => DeleteQuestion | null | undefined;

/// A way to begin a building beside drawing it and templates.
export interface BuildingMethod {
  id: string;
  name: string;
  summary?: string;
  picture?: string; // an address
  next?: boolean; // it goes on in steps of its own
  start(building: MethodStart): unknown;
}
export interface MethodStart {
  name: string;
  wallType: string;
  /// Opens the model that the method made.
  open(bytes: Uint8Array): Promise<ModelEntry | null>;
}

const sections = new Map<string, AddonSection>();
const guards = new Set<Guard>();
const methods = new Map<string, BuildingMethod>();
const listeners = new Set<() => void>();
let provider: RulesProvider | null = null;

const changed = () => listeners.forEach((listener) => listener());
function add<T>(to: Map<string, T>, id: string, value: T): Dispose {
  if (to.has(id)) throw new Error(`"${id}" is registered already.`);
  to.set(id, value);
  changed();
  return () => {
    if (to.get(id) === value && to.delete(id)) changed();
  };
}

export const addons = {
  /// For add-ons
  section: (section: AddonSection): Dispose => add(sections, section.key, section),
  method: (method: BuildingMethod): Dispose => add(methods, method.id, method),
  guardDelete(guard: Guard): Dispose {
    guards.add(guard);
    return () => void guards.delete(guard);
  },
  /// A later provider takes the place of an earlier one.
  provideRules(given: RulesProvider): Dispose {
    provider = given;
    changed();
    return () => {
      if (provider !== given) return;
      provider = null;
      changed();
    };
  },

  /// For the application
  propsSections(ids: readonly number[], model: IfcModel): FilledSection[] {
    return [...sections.values()].flatMap(({ fields, ...section }) => {
      try {
        const found = fields(ids, model);
        return found.length ? [{ ...section, fields: found }] : [];
      } catch (error) {
        console.error(`The section of the add-on "${section.key}" failed.`, error);
        return [];
      }
    });
  },
  deleteGuard(walls: readonly string[]): DeleteQuestion | null {
    for (const guard of walls.length ? guards : []) {
      const question = guard(walls);
      if (question) return question;
    }
    return null;
  },
  rules: (): RulesProvider | null => provider,
  methods: (): BuildingMethod[] => [...methods.values()],
  onChange(listener: () => void): Dispose {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
};
export type Addons = typeof addons;
