/// Lets people with headsets see each other in a live session.

import type { HalvynContext } from '../core/state';
import { personVariable } from '../live/people';
import type { Together } from '../live/together';
import { modelFrame } from '../view3d/saved/model-frame';
import type { XrPresence } from '../view3d/xr/xr-people';

/**
 * Gives nothing unless a model is active and settled and the session is live. The functions inside
 * ask the client at each call, so names and colours are those of the moment.
 */
export function presenceOf(app: HalvynContext, session: Together | null): XrPresence | null {
  const entry = app.cur();
  if (!session || !entry?.settled || session.client.status !== 'live') return null;
  const { client } = session;
  return {
    peers: () => [...client.presence].filter(([c]) => c !== client.c),
    nameOf: (c) => client.peers.get(c)?.name ?? '',
    colorOf: (c) => getComputedStyle(document.documentElement).getPropertyValue(personVariable(c)).trim(),
    // The last presence is spread first, so that the rest of it stays and only this field is
    // replaced.
    send: (xr) => client.setPresence({ ...client.lastPresence, xr }),
    frame: () => modelFrame(app.ST.viewer, entry),
  };
}
