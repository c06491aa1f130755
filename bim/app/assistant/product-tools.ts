/// Tools for manufacturers' products: what is placed, which products the project keeps, putting one in the place of another,
/// and what is bought at which price.

import type { JsonSchema } from '../../../base/json-schema';
import { type Fields, type ToolDefinition, ToolError } from '../../../base/tool-dispatcher';
import { t } from '../../../shell/texts/i18n';
import type { HalvynContext } from '../../core/state';
import { PURCHASE_FIELDS, purchaseLines, readPurchase, setPurchase, type Purchase } from '../../delivery/purchase';
import { compareProduct, type ProductDiff } from '../../services/equipment/compare-product';
import { builtOf, changeEquipment, readEquipment } from '../../services/equipment/equipment';
import { buildEquipment, equipmentValues } from '../../services/equipment/kinds';
import { sizeFits, type Family } from '../../services/families/family';
import { modelFamilies } from '../../services/families/families-in-model';
import { connectionsOf, portsOfParts } from '../../services/runs/ports';
import { replaceValve } from '../../services/runs/run-ops';
import { sectionOf } from '../../services/runs/run';
import { readRuns } from '../../services/runs/store';
import { OEM_KIND } from '../../services/runs/valves';
import type { Operation, OpResult } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import type { Doer } from './steps';
import { guid, input, round, toolHands } from './tool-parts';

const MOST = 1000; // of each kind at once
const LIST = 'Call products_list.';
/**
 * Typed by the keys of PURCHASE_FIELDS, so a field added there does not compile until it has a
 * description here.
 */
const MEANINGS: Record<keyof typeof PURCHASE_FIELDS, string> = {
  price: 'For one, such as 129.50', currency: 'Three letters', leadDays: 'Days from order to delivery', supplier: 'Who sells it', article: 'Their number for it', link: 'Address of its page', quoted: 'Day of the offer, as 2026-03-31', note: 'Anything else',
};
/**
 * The schema follows PURCHASE_FIELDS: each entry becomes a text field with its number as the
 * greatest length. Even price and leadDays are therefore passed as strings, such as '129.50'.
 */
const purchase: JsonSchema = {
  ...input(Object.fromEntries(Object.entries(PURCHASE_FIELDS).map(([key, longest]): [string, JsonSchema] => [key, { type: 'string', maxLength: longest, description: MEANINGS[key as keyof typeof PURCHASE_FIELDS] }]))),
  description: 'What is left out stays; an empty text clears it',
};

/**
 * Turns what compareProduct found into entries with a level: stop for a missing connection that is
 * in use, check for a missing one that is free or a used one that changes, note for the rest.
 */
const differences = (found: readonly ProductDiff[]): Fields[] =>
  found.map((diff) => {
    if (diff.what === 'missing') return { what: 'port', level: diff.used ? 'stop' : 'check', port: diff.port.name, text: `It has no connection like ${diff.port.name}${diff.used ? ', to which something is joined' : ''}.` };
    // The nominal size is told where there is one, otherwise the measured size, rounded. A port of
    // 42.2 with the nominal 1-1/4 shows as 1-1/4.
    if (diff.what === 'port') return { what: 'port', level: diff.used ? 'check' : 'note', port: diff.port.name, text: `${diff.port.name}: ${diff.port.nominal || round(diff.port.size)} becomes ${diff.to.nominal || round(diff.to.size)}.` };
    // Only w, d and h get a word of their own; other names pass through as they are.
    const size = { w: 'width', d: 'depth', h: 'height' }[diff.name] ?? diff.name;
    return { what: size, level: 'note', text: `The ${size} of ${round(Number(diff.from))} mm becomes ${round(Number(diff.to))} mm.` };
  });

