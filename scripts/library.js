/// `npm run library -- FOLDER [--port 47391] [--key TEXT]`: offers the library items of a folder to everybody in the
/// office. It runs on a machine that all of them reach.

import { runService } from './office-service.js';

runService({
  service: ({ startLibrary, LIBRARY_PORT }) => [startLibrary, LIBRARY_PORT],
  missing: 'Name the folder that the library items are in.',
  tell: (address, key) => [`The library is at ${address}/library`, `Its key, for what is in the folder "mine": ${key}`, 'In Halvyn, enter both under Library › Addresses. Ctrl+C ends it.'],
});
