/// A page test opens the built application as a person would: served by the desktop host, in a Chromium
/// without a screen. Everything it opens is closed when the test ends, and an error in the page's console
/// fails the test.
///
///   test('the start screen offers to open a file', async () => {
///     const app = await openApp({ files: ['/path/of/house.ifc'] });
///     await app.page.getByRole('button', { name: 'Open' }).click();
///     await app.look('start');   // test-results/start-paper.png and start-model.png
///   });
///
/// `app.page` is the page object of playwright-core, whose documentation lists all that it can do.

import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Browser, type BrowserContext, type Page, type Request } from 'playwright-core';
import { afterAll, onTestFinished } from 'vitest';
import { startHost, type DesktopHost } from '../../host/server';
import { findTestBrowser } from '../../scripts/browser';
import { icons } from '../../shell/icons/gather';
import { catalogue } from '../../shell/texts/gather';

/// SLOWER=4 makes each page four times slower than this machine, which finds the tests that a busy one would fail.
const { SLOWER: slower } = process.env;

const root = fileURLToPath(new URL('../../', import.meta.url));
const builtPages = join(root, 'dist');
const bridge = join(root, 'host/dist/bridge.js');

/// What a browser says about drawing without a graphics card.
const DRIVER = /GPU stall|GL Driver|software WebGL/;

export interface AppOptions {
  path?: string; // what stands behind the address: "?sample=house"
  files?: string[]; // paths on the disk that the window is started with
  desktop?: boolean; // false: as a plain web page, without the desktop host's files
  downloads?: boolean; // the same in a browser that only takes files from a file input, and downloads what is saved
  space?: 'paper' | 'model';
  size?: [width: number, height: number];
  pages?: string; // another folder than dist/
  toy?: string; // instead of the application, the page of toys/NAME.html, which is built for the test
  prepare?: (page: Page) => Promise<unknown>; // before the page loads: routes, stored settings
  warnings?: boolean; // the console's warnings fail the test as well
}

export interface AppPage {
  page: Page;
  context: BrowserContext;
  host: DesktopHost;
  /// What the page's console reported as errors, and what it threw. Empty it when they were meant.
  errors: string[];
  /// Pictures of the page as it is, in both colour spaces, under test-results/.
  look(name: string): Promise<void>;
}

let browser: Promise<Browser> | null = null;
const toys = new Map<string, Promise<string>>(); // name to the folder it was built into

afterAll(async () => {
  await (await browser)?.close();
  browser = null;
  for (const folder of toys.values()) await rm(await folder, { recursive: true, force: true });
  toys.clear();
});

export async function openApp(options: AppOptions = {}): Promise<AppPage> {
  const { path = '', files = [], downloads = false, desktop = !downloads, space = 'paper', size = [1440, 900], toy } = options;
  if (toy && !toys.has(toy)) toys.set(toy, buildToy(toy));
  const pages = (toy && (await toys.get(toy))) || options.pages || builtPages;
  if (!existsSync(pages)) throw new Error('There is no built page yet: npm run build');

  const host = await startHost({ pages, bridge, files });
  onTestFinished(() => host.close());
  const context = await newPerson(size, space);
  const page = await context.newPage();
  const errors: string[] = [];
  page.on('console', (message) => {
    const counts = message.type() === 'error' || (options.warnings && message.type() === 'warning' && !DRIVER.test(message.text()));
    if (counts) errors.push(`${message.text()} (${message.location().url})`);
  });
  page.on('filechooser', () => {}); // on from the start: a busy browser misses the first one that is only then waited for
  page.on('pageerror', (error) => errors.push(error.stack ?? error.message));
  onTestFinished(() => {
    if (errors.length) throw new Error(`The page reported errors:\n${errors.join('\n')}`);
  });

  if (downloads) await page.addInitScript('delete window.showSaveFilePicker; delete window.showOpenFilePicker');
  await options.prepare?.(page);
  if (desktop) {
    // takes the secret as a person's browser does, without loading the application twice
    await context.route(`${host.origin}/`, (route) => route.fulfill({ contentType: 'text/html', body: '<link rel="icon" href="data:,">' }));
    await page.goto(host.entry());
    await page.waitForURL(`${host.origin}/`);
    await context.unroute(`${host.origin}/`);
  }
  await page.goto(`${host.origin}/${toy ? `${toy}.html` : ''}${path}`);

  return {
    page,
    context,
    host,
    errors,
    async look(name) {
      await mkdir(join(root, 'test-results'), { recursive: true });
      const rootData = (value: string | null) =>
        page.evaluate((to) => {
          const { dataset } = document.documentElement;
          const before = dataset.space ?? null;
          if (to) dataset.space = to;
          return before;
        }, value);
      const before = await rootData(null);
      for (const each of ['paper', 'model']) {
        await rootData(each);
        await page.screenshot({ path: join(root, 'test-results', `${name}-${each}.png`) });
      }
      await rootData(before);
    },
  };
}

/// A browser of somebody's own, with nothing stored in it.
export async function newPerson([width, height]: [number, number] = [1440, 900], space: 'paper' | 'model' = 'paper'): Promise<BrowserContext> {
  const context = await (await launch()).newContext({ viewport: { width, height }, colorScheme: space === 'model' ? 'dark' : 'light', reducedMotion: 'reduce' });
  onTestFinished(() => context.close());
  context.setDefaultTimeout(90_000);
  await context.addInitScript(watchWork);
  context.on('page', async (page) => {
    const scripts = new Set<Request>();
    loading.set(page, scripts);
    page.on('request', (request) => request.resourceType() === 'script' && scripts.add(request));
    page.on('requestfinished', (request) => scripts.delete(request));
    page.on('requestfailed', (request) => scripts.delete(request));
    if (!slower) return;
    const session = await context.newCDPSession(page).catch(() => null); // it may be closed again by now
    await session?.send('Emulation.setCPUThrottlingRate', { rate: Number(slower) }).catch(() => {});
  });
  return context;
}

