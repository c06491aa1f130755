/// What scripts print, at a pace that the page keeps up with. A few lines go at once; of a flood, the latest go together,
/// ten times a second.

const WINDOW = 100; // ms
const AT_ONCE = 20; // pieces in a window
const MOST = { lines: 500, letters: 100_000 }; // of what waits for the next window

export function paced(say: (text: string) => void, now: () => number = () => performance.now()) {
  let [since, sent, letters, left] = [-Infinity, 0, 0, 0];
  let held: string[] = [];
  const flush = () => {
    if (held.length) say([...(left ? [`… (${left})`] : []), ...held].join('\n'));
    held = [];
    letters = left = 0;
  };
  const print = (given: string) => {
    const text = given.length > MOST.letters ? `${given.slice(0, MOST.letters)}…` : given;
    if (now() - since >= WINDOW) {
      flush();
      [since, sent] = [now(), 0];
    }
    if (sent < AT_ONCE) {
      sent++;
      return say(text);
    }
    held.push(text);
    letters += text.length;
    while (held.length > MOST.lines || (letters > MOST.letters && held.length > 1)) {
      letters -= held.shift()!.length;
      left++;
    }
  };
  return { print, flush };
}
