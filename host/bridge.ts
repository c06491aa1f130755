/// Runs first in every page that the desktop host serves and gives it `orvaneDesktop`. The host answers
/// only a page that shows the secret of its present start; without it this is an ordinary web page.

import type { OrvaneDesktop } from '../base/desktop';
import type { FromPage, ToPage } from './windows';

const PICTURE_KEY = 'orvane.tarsel.avatar';
const PICTURE_SIDE = 256; // px

const secret = currentSecret();
if (secret) globalThis.orvaneDesktop = desktopOf(secret);

function currentSecret(): string | null {
  try {
    const start = (document.currentScript as HTMLScriptElement).dataset.start;
    const kept = JSON.parse(localStorage.getItem('orvane.desktop') ?? 'null');
    return kept?.start === start && typeof kept.secret === 'string' ? kept.secret : null;
  } catch {
    return null;
  }
}

function desktopOf(secret: string): OrvaneDesktop {
  async function call(name: string, path = '', body?: Blob): Promise<Response> {
    const response = await fetch(`/orvane/call/${name}`, {
      method: 'POST',
      headers: { 'x-orvane-secret': secret, 'x-orvane-path': encodeURIComponent(path) },
      body,
    }).catch(() => {
      throw new Error('The desktop host does not answer. Start the program again to reach your files.');
    });
    if (response.headers.has('x-orvane-failed')) throw new Error(await response.json());
    if (!response.ok) throw new Error(await response.text());
    return response;
  }
  const ask = async <T>(name: string, path?: string): Promise<T> => (await call(name, path)).json();

  const listeners = new Set<(paths: string[]) => void>();
  let joined: Promise<void> | null = null;

  void keepPicture(() => ask('picture'));

  return {
    readFile: async (path) => new Uint8Array(await (await call('read', path)).arrayBuffer()),
    writeFile: async (path, bytes) => {
      await call('write', path, new Blob([bytes as Uint8Array<ArrayBuffer>]));
    },
    listDir: (path) => ask('list', path),
    exists: (path) => ask('exists', path),
    fileSize: (path) => ask('size', path),
    makeDir: (path) => ask('mkdir', path),
    places: () => ask('places'),
    onOpenFiles(callback) {
      listeners.add(callback);
      joined ??= joinHost(secret, (paths) => {
        for (const listener of listeners) listener(paths);
      });
      return () => void listeners.delete(callback);
    },
    async launchFiles() {
      await joined; // what is opened from now on comes through the socket, so nothing falls between
      return ask('launch');
    },
    windows: {},
  };
}

/// Keeps a socket open for the files that the person opens into this window. Resolves when the first one stands.
function joinHost(secret: string, opened: (paths: string[]) => void): Promise<void> {
  return new Promise((ready) => {
    let wait = 500;
    const connect = () => {
      const socket = new WebSocket(`ws://${location.host}/orvane/window`);
      const send = (message: FromPage) => socket.readyState === WebSocket.OPEN && socket.send(JSON.stringify(message));
      const used = () => send({ used: true });
      socket.onopen = () => send({ secret });
      socket.onmessage = ({ data }) => {
        const message: ToPage = JSON.parse(data);
        if ('open' in message) return opened(message.open);
        wait = 500;
        if (document.hasFocus()) used();
        ready();
      };
      addEventListener('focus', used);
      socket.onclose = () => {
        removeEventListener('focus', used);
        ready();
        setTimeout(connect, wait);
        wait = Math.min(wait * 2, 30_000);
      };
    };
    connect();
  });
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
