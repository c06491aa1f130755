/// Templates: the open model is kept as one, and new models are made from them.

import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import * as engine from '../../ifc/engine';
import { IfcModel } from '../../model/ifc-model';
import { newFromTemplate } from '../../model/project/template';
import type { HalvynContext } from '../../core/state';
import { itemKinds } from '../../library/item-kinds';
import { hasRecords } from '../../model/length-unit';
import { setOne } from '../style/work-style';
import { keepTemplate } from './store';

/**
 * What the rest of the app can ask of templates, given back by mountTemplates.
 */
export interface Templates {
  saveDialog(): Promise<void>;
  /// The bytes of a new model made from a template, whose working style holds from then on.
  build(template: Uint8Array, name: string): Promise<Uint8Array>;
}

/**
 * Adds the command with its ribbon button, and teaches the library to take project templates as
 * items. Both ways of keeping one end in keepTemplate.
 */
export function mountTemplates(app: HalvynContext): Templates {
  const templates: Templates = {
    saveDialog: async () => (await import('./save-template-ui')).saveDialog(app),
    async build(template, name) {
      const { bytes, style } = await newFromTemplate(template, { engine, IfcModel, name });
      // A style that came with the template goes through setOne pair by pair, so unknown names and
      // unfit values are dropped. A template without a style leaves the person's own as it is.
      for (const [choice, value] of Object.entries(style ?? {})) setOne(choice, value);
      return bytes;
    },
  };
  itemKinds.push({
    fits: ({ kit }) => kit?.type === 'project-template',
    label: 'template.keep',
    async take(_, __, { name, kit }) {
      // An item without file data becomes empty bytes and goes through the same check as the
      // others, before the store is touched.
      const bytes = new TextEncoder().encode(kit!.file?.data ?? '');
      if (!hasRecords(bytes)) refuse('template.err.item', { name });
      // No picture is given, so an earlier template of the same name is replaced by a record
      // without one.
      await keepTemplate(name, bytes);
      app.status(t('template.done', { name }), false, true);
    },
  });
  app.commands.add({
    id: 'project.template',
    label: 'template.save',
    tip: 'template.save.tip',
    icon: 'template',
    why: () => (app.cur() ? '' : t('app.why.nomodel')),
    run: templates.saveDialog,
  });
  app.ribbon.add({ id: 'project.template', group: 'file', after: 'file.save-version' });
  return templates;
}
