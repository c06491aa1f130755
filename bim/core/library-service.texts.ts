/*
 * Words the failures of library requests under the keys that getJson refuses with; {status} stands
 * for the HTTP status of the response.
 */
import { texts } from '../../base/texts';

export default texts({
  'lib.err.away': 'The library can’t be reached. Check its address and your connection.',
  'lib.err.late': 'The library didn’t answer in time.',
  'lib.err.status': 'The library answered with an error ({status}).',
  'lib.err.notjson': 'There is no library at this address.',
  'lib.err.large': 'The library’s answer is too large.',
  'lib.err.refused': 'The library refused.',
  'lib.err.withdrawn_copyright': 'This item was withdrawn because of its copyright.',
});
