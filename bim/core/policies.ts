/// The office's default choices, as far as a provider gives them. Whoever would use a default of its own asks
/// here first.

import type { Dispose } from '../../base/dispose';

export interface DefaultsProvider {
  get(id: string, context?: { system?: 'metric' | 'imperial' }): unknown;
  source?(): string;
  office?(): string;
}

let provider: DefaultsProvider | null = null;
const listeners = new Set<() => void>();

export const defaults = {
  /// A later provider takes the place of an earlier one.
  provide(given: DefaultsProvider): Dispose {
    if (typeof given?.get !== 'function') throw new Error('defaults.provide: (provider with get(id, ctx))');
    provider = given;
    defaults.changed();
    return () => {
      if (provider !== given) return;
      provider = null;
      defaults.changed();
    };
  },
  changed(): void {
    for (const listener of [...listeners]) listener();
  },
};

/// The value of a policy, or nothing without one.
export const policy = (id: string, context?: { system?: 'metric' | 'imperial' }): unknown => provider?.get(id, context) ?? undefined;

export function onDefaults(listener: () => void): Dispose {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
