/// Copying and pasting by the system's clipboard, so that what was copied can be pasted in other windows, too. Keys go by
/// the page's clipboard events, which need nobody's leave; buttons ask the browser.

import { say } from '../../shell/dialogs/message';
import { t } from '../../shell/texts/i18n';
import type { Item } from '../geometry/selection';
import { makeClip, pasteClip } from '../model/clip';
import type { Model } from '../model/model';
import type { Tools } from '../tools/controller';

export interface Clipboard {
  copy(): Promise<void>;
  /// Without a text, the clipboard is asked for its own.
  paste(text?: string): Promise<void>;
}

export interface ClipboardParts {
  model: Model;
  tools: Tools;
  sel(): readonly Item[];
  /// Takes what was pasted in hand.
  pasted(items: Item[]): void;
}

export function createClipboard({ model, tools, sel, pasted }: ClipboardParts): Clipboard {
  let held: { text: string; given: boolean } | null = null; // given: the system has it
  let last = { text: '', names: new Map<string, string>() };

  const read = async (): Promise<string | undefined> => {
    try {
      return await navigator.clipboard.readText();
    } catch {
      return undefined; // refused, or no secure page
    }
  };
  return {
    async copy() {
      const own: typeof held = { text: JSON.stringify(makeClip(model, tools.ctx().def, sel())), given: false };
      held = own;
      own.given = await give(own.text);
      if (!own.given) say(t('wexlan.copied.here'));
    },
    async paste(given) {
      const text = held?.given === false ? held.text : (given ?? (await read()) ?? held?.text);
      if (text === undefined) return say(t('wexlan.paste.refused'), 'bad');
      let clip: unknown;
      try {
        clip = text.trimStart().startsWith('{') ? JSON.parse(text) : null;
      } catch {
        clip = null; // some other program's
      }
      if (last.text !== text) last = { text, names: new Map() };
      const made = tools.step(t('wexlan.undo.paste'), (def) => pasteClip(model, def, clip, last.names, text !== held?.text));
      if (made) pasted(made);
    },
  };
}

/// Puts a text on the system's clipboard. Browsers that refuse it by name often take it as an answer to a copy.
async function give(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    let taken = false;
    const answer = (event: ClipboardEvent) => {
      event.preventDefault();
      event.stopImmediatePropagation();
      event.clipboardData?.setData('text/plain', text);
      taken = !!event.clipboardData;
    };
    addEventListener('copy', answer, { capture: true });
    document.execCommand('copy');
    removeEventListener('copy', answer, { capture: true });
    return taken;
  }
}
