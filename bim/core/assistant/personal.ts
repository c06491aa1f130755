/// Holds back what says who somebody is before an answer goes to an outside assistant: the full names of the
/// people that the model lists, e-mail addresses and international telephone numbers. A name that is one word,
/// such as "Wood", may as well be a material and stays.

import { isRecord } from '../../../base/tool-dispatcher';

const MAIL = /[\p{L}\d._%+-]+@[\p{L}\d-]+(?:\.[\p{L}\d-]+)+/gu;
const PHONE = /(?<![\w+])\+\d(?:[ ()/.-]{0,2}\d){7,14}(?!\w)/g;

export interface Held {
  value: unknown;
  sent?: { heldBack: number }; // how many places, for the list of calls
}

export interface Person {
  given: string;
  family: string;
}

function anyName(people: readonly Person[]): RegExp | null {
  const names = people.flatMap((each) => {
    const { given, family } = whole(each);
    return given && family ? [`${given} ${family}`, `${family} ${given}`, `${family}, ${given}`] : [];
  });
  return names.length ? new RegExp(`(?<![\\p{L}\\d])(?:${names.map(quoted).join('|')})(?![\\p{L}\\d])`, 'giu') : null;
}

const STANDS_FOR = /\[(?:e-mail|phone|name)\]/g;

/// A text that an assistant writes back, with what was held back from it in its places again. Null when it has more
/// such places than the text that it was made from.
export function giveBack(text: string, original: string, people: readonly Person[]): string | null {
  const named = anyName(people);
  const held: Record<string, string[]> = {
    '[e-mail]': original.match(MAIL) ?? [],
    '[phone]': original.replace(MAIL, '').match(PHONE) ?? [],
    '[name]': (named && original.replace(MAIL, '').match(named)) || [],
  };
  let whole = true;
  const back = text.replace(STANDS_FOR, (place) => {
    // a text may hold such words of its own
    const found = held[place].shift() ?? (original.includes(place) ? place : null);
    whole &&= found !== null;
    return found ?? place;
  });
  return whole ? back : null;
}

export function holdBack(value: unknown, people: readonly Person[]): Held {
  const named = anyName(people);
  let heldBack = 0;
  const instead = (word: string) => () => (heldBack++, word);
  const clean = (text: string) => {
    const plain = text.replace(MAIL, instead('[e-mail]')).replace(PHONE, instead('[phone]'));
    return named ? plain.replace(named, instead('[name]')) : plain;
  };
  const through = (each: unknown): unknown => {
    if (typeof each === 'string') return clean(each);
    if (Array.isArray(each)) return each.map(through);
    return isRecord(each) ? Object.fromEntries(Object.entries(each).map(([key, inner]) => [clean(key), through(inner)])) : each;
  };
  const cleaned = through(value);
  return heldBack ? { value: cleaned, sent: { heldBack } } : { value };
}

/// Many programs write all of a name into one of its fields.
function whole({ given, family }: Person): Person {
  const [, first = '', last = ''] = given && family ? ['', given, family] : (/^(\S.*)\s(\S+)$/.exec(given || family) ?? []);
  return { given: first, family: last };
}

const quoted = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replace(/\s+/g, '\\s+');
