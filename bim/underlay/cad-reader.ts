/// Reads a DWG or DXF file. The room that knows these formats puts it in.

import type { DrawingModel } from '../../formats/dwg/model';
import type { HostFile } from '../../shell/files/host-file';

export const cadReader: { read: ((file: HostFile, kind: 'dwg' | 'dxf') => Promise<DrawingModel>) | null } = { read: null };
