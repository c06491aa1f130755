/// The class that written files give the selected elements, in the properties panel.

import type { Dispose } from '../../base/dispose';
import { has, t } from '../../shell/texts/i18n';
import { classLabel } from '../core/class-names';
import type { HalvynContext, Picked, PropertyRow, SectionContent } from '../core/state';
import { op } from '../write/operation';
import { classesFor, readReportAs, setReportAs } from '../model/report-as';

/// "HALF_TURN" reads as "Half turn".
const typeWords = (type: string) => (has(`report.type.${type}`) ? t(`report.type.${type}`) : type.charAt(0) + type.slice(1).toLowerCase().replaceAll('_', ' '));

/**
 * Choices are read from the model each time the section is built, and a class with no alternative
 * in the file's schema gets no section.
 */
function reportSection(app: HalvynContext, { entry, ids, cls }: Picked): SectionContent | null {
  const { api, mid } = entry.ifc;
  // IfcWallStandardCase counts as IfcWall here, so the element's own class is not offered a second
  // time beside the empty choice, which already stands for it.
  const plain = (name: string) => name.replace(/(Standard|Elemented)Case$/, '');
  const offered = classesFor(cls, api.file(mid).fileSchema).filter((each) => each.cls !== plain(cls));
  if (!offered.length) return null;

  const all = readReportAs(api, mid);
  // In the order of the ids, with undefined for an element that has no report. If none has one,
  // nothing is mixed; one with and one without differ in their class.
  const reports = ids.map((id) => all.get(id));
  const [first] = reports;
  const mixed = (field: 'cls' | 'type' | 'name') => reports.some((each) => each?.[field] !== first?.[field]);
  // An empty class removes the report. Otherwise fields left out of the change become empty, so a
  // new class drops the old type and name, and the rows below must pass on what they want kept.
  const set = (change: { cls: string; type?: string; name?: string }) =>
    entry.link
      ? undefined
      : app.edit((editor) =>
          editor.modelChange(
            op((w) => {
              const now = ids.map((id) => editor.now(id)); // done again, the elements may have other lines
              for (const id of now) setReportAs(w, id, change.cls ? { type: '', name: '', ...change } : null);
              return { id: now[0], ids: now };
            }),
            { label: t('report.label'), verb: t('report.verb') },
          ),
        );
  const rows: PropertyRow[] = [
    {
      label: t('report.as'),
      tip: t('report.as.tip'),
      value: first?.cls ?? '',
      mixed: mixed('cls'),
      choices: [{ value: '', label: t('report.drawn', { name: classLabel(cls) }) }, ...offered.map((each) => ({ value: each.cls, label: classLabel(each.cls) }))],
      edit: (to) => set({ cls: to }),
    },
  ];
  // Types belong to one class, so they are offered only while all the selected elements share it.
  const types = first && !mixed('cls') ? (offered.find((each) => each.cls === first.cls)?.types ?? []) : [];
  if (first && types.length) {
    const choices = types.map((type) => ({ value: type, label: typeWords(type) }));
    rows.push({ label: t('report.type'), value: first.type || 'NOTDEFINED', mixed: mixed('type'), choices, edit: (type) => set({ cls: first.cls, type }) });
    // The name row needs USERDEFINED on every selected element.
    if (first.type === 'USERDEFINED' && !mixed('type')) {
      rows.push({ label: t('report.name'), value: first.name, mixed: mixed('name'), edit: (name) => set({ cls: first.cls, type: first.type, name: name.trim() }) });
    }
  }
  return { id: 'report', title: t('report.title'), rows, folded: !reports.some(Boolean) };
}

export const installReportAs = (app: HalvynContext): Dispose => app.properties.section({ id: 'report', order: 50, content: (picked) => reportSection(app, picked) });
