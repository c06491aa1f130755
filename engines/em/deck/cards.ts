/// Decks and model libraries as cards: one logical line each, with the number of the line it began on.

export interface Card {
  text: string;
  line: number;
}

/// A deck's title is its first line, whatever it says, unless that begins with a point.
export function cards(text: string): { title: string; list: Card[] } {
  const [first = ''] = text.split('\n', 1);
  const titled = !first.trimStart().startsWith('.');
  return { title: titled ? first.trim() : '', list: libraryCards(text, titled ? 1 : 0) };
}

/// The cards of a library, which has no title; `skip` lines at the top are left out.
export function libraryCards(text: string, skip = 0): Card[] {
  const list: Card[] = [];
  text.split('\n').forEach((raw, i) => {
    if (i < skip) return;
    const line = raw.replace(/;.*|\s\$.*/s, '').trim();
    if (!line || line.startsWith('*')) return;
    const before = list.at(-1);
    if (line.startsWith('+') && before) before.text += ` ${line.slice(1).trim()}`;
    else list.push({ text: line, line: i + 1 });
  });
  return list;
}
