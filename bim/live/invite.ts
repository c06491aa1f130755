/// Invite links. What follows the "#" is the secret: a browser sends it to nobody, and it leaves the address line as
/// soon as it is read.

import { isRoom, RELAY } from '../../base/live-relay';
import { parseCode, parseLinkSecret } from './keys/codes';

export interface Invite {
  room: string;
  secret: string; // empty with a code
  code?: string; // as it was read out
  url: string; // the relay's, for joining
  as?: string; // the name of who follows the link, where it was made for one person
}

type Page = Pick<Window, 'location' | 'history'>;

export const inviteLink = (base: string, room: string, secret: string, as = ''): string => `${base}/?live=${room}${as && `&as=${encodeURIComponent(as)}`}#${secret}`;

/// A code that is read out names its own room by its first two letters.
export const roomOfCode = (tag: string): string => `CODE00${tag}`;

/// Whether a page asks for such a code.
export const asksForCode = ({ search, hash }: Location): boolean => !hash && new URLSearchParams(search).get('live') === '';

/// The invite of a code, for the page that it is typed into. Null when it is none.
export function codeInvite(typed: string, { protocol, host }: Location): Invite | null {
  const code = parseCode(typed);
  if (!code) return null;
  const room = roomOfCode(code.tag);
  return { room, secret: '', code: typed, url: `${protocol === 'https:' ? 'wss:' : 'ws:'}//${host}${RELAY.join}${room}` };
}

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
