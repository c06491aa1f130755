/// What the open models bring to the application beside the models themselves.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../app/state';
import { createColorPanel, installColors } from './colors/colors-ui';
import { installCompare } from './compare/compare-ui';
import { installFind } from './find/find-ui';
import { installPropSearch } from './find/props-search-ui';
import { installSchedules } from './imported/schedules-ui';
import { installProjectData } from './project/install';
import { installIndex } from './index/entry-index';
import { installQuantities } from './quantities/quantities-ui';
import { installReceipt } from './receipt/receipt-ui';
import { installReportAs } from './report-as-ui';
import { installRoundTrip } from './roundtrip/roundtrip-ui';
import { installSolids } from './solids/solids-ui';

export function install(app: HalvynContext): Dispose {
  // Made before the installers because two of them need the same panel: installColors takes it
  // whole, while installCompare gets a function that calls colorOff(true) on it, which runs when
  // the comparison calls it and not during installation.
  const colors = createColorPanel(app);
  // Arguments are evaluated from left to right, so the order of this list is the order of
  // installation. What the installers return goes to dispose together.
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
    installSolids(app),
  );
}