export function productTools(core: () => { app: HalvynContext } | null, doer?: Doer): ToolDefinition[] {
  const { open, step, edits } = toolHands(core, doer);
  // Takes the writer first and the id second, so that purchaseLines gets a function of the id
  // alone. Elements with no name or an empty one go under a general title.
  const nameOf = (w: ModelWriter) => (id: number) => w.read.str(w.read.a(id, 'Name')) || t('purchase.title');
  return [
    {
      name: 'products_list',
      title: 'List products',
      description: 'The equipment and valves that are placed, the manufacturers’ products that the project keeps, and what has purchase data.',
      group: 'read',
      untrusted: true,
      inputSchema: input({}),
      run() {
        const { w } = open();
        const equipment = readEquipment(w);
        // The index counts within the valves of one run, and product_replace takes it together
        // with the GlobalId of that run. A run without a section gives its valves an empty size.
        const valves = readRuns(w).flatMap((run) => run.valves.map((valve, index) => ({ run: run.guid, index, kind: valve.kind, family: valve.fam ?? null, size: sectionOf(run)?.label ?? '', system: run.system })));
        return {
          untrusted: true,
          products: purchaseLines(w, nameOf(w)).lines.slice(0, MOST).map(({ name, ids, purchase: own }) => ({ name, quantity: ids.length, guids: ids.slice(0, 50).flatMap((id) => w.guidOf(id) ?? []), purchase: own })),
          equipment: equipment.slice(0, MOST).map(({ guid: own, kind, tag, name, values }) => ({ guid: own, kind, tag, name, family: kind === OEM_KIND ? String(values.family) : null })),
          valves: valves.slice(0, MOST),
          families: [...modelFamilies(w).values()].map(({ id, name, maker, model, role, base, ports }) => ({ id, name, maker, model, role, stands_for: base, connections: ports.map((port) => ({ name: port.name, kind: port.kind, system: port.system, size_mm: round(port.size), nominal: port.nominal, direction: port.direction })) })),
          ...([equipment, valves].some((all) => all.length > MOST) && { truncated: true }),
        };
      },
    },
    edits({
      name: 'product_replace',
      title: 'Replace by a product',
      description: 'Puts a manufacturer’s product of the project in the place of equipment, or of a valve on a run, and says what differs.',
      after: ['products_list'],
      inputSchema: input({ family: { type: 'string', minLength: 1, maxLength: 80, description: 'Id of a product of products_list' }, guid: { ...guid, description: 'GlobalId of equipment' }, run: { ...guid, description: 'Or GlobalId of a run, with index' }, index: { type: 'integer', minimum: 0, description: 'Of the valve on it, from 0' } }, ['family']),
      async run({ family: id, guid: of, run: on, index = 0 }) {
        const { app, w } = open();
        const family = modelFamilies(w).get(id as string);
        if (!family) throw new ToolError('not_found', `The project has no product "${id}".`, { next: ['Call products_list for the families. The person adds others in the Families panel.'] });
        // The run decides the branch: when it is given, guid is ignored, and without it the
        // equipment is looked up by guid. Either helper throws before step is reached when the
        // target is not found or the family has the wrong role.
        const { comparison, label, operation } = on === undefined ? forEquipment(w, family, of) : forValve(w, family, on, index as number);
        try {
          const { undo } = await step(app, label, operation);
          return { replaced: true, family: family.id, comparison, undo };
        } catch (error) {
          // Only the code failed gets the assurance that nothing was replaced; other errors go on
          // unchanged.
          if (error instanceof ToolError && error.code === 'failed') throw new ToolError('failed', `Nothing was replaced: ${error.message}`);
          throw error;
        }
      },
    }),
    edits({
      name: 'purchase_set',
      title: 'Say what things cost to buy',
      description: 'Keeps price, supplier and delivery time on elements, for the purchase list.',
      after: ['products_list'],
      inputSchema: input({ purchase, guids: { type: 'array', items: guid, minItems: 1, maxItems: 5000, description: 'GlobalIds of the elements' } }, ['purchase', 'guids']),
      async run({ purchase: given, guids }) {
        const { app } = open();
        // All GlobalIds go into one operation, so they are one step with one undo.
        const { undo } = await step(app, 'purchase data', setPurchase(guids as string[], given as Purchase));
        // Opens again so that the answer is read after the change. It shows what the first 50
        // elements now hold, while up to 5000 may have been set.
        const { w } = open();
        return { set: (guids as string[]).slice(0, 50).map((each) => ({ guid: each, purchase: readPurchase(w, w.productByGuid(each) ?? 0) })), undo };
      },
    }),
    {
      name: 'purchase_list',
      title: 'Read the purchase list',
      description: 'What is to be bought, with prices, totals by currency and the longest delivery time.',
      group: 'read',
      untrusted: true,
      after: ['purchase_set'],
      inputSchema: input({}),
      run() {
        const { w } = open();
        // The answer cuts lines to MOST, but totals, lead and missing are passed on as
        // purchaseLines gave them, before that cut.
        const { lines, totals, lead, missing } = purchaseLines(w, nameOf(w));
        return {
          untrusted: true, lines: lines.slice(0, MOST).map(({ name, purchase: own, ids, total }) => ({ name, ...own, quantity: ids.length, total, currency: own.currency ?? '', guids: ids.slice(0, 50).flatMap((id) => w.guidOf(id) ?? []) })),
          totals: Object.fromEntries(totals), longest_lead_days: lead, lines_without_price: missing,
        };
      },
    },
  ];
}

