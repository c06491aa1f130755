/// A page handler that answers false stops the browser: with `onkeydown = (event) => event.key === 'Enter' && save()`
/// no letter can be typed and Escape closes nothing, though all runs well in a test that sets the text. Such handlers
/// say `void` or have a body.

/// The lines of a source on which a handler for keys, pointers or dragging may answer false.
export function silencers(source) {
  const found = [];
  for (const match of source.matchAll(/\bon(?:key|before|drag|drop|wheel|pointer|mouse|touch|click|dblclick|contextmenu|submit)\w*(?::| =) (?:async )?(?:\([^()]*\)|\w+) =>\s*/g)) {
    const from = match.index + match[0].length;
    if (/async /.test(match[0]) || /^(void\b|\{)/.test(source.slice(from, from + 5))) continue;
    if (/&&|===|!==|^!/.test(outermost(source.slice(from, from + 2000)))) found.push(source.slice(0, match.index).split('\n').length);
  }
  return found;
}

/// What an expression says beside its brackets and texts, up to its end.
function outermost(code) {
  let depth = 0;
  let text = '';
  let quote = '';
  for (let i = 0; i < code.length; i++) {
    const char = code[i];
    if (quote) {
      if (char === '\\') i++;
      else if (char === quote) quote = '';
    } else if (`'"\``.includes(char)) quote = char;
    else if ('([{'.includes(char)) depth++;
    else if (')]}'.includes(char)) {
      if (--depth < 0) break;
    } else if (depth) continue;
    else if (char === ',' || char === ';') break;
    else text += char;
  }
  return text.replace(/\?[^]*$/, ''); // a choice answers with one of its sides
}
