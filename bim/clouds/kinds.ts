/// The endings by which the application knows point clouds.

import { NATIVE_ENDINGS } from '../../formats/clouds/native';

export const CLOUD_TYPES = ['.las', '.laz', '.e57', '.ply', '.pcd', '.ptx', '.pts', '.xyz', '.asc'];

/// Also those that only their maker's program reads, so that the person is told what to do instead.
export const isCloud = (name: string): boolean => NATIVE_ENDINGS.test(name) || [...CLOUD_TYPES, '.txt', '.xyzrgb'].some((ending) => name.toLowerCase().endsWith(ending));
