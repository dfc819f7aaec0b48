/*
 * Turns a terminal's output and ending into an item for the client and a text for the model. The
 * item opens on construction and is closed either by a refusal or after output has been followed
 * for as long as the given wait lasts. The ending decides both the item's status and the headline
 * of the text. Without an ending the command is still running, and the text tells the model how to
 * reach it again.
 */
import { MiB } from '../../lib/pure/sizes.ts'
import type { EndStatus, OpenItem, ToolContext, ToolOutput } from '../tools/tool.ts'
import { type Ending, floodLimitCharacters, type Terminal } from './terminal.ts'

/** What the user and the model see of one call. A command that is looked at several times has several of these. */
export class CommandItem {
  private readonly item: OpenItem<'commandExecution'>

  constructor(
    private readonly context: ToolContext,
    command: string,
    cwd: string,
  ) {
    this.item = context.startItem('commandExecution', { command, cwd, aggregatedOutput: '', exitCode: null })
  }

  /**
   * An approval request has to name its item, so the id must exist before the command starts.
   */
  get id(): string {
    return this.item.id
  }

  decline(text: string): ToolOutput {
    this.item.complete('declined')
    return { text }
  }

  /** Shows the terminal's output while `wait` lasts. An interrupted turn takes the command with it. */
  async follow(terminal: Terminal, wait: () => Promise<unknown>): Promise<ToolOutput> {
    const stopShowing = terminal.show(text => this.item.appendOutput(text))
    await wait()
    // Stopping comes before stopShowing, so what the command prints while it is being stopped
    // still reaches the item.
    if (this.context.signal.aborted) await terminal.stop()
    stopShowing()

    const { ending } = terminal
    const unfinished = this.context.signal.aborted ? 'interrupted' : 'completed'
    // The status is that of the call, not of the command: when the wait is over and the command
    // still runs, the item is 'completed' with a null exit code.
    this.item.complete(ending ? statusOf(ending) : unfinished, { exitCode: ending?.exitCode ?? null })
    const headline = ending ? headlineOf(ending) : stillRunning(terminal.facts.processId)
    return { text: `${headline}\n\n${terminal.takeOutput() || '(no output)'}` }
  }
}

/**
 * Exit code 0 gives 'completed'. Exit code 3 gives 'failed', and so does a command ended for
 * printing too much; a stopped one is 'interrupted'.
 */
function statusOf({ cause, exitCode }: Ending): EndStatus {
  if (cause === 'stopped') return 'interrupted'
  return cause === 'exited' && exitCode === 0 ? 'completed' : 'failed'
}

function headlineOf({ cause, exitCode }: Ending): string {
  if (cause === 'exited') return `Exit code: ${exitCode}`
  if (cause === 'stopped') return 'Stopped before it had finished.'
  return `Stopped, because it printed more than ${floodLimitCharacters / MiB} MiB. Send such output to a file.`
}

const stillRunning = (processId: string) =>
  `Still running as process_id "${processId}". Wait for it with continue_command, or end it with stop_command.`
