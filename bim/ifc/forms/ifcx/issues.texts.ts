/*
 * Holds the sentences for the issues that reading an IFCX model can raise, each under
 * "ifcx.issue." followed by the code of the issue.
 */
import { texts } from '../../../../base/texts';

/**
 * The names in braces have to match the vars that are pushed with an issue. For ifcx.map.dropped
 * these are path and attrs, for ifcx.map.no-class the name. A changed code or var needs the same
 * change here.
 */
export default texts({
  'ifcx.issue.ifcx.imp.integrity': '{uri} states a checksum, which is not checked.',
  'ifcx.issue.ifcx.imp.deep': '{uri} is imported too deep down and is not read.',
  'ifcx.issue.ifcx.imp.missing': '{uri} can’t be fetched.',
  'ifcx.issue.ifcx.imp.bad': '{uri} can’t be read: {why}',
  'ifcx.issue.ifcx.cmp.inherit-cycle': '{path} inherits from itself.',
  'ifcx.issue.ifcx.cmp.inherit-missing': '{path} inherits from {target}, which is not there.',
  'ifcx.issue.ifcx.cmp.child-cycle': '{path} contains itself.',
  'ifcx.issue.ifcx.cmp.child-missing': '{path} has {target} as a child, which is not there.',
  'ifcx.issue.ifcx.cmp.limit': 'The model has more than {n} parts; the rest is left out.',
  'ifcx.issue.ifcx.map.two-projects': '{path} is a second project and is left out.',
  'ifcx.issue.ifcx.map.no-class': '{name} has a shape but no class.',
  'ifcx.issue.ifcx.map.dropped': '{path} only groups shapes; these values of it are lost: {attrs}',
  'ifcx.issue.ifcx.val.unknown': '{path}: nothing describes the value {attribute}.',
  'ifcx.issue.ifcx.val.null': '{path}: {attribute} is empty.',
  'ifcx.issue.ifcx.val.type': '{path}: {attribute}{where} is not of the type {type}.',
  'ifcx.issue.ifcx.val.missing': '{path}: {attribute}{where} is missing.',
});
