/// `npm test`: everything that must hold, from a fresh clone on. `npm test -- unit page` runs only those steps.

import { existsSync } from 'node:fs';
import { findBrowser, findTestBrowser } from './browser.js';
import { check } from './check.js';
import { installPackages, main, run, tool } from './tools.js';

const steps = {
  check: async () => (await check()).length === 0,
  unit: () => succeeds(tool('vitest'), ['run']),
  build: () => succeeds(process.execPath, ['scripts/build.js']),
  page: () => succeeds(tool('vitest'), ['run', '--config', 'tests/page/vitest.config.ts']),
};
const titles = { check: 'types, lint, folder rules', unit: 'unit tests', build: 'build', page: 'page tests' };

main(async () => {
  const wanted = process.argv.slice(2);
  const unknown = wanted.find((name) => !(name in steps));
  if (unknown) throw new Error(`There is no step "${unknown}". The steps are: ${Object.keys(steps).join(', ')}.`);
  const names = Object.keys(steps).filter((name) => !wanted.length || wanted.includes(name));

  await installPackages();
  if (names.includes('page')) await installBrowser();

  const results = [];
  for (const name of names) {
    console.log(`\n── ${titles[name]}`);
    const began = Date.now();
    // page tests on an old build would say nothing about the sources
    const skipped = name === 'page' && results.some((result) => result.name === 'build' && result.state !== 'passed');
    const state = skipped ? 'not run, because the build failed' : (await steps[name]()) ? 'passed' : 'FAILED';
    results.push({ name, state, seconds: Math.round((Date.now() - began) / 1000) });
  }

  console.log('\n── summary');
  for (const { name, state, seconds } of results) {
    console.log(`${titles[name].padEnd(28)}${state}${state === 'passed' ? ` (${seconds} s)` : ''}`);
  }
  if (results.some(({ state }) => state !== 'passed')) process.exitCode = 1;
});

const succeeds = async (program, args) => (await run(program, args)).code === 0;

/// The page tests need a Chromium. Where the system's own packages can bring it, they do.
async function installBrowser() {
  const whole = findBrowser();
  if (whole && findTestBrowser() !== whole) return;
  if (existsSync('/etc/debian_version') && process.getuid?.() === 0 && !process.env.CHROMIUM) {
    console.log('Installing Chromium for the page tests …');
    const apt = (...args) => run('apt-get', ['-qq', ...args], { env: { DEBIAN_FRONTEND: 'noninteractive' } });
    await apt('update');
    if (!whole) await apt('install', '-y', '--no-install-recommends', 'chromium');
    await apt('install', '-y', '--no-install-recommends', 'chromium-headless-shell'); // not every release has it
  }
  if (!findBrowser()) throw new Error('The page tests need Chromium or Chrome: install one of them, or name its program in CHROMIUM.');
}
