/// What the relay of live sessions and the pages that use it agree on. A joiner's socket carries its frames as they
/// are. The session's host has one socket for all joiners: there each frame follows the number of its joiner, and
/// what the relay and the host say to each other is text.

/// What the desktop host tells of the relay that it runs.
export interface RelayHere {
  port: number;
  addresses: string[]; // under which other machines find this one
}

declare module './desktop' {
  interface OrvaneDesktop {
    /// Starts a relay on this machine, unless it runs already. From then on the network reaches it.
    liveRelay?(): Promise<RelayHere>;
  }
}

export const RELAY = {
  join: '/live/relay/join/', // and the room code
  host: '/live/relay/host/',
  longest: 2_000_000, // bytes of a frame
} as const;

/// Why a connection was closed, in the range that is free for applications.
export const CLOSED = {
  nobody: 4404, // no session answers to the room
  wrong: 4401, // the secret is not the session's
  taken: 4409, // the room is somebody else's
  full: 4429,
  slow: 4408, // does not keep up
  ended: 4410,
} as const;

/// From the host: first its claim, by which it gets its room back after a lost connection.
export type FromHost = { claim: string } | { close: number; code?: number };
export type ToHost = { room: true } | { joined: number } | { left: number };

export function framed(joiner: number, frame: Uint8Array): Uint8Array {
  const bytes = new Uint8Array(frame.length + 4);
  new DataView(bytes.buffer).setUint32(0, joiner);
  bytes.set(frame, 4);
  return bytes;
}

export function unframed(bytes: Uint8Array): { joiner: number; frame: Uint8Array } | null {
  if (bytes.length < 4) return null;
  return { joiner: new DataView(bytes.buffer, bytes.byteOffset).getUint32(0), frame: bytes.subarray(4) };
}

export const isRoom = (text: string): boolean => /^[0-9A-Z]{8}$/.test(text);
