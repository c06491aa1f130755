/// Finds the Chromium or Chrome of this machine: it shows the application's window and runs the page tests.

import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome', 'microsoft-edge'];

/// The program's path, or null. The setting CHROMIUM names another one.
export function findBrowser() {
  const { env, platform } = process;
  const candidates = [env.CHROMIUM];
  if (platform === 'darwin') {
    for (const name of ['Google Chrome', 'Chromium', 'Microsoft Edge']) {
      candidates.push(`/Applications/${name}.app/Contents/MacOS/${name}`);
    }
  } else if (platform === 'win32') {
    for (const folder of [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA]) {
      if (!folder) continue;
      candidates.push(join(folder, 'Google/Chrome/Application/chrome.exe'));
      candidates.push(join(folder, 'Chromium/Application/chrome.exe'));
      candidates.push(join(folder, 'Microsoft/Edge/Application/msedge.exe'));
    }
  } else {
    const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
    for (const name of names) for (const folder of folders) candidates.push(join(folder, name));
  }
  return candidates.find((path) => path && runs(path)) ?? null;
}

/// A Chromium without any window of its own, which the page tests start quicker and with a fifth less work, or else the
/// usual one.
export function findTestBrowser() {
  const { CHROMIUM: named, PATH: path = '' } = process.env;
  return (!named && path.split(delimiter).map((folder) => join(folder, 'chromium-headless-shell')).find(runs)) || findBrowser();
}

function runs(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
