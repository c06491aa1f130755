/// The surroundings as the model keeps them: what was read or gathered last, also what no element was made of.

import { op } from '../../write/operation';
import { parsed } from '../../write/rows';
import type { ModelWriter } from '../../write/writer';
import { cleanSite, type SiteRecord } from './context';

const PSET = 'Orvane_Surroundings'; // on the project

export function readSite(w: ModelWriter): SiteRecord | null {
  const [project] = w.index.ofType('IFCPROJECT');
  const record = project === undefined ? undefined : w.readPset(project, PSET)?.Record;
  return typeof record === 'string' && record ? cleanSite(parsed(record)) : null;
}

export const writeSite = (site: SiteRecord) =>
  op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    w.upsertPset(project, PSET, [['Record', 'IFCTEXT', JSON.stringify(site)]]);
    return { id: project, ids: [] };
  });
