/// Reads the issues of a BCF file, of version 2.0, 2.1 or 3.0. What can't be read is passed over with a note.

import { unzipSync } from 'fflate';
import { guidFrom, isGuid, type BcfCamera, type BcfComment, type BcfTopic, type BcfViewpoint, type DocumentReference, type Kept, type Vec3 } from './bcf';
import { childOf, childrenOf, parseXml, textOf, type XmlNode } from '../../base/xml';

const MOST_BYTES = 1e9; // unpacked: a small file can be made to unpack into more than a machine has

/**
 * `notes` has a line for each markup or view that was passed over, led by its path in the archive.
 */
export interface ReadIssues {
  topics: BcfTopic[];
  notes: string[];
}

/// Elements of a topic that have a field of their own.
const FIELDS = new Set([
  'Title', 'Priority', 'Labels', 'CreationDate', 'CreationAuthor', 'ModifiedDate', 'ModifiedAuthor', 'DueDate', 'AssignedTo', 'Stage',
  'Description', 'BimSnippet', 'DocumentReference', 'DocumentReferences', 'Comments', 'Viewpoints', 'ReferenceLinks', 'RelatedTopics',
]);

/**
 * Fails as a whole when the archive can't be opened, is too large or holds no markup. Damage
 * within one issue or view costs just that part and leaves a note. Nothing is awaited, but `async`
 * turns the throws into rejections.
 */
