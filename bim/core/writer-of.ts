/// A fresh writer over an open model, for reading and for changes.

import { ModelWriter } from '../write/writer';
import type { ModelEntry } from './state';

export const writerOf = ({ editor, ifc }: Pick<ModelEntry, 'editor' | 'ifc'>): ModelWriter => new ModelWriter(editor.W, ifc.api, ifc.mid);
