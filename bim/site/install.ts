/// The building on the earth: the ground round it, its map position, coordinates on the screen, maps. The projections and the catalogue
/// of coordinate systems are loaded when a person first asks for them.

import { dispose, type Dispose } from '../../base/dispose';
import type { HalvynContext } from '../core/state';
import { installContext } from './context/context-ui';
import { installCoords } from './coords/install';
import { installPosition } from './georef/install';
import { installMaps } from './maps/install';
import { installFences } from './fences/install';
import { installLimits } from './limits/install';
import { installSiteLink } from './link/link-ui';
import { installPlace } from './place/install';
import { installSettingOut } from './setting-out/install';
import { installTerrain } from './terrain/install';
import { addGeoSetting } from './systems/geo-setting-ui';

export function install(app: HalvynContext): Dispose {
  return dispose(installPosition(app), installCoords(app), addGeoSetting(), installMaps(app, 'site.position'), installTerrain(app), installLimits(app), installFences(app), installSiteLink(app), installContext(app), installSettingOut(app), installPlace(app));
}
