/// Writes issues as a BCF file, in version 2.1 or 3.0.

import { zipSync, type Zippable } from 'fflate';
import { isGuid, newGuid, type BcfTopic, type BcfVersion, type BcfViewpoint, type DocumentReference, type ModelFile, type Vec3 } from './bcf';
import { childOf, document, element, escaped, leaf, parseXml, writeNode } from '../../base/xml';

/**
 * Put in where a topic or a comment names no author.
 */
const AUTHOR = 'Halvyn';
const encoder = new TextEncoder();

/// A zip archive of named files.
export function zip(files: Readonly<Record<string, Uint8Array | string>>): Uint8Array<ArrayBuffer> {
  // PNG and JPEG are compressed already, so level 0 just stores them. Other bytes get level 6, and
  // text is encoded as UTF-8 and left to the default of fflate.
  const entries = Object.entries(files).map(([name, data]): [string, Zippable[string]] => [name, typeof data === 'string' ? encoder.encode(data) : [data, { level: /\.(png|jpe?g)$/i.test(name) ? 0 : 6 }]]);
  return zipSync(Object.fromEntries(entries)) as Uint8Array<ArrayBuffer>;
}

/// Most programs read version 2.1.
export async function writeBcf(topics: readonly BcfTopic[], file: ModelFile, version: BcfVersion = '2.1'): Promise<Uint8Array<ArrayBuffer>> {
  const files: Record<string, Uint8Array | string> = { 'bcf.version': document(element('Version', { VersionId: version }, version === '2.1' ? leaf('DetailedVersion', version) : '')) };
  if (version === '3.0') files['extensions.xml'] = extensions(topics);
  const used = new Set<string>();
  for (const topic of topics) {
    // The GUID names the folder, so a second topic with the same one would overwrite the first and
    // gets a new one instead. Lower case is compared because `isGuid` accepts both cases.
    const guid = isGuid(topic.guid) && !used.has(topic.guid.toLowerCase()) ? topic.guid : newGuid();
    used.add(guid.toLowerCase());
    // The first view gets the plain names `viewpoint.bcfv` and `snapshot`, which `viewsOf` also
    // tries when a topic lists no views. The later ones are named by their GUID, so they can't
    // collide with it.
    const views = topic.viewpoints.map((view, at) => {
      const own = isGuid(view.guid) ? view.guid : newGuid();
      // The first byte decides the ending: a JPEG starts with 0xff, a PNG with 0x89.
      const picture = view.snapshot && `${at ? own : 'snapshot'}.${view.snapshot[0] === 0xff ? 'jpg' : 'png'}`;
      return { view, guid: own, name: `${at ? own : 'viewpoint'}.bcfv`, picture };
    });
    // The settled GUID replaces the topic's own, so that the attribute in the markup and the
    // folder agree.
    files[`${guid}/markup.bcf`] = markup({ ...topic, guid }, views, file, version);
    for (const { view, guid: own, name, picture } of views) {
      files[`${guid}/${name}`] = viewpoint(view, own, version);
      if (picture) files[`${guid}/${picture}`] = view.snapshot!;
    }
  }
  return zip(files);
}

/**
 * A view with the GUID and file names that `writeBcf` settled, so that the list in the markup and
 * the entries of the archive match.
 */
interface View {
  view: BcfViewpoint;
  guid: string;
  name: string;
  picture: string | null;
}