export async function readBcf(bytes: Uint8Array): Promise<ReadIssues> {
  let unpacked = 0;
  const files = new Map(
    Object.entries(
      unzipSync(bytes, {
        // fflate asks the filter about an entry before unpacking it, so the sum of the stated
        // sizes can stop the work before memory goes into the next entry. The sum runs over the
        // whole archive, not per file.
        filter({ originalSize }) {
          unpacked += originalSize;
          if (unpacked > MOST_BYTES) throw new Error('It unpacks into more than this program takes.');
          return true;
        },
      }),
    ).map(([name, data]) => [name.replaceAll('\\', '/'), data]),
  );
  const text = (name: string) => {
    const data = files.get(name);
    return data && new TextDecoder().decode(data);
  };
  const markups = [...files.keys()].filter((name) => /(?:^|\/)markup\.bcf$/i.test(name));
  if (!markups.length) throw new Error('There are no issues in it.');
  const extensions = text('extensions.xml');
  const notes: string[] = [];
  const topics: BcfTopic[] = [];
  for (const name of markups) {
    // Keeps its closing slash, so file names can be put right behind it: `a/markup.bcf` gives
    // `a/`, and a markup at the root gives an empty folder.
    const folder = name.slice(0, name.length - 'markup.bcf'.length);
    try {
      topics.push(topicOf(parseXml(text(name)!), folder));
    } catch (error) {
      notes.push(`${name}: ${error instanceof Error ? error.message : String(error)}`);
    }
  }
  return { topics, notes };

  function topicOf(root: XmlNode, folder: string): BcfTopic {
    const topic = childOf(root, 'Topic');
    if (!topic) throw new Error('It has no topic.');
    const given = topic.attrs.Guid ?? '';
    // in version 3.0 comments and views stand inside the topic
    const comments = [...childrenOf(root, 'Comment'), ...childrenOf(childOf(topic, 'Comments'), 'Comment')];
    const views = [...childrenOf(root, 'Viewpoints'), ...childrenOf(childOf(topic, 'Viewpoints'), 'ViewPoint')];
    // Version 2.1 repeats `Labels` with the text in it, version 3.0 has one `Labels` around
    // several `Label`. Children tell the two apart.
    const labels = childrenOf(topic, 'Labels').flatMap((node) => (node.children.length ? childrenOf(node, 'Label') : [node]));
    const documents = [...childrenOf(topic, 'DocumentReference'), ...childrenOf(childOf(topic, 'DocumentReferences'), 'DocumentReference')];
    // Version 3.0 wraps these, and the wrappers are in FIELDS, so their contents are fetched here.
    // Bare ones from 2.1 aren't in FIELDS and come through the filter below. Either way the writer
    // finds single nodes.
    const links = [...childrenOf(childOf(topic, 'ReferenceLinks'), 'ReferenceLink'), ...childrenOf(childOf(topic, 'RelatedTopics'), 'RelatedTopic')];
    const snippet = childOf(topic, 'BimSnippet');
    // Each topic carries the whole text of the extensions file, so the lists survive when just
    // some of the topics are written again.
    const kept: Kept = {
      nodes: [...links, ...topic.children.filter(({ name }) => !FIELDS.has(name))].map((node) => withNamespaces(node, [root, topic])),
      ...(snippet && { snippet: withNamespaces(snippet, [root, topic]) }),
      ...(textOf(topic, 'Stage') && { stage: textOf(topic, 'Stage') }),
      ...(extensions && { extensions }),
    };
    // A malformed GUID is hashed, not replaced at random, so a second reading of the file gives
    // the same topic. Without any GUID the folder name is hashed.
    return {
      guid: isGuid(given) ? given : guidFrom(given || folder),
      title: textOf(topic, 'Title'),
      description: childOf(topic, 'Description')?.text ?? '',
      type: topic.attrs.TopicType ?? '',
      status: topic.attrs.TopicStatus ?? '',
      priority: textOf(topic, 'Priority'),
      labels: labels.map((node) => node.text.trim()).filter(Boolean),
      assignedTo: textOf(topic, 'AssignedTo'),
      dueDate: textOf(topic, 'DueDate'),
      author: textOf(topic, 'CreationAuthor'),
      created: textOf(topic, 'CreationDate'),
      modifiedAuthor: textOf(topic, 'ModifiedAuthor'),
      modified: textOf(topic, 'ModifiedDate'),
      comments: comments.map(commentOf),
      viewpoints: viewsOf(views, folder),
      documents: documents.map(documentOf),
      kept,
    };
  }

  function viewsOf(views: readonly XmlNode[], folder: string): BcfViewpoint[] {
    // older files name no views, but have one
    const listed = views.length ? views.map((node) => ({ guid: node.attrs.Guid ?? '', file: textOf(node, 'Viewpoint'), picture: textOf(node, 'Snapshot') })) : [{ guid: '', file: 'viewpoint.bcfv', picture: 'snapshot.png' }];
    return listed.flatMap(({ guid, file, picture }) => {
      const markup = text(folder + file);
      if (markup === undefined) {
        // The default names are only a try, so their absence isn't worth a note. A view that the
        // topic lists is.
        if (views.length) notes.push(`${folder}${file}: It is missing.`);
        return [];
      }
      try {
        // A missing picture becomes null and the view stays.
        return [viewOf(parseXml(markup), guid, files.get(folder + picture) ?? null, folder + file)];
      } catch (error) {
        notes.push(`${folder}${file}: ${error instanceof Error ? error.message : String(error)}`);
        return [];
      }
    });
  }
}

/// A node that is written into another file takes along the prefixes that were declared above it.
function withNamespaces(node: XmlNode, above: readonly XmlNode[]): XmlNode {
  const used = new Set<string>();
  const visit = ({ q, qattrs, children }: XmlNode) => {
    // Prefixes are gathered as the names of their declarations: `acme:Cost` adds `xmlns:acme`.
    for (const name of [q, ...Object.keys(qattrs)]) if (name.includes(':')) used.add(`xmlns:${name.slice(0, name.indexOf(':'))}`);
    children.forEach(visit);
  };
  visit(node);
  // Later entries win, so `above` has to run from the outermost node inwards: a prefix declared
  // anew on the topic then beats the one on the root.
  const declared = Object.assign({}, ...above.map(({ qattrs }) => qattrs)) as Record<string, string>;
  // What the node declares itself stays as it is, and a prefix that nobody above declares can't be
  // helped here. The result is a copy, so the parsed tree doesn't change.
  const missing = [...used].filter((name) => declared[name] !== undefined && node.qattrs[name] === undefined);
  return missing.length ? { ...node, qattrs: { ...node.qattrs, ...Object.fromEntries(missing.map((name) => [name, declared[name]])) } } : node;
}

