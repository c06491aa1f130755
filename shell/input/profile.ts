/// How a person's mouse and trackpad work in every view of the suite: which button turns, pans and picks,
/// and how far one wheel step zooms. Views ask for each event anew, so a changed setting holds at once.

export type Button = 'left' | 'middle' | 'right';

export interface InputSettings {
  turn: Button; // turns the 3D view; with Shift it pans, with Ctrl it zooms
  pan: 'middle' | 'right'; // pans plans and the 3D view
  speed: number; // of the wheel, 0.5 to 2
  wheelZooms: boolean; // also what looks like a trackpad's swipe zooms
  dragPicks: boolean; // a plain drag on empty plan picks by window
}

export const DEFAULT_INPUT: Readonly<InputSettings> = { turn: 'left', pan: 'middle', speed: 1, wheelZooms: false, dragPicks: true };

export type Action3d = 'turn' | 'pan' | 'zoom';

/// The part of a mouse event that decides about the action.
export interface Press {
  button: number;
  shiftKey?: boolean;
  ctrlKey?: boolean;
  metaKey?: boolean;
}

/// What a drag with this button and these keys does in a 3D view, or null when it only picks.
export function action3d(press: Press): Action3d | null {
  const { turn } = inputSettings();
  const button = BUTTONS[press.button];
  if (!button) return null;
  if (button === turn) return press.shiftKey ? 'pan' : press.ctrlKey || press.metaKey ? 'zoom' : 'turn';
  if (button === 'left') return null;
  return press.shiftKey ? 'turn' : 'pan';
}

/// The button that pans, as pointer events number it.
export function panButton(): number {
  return BUTTONS.indexOf(inputSettings().pan);
}

/// By what one wheel step multiplies or divides the scale.
export function wheelFactor(): number {
  return 1.15 ** inputSettings().speed;
}

/// True when a trackpad's swipe zooms like a wheel instead of panning.
export function wheelAlwaysZoom(): boolean {
  return inputSettings().wheelZooms;
}

/// True when a plain left drag on empty plan picks by window.
export function dragSelect(): boolean {
  return inputSettings().dragPicks;
}

const BUTTONS: Button[] = ['left', 'middle', 'right'];

// ------------------------------------------------------------------------------------------------

const KEY = 'wj-input';

let settings: InputSettings | null = null;

export function inputSettings(): Readonly<InputSettings> {
  return (settings ??= cleanInput(stored()));
}

export function changeInput(change: Partial<InputSettings>): void {
  settings = cleanInput({ ...inputSettings(), ...change });
  try {
    localStorage.setItem(KEY, JSON.stringify(settings));
  } catch {
    // a page without storage keeps the settings until it closes
  }
}

export function resetInput(): void {
  changeInput(DEFAULT_INPUT);
}

/// Settings from anything: what is missing or out of range takes its default.
export function cleanInput(value: unknown): InputSettings {
  const given: Partial<Record<keyof InputSettings, unknown>> = typeof value === 'object' && value !== null ? value : {};
  const { turn, pan, speed, wheelZooms, dragPicks } = given;
  return {
    turn: BUTTONS.find((button) => button === turn) ?? DEFAULT_INPUT.turn,
    pan: pan === 'right' || pan === 'middle' ? pan : DEFAULT_INPUT.pan,
    speed: typeof speed === 'number' && speed >= 0.5 && speed <= 2 ? speed : DEFAULT_INPUT.speed,
    wheelZooms: typeof wheelZooms === 'boolean' ? wheelZooms : DEFAULT_INPUT.wheelZooms,
    dragPicks: typeof dragPicks === 'boolean' ? dragPicks : DEFAULT_INPUT.dragPicks,
  };
}

function stored(): unknown {
  try {
    return JSON.parse(localStorage.getItem(KEY) ?? 'null');
  } catch {
    return null;
  }
}

// another page of the suite changed them
globalThis.addEventListener?.('storage', (event) => {
  if ((event as StorageEvent).key === KEY) settings = null;
});
