/// `npm run documents -- FOLDER [--port 47392] [--key TEXT]`: offers the folders inside a folder to everybody who has the
/// key, as places for shared documents. It runs on a machine that all of them reach.

import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { buildAll, isStale } from './build.js';
import { installPackages, main } from './tools.js';

const calledFrom = process.env.INIT_CWD ?? process.cwd(); // npm itself moves to the project's folder

main(async () => {
  const { values, positionals: [path] } = parseArgs({ options: { port: { type: 'string' }, key: { type: 'string' } }, allowPositionals: true });
  const folder = path && resolve(calledFrom, path);
  if (!folder || !statSync(folder, { throwIfNoEntry: false })?.isDirectory()) throw new Error('Name the folder that holds the folders to share.');
  await installPackages();
  if (isStale()) {
    console.log('Building …');
    await buildAll('error');
  }
  const { DOCUMENTS_PORT, ownAddresses, startDocuments } = await import('../host/dist/server.js');
  const { port, key } = await startDocuments({ folder, port: Number(values.port ?? DOCUMENTS_PORT), key: values.key });
  const [address = 'localhost'] = ownAddresses();
  console.log(`The documents are at http://${address}:${port}/api/v1/documents`);
  console.log(`Their key: ${key}`);
  console.log('In Halvyn, enter both under File › Shared documents › Folders of a server. Ctrl+C ends it.');
});