const commentOf = (node: XmlNode): BcfComment => ({
  guid: node.attrs.Guid,
  author: textOf(node, 'Author'),
  date: textOf(node, 'Date'),
  text: textOf(node, 'Comment'),
  modified: textOf(node, 'ModifiedDate'),
  modifiedAuthor: textOf(node, 'ModifiedAuthor'),
  ...(childOf(node, 'Viewpoint')?.attrs.Guid && { viewpoint: childOf(node, 'Viewpoint')!.attrs.Guid }),
});

function documentOf(node: XmlNode): DocumentReference {
  const path = textOf(node, 'ReferencedDocument');
  // A carried document is named by its GUID or by a path: `../documents/x` gives `x`. A path with
  // further folders doesn't match and is taken as a URL.
  const carried = textOf(node, 'DocumentGuid') || (/^\.\.\/documents\/([^/]+)$/.exec(path)?.[1] ?? '');
  const url = carried ? '' : path || textOf(node, 'Url');
  return { guid: node.attrs.Guid, documentGuid: carried, url, description: textOf(node, 'Description'), external: !carried && node.attrs.isExternal !== 'false' };
}

function viewOf(root: XmlNode, guid: string, snapshot: Uint8Array | null, path: string): BcfViewpoint {
  const components = childOf(root, 'Components');
  const guidsIn = (node: XmlNode | undefined) => childrenOf(node, 'Component').flatMap(({ attrs }) => attrs.IfcGuid ?? []);
  const visibility = childOf(components, 'Visibility');
  // The GUID from the topic's list goes before the one in the view file. With neither, the path is
  // hashed, so it too is the same each time.
  const own = guid || root.attrs.Guid || '';
  return {
    guid: isGuid(own) ? own : guidFrom(own || path),
    camera: cameraOf(childOf(root, 'PerspectiveCamera')),
    // in version 2.0 the components themselves say whether they are selected
    selection: [...guidsIn(childOf(components, 'Selection')), ...childrenOf(components, 'Component').flatMap(({ attrs }) => (attrs.Selected === 'true' && attrs.IfcGuid ? [attrs.IfcGuid] : []))],
    visibility: { defaultVisible: visibility ? visibility.attrs.DefaultVisibility === 'true' : true, exceptions: guidsIn(childOf(visibility, 'Exceptions')) },
    clipping: childrenOf(childOf(root, 'ClippingPlanes'), 'ClippingPlane').flatMap((node) => {
      // A plane needs both vectors; one without them is dropped and the others stay.
      const [location, direction] = [vectorOf(childOf(node, 'Location')), vectorOf(childOf(node, 'Direction'))];
      return location && direction ? [{ location, direction }] : [];
    }),
    snapshot,
  };
}

function vectorOf(node: XmlNode | undefined): Vec3 | null {
  // A missing or unreadable coordinate becomes NaN, and a single one is enough to give up the
  // vector.
  const found = ['X', 'Y', 'Z'].map((axis) => Number.parseFloat(textOf(node, axis)));
  return node && found.every(Number.isFinite) ? (found as Vec3) : null;
}

function cameraOf(node: XmlNode | undefined): BcfCamera | null {
  const [viewPoint, direction, up] = ['CameraViewPoint', 'CameraDirection', 'CameraUpVector'].map((name) => vectorOf(childOf(node, name)));
  const fov = Number.parseFloat(textOf(node, 'FieldOfView'));
  // All three vectors are needed, but the field of view may fail: NaN, 0 and 180 don't pass the
  // comparisons, and 60 takes their place.
  return viewPoint && direction && up ? { kind: 'perspective', viewPoint, direction, up, fov: fov > 0 && fov < 180 ? fov : 60 } : null;
}
