/// Where add-ons meet the application. They start with the page, the application with the first document: what they
/// register for it before then waits here.

import type { Dispose } from '../../base/dispose';
import type { JoinedModel } from './model-side';
import type { HalvynContext } from '../core/state';

export interface Joined {
  app: HalvynContext;
  model: JoinedModel;
}

/// Fired on the page when add-ons came, went or were switched.
export const ADDONS_CHANGED = 'wj-addons-changed';

type Register = (joined: Joined) => Dispose;

let joined: Joined | null = null;
const waiting = new Map<Register, Dispose | null>();

/// Registers something now, or as soon as the application is there.
export function whenJoined(register: Register): Dispose {
  waiting.set(register, joined && register(joined));
  return () => {
    const undo = waiting.get(register);
    waiting.delete(register);
    undo?.();
  };
}

export const joinedNow = (): Joined | null => joined;

export function join(given: Joined): void {
  joined = given;
  for (const register of [...waiting.keys()]) {
    try {
      waiting.set(register, register(given));
    } catch (error) {
      console.warn('[add-ons] Something that an add-on registered does not fit here.', error);
    }
  }
}

/// The open model, or a failure in the words of the API.
export function openModel(): Joined {
  if (!joined?.app.cur() || joined.app.ST.mode !== 'ifc') throw new Error('no IFC model is open');
  return joined;
}
