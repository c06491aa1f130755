/*
 * Holds the sentences for refused compressed clouds, under the keys that PcError forms from
 * `pc.error.` and its code; the names in braces stand for values given with the error, such as
 * `compressor` from readLazVlr.
 */
import { texts } from '../../../base/texts';

export default texts({
  'pc.error.laz_format': 'This compressed cloud has point format {format}. Formats 0 to 3 can be read: save it as LAS, or with an older point format.',
  'pc.error.laz_record_length': 'Points of format {format} can’t be {length} bytes long. The file is damaged.',
  'pc.error.laz_item': 'The cloud is compressed in a way that can’t be read here (item {type}, version {version}). Save it as LAS.',
  'pc.error.laz_coder': 'The cloud is compressed in a way that can’t be read here (method {compressor}). Save it as LAS.',
  'pc.error.laz_header': 'The file doesn’t say how its points are compressed. It is damaged.',
  'pc.error.laz_cut': 'The compressed points end too early, after {points}. The file is damaged.',
});
