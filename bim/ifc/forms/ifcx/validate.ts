/// Holds the attributes of nodes against the schemas that a file and its imports bring.

import { resolveNode, type Composed } from './compose';
import { isRecord, type AttributeSchema, type IfcxIssue, type Json, type JsonRecord, type ValueSchema } from './file';

export function validateNode(attributes: JsonRecord, schemas: Readonly<Record<string, AttributeSchema>>, path: string): IfcxIssue[] {
  const issues: IfcxIssue[] = [];
  for (const [attribute, value] of Object.entries(attributes)) {
    // Looks at own keys only, so an attribute called `constructor` isn't taken for a known one.
    const schema = Object.hasOwn(schemas, attribute) ? schemas[attribute] : undefined;
    const tell = (level: IfcxIssue['level'], code: IfcxIssue['code'], vars = {}, where = '') =>
      issues.push({ level, code, vars: { path, attribute, ...vars }, path, attribute, ...(where ? { where } : {}) });
    // An unknown attribute is only a warning, as files may bring names of their own; a null is an
    // error and goes no deeper.
    if (!schema) tell('warning', 'ifcx.val.unknown');
    else if (value === null) tell('error', 'ifcx.val.null');
    else check(value, schema.value, '', tell);
  }
  return issues;
}

type Tell = (level: IfcxIssue['level'], code: IfcxIssue['code'], vars: Record<string, string>, where: string) => void;

/**
 * Goes down through the members and reports each problem with its dotted path in `where`, which is
 * empty for the attribute's own value. Members that the schema doesn't name are passed over.
 */
function check(value: Json, schema: ValueSchema, where: string, tell: Tell): void {
  const fits: Record<string, () => boolean> = {
    Object: () => isRecord(value),
    Array: () => Array.isArray(value),
    Real: () => typeof value === 'number',
    Integer: () => Number.isInteger(value),
    String: () => typeof value === 'string',
    Boolean: () => typeof value === 'boolean',
  };
  // the format knows further types; what isn't described here passes
  if (Object.hasOwn(fits, schema.dataType) && !fits[schema.dataType]()) {
    tell('error', 'ifcx.val.type', { type: schema.dataType }, where);
    // Stops here, so a wrong type isn't followed by a report for each member it lacks.
    return;
  }
  const members = schema.objectRestrictions?.values;
  if (!isRecord(members) || !isRecord(value)) return;
  for (const [name, inner] of Object.entries(members as Record<string, ValueSchema>)) {
    const inside = where ? `${where}.${name}` : name;
    // Null counts as missing inside an object: a mesh with null `points` is an error at `points`,
    // while null `faceVertexCounts` passes as optional.
    if (value[name] !== undefined && value[name] !== null) check(value[name], inner, inside, tell);
    else if (!inner.optional) tell('error', 'ifcx.val.missing', { name }, inside);
  }
}

/**
 * Checks the resolved attributes of each path, so a value is judged where it ends up in the tree.
 */
export function validateComposed(tree: Composed): IfcxIssue[] {
  return [...tree.nodes.keys()].flatMap((path) => validateNode(resolveNode(tree, path)?.attributes ?? {}, tree.schemas, path));
}
