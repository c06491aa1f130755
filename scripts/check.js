/// `npm run check`: types, lint, folder rules and page handlers, side by side. Quiet where all is well.

import { brokenRules, readSources } from './folder-rules.js';
import { silencers } from './handlers.js';
import { installPackages, main, run, tool } from './tools.js';

/// Gives the names of the checks that failed, after showing what they said.
export async function check() {
  const command = async (name, program, args) => {
    const { code, output } = await run(tool(program), args, { quiet: true });
    return { name, ok: code === 0, output };
  };
  const results = await Promise.all([
    command('types', 'tsc', ['--noEmit', '-p', '.']),
    command('lint', 'oxlint', ['--quiet', '--format=unix']),
    folderRules(),
    handlers(),
  ]);
  for (const { name, ok, output } of results) {
    console.log(ok ? `${name}: fine` : `${name}:\n${output.trim()}\n`);
  }
  return results.filter(({ ok }) => !ok).map(({ name }) => name);
}

async function folderRules() {
  const broken = brokenRules();
  return { name: 'folder rules', ok: broken.length === 0, output: broken.join('\n') };
}

async function handlers() {
  const places = [...readSources()].flatMap(([file, source]) => silencers(source).map((line) => `${file}:${line}`));
  return { name: 'handlers', ok: places.length === 0, output: places.map((place) => `${place} may answer false, and the browser then does nothing. Say void, or give it a body.`).join('\n') };
}

if (process.argv[1] === import.meta.filename) {
  main(async () => {
    await installPackages();
    if ((await check()).length) process.exitCode = 1;
  });
}
