/*
 * Runs both ends of a connection in one process and hands the messages of each straight to the
 * other, so that no relay or network is needed. A session comes out of a full exchange, and the
 * frame tests then reorder, change or repeat what one end sealed before the other opens it.
 * Counters move with each frame, so the order of calls within a test matters. The parsing and
 * sign-in cases are tables of input and expected result; the sign-in ones share a key pair and a
 * fixed clock.
 */
import { ed25519 } from '@noble/curves/ed25519.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { describe, expect, test } from 'vitest';
import { ASSERTION } from '../protocol';
import { fromB64url, toB64url } from './base64url';
import { parseCode, parseLinkSecret } from './codes';
import { FIXED, hostHandshake, joinerHandshake } from './handshake';
import { assertionAudience, Direction, KeyError, type SealedSession } from './sealed';
import { verifyAssertion } from './sign-in';

const bytes = (text: string) => new TextEncoder().encode(text);
const code = (fault: string) => expect.objectContaining({ code: fault });

/**
 * Host and joiner take turns: the joiner's message, the host's answer, the joiner's confirmation,
 * then the host's. With differing secrets `host.finish` throws, so the joiner never gets a
 * confirmation. The pair returned is joiner first.
 */
function connect(joinerSecret = '7Q2K9', hostSecret = joinerSecret): [SealedSession, SealedSession] {
  const joiner = joinerHandshake(joinerSecret, 'here');
  const host = hostHandshake(hostSecret, 'here');
  const confirmation = joiner.receive(host.receive(joiner.message));
  const { confirm, session } = host.finish(confirmation);
  return [joiner.finish(confirm), session];
}

describe('the key exchange', () => {
  // how RFC 9382 makes them: the first hash of a chain that is a point of the group
  test.each(['M', 'N'] as const)('%s is a point that nobody chose', (name) => {
    let hash: Uint8Array = bytes(`edwards25519 point generation seed (${name})`);
    // A hash that encodes no point makes `fromBytes` throw, and one outside the prime-order group
    // fails `isTorsionFree`. Either way the next round hashes the hash.
    for (let tries = 0; ; tries++) {
      hash = sha256(hash);
      try {
        if (ed25519.Point.fromBytes(hash).isTorsionFree()) break;
      } catch {
        if (tries > 100) throw new Error('no point');
      }
    }
    expect(Buffer.from(hash).toString('hex')).toBe(FIXED[name]);
  });

  test('two who know one secret read each other, and export the same values', () => {
    const [joiner, host] = connect();
    expect(host.open(joiner.seal(bytes('to the host'))[0]).body).toEqual(bytes('to the host'));
    expect(joiner.open(host.seal(bytes('and back'))[0]).body).toEqual(bytes('and back'));
    expect(assertionAudience(joiner)).toBe(assertionAudience(host));
  });

  test('another secret or another way in is found out by the host first', () => {
    expect(() => connect('7Q2K9', '7Q2K8')).toThrow(code('wrong_code'));
    const joiner = joinerHandshake('7Q2K9', 'room 1');
    const host = hostHandshake('7Q2K9', 'room 2');
    const confirmation = joiner.receive(host.receive(joiner.message));
    expect(() => host.finish(confirmation)).toThrow(code('wrong_code'));
    // The host is marked done before it compares, so even a failed confirmation uses up the
    // exchange.
    expect(() => host.finish(confirmation)).toThrow(code('state'));
  });

  test('a host that only guesses is found out, too', () => {
    const joiner = joinerHandshake('7Q2K9', 'here');
    // A wrong secret still gives a well-formed point, so `receive` succeeds and only the
    // confirmation shows the difference.
    joiner.receive(hostHandshake('7Q2K8', 'here').receive(joiner.message));
    expect(() => joiner.finish(new Uint8Array(32))).toThrow(code('wrong_code'));
  });

  test('steps come in their order, and messages in their form', () => {
    const joiner = joinerHandshake('7Q2K9', 'here');
    expect(() => joiner.finish(new Uint8Array(32))).toThrow(code('state'));
    expect(() => joiner.receive(joiner.message)).toThrow(code('bad_message')); // sent back by the relay
    expect(() => hostHandshake('7Q2K9', 'here').receive(joiner.message.subarray(1))).toThrow(code('bad_message'));
    expect(() => hostHandshake('7Q2K9', 'here').finish(new Uint8Array(32))).toThrow(code('state'));
    const low = new Uint8Array(33); // the point of order 4
    // With the joiner's role byte in place, length and role pass, and the refusal comes from the
    // point itself.
    low[0] = 0x41;
    expect(() => hostHandshake('7Q2K9', 'here').receive(low)).toThrow(code('bad_message'));
  });
});