const loading = new WeakMap<Page, ReadonlySet<Request>>(); // scripts that a page waits for

/// Waits until Halvyn has done what it was asked for, and has loaded what it takes to go on. Before a click or a key, an
/// open dialog is enough: it may belong to work that waits for the answer.
export async function idle(page: Page, before: 'input' | null = null): Promise<void> {
  const waits = () => !!loading.get(page)?.size;
  do {
    while (waits()) await new Promise((resolve) => setTimeout(resolve, 10));
    await page.evaluate((input) => settled(input), before === 'input');
  } while (waits());
}

declare global {
  /// The part of `idle` that works in the page: commands have ended, or ask something in a dialog; changes are written,
  /// and the views show them.
  var settled: (beforeInput: boolean) => Promise<void>;
}

/// Runs in each page before anything else.
function watchWork(): void {
  let app: typeof halvynApp | undefined;
  let running = 0; // commands that have begun and not ended
  Object.defineProperty(globalThis, 'halvynApp', {
    configurable: true,
    get: () => app,
    set(made: typeof halvynApp) {
      app = made;
      const { execute } = made.commands;
      made.commands.execute = async (...given) => {
        running++;
        try {
          await execute(...given);
        } finally {
          running--;
        }
      };
    },
  });
  const isDone = (beforeInput: boolean): boolean => {
    if (!app) return true;
    const { busy, modelUi } = app.ST;
    const asks = document.querySelector('dialog[open]') !== null;
    if (asks && beforeInput) return true;
    return (asks || !running) && !busy && !modelUi?.kit.S.reloading && !modelUi?.kit.unfinished && !document.querySelector('.drawing-view.waits:not([hidden])');
  };
  globalThis.settled = async (beforeInput) => {
    // what is done in a frame may set off more
    do {
      while (!isDone(beforeInput)) await new Promise((resolve) => setTimeout(resolve, 10));
      await new Promise((resolve) => requestAnimationFrame(resolve));
    } while (!isDone(beforeInput));
  };
}

/// Turns to a tab of the ribbon, or picks it from the list of those without room.
async function showTab(page: Page, name: string): Promise<void> {
  const tab = page.locator('.ribbon-tabs').getByRole('tab', { name, exact: true, includeHidden: true });
  await tab.waitFor({ state: 'attached' });
  if (await tab.isVisible()) return tab.click();
  await page.getByRole('button', { name: 'More tabs' }).click();
  await page.getByRole('menuitem', { name, exact: true }).click();
}

/// Presses a button as a person finds it: in sight, or behind its group's name where the window is too narrow for the
/// whole ribbon.
export async function command(page: Page, name: string, tab?: string): Promise<void> {
  if (tab) await showTab(page, tab);
  // a folded group may be called like one of its tools, and so may a switch elsewhere on the page
  const groups = page.locator('.ribbon-group');
  const tool = page.getByRole('button', { name, exact: true, includeHidden: true }).and(page.locator('.ribbon-tools button'));
  const elsewhere = page.getByRole('button', { name, exact: true }).and(page.locator(':not(.ribbon-group *)'));
  await tool.or(elsewhere).first().waitFor({ state: 'attached' });
  if (!(await tool.count())) return elsewhere.first().click();
  if (!(await tool.first().isVisible())) await groups.filter({ has: tool }).first().locator('.opener').click();
  await tool.first().click();
}

/// Brings a panel to the front by its tab, or from the list of those that have no room.
export async function showPanel(page: Page, name: string): Promise<void> {
  const tab = page.locator('.palette-tabs').getByRole('tab', { name, exact: true, includeHidden: true }).first();
  await tab.waitFor({ state: 'attached' });
  if (await tab.isVisible()) return tab.click();
  await page.locator('.palette-tabs').filter({ has: page.getByRole('tab', { name, exact: true, includeHidden: true }) }).first().locator('[aria-haspopup=menu]').click();
  await page.getByRole('menuitem', { name, exact: true }).click();
}

/// A small page that shows one part of the shell alone, with the application's texts and icons.
async function buildToy(name: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'toy-'));
  const source = join(root, 'tests/page/toys');
  // the catalogue is told that this is development: all texts stand in the page, and one that another
  // feature still lacks doesn't matter here
  const texts = catalogue(root);
  const { configResolved } = texts as unknown as { configResolved: (config: { command: 'serve' }) => void };
  const { build } = await import('vite'); // few tests need it, and it takes a second to load
  await build({
    root: source,
    configFile: false,
    publicDir: false,
    logLevel: 'error',
    plugins: [{ ...texts, configResolved: () => configResolved({ command: 'serve' }) }, icons(root)],
    build: { outDir: folder, target: 'es2023', minify: false, rolldownOptions: { input: join(source, `${name}.html`) } },
  });
  return folder;
}

function launch(): Promise<Browser> {
  const executablePath = findTestBrowser();
  if (!executablePath) throw new Error('Page tests need Chromium or Chrome: install one, or name its program in CHROMIUM.');
  browser ??= chromium.launch({ executablePath });
  return browser;
}
