/// How an engine words its messages: from the host's translator, from the page's text catalogue, or from
/// the engine's own English table. An engine stands alone, so each that needs this file holds the same copy.

/// A text with {placeholders} ("{{" and "}}" are braces), or its forms by count: "one", "other", "=0".
export type Text = string | Readonly<Record<string, string>>;
export type Fills = Readonly<Record<string, unknown>>;
export type Translator = (key: string, fills: Fills) => unknown;

export interface Wording {
  /// The text of a key with its values filled in. A key without a text comes back as it is.
  msg(key: string, fills?: Fills): string;
  /// Whom `msg` asks first; none leaves the table in charge.
  setTranslator(translator?: Translator | null): void;
}

export function wording(messages: Readonly<Record<string, Text>>): Wording {
  let translator: Translator | null = null;
  return {
    msg: (key, fills = {}) => asked(translator, key, fills) ?? fromCatalogue(key, fills) ?? fromTable(messages, key, fills),
    setTranslator: (next) => {
      translator = next ?? null;
    },
  };
}

/// A translator that fails or knows no text leaves the word to the next in line.
function asked(translator: Translator | null, key: string, fills: Fills): string | null {
  try {
    const text = translator?.(key, fills);
    return typeof text === 'string' && text !== key ? text : null;
  } catch {
    return null;
  }
}

interface Catalogue {
  has(key: string): boolean;
  t(key: string, fills: Fills): string;
}

function fromCatalogue(key: string, fills: Fills): string | null {
  const catalogue = (globalThis as { wjI18n?: Partial<Catalogue> }).wjI18n;
  return typeof catalogue?.has === 'function' && catalogue.has(key) && catalogue.t ? catalogue.t(key, fills) : null;
}

function fromTable(messages: Readonly<Record<string, Text>>, key: string, fills: Fills): string {
  if (!Object.hasOwn(messages, key)) return key;
  const entry = messages[key];
  if (typeof entry === 'string') return fill(entry, fills);
  const form = entry[`=${fills.n}`] ?? (Number(fills.n) === 1 ? entry.one : undefined) ?? entry.other;
  return form === undefined ? key : fill(form, fills);
}

function fill(text: string, fills: Fills): string {
  return text.replace(/\{\{|\}\}|\{([^{}]+)\}/g, (found, name?: string) => {
    if (name === undefined) return found[0];
    const value = Object.hasOwn(fills, name) ? fills[name] : null;
    return value === undefined || value === null ? found : String(value);
  });
}
