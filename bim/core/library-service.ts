/// The library service of the suite, and outside feeds that speak as it does: where they are, who is signed in, and one
/// request. All that the Library panel, families, fences and regulations fetch goes through here.

import { readAnswer } from '../../base/bytes';
import { refuse, Refusal } from '../../base/refusal';
import { listOf, parsed, recordOf } from '../write/rows';

/// On the page's own origin, unless the person names another one.
const USUAL = '/api/v1/library';
const PLACES = 'halvyn.library'; // kept in this browser
const TOKEN = 'halvyn.library.token'; // kept for this tab
const TIMEOUT_MS = 20_000;
const MAX_ANSWER_BYTES = 50_000_000;
const FORM = /^orv_[A-Za-z0-9]{20,80}$/; // of a sign-in token

export type Fetch = (address: string, options?: RequestInit) => Promise<Response>;

export interface LibraryPlaces {
  service: string; // empty for the usual one
  feeds: string[];
}

const isAddress = (text: unknown): text is string => typeof text === 'string' && /^(https?:\/\/[^\s]+|\/[^\s]*)$/.test(text);
const tidy = (address: string) => address.trim().replace(/\/+$/, '');

export function libraryPlaces(): LibraryPlaces {
  const kept = recordOf(parsed(stored(() => localStorage.getItem(PLACES)) ?? ''));
  return { service: isAddress(kept.service) ? kept.service : '', feeds: listOf(kept.feeds).filter(isAddress) };
}

/// False when one of them is no address; nothing is kept then.
export function setLibraryPlaces({ service, feeds }: LibraryPlaces): boolean {
  const places = { service: tidy(service), feeds: [...new Set(feeds.map(tidy).filter(Boolean))] };
  if (![places.service || USUAL, ...places.feeds].every(isAddress)) return false;
  if (places.service !== libraryPlaces().service) signOut(); // it was the other one's token
  stored(() => localStorage.setItem(PLACES, JSON.stringify(places)));
  return true;
}

export const libraryBase = (): string => libraryPlaces().service || USUAL;

function stored<T>(use: () => T): T | null {
  try {
    return use();
  } catch {
    return null; // a browser without storage
  }
}

// Who is signed in

interface Token {
  token: string;
  expires_at: string | null;
}
let held: Token | null | undefined;

export function libraryToken(): Token | null {
  if (held === undefined) {
    const { token, expires_at } = recordOf(parsed(stored(() => sessionStorage.getItem(TOKEN)) ?? ''));
    held = typeof token === 'string' && FORM.test(token) ? { token, expires_at: typeof expires_at === 'string' ? expires_at : null } : null;
  }
  const ended = held?.expires_at ? Date.parse(held.expires_at) < Date.now() : false;
  return ended ? null : held;
}

/// Takes a token. False when it can't be one.
export function signIn(token: unknown, expires: unknown = null): boolean {
  if (typeof token !== 'string' || !FORM.test(token)) return false;
  held = { token, expires_at: typeof expires === 'string' ? expires : null };
  stored(() => sessionStorage.setItem(TOKEN, JSON.stringify(held)));
  return true;
}

export function signOut(): void {
  held = null;
  stored(() => sessionStorage.removeItem(TOKEN));
}

/// The service's sign-in page sends the token to the page that opened it.
export function heardToken({ origin, data }: Pick<MessageEvent<unknown>, 'origin' | 'data'>, page = location.origin): boolean {
  const { type, app, token, expires_at } = recordOf(data);
  return origin === page && type === 'orvane-library-token' && app === 'halvyn' && signIn(token, expires_at);
}

// Asking

export interface Asked {
  base?: string;
  ask?: Fetch;
  signedOut?(): void; // hears that the token no longer holds
  options?: RequestInit;
}

/// One request to the service or to a feed; `address` stands behind the base, or is a whole one. The token goes to the
/// service only.
export async function getJson(address: string, { base = libraryBase(), ask = (...given) => fetch(...given), signedOut, options = {} }: Asked = {}): Promise<unknown> {
  const whole = /^https?:/.test(address) ? address : `${base}${address}`;
  const own = base === libraryBase() && whole.startsWith(`${base}/`);
  const once = async () => {
    const token = own ? libraryToken() : null;
    const headers = { accept: 'application/json', ...(token && { authorization: `Bearer ${token.token}` }), ...(options.headers as Record<string, string> | undefined) };
    const response = await ask(whole, { credentials: 'omit', signal: AbortSignal.timeout(TIMEOUT_MS), ...options, headers }).catch((error: unknown) => refuse(error instanceof DOMException && error.name === 'TimeoutError' ? 'lib.err.late' : 'lib.err.away'));
    return { token, response };
  };
  let { token, response } = await once();
  if (response.status === 401 && token) {
    signOut();
    signedOut?.();
    ({ token, response } = await once());
  }
  if (response.status === 451) refuse('lib.err.withdrawn_copyright');
  if (!response.ok) refuse('lib.err.status', { status: response.status });
  const body = parsed(new TextDecoder().decode(await readCapped(response).catch(() => refuse('lib.err.large'))));
  if (body === undefined) refuse('lib.err.notjson');
  const { status, message, data } = recordOf(body);
  if (status === 'error') throw Object.assign(new Refusal('lib.err.refused'), typeof message === 'string' && message ? { message } : {});
  return data === undefined ? body : data;
}

/// The body as bytes, given up as soon as it is larger than allowed.
export async function readCapped(response: Response, max = MAX_ANSWER_BYTES): Promise<Uint8Array> {
  const bytes = await readAnswer(response, max);
  if (!bytes) throw new Error('answer too big');
  return bytes;
}
