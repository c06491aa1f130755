/// Everything that two ends of a live session must agree on and that is only a name or a number: the words of the
/// key exchange, the tags of the messages, the limits. Whoever changes one raises `PROTOCOL`.

export const PROTOCOL = 3;

/// What the ways into a session are called in the key exchange. What names the way follows the prefix.
export const CONTEXT = {
  code: 'orvane live local ', // a pairing code's tag
  link: 'orvane live relay ', // a room code
  rejoin: 'orvane live rejoin ', // the id that the welcome gave
} as const;

export const IDENTITY = { joiner: ' joiner', host: ' host' } as const; // after the context

/// One for every key that is derived.
export const LABEL = {
  password: 'orvane live password',
  confirmJoiner: 'orvane live confirm joiner',
  confirmHost: 'orvane live confirm host',
  joinerFrames: 'orvane live frames joiner to host',
  hostFrames: 'orvane live frames host to joiner',
  resume: 'orvane live resume',
  epoch: 'orvane live next epoch',
  exported: 'orvane live export ',
} as const;

/// What a confirmation begins with.
export const CONFIRMS = { joiner: 'joiner', host: 'host' } as const;

/// What a sign-in assertion is signed behind.
export const ASSERTION = 'orvane live sign-in v1\n';

/// The kinds of sealed frames, and the numbers of the two directions.
export const FRAME = { data: 1, part: 2 } as const;
export const DIRECTION = { joinerToHost: 1, hostToJoiner: 2 } as const;

/// Bytes of an envelope in one frame. The relay carries frames of 2 MB at most.
export const LONGEST_PIECE = 1 << 20;
export const LONGEST_ENVELOPE = 256 << 20;

/// Lines that one person can hold at once.
export const MOST_HELD = 2000;

export const TAG = {
  pake: 'pake',
  ping: 'ping',
  // from a client
  hello: 'hello',
  edit: 'edit',
  valid: 'valid',
  snap: 'snap',
  got: 'got', // a piece of the model
  hold: 'hold', // what the person works on now
  help: 'help', // a teacher begins or stops to work in a pupil's copy
  // from the host
  welcome: 'welcome',
  model: 'model', // a piece of the model, for somebody who has none yet
  commit: 'commit',
  refused: 'refused',
  peer: 'peer',
  held: 'held', // what somebody else works on
  validate: 'validate',
  want: 'want', // a snapshot
  ids: 'ids', // line numbers to use from now on
  end: 'end',
  handover: 'handover', // the session, for somebody who goes on as its host
  // both ways
  presence: 'presence',
} as const;
