/// `npm run library -- FOLDER [--port 47391] [--key TEXT]`: offers the library items of a folder to everybody in the
/// office. It runs on a machine that all of them reach.

import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { buildAll, isStale } from './build.js';
import { installPackages, main } from './tools.js';

const calledFrom = process.env.INIT_CWD ?? process.cwd(); // npm itself moves to the project's folder

main(async () => {
  const { values, positionals: [path] } = parseArgs({ options: { port: { type: 'string' }, key: { type: 'string' } }, allowPositionals: true });
  const folder = path && resolve(calledFrom, path);
  if (!folder || !statSync(folder, { throwIfNoEntry: false })?.isDirectory()) throw new Error('Name the folder that the library items are in.');
  await installPackages();
  if (isStale()) {
    console.log('Building …');
    await buildAll('error');
  }
  const { LIBRARY_PORT, ownAddresses, startLibrary } = await import('../host/dist/server.js');
  const { port, key } = await startLibrary({ folder, port: Number(values.port ?? LIBRARY_PORT), key: values.key });
  const [address = 'localhost'] = ownAddresses();
  console.log(`The library is at http://${address}:${port}/api/v1/library`);
  console.log(`Its key, for what is in the folder "mine": ${key}`);
  console.log('In Halvyn, enter both under Library › Addresses. Ctrl+C ends it.');
});
