/// `npm run dev`: the page from its sources, reloaded on each change. It runs as a plain web page does;
/// `npm start` is the way to try the desktop host.

import { installPackages, main } from './tools.js';

main(async () => {
  await installPackages();
  const { createServer } = await import('vite');
  const server = await createServer();
  await server.listen();
  server.printUrls();
});
