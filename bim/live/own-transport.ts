/// The connection of the host's own window to the session, which never leaves the page.

import type { HostLink, LinkEnd } from './session-host';
import type { MakeTransport } from './transport';

export const ownTransport = (accept: (link: HostLink) => LinkEnd): MakeTransport => ({ open, message, close }) => {
  let isOpen = true;
  const end = accept({
    send: (frame) => queueMicrotask(() => isOpen && message(frame)),
    close(code = 0) {
      if (!isOpen) return;
      isOpen = false;
      queueMicrotask(() => close('', code));
    },
  });
  queueMicrotask(open);
  return {
    send: (frame) => queueMicrotask(() => isOpen && end.message(frame)),
    close() {
      if (!isOpen) return;
      isOpen = false;
      end.closed();
      close('', 0);
    },
    connecting: false,
  };
};
