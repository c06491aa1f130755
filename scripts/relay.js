/// `npm run relay [-- --port 47390]`: the meeting point for people who work on one building together. It runs on a
/// machine that all of them reach, forwards what it can't read, and serves Halvyn to those who open an invite link.

import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { buildAll, isStale } from './build.js';
import { installPackages, main, root } from './tools.js';

main(async () => {
  const { values } = parseArgs({ options: { port: { type: 'string' } } });
  await installPackages();
  if (isStale()) {
    console.log('Building …');
    await buildAll('error');
  }
  const { ownAddresses, RELAY_PORT, startLiveRelay } = await import('../host/dist/server.js');
  const { port } = await startLiveRelay({ pages: join(root, 'dist'), port: Number(values.port ?? RELAY_PORT) });
  const [address = 'localhost'] = ownAddresses();
  console.log(`The relay runs at http://${address}:${port}`);
  console.log('In Halvyn, enter this address under Share › Relay. Ctrl+C ends it.');
});
