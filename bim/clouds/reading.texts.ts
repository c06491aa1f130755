import { texts } from '../../base/texts';

/// Why a file was not read, by the keys that the readers refuse with.
export default texts({
  'pc.not_cloud': '{name} is no point cloud. LAS, LAZ, E57, PLY, PCD, PTX, PTS and XYZ files can be opened.',
  'pc.too_big': '{name} has {mb} MB; point clouds of up to {max} MB can be opened.',
  'pc.e57.too_big': '{name} has {mb} MB; E57 files of up to {max} MB can be opened.',
  'pc.cut': 'The file is cut off: points are missing.',
  'pc.empty': '{name} holds no points.',
  'pc.broken': '{name} could not be read: the file is damaged or incomplete.',
  'pc.native.short': '{name} can’t be opened: only the scanner’s own program reads {format} files. Export the scan there as E57 or LAS.',
  'pc.laz.wrong': '{name} could not be unpacked rightly. Save it as LAS and open that.',
  'pc.error.laz_format': 'This compressed cloud has point format {format}. Formats 0 to 3 can be read: save it as LAS, or with an older point format.',
  'pc.error.laz_record_length': 'Points of format {format} can’t be {length} bytes long. The file is damaged.',
  'pc.error.laz_item': 'The cloud is compressed in a way that can’t be read here (item {type}, version {version}). Save it as LAS.',
  'pc.error.laz_coder': 'The cloud is compressed in a way that can’t be read here (method {compressor}). Save it as LAS.',
  'pc.error.laz_header': 'The file doesn’t say how its points are compressed. It is damaged.',
  'pc.error.laz_cut': 'The compressed points end too early, after {points}. The file is damaged.',
});
