/// Construction schedules: their panel, and the one call by which other parts of the application hand one over.

import { iconNames } from '../../shell/icons/icon';
import { checkPanel } from '../core/check-panel';
import type { HalvynContext } from '../core/state';

/**
 * Registers the construction panel and puts a global `open` beside it, through which a schedule
 * can be handed over as text. Both import their code only inside the functions that need it, and
 * the returned function takes both away again.
 */
const [planIcon] = iconNames('timeline');

declare global {
  var halvynFourD: { open(name: string, csv: string): Promise<boolean> } | undefined;
}

export function install(app: HalvynContext): () => void {
  const remove = checkPanel(app, {
    id: 'construction', label: 'fd.title', tip: 'fd.tip', icon: planIcon, side: 'bottom', with: 'problems', tall: true, guest: true, group: 'quantities',
    load: async () => (await import('./construction-ui')).createConstructionPanel(app),
  });
  globalThis.halvynFourD = {
    async open(name, csv) {
      const { loadSchedule } = await import('./open-ui');
      const loaded = loadSchedule(app, name, csv);
      // The panel comes forward only for a schedule that was taken; otherwise the caller just gets
      // false.
      if (loaded) app.ST.workspace?.reveal('construction');
      return loaded;
    },
  };
  return () => {
    remove();
    globalThis.halvynFourD = undefined;
  };
}
