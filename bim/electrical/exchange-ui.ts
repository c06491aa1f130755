/// Sends the model's circuits to the low-voltage calculation when it asks, and again after every change, and takes back
/// what was changed there.

import { dispose, type Dispose } from '../../base/dispose';
import { live } from '../../formats/elecx/live';
import type { HalvynContext } from '../core/state';
import { writerOf } from '../core/writer-of';
import { changesIn, circuitsDocument, takeDocument, TOOL } from './exchange';

const CALM = 400; // ms after the last change

export function circuitExchange(app: HalvynContext): Dispose {
  let wanted = false; // somebody listens
  let sent = '';
  let timer = 0;
  const send = (again = false) => {
    const entry = app.cur();
    // another window may show another building
    if (!wanted || !entry || document.hidden) return;
    const doc = circuitsDocument(writerOf(entry), entry.name);
    const body = JSON.stringify({ ...doc, origin: null });
    if (!doc.circuits.length || (body === sent && !again)) return;
    sent = body;
    link.send(doc);
  };
  const link = live(
    TOOL,
    (doc, from) => {
      const entry = app.cur();
      if (from !== 'lowvolt' || !entry || document.hidden) return;
      const { size: n } = changesIn(writerOf(entry), doc);
      if (!n) return app.status(app.t('elc.exchange.same'));
      app.ST.modelUi?.kit.commit(takeDocument(doc), { label: app.t('elc.circuits'), verb: app.t('model.verb.changed') });
      return app.status(app.t('elc.exchange.taken', { n }));
    },
    () => {
      wanted = true;
      send(true);
    },
  );
  const later = () => {
    clearTimeout(timer);
    if (wanted) timer = window.setTimeout(send, CALM);
  };
  return dispose(() => clearTimeout(timer), link.close, app.on('edit', later), app.on('active', later));
}

/// Switches the calculation on, if it isn't, and brings its panel.
export async function openCalculation(app: HalvynContext): Promise<void> {
  const loader = globalThis.wjAddons?.loader;
  if (!(await loader?.setEnabled('lowvolt', true))) return app.status(app.t('elc.exchange.off'), true);
  return void app.ST.workspace?.reveal('addon:lowvolt:lowvolt');
}
