/// What the parts of the plan editor share: the canvas, the state, the kit that tools get, and the tools themselves.

import type { HalvynContext } from '../../core/state';
import type { PlanView } from '../canvas/plan-view';
import type { ViewRange } from '../scene/view-range';
import type { DrawExtension, DrawKit, DrawState } from './kit';

export interface Surface {
  app: HalvynContext;
  view: PlanView;
  S: DrawState;
  kit: DrawKit;
  extensions: Extensions;
}

type With<K extends keyof DrawExtension> = DrawExtension & Required<Pick<DrawExtension, K>>;

/// The tool modules, in the order in which they came.
export class Extensions {
  readonly list: DrawExtension[] = [];

  /// Those that have a hook.
  with<K extends keyof DrawExtension & string>(name: K): With<K>[] {
    return this.list.filter((each): each is With<K> => each[name] !== undefined);
  }

  /// In a view without the model, only tools that draw there take part.
  drawingIn<K extends 'scene' | 'snapCtx'>({ drafting }: ViewRange, name: K): With<K>[] {
    return this.with(name).filter((each) => !drafting || each.draftingViews);
  }

  owner(tool: string): DrawExtension | null {
    return this.list.find(({ tools }) => tools.includes(tool)) ?? null;
  }

  /// The first answer that is worth one.
  ask(question: string, ...args: unknown[]): unknown {
    for (const each of this.list) {
      const answer = typeof each[question] === 'function' && (each[question] as (...args: unknown[]) => unknown)(...args);
      if (answer) return answer;
    }
    return undefined;
  }
}

/// Getters stay getters.
export const addMembers = (to: object, members: object): unknown => Object.defineProperties(to, Object.getOwnPropertyDescriptors(members));
