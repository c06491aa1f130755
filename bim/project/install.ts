/// What the open models bring to the application beside the models themselves.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { createColorPanel, installColors } from '../inspect/colors/colors-ui';
import { installCompare } from '../inspect/compare/compare-ui';
import { installFind } from '../inspect/find/find-ui';
import { installPropSearch } from '../inspect/find/props-search-ui';
import { installSchedules } from '../quantities/schedules-ui';
import { installClassification } from './classify/install';
import { installProjectData } from './commands/install';
import { installIndex } from '../inspect/index/entry-index';
import { installQuantities } from '../quantities/quantities-ui';
import { installReceipt } from '../inspect/receipt/receipt-ui';
import { installReportAs } from '../inspect/report-as-ui';
import { installRoundTrip } from '../inspect/roundtrip/roundtrip-ui';
import { installSolids } from '../inspect/solids/solids-ui';

/**
 * The installers run in the order they are listed, as arguments are worked out from left to right.
 * What each one gives back goes to `dispose`, so the caller holds a single Dispose for all of
 * them.
 */
export function install(app: HalvynContext): Dispose {
  // Made before the list because two installers share it: the colours work with the panel itself,
  // and the comparison gets a way to turn its colouring off. That way is wrapped in a function, so
  // `colorOff` runs when the comparison calls it and not during installing.
  const colors = createColorPanel(app);
  return dispose(
    installIndex(app),
    installProjectData(app),
    installColors(app, colors),
    installFind(app),
    installPropSearch(app),
    installQuantities(app),
    installSchedules(app),
    installReceipt(app),
    installCompare(app, () => colors.colorOff(true)),
    installReportAs(app),
    installRoundTrip(app),
    installClassification(app), // after the check of a saved copy, whose list of codes it takes the place of
    installSolids(app),
  );
}
