/// Files that the site takes when a person opens them or drops them on the page. Their readers put themselves here.

import type { HostFile } from '../../shell/files/host-file';

export const SITE_LINK = '.wjsitelink.json';
export const SITE_CONTEXT = '.wjsite.json';

export const siteFiles: { ending: string; take(file: HostFile): Promise<unknown> }[] = [];

/// False for a file of another kind.
export async function takenBySite(file: HostFile): Promise<boolean> {
  const kind = siteFiles.find(({ ending }) => file.name.toLowerCase().endsWith(ending));
  await kind?.take(file);
  return !!kind;
}
