/// Kinds of files, as callers name them for a dialog: { description: 'IFC', extensions: ['.ifc'] }.

import type { PickerType } from './pickers';

export interface FileType {
  description: string;
  extensions: string[]; // lower case, each with one leading point
  mime: string | null;
}

/// What callers may pass; anything else in it is cleaned away.
export interface FileTypeLike {
  description?: string;
  extensions?: string[];
  mime?: string | null;
}

/// The types as every picker takes them. Endings with two points, such as ".ifcfixups.json", are no
/// endings to a picker: pass ".json" and look at the name afterwards.
export function normTypes(types: unknown): FileType[] {
  if (!Array.isArray(types)) return [];
  return types
    .filter((type): type is Record<string, unknown> => typeof type === 'object' && type !== null)
    .map(({ description, extensions, mime }) => ({
      description: typeof description === 'string' ? description : '',
      extensions: (Array.isArray(extensions) ? extensions : [])
        .map((ending) => `.${String(ending).toLowerCase().replace(/^\.+/, '')}`)
        .filter((ending, index, all) => /^\.[a-z0-9$]{1,12}$/.test(ending) && all.indexOf(ending) === index),
      mime: typeof mime === 'string' && /^\w+\/[A-Za-z0-9.+-]+$/.test(mime) ? mime : null,
    }))
    .filter(({ extensions }) => extensions.length > 0);
}

/// The types for a browser's picker, which refuses to open when an ending has another sign than these.
export function pickerTypes(types: FileType[]): PickerType[] {
  return types
    .map((type) => ({ ...type, extensions: type.extensions.filter((ending) => /^\.[a-z0-9]+$/.test(ending)) }))
    .filter(({ extensions }) => extensions.length > 0)
    .map(({ description, extensions, mime }) => ({ description, accept: { [mime ?? 'application/octet-stream']: extensions } }));
}

/// The kind of a file that is known only by its name.
export function typeOfName(name: string): FileTypeLike[] {
  const ending = /\.[^./\\]+$/.exec(name)?.[0];
  return ending ? [{ description: ending.slice(1).toUpperCase(), extensions: [ending] }] : [];
}
