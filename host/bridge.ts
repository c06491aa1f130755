/// Runs first in every page that the desktop host serves and gives it `orvaneDesktop`. The host answers
/// only a page that shows the secret of its present start; without it this is an ordinary web page.

import { type DesktopControl, HUB } from '../base/control-channel';
import type {} from '../base/live-relay';
import type { Arrived, OrvaneDesktop } from '../base/desktop';
import type { Rpc } from '../base/tool-dispatcher';
import type { RenewalRequest, WindowKey } from './renewal';
import type { FromPage, ToPage } from './windows';

const PICTURE_KEY = 'orvane.tarsel.avatar';
const PICTURE_SIDE = 256; // px

const first = currentSecret();
if (first) globalThis.orvaneDesktop = desktopOf(first);

function currentSecret(): string | null {
  try {
    const start = (document.currentScript as HTMLScriptElement).dataset.start;
    const kept = JSON.parse(localStorage.getItem('orvane.desktop') ?? 'null');
    return kept?.start === start && typeof kept.secret === 'string' ? kept.secret : null;
  } catch {
    return null;
  }
}

function desktopOf(given: string): OrvaneDesktop {
  let secret = given;
  const gone = () => Object.assign(new Error('The program that reaches your files has ended. Start it again: this window then goes on.'), { code: 'gone' });

  async function call(name: string, path = '', body?: Blob, stamp?: string): Promise<Response> {
    const send = () =>
      fetch(`/orvane/call/${name}`, {
        method: 'POST',
        headers: { 'x-orvane-secret': secret, 'x-orvane-path': encodeURIComponent(path), ...(stamp && { 'x-orvane-stamp': stamp }) },
        body,
      }).catch(() => {
        throw gone();
      });
    let response = await send();
    if (response.status === 403 && (await renew())) response = await send();
    const failed = response.headers.get('x-orvane-failed');
    if (failed) throw Object.assign(new Error(await response.json()), { code: failed });
    if (response.status === 403) throw gone();
    if (!response.ok) throw new Error(await response.text());
    return response;
  }
  const ask = async <T>(name: string, path?: string): Promise<T> => (await call(name, path)).json();

  // the key by which the next host knows this window; it stays in here, out of the page's storage
  let key: HeldKey | null = null;
  const keepKey = async () => {
    key = await ask<WindowKey>('window-key').then(heldKey, () => key);
  };
  void keepKey();

  let renewing: Promise<boolean> | null = null;
  /// After the host was started again: takes over its new secret, once both have proved to know the key.
  const renew = () =>
    (renewing ??= (async () => {
      const now = key && (await presentHost(key).catch(() => null));
      if (!now) return false;
      secret = now.secret;
      localStorage.setItem('orvane.desktop', JSON.stringify(now)); // for pages that are loaded from now on
      void keepKey();
      return true;
    })().finally(() => (renewing = null)));

  const listeners = new Set<(paths: string[]) => void>();
  const receivers = new Set<Parameters<DesktopControl['receive']>[0]>();
  const socket = joinHost(() => secret, renew, {
    opened: (paths) => listeners.forEach((listener) => listener(paths)),
    posted: ({ post, data, from, app }) => receivers.forEach((receiver) => receiver(post, data, { from, app })),
  });

  void keepPicture(() => ask('picture'));

  return {
    async readFile(path, stamped, arrived) {
      const response = await call('read', path);
      const bytes = await wholeBody(response, arrived);
      stamped?.(response.headers.get('x-orvane-stamp') ?? '');
      return bytes;
    },
    writeFile: async (path, bytes, known) => (await call('write', path, new Blob([bytes as Uint8Array<ArrayBuffer>]), known)).json(),
    createFile: async (path, bytes) => (await call('create', path, new Blob([bytes as Uint8Array<ArrayBuffer>]))).json(),
    removeFile: async (path) => void (await call('remove', path)),
    stamp: (path) => ask('stamp', path),
    fileEnd: (path) => ask('end', path),
    listDir: (path) => ask('list', path),
    exists: (path) => ask('exists', path),
    fileSize: (path) => ask('size', path),
    makeDir: (path) => ask('mkdir', path),
    places: () => ask('places'),
    onOpenFiles(callback) {
      listeners.add(callback);
      void socket.join();
      return () => void listeners.delete(callback);
    },
    async launchFiles() {
      await socket.join(); // what is opened from now on comes through the socket, so nothing falls between
      return ask('launch');
    },
    realPath: (path) => ask('realpath', path),
    liveRelay: () => ask('live-relay'),
    control: {
      status: (record) => socket.send({ post: 'control.status', data: record, to: HUB }),
      post: (post, data, to) => socket.send({ post, data, to }),
      receive(callback) {
        receivers.add(callback);
        void socket.join();
        return () => void receivers.delete(callback);
      },
      onMessage(callback) {
        return this.receive((name, data, { from }) => {
          if (name !== 'control.call' || from !== HUB) return;
          const { rid, sid, message } = data as { rid: string; sid: string; message: Rpc };
          callback(message, (answer) => socket.send({ post: 'control.answer', data: { rid, answer }, to: HUB }), sid);
        });
      },
      activity: () => ask('activity'),
      command: () => ask('command'),
      roots: () => ask('roots'),
    },
    windows: {},
  };
}

