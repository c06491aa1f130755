/// How the build packs the page's scripts. Left to itself, the bundler gives every set of modules that the same lazily
/// loaded features share a file of its own: hundreds of small ones, which a browser asks for one by one.

interface Graph {
  getModuleInfo(id: string): { importedIds: readonly string[]; dynamicallyImportedIds: readonly string[] } | null;
}

/// Gives the name of the file that a module belongs in, and nothing where the bundler decides. Each pack holds modules that
/// are loaded together, with all that they import and no earlier pack has; so no two files import each other. What `others`
/// can ever load is kept apart from the rest of its pack, for pages that need only that.
export function packer(packs: Readonly<Record<string, readonly string[]>>, others: readonly string[]): (id: string, graph: Graph) => string | null {
  let names: Map<string, string> | null = null;
  return (id, graph) => {
    if (!names) {
      const reached = (modules: readonly string[], later = false) => {
        const held = new Set(modules);
        for (const each of held) {
          const info = graph.getModuleInfo(each);
          for (const next of [info?.importedIds ?? [], (later && info?.dynamicallyImportedIds) || []].flat()) held.add(next);
        }
        return held;
      };
      const shared = reached(others, true);
      names = new Map();
      for (const [name, modules] of Object.entries(packs)) {
        for (const each of reached(modules)) if (!names.has(each)) names.set(each, shared.has(each) ? `${name}-shared` : name);
      }
    }
    return names.get(id) ?? null;
  };
}
