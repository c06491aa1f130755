/// Every English text of the tree, for tests and tools that run without a page. The page has its texts
/// in the document, so the build replaces this module by an empty one.

import type { Texts } from '../../base/texts';

const files = import.meta.glob<Texts>('../../{page,shell,bim,drafting,modeller}/**/*.texts.ts', { eager: true, import: 'default' });

export const english: Texts = Object.assign({}, ...Object.values(files));
