/// What the building looks like on a day of the plan.

import type { Starts, Task } from './common';

export type BuildState = 'ahead' | 'active' | 'done';

/// The state of each model element on a day. One that several tasks work on is active from the first start to
/// the last finish.
export function elementStates(tasks: readonly Task[], starts: Starts, day: number): Record<string, BuildState> {
  const spans = new Map<string, { ES: number; EF: number }>();
  for (const { id, elements = [] } of tasks) {
    if (!starts[id]) continue;
    const { ES, EF } = starts[id];
    for (const element of elements) {
      const span = spans.get(element) ?? { ES, EF };
      spans.set(element, { ES: Math.min(span.ES, ES), EF: Math.max(span.EF, EF) });
    }
  }
  return Object.fromEntries([...spans].map(([element, { ES, EF }]) => [element, day >= EF ? 'done' : day >= ES ? 'active' : 'ahead']));
}
