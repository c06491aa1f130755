/// Invite links. What follows the "#" is the secret: a browser sends it to nobody, and it leaves the address line as
/// soon as it is read.

import { isRoom, RELAY } from '../../base/live-relay';
import { parseLinkSecret } from './keys/codes';

export interface Invite {
  room: string;
  secret: string;
  url: string; // the relay's, for joining
  as?: string; // the name of who follows the link, where it was made for one person
}

type Page = Pick<Window, 'location' | 'history'>;

export const inviteLink = (base: string, room: string, secret: string, as = ''): string => `${base}/?live=${room}${as && `&as=${encodeURIComponent(as)}`}#${secret}`;

/// The invite of a page's address, which then no longer shows it.
export function pageInvite({ location, history }: Page): Invite | null {
  const parameters = new URLSearchParams(location.search);
  const room = (parameters.get('live') ?? '').toUpperCase();
  const secret = location.hash.replace(/^#/, '');
  if (!isRoom(room) || !parseLinkSecret(secret)) return null;
  const as = parameters.get('as')?.trim();
  parameters.delete('live');
  parameters.delete('as');
  const rest = String(parameters);
  history?.replaceState(history.state, '', location.pathname + (rest && `?${rest}`));
  return { room, secret, url: `${location.protocol === 'https:' ? 'wss:' : 'ws:'}//${location.host}${RELAY.join}${room}`, ...(as && { as }) };
}
