/// A page with nothing but the bridge to files, for its tests.

import * as handoff from '../../../shell/files/handoff';
import { getHost, type Host } from '../../../shell/files/host';
import { installFiles } from '../../../shell/files/install';

installFiles();
const host = getHost('toy');
host.wireLaunch();
Object.assign(globalThis, { host, handoff });

declare global {
  var host: Host;
  var handoff: typeof import('../../../shell/files/handoff');
}
