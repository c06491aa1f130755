/// Loads the boolean kernel for closed meshes. Its program is fetched only when somebody asks for it.

import type { ManifoldToplevel } from 'manifold-3d';

const inNode = typeof process !== 'undefined' && !!process.versions?.node;

export async function loadBooleanKernel(): Promise<ManifoldToplevel> {
  const { default: load } = await import('manifold-3d');
  let kernel: ManifoldToplevel;
  if (inNode) kernel = await load();
  else {
    const { default: address } = await import('manifold-3d/manifold.wasm?url');
    kernel = await load({ locateFile: () => address });
  }
  kernel.setup();
  return kernel;
}
