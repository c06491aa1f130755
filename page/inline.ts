/// Build plugin for the scripts that run before any module: `<script data-inline="first-paint">` gets the
/// code of `first-paint.ts`, bundled into one plain script that calls the file's default export. Also
/// the page's title and the preload of its font come from here.

import { join } from 'node:path';
import { build, type Plugin } from 'vite';
import about from '../package.json' with { type: 'json' };

export function inlineScripts(root: string): Plugin {
  const ready = new Map<string, Promise<string>>();
  let serving = false;
  return {
    name: 'halvyn:inline',
    configResolved(config) {
      serving = config.command === 'serve';
    },
    hotUpdate({ file }) {
      if (file.startsWith(join(root, 'page/'))) ready.clear();
    },
    transformIndexHtml: {
      order: 'post',
      async handler(html, { bundle }) {
        html = html.replaceAll('%VERSION%', about.version);
        for (const [tag, name] of html.matchAll(/<script data-inline="([\w-]+)"><\/script>/g)) {
          if (!ready.has(name)) ready.set(name, plainScript(join(root, 'page', `${name}.ts`), !serving));
          const code = await ready.get(name);
          html = html.replace(tag, () => `<script>${code}</script>`);
        }
        // the first text's font; and the entry beside the modules it imports, for the start guard's probe
        const built = Object.values(bundle ?? {});
        const font = built.find((file) => /inter-latin-wght-normal.*\.woff2$/.test(file.fileName));
        const entry = built.find((file) => file.type === 'chunk' && html.includes(`src="./${file.fileName}"`));
        const links = [
          font && { rel: 'preload', as: 'font', type: 'font/woff2', crossorigin: true, href: `./${font.fileName}` },
          entry && { rel: 'modulepreload', crossorigin: true, href: `./${entry.fileName}` },
        ];
        return { html, tags: links.filter((attrs) => !!attrs).map((attrs) => ({ tag: 'link', attrs, injectTo: 'head' })) };
      },
    },
  };
}

async function plainScript(file: string, minify: boolean): Promise<string> {
  const entry = '\0inline';
  const result = await build({
    configFile: false,
    publicDir: false,
    logLevel: 'error',
    plugins: [
      {
        name: 'halvyn:inline-entry',
        resolveId: (id) => (id.endsWith(entry) ? entry : null),
        load: (id) => (id === entry ? `import run from ${JSON.stringify(file)}; run();` : null),
      },
    ],
    build: {
      write: false,
      minify,
      target: 'es2020',
      modulePreload: false,
      rolldownOptions: { input: entry, output: { format: 'iife' } },
    },
  });
  const output = [result].flat().flatMap((part) => ('output' in part ? part.output : []));
  const chunk = output.find((part) => part.type === 'chunk');
  if (!chunk) throw new Error(`${file} gave no script.`);
  return chunk.code.trim().replaceAll('</script', '<\\/script');
}
