/// Starts autosave for this page and offers back what pages that died have left. It is loaded when the start
/// screen is up, so that the screen doesn't wait for it.

import type { Host } from '../../../shell/files/host';
import { say } from '../../../shell/dialogs/message';
import { t } from '../../../shell/texts/i18n';
import { Autosave, type Copy } from '../../../shell/autosave/autosave';
import { fileOf } from './copied-file';
import { offerCopies } from '../../../shell/autosave/offer-ui';
import { type CopyRecord, databaseStore } from '../../../shell/autosave/store';

export interface Copies {
  autosave: Autosave;
  /// Moves the offer to a corner of the page, when a model takes the start screen's place, and back.
  toCorner(corner: boolean): void;
}

export async function installAutosave(host: Host, place: HTMLElement, onRecover: (copy: Copy) => Promise<boolean>): Promise<Copies> {
  const autosave = new Autosave({
    app: 'halvyn',
    store: databaseStore(),
    locks: navigator.locks,
    onError: (code, error) => console.warn(`Recovery copy: ${code}`, error),
    say: (code) => say(t(`shell.autosave.err.${code}`), 'bad'),
  });
  autosave.start();
  const overtaken = async (copy: CopyRecord) => {
    const file = fileOf(copy, host);
    return !!file && !!(await host.newerStamp(file));
  };
  const offer = await offerCopies(autosave, { onRecover, place, overtaken }).catch((error: unknown) => {
    // a browser without a database keeps no copies, and works all the same
    console.warn('Recovery copies can’t be read.', error);
    return null;
  });
  return {
    autosave,
    toCorner(corner) {
      if (offer?.element.isConnected) (corner ? document.body : place).append(offer.element);
    },
  };
}
