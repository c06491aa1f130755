/// Invite links. What follows the "#" is the secret: a browser sends it to nobody, and it leaves the address line as
/// soon as it is read.

import { isRoom, RELAY } from '../../base/live-relay';
import { parseLinkSecret } from './keys/codes';

export interface Invite {
  room: string;
  secret: string;
  url: string; // the relay's, for joining
}

type Page = Pick<Window, 'location' | 'history'>;

export const inviteLink = (base: string, room: string, secret: string): string => `${base}/?live=${room}#${secret}`;

/// Whether an address may hold an invite. Asked before anything of a session is loaded.
export const mayInvite = (search: string): boolean => new URLSearchParams(search).has('live');

/// The invite of a page's address, which then no longer shows it.
export function pageInvite({ location, history }: Page): Invite | null {
  const parameters = new URLSearchParams(location.search);
  const room = (parameters.get('live') ?? '').toUpperCase();
  const secret = location.hash.replace(/^#/, '');
  if (!isRoom(room) || !parseLinkSecret(secret)) return null;
  parameters.delete('live');
  const rest = String(parameters);
  history?.replaceState(history.state, '', location.pathname + (rest && `?${rest}`));
  return { room, secret, url: `${location.protocol === 'https:' ? 'wss:' : 'ws:'}//${location.host}${RELAY.join}${room}` };
}
