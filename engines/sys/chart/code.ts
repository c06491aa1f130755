/// C code for a statechart, step for step what `runChart` does.

import { lit } from '../code/literal';
import { cgenProblem, moduleFiles, refused, type Generated } from '../code/module';
import { isCodeName } from '../code/names';
import { cAction, type Action } from './actions';
import { compileChart, type Chart } from './chart';
import { cExpr, stored, type CContext, type VarType } from './expression';

const TYPES: Readonly<Record<VarType, string>> = { int: 'int32_t', real: 'double', bool: 'bool' };

/**
 * The cast to int32_t is undefined in C for values out of range, hence the tests before it; only
 * NaN differs from itself. This has to give what `stored` gives for a real number. The text ends
 * in a line break, so the split leaves an empty line after the function.
 */
const WHOLE = `/* A real number as a whole one, which stops at the ends of its range. */
static int32_t whole(double value) {
  if (value != value) return 0;
  return value <= -2147483648.0 ? -2147483647 - 1 : value >= 2147483647.0 ? 2147483647 : (int32_t)value;
}
`.split('\n');

/**
 * The name is checked first because it becomes the prefix of the generated types, constants and
 * functions. Refusals come from three places: the name, the problems of the chart, and an
 * expression whose C text grows too long.
 */
export function generateChartC(chart: Chart, { name = chart.name }: { name?: string } = {}): Generated {
  if (!isCodeName(name)) return refused('', [cgenProblem('name', [], { name: String(name) })]);
  const { ok, problems, scope, places, start } = compileChart(chart);
  if (!ok) return refused(name, problems);
  // Whole variables are widened on reading so that sums and products are worked out in 64 bits.
  // The target in `does` has no cast, since C can't assign to one.
  const cx: CContext = { v: (variable) => `${scope.get(variable) === 'int' ? '(int64_t)' : ''}s->v_${variable}` };
  // The enum lists these names in the order of `places`, so each constant equals the number that
  // `runChart` keeps in `at`.
  const state = (place: number) => `${name}_in_${places[place].name}`;
  const does = (actions: readonly Action[]) => actions.map((action) => cAction(action, scope, cx, (variable) => `s->v_${variable}`));
  const literal = (type: VarType, value: number | boolean) => (type === 'real' ? lit(Number(value)) : type === 'bool' ? String(value) : wholeText(Number(value)));

  let step: string[];
  let init: string[];
  // `cExpr` throws a plain error when a text is too long, and both lists may call it.
  try {
    init = [
      ...chart.vars.map(({ name: variable, type, init: value = 0 }) => `s->v_${variable} = ${literal(type, stored(type, value))};`),
      ...does(start.actions),
      `s->at = ${state(start.to)};`,
    ];
    // Each innermost state becomes one case. The `break` inside a way leaves the switch, so the
    // first way that fits wins and the `during` lines are reached only when none did.
    step = places.flatMap(({ ways, during }, place) => [
      `  case ${state(place)}:`,
      ...ways.flatMap(({ event, guard, actions, to }) => {
        // For an event `open` and the guard `speed < 1` in a chart named door, with speed real,
        // this gives `event == door_on_open && (s->v_speed < 1)`. A way with neither gets `true`.
        const conditions = [...(event ? [`event == ${name}_on_${event}`] : []), ...(guard ? [cExpr(guard, scope, cx)] : [])];
        return [`    if (${conditions.join(' && ') || 'true'}) {`, ...[...does(actions), `s->at = ${state(to)};`, 'break;'].map((line) => `      ${line}`), '    }'];
      }),
      ...does(during).map((line) => `    ${line}`),
      '    break;',
    ]);
  } catch (error) {
    return refused(name, [cgenProblem('long', [], { why: error instanceof Error ? error.message : String(error) })]);
  }

  const inputs = chart.vars.filter(({ kind }) => kind === 'input');
  const outputs = chart.vars.filter(({ kind }) => kind === 'output');
  const declared = ({ name: variable, type }: Chart['vars'][number]) => `${TYPES[type]} ${variable}`;
  // The helper is static, and compilers may warn of one that is never called. Besides the lines
  // built above, the run part calls it for whole inputs, which arrive there as reals.
  const usesWhole = [...init, ...step].some((line) => line.includes('whole(')) || inputs.some(({ type }) => type === 'int');
  const named = `${name}_event ${name}_event_named(const char *text)`;
  // In a step the inputs are copied before the switch, so guards see the new values, and the
  // outputs after it, so they show the state just reached. The state stands first among them, as
  // in the rows of `runChart`.
  return {
    ok: true, name, problems, inputs: inputs.map((each) => each.name), outputs: ['state', ...outputs.map((each) => each.name)],
    files: moduleFiles({
      name,
      about: `${name}: a statechart. Start it once, then give it an event, or none, in each step.`,
      includes: ['math.h', 'string.h'],
      types: [
        `typedef enum { ${[`${name}_no_event`, ...chart.events.map((event) => `${name}_on_${event}`)].join(', ')} } ${name}_event;`,
        `enum { ${places.map((_, place) => state(place)).join(', ')} };`,
        '',
      ],
      more: ['', '/* The event of this name, or none. */', `${named};`],
      event: true,
      inputs: inputs.map(declared),
      outputs: ['int32_t state', ...outputs.map(declared)],
      state: ['int32_t at', ...chart.vars.map((variable) => declared({ ...variable, name: `v_${variable.name}` }))],
      helpers: [
        ...(usesWhole ? WHOLE : []),
        `${named} {`, ...chart.events.map((event) => `  if (strcmp(text, "${event}") == 0) return ${name}_on_${event};`),
        ...(chart.events.length ? [] : ['  (void)text;']), `  return ${name}_no_event;`, '}', '',
      ],
      init,
      step: [
        ...(chart.events.length ? [] : ['(void)event;']),
        ...inputs.map((each) => `s->v_${each.name} = in->${each.name};`),
        'switch (s->at) {', ...step, '}',
        'out->state = s->at;', ...outputs.map((each) => `out->${each.name} = s->v_${each.name};`),
      ],
      run: [
        ...inputs.map(({ name: variable, type }, k) => `i.${variable} = ${type === 'int' ? `whole(in[${k}])` : type === 'bool' ? `in[${k}] != 0` : `in[${k}]`};`),
        `${name}_step(s, event, &i, &o);`, ...['state', ...outputs.map((each) => each.name)].map((output, k) => `out[${k}] = o.${output};`),
      ],
    }),
  };
}

/**
 * C reads -2147483648 as a minus before 2147483648, a number too large for a 32-bit int; the
 * difference stays within that type.
 */
const wholeText = (value: number) => (value === -2147483648 ? '(-2147483647 - 1)' : String(value));
