import { texts } from '../../../../base/texts';

export default texts({
  'model.falls': 'Floor falls',
  'model.err.falls.many': 'This floor has too many drains.',
  'model.err.falls.fall': 'Type a fall of 0.2 % to 10 %.',
  'model.err.falls.least': 'Type a least thickness of 1 mm to 500 mm.',
  'model.err.falls.limit': 'Type a limit of 1 mm to 2 m.',
  'model.err.falls.drain': 'A drain must lie on the floor.',
  'falls.dropped.one': 'One drain no longer lies on its floor and was removed.',
  'falls.dropped': '{n} drains no longer lie on their floors and were removed.',
});
