/// Build plugin: puts the drawings that the sources name into `drawings.ts`. A source names one as
/// `icon('search')`, `icon: 'search'`, `data-wjic="search"`, or in a list `iconNames('search', 'plus')`
/// when it computes the name. Our own drawings come first, then the outlines of the icon package.

import { existsSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { Plugin } from 'vite';
import { sources } from '../texts/gather.ts';
import { ownDrawings } from './own.ts';

const NAMED = [
  /\bicon\(\s*['"`]([\w-]+)['"`]/g,
  /\bicon: ?['"`]([\w-]+)['"`]/g,
  /\bdata-wjic=\\?["']([\w-]+)/g,
  /\bwjIconSet\??\.node\(\s*['"`]([\w-]+)['"`]/g,
];
const LISTED = /\biconNames\(([^)]*)\)/g;

export function icons(root: string): Plugin {
  const outlines = join(createRequire(join(root, 'package.json')).resolve('@tabler/icons/package.json'), '../icons/outline');
  return {
    name: 'halvyn:icons',
    enforce: 'pre',
    load(id) {
      if (!id.endsWith('/shell/icons/drawings.ts')) return null;
      const drawings: Record<string, string> = {};
      for (const name of namedIcons(root)) {
        const drawing = ownDrawings[name] ?? outline(join(outlines, `${name}.svg`));
        if (drawing) drawings[name] = drawing;
        else this.warn(`There is no icon "${name}".`);
      }
      return `export const drawings = ${JSON.stringify(drawings)};`;
    },
    // a name that a source has just begun to use asks for its drawing
    hotUpdate({ file, modules }) {
      if (!file.endsWith('.ts') || file.endsWith('.test.ts')) return undefined;
      const drawings = this.environment.moduleGraph.getModulesByFile(join(root, 'shell/icons/drawings.ts'));
      return drawings ? [...modules, ...drawings] : undefined;
    },
  };
}

function namedIcons(root: string): string[] {
  const names = new Set(Object.keys(ownDrawings));
  for (const file of sources(root, ['shell', 'bim', 'drafting', 'modeller', 'page', 'addons'])) {
    if (file.startsWith('shell/icons/')) continue;
    const source = readFileSync(join(root, file), 'utf8');
    for (const pattern of NAMED) for (const found of source.matchAll(pattern)) names.add(found[1]);
    for (const list of source.matchAll(LISTED)) for (const found of list[1].matchAll(/['"`]([\w-]+)['"`]/g)) names.add(found[1]);
  }
  return [...names].sort();
}

/// The shapes of an outline file, without its frame.
function outline(file: string): string | null {
  if (!existsSync(file)) return null;
  const shapes = readFileSync(file, 'utf8').match(/<(path|circle|rect|line|ellipse|polyline|polygon)\b[^>]*>/g) ?? [];
  return shapes.filter((shape) => !shape.includes('stroke="none"')).join('');
}
