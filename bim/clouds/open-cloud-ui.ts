/// How the application opens a point cloud and says where on the earth one of its points lies. The controller comes
/// with the first cloud and stays for the life of the page.

import { formatLocale, t } from '../../shell/texts/i18n';
import { crsUnitNote } from '../../shell/units/display';
import type { HalvynContext } from '../core/state';
import { getDisplayUnits } from '../core/units';
import type { Point3 } from '../view3d/measure/measure';
import { type CloudsUi, installClouds } from './clouds-ui';

declare global {
  var halvynCloud: CloudsUi | undefined;
}

let clouds: CloudsUi | null = null;

/// `emptied` is called when the last thing that was open goes.
export async function openCloud(app: HalvynContext, file: File, emptied: () => void = () => {}): Promise<void> {
  clouds ??= installClouds(app, {
    cloudShown(on) {
      app.ST.workspace?.refresh();
      if (!on && !app.models.length) emptied();
    },
    cloudChanged: () => app.ST.cloudChanged?.(),
    locate: () => locateOn(app),
  });
  globalThis.halvynCloud = app.ST.pc = clouds;
  await clouds.open(file);
  app.ST.viewer.cloudSnap = clouds.snap;
}

/// The next click takes a point of the cloud; measuring goes on after it.
function locateOn(app: HalvynContext): void {
  const { ST } = app;
  ST.measureTools?.measureOn('distance');
  const { measuring } = ST.viewer;
  if (!measuring) return;
  app.status(t('pc.locate.pick').replace(/[[\]]/g, ''));
  ST.viewer.measuring = {
    move: measuring.move,
    click(x, y) {
      const point = clouds?.snap(x, y);
      if (!point) return;
      ST.viewer.measuring = measuring;
      void app.guard(() => locateCloudPoint(app, point));
    },
  };
}

export async function locateCloudPoint({ ST, status }: HalvynContext, point: Point3): Promise<void> {
  const found = await clouds?.locate(point);
  if (!found) return status(t('pc.locate.none'), true);
  const { dms } = await import('../site/georef/ifc-geo');
  const { lat, lon, e, n, h, per, crs } = found;
  const place = t('geo.latlon', { lat: lat.toFixed(8), lon: lon.toFixed(8), sys: 'WGS 84' });
  const angles = [dms(lat, 'lat'), dms(lon, 'lon')].join(', ');
  const stated = Math.abs(per - 0.3048) < 1e-9 ? 'ft' : Math.abs(per - 1200 / 3937) < 1e-9 ? 'ftUS' : 'm';
  const [east, north, height] = [e, n, h].map((value) => gridText(value * per));
  const note = crsUnitNote(getDisplayUnits(), stated);
  const grid = t('pc.locate.grid.u', { e: east, n: north, h: height, crs }) + (note && ` (${note})`);
  ST.meas?.items.push({ kind: 'point', a: point, label: `${lat.toFixed(6)}, ${lon.toFixed(6)}`, text: [place, angles, grid].join(' · '), lines: [`${place} · ${angles}`, grid], geo: { lonlat: [lon, lat], text: `${lat.toFixed(8)}, ${lon.toFixed(8)}` } });
  ST.measureTools?.syncMeasureBar();
  ST.measureTools?.redrawMeasure();
  status(t('pc.locate.done'), false, true);
}

/// Coordinates on the map are read in metres, or in feet by those who build in them.
function gridText(metres: number): string {
  const feet = /ft|in/.test(getDisplayUnits());
  const value = feet ? metres / 0.3048 : metres;
  return `${value.toLocaleString(formatLocale(), { minimumFractionDigits: 3, maximumFractionDigits: 3, useGrouping: false })} ${feet ? 'ft' : 'm'}`;
}
