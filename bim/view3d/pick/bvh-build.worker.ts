/// Builds the picking tree of one batch at a time. Whatever goes wrong in a build is answered, and the
/// worker serves the next one.

import { BufferAttribute, BufferGeometry } from 'three';
import { MeshBVH } from 'three-mesh-bvh';
import { TREE_OPTIONS, type TreeReply, type TreeRequest } from './bvh-workers';

const answer = (reply: TreeReply, buffers: Transferable[] = []) => postMessage(reply, { transfer: buffers });

addEventListener('message', ({ data }: MessageEvent<TreeRequest>) => {
  try {
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(data.positions, 3));
    geometry.setIndex(new BufferAttribute(data.index, 1));
    for (const { start, count, materialIndex } of data.groups) geometry.addGroup(start, count, materialIndex);
    const { roots, indirectBuffer } = MeshBVH.serialize(new MeshBVH(geometry, TREE_OPTIONS), { cloneBuffers: false });
    answer({ roots, indirectBuffer }, [...roots, ...(indirectBuffer ? [indirectBuffer.buffer as ArrayBuffer] : [])]);
  } catch (error) {
    answer({ error: error instanceof Error ? error.message : String(error) });
  }
});

answer({ ready: true });