/// Piece by piece: a large file in one go would make the page stand still.
async function wholeBody({ body, headers }: Response, arrived?: Arrived): Promise<Uint8Array> {
  const bytes = new Uint8Array(Number(headers.get('content-length')));
  const reader = body!.getReader();
  let at = 0;
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
    if (at + piece.value.length > bytes.length) throw new Error('The file has grown while it was read. Open it again.');
    bytes.set(piece.value, at);
    at += piece.value.length;
    arrived?.(bytes.subarray(0, at), bytes.length);
  }
  if (at < bytes.length) throw new Error('The file did not arrive whole. Open it again.');
  return bytes;
}

interface HeldKey {
  id: string;
  sign(text: string): Promise<string>;
}

async function heldKey({ id, key }: WindowKey): Promise<HeldKey> {
  const bytes = Uint8Array.from(atob(key.replaceAll('-', '+').replaceAll('_', '/')), (letter) => letter.charCodeAt(0));
  const held = await crypto.subtle.importKey('raw', bytes, { name: 'HMAC', hash: 'SHA-256' }, false, ['sign']);
  return {
    id,
    async sign(text) {
      const signed = new Uint8Array(await crypto.subtle.sign('HMAC', held, new TextEncoder().encode(text)));
      return btoa(String.fromCharCode(...signed)).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');
    },
  };
}

/// The secret of the host that answers now, when it is one that knows this window's key.
async function presentHost({ id, sign }: HeldKey): Promise<{ start: string; secret: string } | null> {
  const say = async (request: RenewalRequest) => {
    const response = await fetch('/orvane/renew', { method: 'POST', body: JSON.stringify(request) });
    return response.ok ? response.json() : null;
  };
  const nonce = crypto.randomUUID();
  const host = await say({ id, nonce });
  if (!host || host.proof !== (await sign(`host ${location.origin} ${nonce}`))) return null;
  return say({ id, challenge: host.challenge, answer: await sign(`window ${location.origin} ${host.challenge}`) });
}

const LONGEST = 4 << 20; // characters of a message: the host takes no larger ones

const LONGEST_WAIT = 8000; // ms between two tries to reach a host that has ended

interface FromHost {
  opened(paths: string[]): void;
  posted(message: Extract<ToPage, { post: string }>): void;
}

/// Keeps a socket open, from the first `join` on, for the files that the person opens into this window and for
/// the control channel. `join` resolves when the first socket stands. What is sent without one is dropped.
function joinHost(secret: () => string, renew: () => Promise<boolean>, { opened, posted }: FromHost) {
  let joined: Promise<void> | null = null;
  let current: WebSocket | null = null;
  let window: string | undefined; // the host's name for this page, kept when the socket is made anew
  let wait = 500;

  const send = (message: FromPage) => {
    if (current?.readyState !== WebSocket.OPEN) return;
    const text = JSON.stringify(message);
    if (text.length <= LONGEST) return current.send(text);
    if (!('post' in message) || message.post !== 'control.answer') return;
    const { rid } = message.data as { rid: string };
    const answer: Rpc = { jsonrpc: '2.0', error: { code: -32603, message: 'The answer is too large: ask for less at once.' } };
    current.send(JSON.stringify({ ...message, data: { rid, answer } }));
  };
  const used = () => send({ used: true });
  addEventListener('focus', used);

  const connect = (ready: () => void) => {
    const socket = new WebSocket(`ws://${location.host}/orvane/window`);
    current = socket;
    let admitted = false;
    socket.onopen = () => send({ secret: secret(), page: location.pathname, window });
    socket.onmessage = ({ data }) => {
      const message: ToPage = JSON.parse(data);
      if ('open' in message) return opened(message.open);
      if ('post' in message) return posted(message);
      window = message.window;
      admitted = true;
      wait = 500;
      if (document.hasFocus()) used();
      ready();
    };
    socket.onclose = () => {
      ready();
      setTimeout(async () => {
        if (!admitted) await renew(); // it may be another host now
        connect(ready);
      }, wait);
      wait = Math.min(wait * 2, LONGEST_WAIT);
    };
  };
  return { send, join: () => (joined ??= new Promise(connect)) };
}

/// The account's picture, kept in the page's storage as a small WebP.
async function keepPicture(load: () => Promise<{ data: string; at: number } | null>): Promise<void> {
  try {
    const found = await load();
    if (!found) return localStorage.removeItem(PICTURE_KEY);
    if (JSON.parse(localStorage.getItem(PICTURE_KEY) ?? 'null')?.at === found.at) return;
    const bytes = Uint8Array.from(atob(found.data), (letter) => letter.charCodeAt(0));
    const image = await createImageBitmap(new Blob([bytes]));
    const side = Math.min(image.width, image.height);
    const canvas = document.createElement('canvas');
    canvas.width = canvas.height = Math.min(side, PICTURE_SIDE);
    canvas
      .getContext('2d')!
      .drawImage(image, (image.width - side) / 2, (image.height - side) / 2, side, side, 0, 0, canvas.width, canvas.height);
    const [form, big] = canvas.toDataURL('image/webp', 0.9).split(',');
    if (form.includes('webp')) localStorage.setItem(PICTURE_KEY, JSON.stringify({ big, at: found.at }));
  } catch {
    // a picture that can't be read is no picture
  }
}
