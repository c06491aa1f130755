/// `npm run documents -- FOLDER [--port 47392] [--key TEXT]`: offers the folders inside a folder to everybody who has the
/// key, as places for shared documents. It runs on a machine that all of them reach.

import { runService } from './office-service.js';

runService({
  service: ({ startDocuments, DOCUMENTS_PORT }) => [startDocuments, DOCUMENTS_PORT],
  missing: 'Name the folder that holds the folders to share.',
  tell: (address, key) => [`The documents are at ${address}/documents`, `Their key: ${key}`, 'In Halvyn, enter both under File › Shared documents › Folders of a server. Ctrl+C ends it.'],
});
