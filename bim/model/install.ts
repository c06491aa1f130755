/// What the open models bring to the application beside the models themselves.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../app/state';
import { installColors } from './colors/colors-ui';
import { installFind } from './find/find-ui';
import { installPropSearch } from './find/props-search-ui';
import { installSchedules } from './imported/schedules-ui';
import { installProjectData } from './project-data';
import { installQuantities } from './quantities/quantities-ui';
import { installReceipt } from './receipt/receipt-ui';
import { installRoundTrip } from './roundtrip/roundtrip-ui';

export function install(app: HalvynContext): Dispose {
  return dispose(installProjectData(app), installColors(app), installFind(app), installPropSearch(app), installQuantities(app), installSchedules(app), installReceipt(app), installRoundTrip(app));
}