function markup(topic: BcfTopic, views: readonly View[], file: ModelFile, version: BcfVersion): string {
  const v3 = version === '3.0';
  // Version 3.0 puts a wrapper around a list and leaves it out when the list is empty; in 2.1 the
  // items follow each other bare.
  const many = (name: string, items: readonly string[]) => (v3 ? (items.length ? element(name, {}, items) : '') : items.join(''));
  // The attribute has a capital letter in version 3.0 only. A file counts as external unless
  // `external` is exactly false, so leaving it out gives "true".
  const header = element(
    'File',
    { IfcProject: file.ifcProject || null, IfcSpatialStructureElement: file.ifcSpatial || null, [v3 ? 'IsExternal' : 'isExternal']: String(file.external !== false) },
    [leaf('Filename', file.name), leaf('Date', file.date), leaf('Reference', file.reference)],
  );
  // A comment with a malformed GUID gets a new one, but a malformed link to a view is dropped:
  // that view is given a random GUID, which the comment can't know.
  const comments = topic.comments.map(({ guid, author, date, text, viewpoint: shown, modified, modifiedAuthor }) =>
    element('Comment', { Guid: guid && isGuid(guid) ? guid : newGuid() }, [
      leaf('Date', dateOf(date)),
      leaf('Author', author || AUTHOR),
      element('Comment', {}, escaped(text)),
      shown && isGuid(shown) ? element('Viewpoint', { Guid: shown }) : '',
      leaf('ModifiedDate', modified),
      leaf('ModifiedAuthor', modifiedAuthor),
    ]),
  );
  const shown = views.map(({ guid, name, picture }, at) => element(v3 ? 'ViewPoint' : 'Viewpoints', { Guid: guid }, [leaf('Viewpoint', name), leaf('Snapshot', picture), leaf('Index', at)]));
  const kept = topic.kept?.nodes ?? [];
  const nodes = (name: string) => kept.filter((node) => node.name === name).map(writeNode);
  // The parts stand in the order of the 2.1 schema, where a topic is a sequence, so a strict
  // reader may refuse a file with two of them swapped. That is also why kept links, `Index` and
  // related topics are picked out by name and not left to the end.
  const body = [
    many('ReferenceLinks', nodes('ReferenceLink')),
    element('Title', {}, escaped(topic.title)),
    leaf('Priority', topic.priority),
    ...nodes('Index'),
    v3 ? many('Labels', topic.labels.map((label) => leaf('Label', label))) : topic.labels.map((label) => leaf('Labels', label)).join(''),
    leaf('CreationDate', dateOf(topic.created)),
    leaf('CreationAuthor', topic.author || AUTHOR),
    leaf('ModifiedDate', topic.modified),
    leaf('ModifiedAuthor', topic.modifiedAuthor),
    leaf('DueDate', topic.dueDate),
    leaf('AssignedTo', topic.assignedTo),
    leaf('Stage', topic.kept?.stage),
    leaf('Description', topic.description),
    topic.kept?.snippet ? writeNode(topic.kept.snippet) : '',
    many('DocumentReferences', (topic.documents ?? []).map((each) => reference(each, v3))),
    many('RelatedTopics', nodes('RelatedTopic')),
    // whatever other programs added stands behind what is known
    ...kept.filter(({ name }) => !['ReferenceLink', 'Index', 'RelatedTopic'].includes(name)).map(writeNode),
    ...(v3 ? [many('Comments', comments), many('Viewpoints', shown)] : []),
  ];
  // The same defaults are used in `extensions`; change them in both places, or topics will have a
  // type or status that the lists lack.
  const attributes = { Guid: topic.guid, TopicType: topic.type || 'Issue', TopicStatus: topic.status || 'Open' };
  // Comments and views follow the topic in version 2.1; in 3.0 they are already inside `body`.
  return document(element('Markup', {}, [element('Header', {}, v3 ? element('Files', {}, header) : header), element('Topic', attributes, body), ...(v3 ? [] : [...comments, ...shown])]));
}

/// A date and time as the schema has it; now, when there is none.
function dateOf(text: string): string {
  // An unreadable date also becomes now, because `toISOString` would throw on it. A bare day is
  // taken as UTC: 2026-02-01 gives 2026-02-01T00:00:00.000Z.
  const time = text ? new Date(text) : new Date();
  return (Number.isNaN(time.getTime()) ? new Date() : time).toISOString();
}

