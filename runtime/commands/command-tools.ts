/*
 * Lets the model run bash commands in terminals that can outlive the call, and look at, type into
 * or stop them later. A new command is either wrapped for the sandbox, started freely in an
 * unconfined turn, or put to the user first. Later calls find its terminal by thread and
 * process_id. Each terminal keeps a record of the confinement it started under, against which
 * later input is checked. Once an ending has been reported to the model, the terminal is
 * forgotten.
 */
import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import * as v from 'valibot'
import { unlessMissing } from '../../lib/system-error.ts'
import { refusalOf } from '../sandbox/approval.ts'
import type { Confinement } from '../sandbox/confinement.ts'
import type { Sandbox } from '../sandbox/sandbox.ts'
import { readArguments } from '../tools/arguments.ts'
import type { Tool, ToolContext, ToolOutput } from '../tools/tool.ts'
import {
  continueCommandDescription,
  defaultWaitMs,
  longestWaitMs,
  runCommandDescription,
  stopCommandDescription,
} from './command-descriptions.ts'
import { commandEnvironment } from './command-environment.ts'
import { CommandItem } from './command-item.ts'
import { asForegroundJob, inShell } from './processes/shell-process.ts'
import type { Terminal } from './terminal.ts'
import type { Terminals } from './terminals.ts'

/**
 * toMinValue and toMaxValue move a number into range instead of refusing it: -5 becomes 0 and
 * 900000 becomes 600000. Missing or null gives 10000.
 */
const waitSchema = v.nullish(v.pipe(v.number(), v.toMinValue(0), v.toMaxValue(longestWaitMs)), defaultWaitMs)

const runSchema = v.object({
  command: v.pipe(v.string(), v.nonEmpty()),
  cwd: v.nullish(v.string(), '.'),
  wait_ms: waitSchema,
  tty: v.nullish(v.boolean(), false),
  outside_sandbox: v.nullish(v.boolean(), false),
  reason: v.nullish(v.string(), ''),
})
type RunCall = v.InferOutput<typeof runSchema>

const stopSchema = v.object({ process_id: v.string() })
const continueSchema = v.object({ ...stopSchema.entries, input: v.nullish(v.string(), ''), wait_ms: waitSchema })

/** Shown to the user with an approval. */
const reasons = {
  outside: '这条命令需要在沙盒之外运行。',
  noSandbox: '此电脑没有可用的命令沙盒，这条命令将不受限制地运行。',
  input: '这些内容将输入到一个不受当前沙盒限制的命令中。',
}

/**
 * Needed only when a confined turn would run a command unwrapped. If the model asked for that, its
 * own reason stands, or a stock one if it gave none. If the computer has no sandbox, that notice
 * is added to the model's reason, and trim removes the leading space when there was no reason.
 */
function reasonFor({ outside_sandbox, reason }: RunCall): string {
  return outside_sandbox ? reason || reasons.outside : `${reason} ${reasons.noSandbox}`.trim()
}

/**
 * Makes confinements comparable by content, since two turns need not share the same object.
 */
const keyOf = (confinement: Confinement) => JSON.stringify(confinement)

export class CommandTools {
  /**
   * The arrows look up `this` when a tool is called, so the list can be built before the
   * constructor has set its fields. Arguments are checked here, and the methods below can rely on
   * the defaults.
   */
  readonly all: Tool[] = [
    { ...runCommandDescription, run: (input, context) => this.run(readArguments(runSchema, input), context) },
    {
      ...continueCommandDescription,
      run: (input, context) => this.continue(readArguments(continueSchema, input), context),
    },
    { ...stopCommandDescription, run: (input, context) => this.stop(readArguments(stopSchema, input), context) },
  ]

  constructor(
    private readonly terminals: Terminals,
    private readonly sandbox: Sandbox,
  ) {}

