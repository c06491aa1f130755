/// Where a model's file says that the building stands: the site's latitude and the direction of true north.

import type { StepValue } from '../../ifc/types';
import type { IfcModel } from '../../model/ifc-model';

export interface SiteRecord {
  lat: number | null; // degrees
  north: [number, number]; // in the model's plan
}

export function readSite({ api, mid }: IfcModel): SiteRecord {
  const file = api.file(mid);
  const numbers = (value: StepValue | undefined): number[] => (Array.isArray(value) ? value.filter((each) => typeof each === 'number') : []);
  const ref = (value: StepValue | undefined) => (value && typeof value === 'object' && 'ref' in value ? value.ref : undefined);
  const latitude = file.ofType('IFCSITE').map((id) => numbers(file.attr(id, 'RefLatitude'))).find((parts) => parts.length >= 3);
  const north = file
    .ofType('IFCGEOMETRICREPRESENTATIONCONTEXT')
    .map((id) => numbers(file.attr(ref(file.attr(id, 'TrueNorth')) ?? 0, 'DirectionRatios')))
    .find((parts) => parts.length >= 2);
  return {
    // degrees, minutes, seconds and millionths, all with the same sign
    lat: latitude ? latitude[0] + latitude[1] / 60 + (latitude[2] + (latitude[3] ?? 0) / 1e6) / 3600 : null,
    north: north ? [north[0], north[1]] : [0, 1],
  };
}
