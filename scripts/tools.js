/// What the scripts share: where the project lies, how a tool of it is run, and the packages it needs.
/// Plain JavaScript on Node's own modules, because these run before anything is installed.

import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));

/// Runs a program and gives its exit code. With `quiet` its output is kept and given instead of shown.
export function run(command, args, { quiet = false, env, cwd = root } = {}) {
  return new Promise((done, fail) => {
    const child = spawn(command, args, {
      cwd,
      env: { ...process.env, ...env },
      stdio: quiet ? ['ignore', 'pipe', 'pipe'] : 'inherit',
      shell: process.platform === 'win32', // npm and the tools are .cmd files there
    });
    let output = '';
    child.stdout?.on('data', (text) => (output += text));
    child.stderr?.on('data', (text) => (output += text));
    child.on('error', fail);
    child.on('close', (code) => done({ code: code ?? 1, output }));
  });
}

/// A tool that the project's packages bring, such as "tsc".
export const tool = (name) => join(root, 'node_modules', '.bin', name);

/// Installs what the lock file names and `node_modules` lacks. Says nothing when all is there.
export async function installPackages() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    throw new Error(`Node ${process.versions.node} is too old: this project needs 20.19 or newer.`);
  }
  const there = packages('node_modules/.package-lock.json');
  const missing = Object.entries(packages('package-lock.json') ?? {}).some(
    ([path, wanted]) => path && !wanted.optional && there?.[path]?.version !== wanted.version,
  );
  if (!missing) return;
  console.log('Installing packages …');
  // `ci` starts from an empty folder; a folder that others may be working in only gets what it lacks
  const { code } = await run('npm', [there ? 'install' : 'ci', '--no-fund', '--no-audit', '--loglevel=error']);
  if (code !== 0) throw new Error('The packages could not be installed. Is this machine online?');
}

function packages(lockFile) {
  const path = join(root, lockFile);
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')).packages : null;
}

/// Runs a script from the project's folder and ends it with one plain sentence instead of a stack.
export function main(task) {
  process.chdir(root);
  task().catch((error) => {
    console.error(error instanceof Error ? error.message : error);
    process.exitCode = 1;
  });
}
