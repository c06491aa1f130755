/// Brings drawing another element like a picked one, and carrying its properties over to others.

import { dispose, type Dispose } from '../../../base/dispose';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { similarForPicked } from './create-similar';
import { picksHere } from './elements-here';
import { matchTool } from './match-tool-ui';
import { setOptions } from './set-options-ui';

export function installSimilar(app: HalvynContext, kit: () => DrawKit): Dispose {
  const { t, commands, ribbon } = app;
  const matching = matchTool(app, kit);
  // The command below and the drawing extension share this one object, and with it the picked
  // source.
  app.ST.modelUi!.extend(matching);
  const why = () => (!app.cur() ? t('app.why.nomodel') : kit().selectedKeys().length ? '' : t('app.why.noselection'));
  const similar = () => {
    const reading = similarForPicked(picksHere(kit()));
    if ('refuse' in reading) return app.status(t(reading.refuse), true);
    const { tool, settings, kept } = reading;
    // An arc is drawn by a tool name of its own, while the reading calls both shapes 'wall'.
    const name = settings.shape === 'arc' ? 'warc' : tool;
    const { S, setTool } = kit();
    setTool(name);
    // The tool may not have changed; going on would put these settings into the bar of another
    // tool.
    if (S.tool !== name) return;
    // The bar is passed as a function, because setting one field may rebuild it and leave an
    // element fetched earlier out of date.
    setOptions(() => app.tool?.options, reading);
    app.status(kept.length ? t('similar.kept', { what: kept.map((each) => t(`similar.k.${each}`)).join(', ') }) : t('similar.done'));
  };
  return dispose(
    commands.add({ id: 'edit.create-similar', label: 'edit.create-similar', icon: 'pencil-plus', run: similar, why }),
    commands.add({ id: 'edit.match-props', label: 'edit.match-props', icon: 'paint', keys: 'Shift+P', run: () => void matching.matchProps(), why }),
    ribbon.add({ id: 'edit.create-similar', group: 'edit' }),
    ribbon.add({ id: 'edit.match-props', group: 'edit' }),
  );
}
