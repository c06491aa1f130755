/// Runs a service of the office on a folder that the command names: `FOLDER [--port NUMBER] [--key TEXT]`.

import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { buildAll, isStale } from './build.js';
import { installPackages, main } from './tools.js';

const calledFrom = process.env.INIT_CWD ?? process.cwd(); // npm itself moves to the project's folder

/// `service` picks from the built host what starts it and its usual port; `missing` is said without a folder, and `tell`
/// gives the lines that say where it is.
export function runService({ service, missing, tell }) {
  main(async () => {
    const { values, positionals: [path] } = parseArgs({ options: { port: { type: 'string' }, key: { type: 'string' } }, allowPositionals: true });
    const folder = path && resolve(calledFrom, path);
    if (!folder || !statSync(folder, { throwIfNoEntry: false })?.isDirectory()) throw new Error(missing);
    await installPackages();
    if (isStale()) {
      console.log('Building …');
      await buildAll('error');
    }
    const host = await import('../host/dist/server.js');
    const [start, usual] = service(host);
    const { port, key } = await start({ folder, port: Number(values.port ?? usual), key: values.key });
    const [address = 'localhost'] = host.ownAddresses();
    console.log(tell(`http://${address}:${port}/api/v1`, key).join('\n'));
  });
}
