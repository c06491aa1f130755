/// Makes the package of the add-on in a folder, signed where a key is given (PEM).
export function packAddon(folder: string, signing?: { key?: string | Uint8Array; id?: string }): Promise<{ manifest: Record<string, unknown>; text: string }>;
