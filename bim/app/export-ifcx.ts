/// The open model as an IFCX file, for programs that read the coming version of the standard.

import { busy } from '../../shell/busy/busy';
import { t } from '../../shell/texts/i18n';
import { buildIfcx, ifcxText } from '../ifc/forms/ifcx/build';
import { ifcxModelOf } from '../ifc/forms/ifcx/from-ifc';
import type { HalvynContext } from '../core/state';

export async function exportIfcx({ cur, host, status }: HalvynContext): Promise<void> {
  const { ifc, name } = cur()!;
  const file = `${name.replace(/\.\w+$/, '')}.ifcx`;
  const text = await busy({ title: t('export.making', { file }) }, async () => ifcxText(buildIfcx(await ifcxModelOf(ifc.api, ifc.mid), { author: ifc.projectInfo().author })));
  const saved = await host.download(text, file, 'application/json');
  if (saved) status(t('save.done', { file: saved }), false, true);
}