/**
 * What both kinds of replacement hand to product_replace, so that one step and one answer serve
 * equipment and valves. The operation has not run yet when this is returned.
 */
interface Replacement {
  comparison: Fields;
  label: string;
  operation: Operation<OpResult>;
}

/**
 * The operation sets kind, values and name together: the kind becomes OEM_KIND and the values hold
 * only the id of the family.
 */
function forEquipment(w: ModelWriter, family: Family, of: unknown): Replacement {
  const eq = readEquipment(w).find((each) => each.guid === of);
  if (!eq) throw new ToolError('not_found', `No MEP equipment with the GlobalId ${of}.`, { next: ['Call products_list for the equipment.'] });
  if (family.role !== 'equipment') throw new ToolError('invalid_argument', `The family ${family.id} goes on a run (in-line); equipment takes a family with the role equipment.`, { next: [LIST] });
  // Names of the ports that have at least one connection, which compareProduct gets along with the
  // two builds. For a pump joined only at its suction port the set holds just suction.
  const used = new Set(portsOfParts(w, [eq.id]).filter((id) => connectionsOf(w, id).length).map((id) => w.read.str(w.read.a(id, 'Name')) ?? ''));
  // Sets the equipment as it is built now against what the family would build, before anything
  // changes. An empty result makes `same` true, and a single entry of level stop makes `stop`
  // true.
  const found = differences(compareProduct(builtOf(eq), buildEquipment(OEM_KIND, equipmentValues(OEM_KIND, { family: family.id })), used));
  return {
    comparison: { same: !found.length, stop: found.some(({ level }) => level === 'stop'), differences: found },
    label: `replace ${eq.tag || eq.kind} with ${family.name}`,
    operation: changeEquipment(eq.guid, { kind: OEM_KIND, values: { family: family.id }, name: family.name }),
  };
}

/**
 * In-line families are judged by sizeFits against the section of the run; width, depth and height
 * are not compared as they are for equipment.
 */
function forValve(w: ModelWriter, family: Family, on: unknown, index: number): Replacement {
  const run = readRuns(w).find((each) => each.guid === on);
  const section = run && sectionOf(run);
  // One refusal covers three cases: no such run, an index past its last valve, and a run that has
  // no section.
  if (!run?.valves[index] || !section) throw new ToolError('not_found', `No valve ${index} on the run ${on}.`, { next: ['Call products_list: valves are listed with their run and index.'] });
  if (family.role !== 'inline') throw new ToolError('invalid_argument', `The family ${family.id} is equipment; a valve on a run takes an in-line family.`, { next: [LIST] });
  // A misfit does not refuse the replacement here. A family of nominal 3 that does not fit a 1-1/4
  // run gives one difference of level check, and the operation is built the same way as for one
  // that fits.
  const fit = sizeFits(family, section);
  return {
    comparison: fit.ok
      ? { same: true, stop: false, differences: [], matching: ['ports'] }
      : { same: false, stop: false, differences: [{ what: 'port', level: 'check', port: fit.port, text: t('mep.oem.warn.size', { name: family.name, have: fit.nominal ? `${fit.nominal}"` : `${fit.have} mm`, want: section.label }) }] },
    label: `replace a valve with ${family.name}`,
    operation: replaceValve(run.guid, index, OEM_KIND, family.id),
  };
}
