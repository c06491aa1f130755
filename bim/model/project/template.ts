/// Project templates: ordinary IFC files that a property set on their project marks as such. A new model is a
/// copy of one, with identities of its own and the mark taken off.

import { Refusal } from '../../../base/refusal';
import type { Plain } from '../../write/lines';
import { op } from '../../write/operation';
import { ModelWriter } from '../../write/writer';
import { IfcEditor } from '../editor';
import type { EngineModule, IfcModel } from '../ifc-model';

export const TEMPLATE_PSET = 'Orvane_Template';
export const FORMAT = 'orvane-template-1';

const LONGEST_NAME = 200;
const LONGEST_DATE = 40;

export interface TemplateInfo {
  template: boolean;
  name: string;
  made: string; // "2026-11-24"
  from: string; // in a model made from a template: the template's name
  style: object | null; // choices of the working style that the template carries
}

export function readTemplateInfo(w: ModelWriter): TemplateInfo {
  const [project] = w.index.ofType('IFCPROJECT');
  const set = (project === undefined ? null : w.readPset(project, TEMPLATE_PSET)) ?? {};
  return {
    template: set.Format === FORMAT,
    name: clean(set.Name),
    made: clean(set.Made, LONGEST_DATE),
    from: clean(set.From),
    style: styleOf(set.Style),
  };
}

const clean = (text: Plain | undefined, longest = LONGEST_NAME): string =>
  typeof text === 'string' ? text.replace(/\p{Cc}+/gu, ' ').trim().slice(0, longest).trim() : '';

function styleOf(text: Plain | undefined): object | null {
  try {
    const style: unknown = JSON.parse(String(text));
    return typeof style === 'object' ? style : null;
  } catch {
    return null;
  }
}

export interface NewModelOptions {
  engine: EngineModule;
  IfcModel: Pick<typeof IfcModel, 'create'>;
  name: string;
  now?: Date;
}

/// A model's bytes, marked as a template that carries a working style.
export async function asTemplate(bytes: Uint8Array, { engine, IfcModel: models, name, now = new Date(), style }: NewModelOptions & { style?: object }): Promise<Uint8Array> {
  const model = await models.create(engine, undefined, { booleanKernel: false });
  try {
    model.modelID = model.api.OpenModel(bytes);
    const editor = new IfcEditor(engine, model);
    editor.modelChange(
      op((w) => {
        const [project] = w.index.ofType('IFCPROJECT');
        if (project === undefined) throw Object.assign(new Refusal('new.pv.err.noproject'), { message: 'new.pv.err.noproject' });
        w.upsertPset(project, TEMPLATE_PSET, [
          ['Format', 'IFCLABEL', FORMAT],
          ['Name', 'IFCLABEL', clean(name)],
          ['Made', 'IFCLABEL', now.toISOString().slice(0, 10)],
          ['From', 'IFCLABEL', ''],
          ['Style', 'IFCTEXT', style ? JSON.stringify(style) : ''],
        ]);
      }),
    );
    return editor.save();
  } finally {
    model.close();
  }
}

/// A new model's bytes, from those of a template or of any other model. Nothing of the application changes:
/// the copy is made on an engine of its own.
export async function newFromTemplate(template: Uint8Array, { engine, IfcModel: models, name, now = new Date() }: NewModelOptions) {
  const title = clean(name);
  const model = await models.create(engine, undefined, { booleanKernel: false });
  try {
    model.modelID = model.api.OpenModel(template);
    const editor = new IfcEditor(engine, model);
    const { name: from, style } = readTemplateInfo(new ModelWriter(engine, model.api, model.mid));
    if (!title) throw Object.assign(new Refusal('new.err.name'), { message: 'new.err.name' });
    editor.modelChange(
      op((w) => {
        for (const type of ['IFCPROJECT', 'IFCSITE', 'IFCBUILDING']) {
          for (const id of w.index.ofType(type)) w.write({ ...w.touch(id), GlobalId: w.guid(), ...(type !== 'IFCSITE' && { Name: w.L(title) }) });
        }
        const [project] = w.index.ofType('IFCPROJECT');
        if (project === undefined) return;
        w.upsertPset(project, TEMPLATE_PSET, [
          ['Format', 'IFCLABEL', ''],
          ['From', 'IFCLABEL', from],
          ['Made', 'IFCLABEL', now.toISOString().slice(0, 10)],
        ]);
      }),
    );
    return { bytes: editor.save(), style, from };
  } finally {
    model.close();
  }
}
