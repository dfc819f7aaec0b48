import * as v from 'valibot'
import { call, type Step, type Task, type Work } from './language.ts'

/** A tool failed or was declined. The message is the tool's own answer. */
export class ToolRefused extends Error {}

const commandSucceeded = /^Exit code: 0(\n\n?|$)/
const noOutput = '(no output)'
const patchApplied = 'The patch was applied.'
const commandWaitMs = 60_000

/** Runs a shell command after the given steps, and answers its output. */
export function* run(command: string, before: Step[] = [], options: object = {}): Work<string> {
  const result = yield* resultOf(call('run_command', { command, wait_ms: commandWaitMs, ...options }), before)
  if (!commandSucceeded.test(result)) throw new ToolRefused(result)
  const output = result.replace(commandSucceeded, '')
  return output === noOutput ? '' : output
}

/** Writes new files by their paths. The runtime never lets such a patch overwrite one. */
export function* addFiles(files: Record<string, string>, before: Step[] = []): Work<void> {
  const added = Object.entries(files).flatMap(([path, text]) => [
    `*** Add File: ${path}`,
    ...text
      .trimEnd()
      .split(/\r\n?|\n/)
      .map(line => `+${line}`),
  ])
  const patch = ['*** Begin Patch', ...added, '*** End Patch'].join('\n')
  const result = yield* resultOf(call('apply_patch', { patch }), before)
  if (!result.startsWith(patchApplied)) throw new ToolRefused(result)
}

/** Calls a tool that answers in JSON. An answer of another shape is its refusal. */
export function* answerOf<Shape>(
  schema: v.GenericSchema<unknown, Shape>,
  step: Step,
  before: Step[] = [],
): Work<Shape> {
  const result = yield* resultOf(step, before)
  const parsed = v.safeParse(v.pipe(v.string(), v.parseJson(), schema), result)
  if (!parsed.success) throw new ToolRefused(result)
  return parsed.output
}

/** The application's own tools are offered only once the model has searched for them. */
export function* discover(task: Task, names: string[], before: Step[] = []): Work<void> {
  const result = yield* resultOf(call('discover_tools', { query: names.join(' ') }), before)
  if (!names.every(name => task.offers(`vrd.${name}`))) throw new ToolRefused(result)
}

/** The plan with so many of its steps done, where the runtime shows plans. */
export function planAt(task: Task, steps: string[], doneCount: number): Step[] {
  const statusAt = (index: number) => (index < doneCount ? 'completed' : index > doneCount ? 'pending' : 'in_progress')
  const plan = steps.map((step, index) => ({ step, status: statusAt(index) }))
  return callIfOffered(task, 'update_plan', { plan })
}

export function callIfOffered(task: Task, tool: string, input: object): Step[] {
  return task.offers(tool) ? [call(tool, input)] : []
}

/** One word for the shell, whatever the text holds. */
export function quoted(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`
}

export function linesOf(output: string): string[] {
  return output.split('\n').filter(Boolean)
}

function* resultOf(step: Step, before: Step[]): Work<string> {
  return (yield [...before, step]).at(-1) ?? ''
}
