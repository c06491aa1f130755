/// Arabic letters take another form at the start, in the middle and at the end of a word. Fonts have these forms under
/// characters of their own (Unicode, Arabic Presentation Forms), so that a writer without a shaping engine can ask for them.

/// The isolated form of each letter, and how many forms follow it: 2 (with the final one) or 4 (initial and medial, too).
const FORMS = new Map<string, readonly [isolated: number, count: number]>(
  (
    'آ fe81 2 أ fe83 2 ؤ fe85 2 إ fe87 2 ئ fe89 4 ا fe8d 2 ب fe8f 4 ة fe93 2 ت fe95 4 ث fe99 4 ج fe9d 4 ح fea1 4 خ fea5 4 د fea9 2 ذ feab 2 ر fead 2 ز feaf 2 ' +
    'س feb1 4 ش feb5 4 ص feb9 4 ض febd 4 ط fec1 4 ظ fec5 4 ع fec9 4 غ fecd 4 ف fed1 4 ق fed5 4 ك fed9 4 ل fedd 4 م fee1 4 ن fee5 4 ه fee9 4 و feed 2 ى feef 2 ي fef1 4 ' +
    'پ fb56 4 چ fb7a 4 ژ fb8a 2 ک fb8e 4 گ fb92 4 ی fbfc 4 ٹ fb66 4 ڈ fb88 2 ڑ fb8c 2 ں fb9e 2 ہ fba6 4 ے fbae 2'
  )
    .match(/\S+ \S+ \d/g)!
    .map((entry) => {
      const [letter, code, count] = entry.split(' ');
      return [letter, [parseInt(code, 16), Number(count)]];
    }),
);
/// Lam with an alef after it is one sign.
const LAM = 'ل';
const WITH_LAM: Readonly<Record<string, number>> = { آ: 0xfef5, أ: 0xfef7, إ: 0xfef9, ا: 0xfefb };
const TATWEEL = 'ـ'; // joins on both sides and has one form
const MARK = /\p{Mn}/u;

const joinsOn = (letter: string | undefined): boolean => letter === TATWEEL || (letter !== undefined && FORMS.get(letter)?.[1] === 4);
const joins = (letter: string | undefined): boolean => letter === TATWEEL || (letter !== undefined && FORMS.has(letter));

/// The text with its letters joined. What is shaped already stays as it is. `before` and `after` stand beside it and
/// only take part in joining.
export function shaped(text: string, before = '', after = ''): string {
  if (!/[\u0620-\u06ff]/.test(text)) return text;
  const all = [...before, ...text, ...after];
  const letters = all.map((letter, at) => ({ letter, at })).filter(({ letter }) => !MARK.test(letter));
  const place = new Map(letters.map(({ at }, i) => [at, i]));
  const first = [...before].length;
  const end = first + [...text].length;
  let out = '';
  let skipped = -1;
  for (let at = first; at < end; at++) {
    const i = place.get(at);
    const { letter } = i === undefined ? { letter: all[at] } : letters[i];
    if (at === skipped) continue;
    const form = i === undefined ? undefined : FORMS.get(letter);
    if (i === undefined || !form) {
      out += letter;
      continue;
    }
    const left = joinsOn(letters[i - 1]?.letter); // the letter before reaches over
    const next = letters[i + 1];
    const one = letter === LAM && next && next.at < end ? WITH_LAM[next.letter] : undefined;
    if (one) {
      out += String.fromCodePoint(one + (left ? 1 : 0));
      skipped = next.at;
      continue;
    }
    const right = form[1] === 4 && joins(next?.letter);
    // isolated, final, initial, medial
    out += String.fromCodePoint(form[0] + (left && right ? 3 : right ? 2 : left ? 1 : 0));
  }
  return out;
}
