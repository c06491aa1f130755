/// What carries frames: a WebSocket to the relay, or a pipe within the page.

export interface Transport {
  send(frame: Uint8Array): void;
  close(): void;
  readonly connecting: boolean;
}

export interface TransportHandlers {
  open(): void;
  message(frame: Uint8Array): void;
  close(reason: string, code: number): void;
}

/// Opens a connection at once.
export type MakeTransport = (handlers: TransportHandlers) => Transport;

export type MakeSocket = (address: string) => WebSocket;

export function webSocketTransport(address: string, make: MakeSocket = (to) => new WebSocket(to)): MakeTransport {
  return ({ open, message, close }) => {
    const socket = make(address);
    socket.binaryType = 'arraybuffer';
    socket.onopen = open;
    // the relay's own words are text, and no frame
    socket.onmessage = ({ data }) => typeof data !== 'string' && message(new Uint8Array(data as ArrayBuffer));
    socket.onclose = ({ reason = '', code = 0 }) => close(reason, code);
    return {
      send: (frame) => socket.readyState === 1 && socket.send(frame as Uint8Array<ArrayBuffer>),
      close() {
        try {
          socket.close();
        } catch {
          // closed already
        }
      },
      get connecting() {
        return socket.readyState === 0;
      },
    };
  };
}