describe('sealed frames', () => {
  test('a frame opens once, in its turn and unchanged', () => {
    const [joiner, host] = connect();
    const [first] = joiner.seal(bytes('first'));
    const [second] = joiner.seal(bytes('second'));
    // This frame carries counter 1 while the host expects 0. A refusal leaves the receiving end as
    // it was, which is why `first` still opens below.
    expect(() => host.open(second)).toThrow(KeyError); // the relay has put them the other way round
    const changed = first.slice();
    // Byte 14 lies past the 11 header bytes, so the header matches and the cipher's own tag check
    // has to fail.
    changed[14] ^= 1;
    expect(() => host.open(changed)).toThrow();
    expect(host.open(first).body).toEqual(bytes('first'));
    expect(() => host.open(first)).toThrow(KeyError);
    expect(() => joiner.open(second)).toThrow(); // sent back to where it came from
    expect(host.open(second).body).toEqual(bytes('second'));
  });

  test('long envelopes travel in frames that a relay carries', () => {
    const [joiner, host] = connect();
    const long = new Uint8Array(2_500_000).map((_, i) => i * 7);
    const frames = joiner.seal(long);
    expect(Math.max(...frames.map(({ length }) => length))).toBeLessThan(2_000_000);
    // Part frames give an empty body; the last frame returns the joined envelope.
    const opened = frames.map((frame) => host.open(frame));
    expect(Buffer.compare(opened.at(-1)!.body, long)).toBe(0);
  });

  test('a direction moves on 255 times', () => {
    const direction = new Direction(new Uint8Array(32).fill(1), 1);
    // Needs more than 32 bits, to show the whole eight-byte big-endian counter after direction,
    // epoch and two zero bytes.
    direction.counter = 2n ** 40n + 5n;
    expect(Buffer.from(direction.nonce()).toString('hex')).toBe('010000000000010000000005');
    // `next` wipes the old key in place, so the copy must hold its own bytes to keep its 1.
    const copy = direction.copy();
    for (let i = 0; i < 255; i++) direction.next();
    expect([direction.epoch, direction.counter, copy.epoch, copy.key[0]]).toEqual([255, 0n, 0, 1]);
    expect(() => direction.next()).toThrow(code('exhausted'));
  });
});

describe('codes and links', () => {
  test.each([
    ['ab12345', { tag: 'AB', secret: '12345' }],
    [' a b-o i l-9 z ', { tag: 'AB', secret: '0119Z' }],
    ['AB1234', null],
    ['AB123456', null],
    ['AB1234U', null],
  ])('%j', (typed, read) => {
    if (read) expect(parseCode(typed)).toMatchObject(read);
    else expect(parseCode(typed)).toBeNull();
  });

  // 22 letters carry 132 bits for 16 bytes, and the 4 spare ones must be zero. 20 letters give 15
  // bytes and 44 give 33, both outside 16 to 32.
  test.each([
    ['AAAAAAAAAAAAAAAAAAAAAB', null], // spare bits that are not zero
    ['AAAAAAAAAAAAAAAAAAAAAA', 16],
    ['#AAAAAAAAAAAAAAAAAAAAAA', 16],
    ['A'.repeat(43), 32],
    ['A'.repeat(20), null],
    ['A'.repeat(44), null],
    ['AAAAAAAAAAAAAAAAAAAA+A', null],
  ])('the link secret %s', (fragment, length) => expect(parseLinkSecret(fragment)?.length ?? null).toBe(length));

  test('base64url has one spelling', () => {
    expect([fromB64url('AAAAA'), fromB64url('AAAAAA')?.length]).toEqual([null, 4]);
    const all = Uint8Array.from({ length: 256 }, (_, i) => i);
    // These lengths leave remainders 0, 1 and 2 when divided by three, so full and short final
    // groups are covered.
    for (const length of [0, 1, 2, 3, 256]) expect(fromB64url(toB64url(all.subarray(0, length)))).toEqual(all.subarray(0, length));
  });
});

describe('sign-in assertions', () => {
  const { secretKey, publicKey } = ed25519.keygen();
  const keys = [{ kid: 'k1', key: toB64url(publicKey) }];
  const now = 1_000_000;
  const claims = { v: 1, name: 'Anna', kid: 'k1', aud: 'here', iat: now - 10, exp: now + 10, sub: '7', verified: true };
  // Changes go in before signing, so a changed claim is refused for itself and not for its
  // signature.
  const token = (changes = {}, signed = ASSERTION) => {
    const body = toB64url(bytes(JSON.stringify({ ...claims, ...changes })));
    return `v1.${body}.${toB64url(ed25519.sign(bytes(signed + body), secretKey))}`;
  };
  // With 60 seconds of skew, an expiry 59 seconds ago still counts as 1 second ahead, and 61 as 1
  // second past.
  test.each<[string, string, string]>([
    ['as it should be', token(), 'Anna'],
    ['expired 59 s ago', token({ exp: now - 59 }), 'Anna'],
    ['expired', token({ exp: now - 61 }), 'expired'],
    ['from the future', token({ iat: now + 61 }), 'expired'],
    ['for another connection', token({ aud: 'there' }), 'audience'],
    ['of an unknown service', token({ kid: 'k2' }), 'key'],
    ['signed for something else', token({}, 'other'), 'signature'],
    ['of another version', token({ v: 2 }), 'format'],
    ['no assertion', 'v1.x.y', 'format'],
  ])('%s', (_, given, said) => {
    const read = verifyAssertion(given, { aud: 'here', now, keys });
    expect(read.ok ? read.name : read.reason).toBe(said);
  });
});
