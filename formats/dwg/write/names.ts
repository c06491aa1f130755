/// Names as a symbol table may hold them, each once in its table whatever the case of its letters.

const FORBIDDEN = /[<>/\\":;?*|,=`\p{Cc}]/gu;

export const safeName = (text: string): string => text.replaceAll('|', '$0$').replace(FORBIDDEN, '_').trim();

/// The name of a picture or sheet definition in its dictionary, by the file that it names.
export function definitionName(file: string | undefined, fallback: string, page: string | undefined, taken: (name: string) => boolean): string {
  const last = (file ?? '').split(/[\\/]/).pop()!.replace(/\.[^.]*$/, '');
  const base = (last.replace(FORBIDDEN, '_') || fallback) + (page === undefined ? '' : `|${page.replace(FORBIDDEN, '_')}`);
  let name = base;
  for (let n = 2; taken(name); n++) name = `${base}_${n}`;
  return name;
}

export class Names {
  private readonly taken = new Map<string, Set<string>>(); // by table

  private table(name: string): Set<string> {
    let table = this.taken.get(name);
    if (!table) this.taken.set(name, (table = new Set()));
    return table;
  }

  reserve(table: string, name: string): void {
    this.table(table).add(name.toUpperCase());
  }

  /// The name, cleaned and made unique.
  clean(table: string, text: string | undefined, fallback: string): string {
    const clean = safeName(text ?? '').slice(0, 255) || fallback;
    const taken = this.table(table);
    let name = clean;
    for (let n = 2; taken.has(name.toUpperCase()); n++) name = `${clean}_${n}`;
    taken.add(name.toUpperCase());
    return name;
  }
}