  private async run(call: RunCall, context: ToolContext): Promise<ToolOutput> {
    const { command, tty } = call
    // A relative folder counts from the thread's folder, so '.' is that folder itself; an absolute
    // path stands as given.
    const cwd = resolve(context.thread.cwd, call.cwd)
    if (!(await unlessMissing(stat(cwd)))?.isDirectory()) throw new Error(`There is no folder ${cwd}.`)
    const confinement = await this.sandbox.confinementOf(context)
    // No confinement means an unrestricted turn, which needs neither wrapping nor a question.
    // Under confinement, bubblewrap stays undefined if the model asked to go outside or the
    // computer has none, and both cases lead to the approval below.
    const bubblewrap = confinement && !call.outside_sandbox ? await this.sandbox.bubblewrap() : undefined
    const item = new CommandItem(context, command, cwd)

    if (confinement && !bubblewrap) {
      const refusal = await refusalOf(context, { itemId: item.id, reason: reasonFor(call), command, cwd })
      if (refusal) return item.decline(refusal)
    }

    const job = bubblewrap && tty ? asForegroundJob(inShell(command)) : inShell(command)
    const argv = confinement && bubblewrap ? await bubblewrap.wrap(job, confinement, cwd) : job
    // The approval and the wrapping can take a while. If the turn was aborted meanwhile, nothing
    // is started.
    context.signal.throwIfAborted()
    // Stays undefined for a command that runs unwrapped. That never equals a key, so input typed
    // in a later confined turn needs approval.
    const confinedTo = confinement && bubblewrap && keyOf(confinement)
    const terminal = await this.terminals.start(
      { threadId: context.thread.id, command, cwd, confinedTo },
      { argv, cwd, tty, env: commandEnvironment(context.environment) },
    )
    return this.follow(terminal, item, () => terminal.wait(call.wait_ms, context.signal))
  }

  private async continue(call: v.InferOutput<typeof continueSchema>, context: ToolContext): Promise<ToolOutput> {
    const terminal = this.terminalOf(call.process_id, context)
    const { cwd } = terminal.facts
    // Input for a command that has already ended is dropped. The call then simply reports the
    // ending, with no approval and no complaint about a missing terminal.
    const input = terminal.ending ? '' : call.input
    if (input && !terminal.takesInput) throw new Error('This command takes no input: it was started without tty.')
    // The item shows the typed text under the original command, after "> ", so the user sees in an
    // approval what would be entered.
    const command = input ? `${terminal.facts.command}\n> ${input.trimEnd()}` : terminal.facts.command
    const item = new CommandItem(context, command, cwd)

    // Typing into a shell is running a command, and this one may date from an approval or from a freer turn.
    const confinement = input ? await this.sandbox.confinementOf(context) : undefined
    // No question arises if the present turn is unrestricted or the command started under the very
    // same confinement. A different confinement asks as well, not just a missing one.
    if (confinement && terminal.facts.confinedTo !== keyOf(confinement)) {
      const refusal = await refusalOf(context, { itemId: item.id, reason: reasons.input, command, cwd })
      if (refusal) return item.decline(refusal)
    }

    context.signal.throwIfAborted()
    if (input) terminal.write(input)
    return this.follow(terminal, item, () => terminal.wait(call.wait_ms, context.signal))
  }

  private stop(call: v.InferOutput<typeof stopSchema>, context: ToolContext): Promise<ToolOutput> {
    const terminal = this.terminalOf(call.process_id, context)
    const item = new CommandItem(context, terminal.facts.command, terminal.facts.cwd)
    // Passing the stop as the wait lets the item show what the command prints while it ends.
    return this.follow(terminal, item, () => terminal.stop())
  }

  private async follow(terminal: Terminal, item: CommandItem, wait: () => Promise<unknown>): Promise<ToolOutput> {
    const output = await item.follow(terminal, wait)
    // Forgotten only after follow has handed over the ending. A command that ends between two
    // calls stays findable until one of them has reported its last output.
    if (terminal.ending) this.terminals.forget(terminal)
    return output
  }

  /**
   * Looks in the calling thread alone, so a process_id from another thread is answered as unknown.
   */
  private terminalOf(processId: string, context: ToolContext): Terminal {
    const terminal = this.terminals.find(context.thread.id, processId)
    if (terminal) return terminal
    throw new Error(
      `There is no command with process_id "${processId}". It has ended, or was ended when the task was stopped. ` +
        'Check its files to see how far it came.',
    )
  }
}
