/// The way of a session's host to the relay: one socket for everybody who joins from elsewhere. When it is lost it is
/// made anew, and the joiners come back by themselves.

import { CLOSED, framed, type FromHost, RELAY, type ToHost, unframed } from '../../base/live-relay';
import { newLinkSecret } from './keys/codes';
import type { HostLink, LinkEnd } from './session-host';
import type { MakeSocket } from './transport';

export interface RelayHost {
  /// After a while, when the others still have to hear something. It is not made anew meanwhile.
  close(ms?: number): void;
}

export interface RelayHostOptions {
  address: string; // "ws://machine:port"
  room: string;
  claim?: string; // by which the room was had before
  accept(link: HostLink): LinkEnd;
  /// Whether the relay can be reached, and when it can't, whether the room is somebody else's.
  onChange(state: 'open' | 'lost' | 'taken'): void;
  socket?: MakeSocket;
}

const LONGEST_WAIT = 5000; // ms

export function hostThroughRelay({ address, room, claim = newLinkSecret(), accept, onChange, socket: make = (to) => new WebSocket(to) }: RelayHostOptions): RelayHost {
  let current: WebSocket | null = null;
  let over = false;
  let wait = 250;

  const connect = () => {
    const joiners = new Map<number, LinkEnd>();
    const socket = make(address + RELAY.host + room);
    current = socket;
    socket.binaryType = 'arraybuffer';
    const say = (message: FromHost) => socket.readyState === 1 && socket.send(JSON.stringify(message));
    socket.onopen = () => say({ claim });
    socket.onmessage = ({ data }) => {
      if (typeof data !== 'string') {
        const message = unframed(new Uint8Array(data as ArrayBuffer));
        if (message) joiners.get(message.joiner)?.message(message.frame);
        return;
      }
      const message = JSON.parse(data) as ToHost;
      if ('room' in message) {
        wait = 250;
        onChange('open');
      } else if ('joined' in message) {
        const number = message.joined;
        joiners.set(number, accept({
          send: (frame) => socket.readyState === 1 && socket.send(framed(number, frame) as Uint8Array<ArrayBuffer>),
          close: (code) => void say({ close: number, code }),
        }));
      } else {
        joiners.get(message.left)?.closed();
        joiners.delete(message.left);
      }
    };
    socket.onclose = ({ code }) => {
      for (const end of joiners.values()) end.closed();
      if (over) return;
      onChange(code === CLOSED.taken ? 'taken' : 'lost');
      setTimeout(() => over || connect(), wait);
      wait = Math.min(wait * 2, LONGEST_WAIT);
    };
  };
  connect();
  return {
    close(ms = 0) {
      over = true;
      if (ms) setTimeout(() => current?.close(), ms);
      else current?.close();
    },
  };
}
