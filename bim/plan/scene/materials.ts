/// The project's materials, as the same list for as long as none of them changes.

import { readMaterials } from '../../model/project/materials';
import type { ProjectMaterial } from '../../model/project/material';
import type { ModelWriter } from '../../write/writer';

export class Materials {
  list: readonly ProjectMaterial[] = [];
  private text = '[]';

  read(w: ModelWriter): void {
    try {
      const list = readMaterials(w);
      const text = JSON.stringify(list);
      if (text !== this.text) Object.assign(this, { list, text });
    } catch {
      // a library that doesn't read leaves the walls without layers
    }
  }
}
