/// The picture that the person has given their account on this machine.

import { readFile, stat } from 'node:fs/promises';
import { homedir, userInfo } from 'node:os';
import { join } from 'node:path';

const LARGEST = 4 << 20; // bytes

/// The image file in Base64 and the time it was changed, or null when there is none.
export async function picture(): Promise<{ data: string; at: number } | null> {
  const home = homedir();
  for (const file of [join(home, '.face'), join(home, '.face.icon'), `/var/lib/AccountsService/icons/${userInfo().username}`]) {
    const found = await stat(file).catch(() => null);
    if (!found?.isFile() || found.size > LARGEST) continue;
    const data = await readFile(file, 'base64').catch(() => null);
    if (data) return { data, at: Math.round(found.mtimeMs) };
  }
  return null;
}
