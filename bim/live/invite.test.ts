/*
 * Feeds addresses to the invite reader through a faked location and history, and checks what it
 * returns and what the address line shows afterwards.
 */
import { expect, test } from 'vitest';
import { pageInvite } from './invite';

const SECRET = 'AAAAAAAAAAAAAAAAAAAAAA';

function page(address: string) {
  const { pathname, search, hash, protocol, host } = new URL(address);
  const shown: string[] = [];
  // Records each replacement address, so an empty list proves that the address was left alone.
  const history = { state: 7, replaceState: (_state: unknown, _title: string, to: string) => void shown.push(to) };
  const read = pageInvite({ location: { pathname, search, hash, protocol, host } as Location, history: history as unknown as History });
  return { read, shown };
}

test('an invite is read, and leaves the address with its secret', () => {
  const { read, shown } = page(`http://office:47390/?space=model&live=ab12cd34&sample=1#${SECRET}`);
  // The room is put in upper case before it is checked, and http leads to ws.
  expect(read).toEqual({ room: 'AB12CD34', secret: SECRET, url: 'ws://office:47390/live/relay/join/AB12CD34' });
  expect(shown).toEqual(['/?space=model&sample=1']);
});

// Room lengths miss by one character either way.
test.each([
  ['a short room', `https://office/?live=AB12CD3#${SECRET}`],
  ['a long room', `https://office/?live=AB12CD345#${SECRET}`],
  ['a short secret', `https://office/?live=AB12CD34#${SECRET.slice(1)}`],
  ['no secret', 'https://office/?live=AB12CD34'],
])('%s is no invite, and the address stays', (_, address) => {
  expect(page(address)).toEqual({ read: null, shown: [] });
});