function reference({ guid, documentGuid, url, description, external }: DocumentReference, v3: boolean): string {
  if (v3) return element('DocumentReference', { Guid: guid || newGuid() }, [documentGuid ? leaf('DocumentGuid', documentGuid) : leaf('Url', url), leaf('Description', description)]);
  // Version 2.1 has no element for the GUID of a carried document, so it goes out as a path under
  // `../documents/`, which `documentOf` turns back into the GUID. An empty `url` counts as none.
  const inside = external === false || !!documentGuid;
  return element('DocumentReference', { Guid: guid || null, isExternal: String(!inside) }, [leaf('ReferencedDocument', url || (documentGuid ? `../documents/${documentGuid}` : '')), leaf('Description', description)]);
}

const vector = (name: string, [x, y, z]: Vec3) => element(name, {}, [leaf('X', x), leaf('Y', y), leaf('Z', z)]);

function viewpoint({ camera, selection, visibility, clipping }: BcfViewpoint, guid: string, version: BcfVersion): string {
  const components = (name: string, guids: readonly string[]) => (guids.length ? element(name, {}, guids.map((id) => element('Component', { IfcGuid: id }))) : '');
  // `Visibility` is written even without exceptions: the reader takes a missing one as visible, so
  // a view that hides by default would come back showing everything. Version 3.0 also gets an
  // aspect ratio, fixed at 1 as the camera holds none.
  return document(
    element('VisualizationInfo', { Guid: guid }, [
      element('Components', {}, [components('Selection', selection), element('Visibility', { DefaultVisibility: String(visibility.defaultVisible) }, components('Exceptions', visibility.exceptions))]),
      camera
        ? element('PerspectiveCamera', {}, [
            vector('CameraViewPoint', camera.viewPoint),
            vector('CameraDirection', camera.direction),
            vector('CameraUpVector', camera.up),
            leaf('FieldOfView', camera.fov),
            version === '3.0' ? leaf('AspectRatio', 1) : '',
          ])
        : '',
      clipping.length ? element('ClippingPlanes', {}, clipping.map(({ location, direction }) => element('ClippingPlane', {}, [vector('Location', location), vector('Direction', direction)]))) : '',
    ]),
  );
}

/// What stands in the lists of a project: what the file had before, then what its topics use.
function extensions(topics: readonly BcfTopic[]): string {
  // Topics of one file carry the same text, so the first one found stands for all.
  const before = topics.map(({ kept }) => kept?.extensions).find(Boolean);
  let old: ReturnType<typeof parseXml> | undefined;
  try {
    old = before ? parseXml(before) : undefined;
  } catch {
    // a damaged list counts as none
  }
  const list = (many: string, one: string, values: readonly (string | undefined)[]) => {
    const known = childOf(old, many)?.children.map(({ text }) => text.trim()) ?? [];
    // A set keeps the order of first entry, so old values stay in front and repeated ones appear
    // once: Issue and Clash, then Issue and Request, give Issue, Clash, Request.
    return element(many, {}, [...new Set([...known, ...values])].map((value) => leaf(one, value)));
  };
  // Empty types, statuses and authors are listed under the defaults that `markup` writes for them,
  // so the lists cover what the topics really say.
  return document(
    element('Extensions', {}, [
      list('TopicTypes', 'TopicType', topics.map(({ type }) => type || 'Issue')),
      list('TopicStatuses', 'TopicStatus', topics.map(({ status }) => status || 'Open')),
      list('Priorities', 'Priority', topics.map(({ priority }) => priority)),
      list('TopicLabels', 'TopicLabel', topics.flatMap(({ labels }) => labels)),
      list('Users', 'User', topics.flatMap(({ author, modifiedAuthor, assignedTo, comments }) => [author || AUTHOR, modifiedAuthor, assignedTo, ...comments.flatMap((each) => [each.author || AUTHOR, each.modifiedAuthor])])),
      list('SnippetTypes', 'SnippetType', topics.map(({ kept }) => kept?.snippet?.attrs.SnippetType)),
      list('Stages', 'Stage', topics.map(({ kept }) => kept?.stage)),
    ]),
  );
}
