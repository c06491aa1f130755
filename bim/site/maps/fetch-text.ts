/// The text of a server's answer: what it says that it offers.

import { readAnswer } from '../../../base/bytes';
import { refuse } from '../../../base/refusal';
import { checkUrl } from './addresses';
import { withKeys } from './map-keys';
import { FETCH_OPTS } from './tile-store';

const MOST = 8 * 1024 * 1024; // bytes

export async function fetchText(address: string, signal: AbortSignal): Promise<string> {
  // An abort is passed on as it came, so that the caller can tell it from a server that didn't
  // answer.
  const answer = await fetch(withKeys(checkUrl(address).href), { ...FETCH_OPTS, signal }).catch((error) => (signal.aborted ? Promise.reject(error) : refuse('mapl.err.server')));
  if (!answer.ok) refuse(answer.status === 404 ? 'mapl.http.404' : 'mapl.http.status', { status: answer.status });
  // Without the header this is Number(null), 0, and with an unreadable one NaN: neither is above
  // MOST, so the reading below gets the limit too.
  const declared = Number(answer.headers.get('content-length'));
  if (declared > MOST) refuse('ml.answer.big', { mb: Math.round(declared / 1024 / 1024) });
  const bytes = (await readAnswer(answer, MOST)) ?? refuse('mapl.answer.too_big');
  return new TextDecoder().decode(bytes);
}
