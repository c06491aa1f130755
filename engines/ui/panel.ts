/// How a panel offers an engine that has no screen of its own: a text to fill in, examples, and the package,
/// which is loaded when it is first run.

export interface EnginePanel<Engine = unknown> {
  inputLabel: string;
  examples: { id: string; name: string; text: string }[];
  load: () => Promise<Engine>;
}
