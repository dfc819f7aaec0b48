/*
 * Holds what the model is told about running, continuing and stopping commands: names, texts and
 * the JSON Schemas of the arguments. CommandTools adds the code that runs to each of them. The
 * wait limits are exported because its argument check uses the same numbers, which keeps the text
 * and the behaviour in step.
 */
import type { Tool } from '../tools/tool.ts'

export const defaultWaitMs = 10_000
/**
 * Ten minutes, or 600000 ms. The argument check lowers a longer wait to this value and does not
 * refuse it.
 */
export const longestWaitMs = 10 * 60_000

/**
 * Everything a Tool needs except `run`, so the compiler notices when a description lacks a part.
 */
type Description = Omit<Tool, 'run'>

const processId = { type: 'string', description: 'As run_command answered it.' }

/**
 * Used by two tools. The limits are written in from the constants, so the model reads "default
 * 10000, at most 600000".
 */
const waitMs = {
  type: 'integer',
  description:
    `How long to wait for the command to end, in milliseconds (default ${defaultWaitMs}, at most ${longestWaitMs}). ` +
    'The call returns as soon as it ends, so a generous value costs nothing. The command is not stopped afterwards.',
}

/**
 * Closes a schema to properties that aren't listed, so an invented argument does not fit it.
 */
const objectOf = (properties: Record<string, unknown>, required: string[]) => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
})

/**
 * Only the command is required. runSchema fills in the rest: the thread's folder, a wait of 10000
 * ms, no terminal, no request to leave the sandbox and an empty reason.
 */
export const runCommandDescription: Description = {
  name: 'run_command',
  description: `Runs a bash command on the user's computer and returns its exit code and output (stdout and stderr together).
- Every call is a new shell: variables and "cd" do not carry over.
- A command that outlasts wait_ms keeps running, and you get a process_id for continue_command and stop_command. Use that for long jobs and servers instead of "&" or nohup. It ends when the user stops the task or closes the session.
- Long output is cut in the middle. Look into large files with head, wc or rg (ripgrep is installed), and send bulky output to a file.
- To create or edit text files, use apply_patch.`,
  parameters: objectOf(
    {
      command: { type: 'string', description: 'The command, as typed into bash. It may have several lines.' },
      cwd: { type: 'string', description: 'The folder to run it in. Default: the project folder.' },
      wait_ms: waitMs,
      tty: {
        type: 'boolean',
        description:
          'Run it in a terminal, so that you can type into it later (an R or Python session, a prompt). Without this its input is empty.',
      },
      outside_sandbox: {
        type: 'boolean',
        description:
          'Ask the user to let this command run without the sandbox. Only when it needs the network or must write outside the permitted folders.',
      },
      reason: {
        type: 'string',
        description:
          "With outside_sandbox: one plain sentence for the user, in the user's language, on what the command does and why it needs more.",
      },
    },
    ['command'],
  ),
}

/**
 * In wait_ms the spread must come before the longer description, or the shared text would replace
 * it. The doubled backslashes in the text for `input` let the model read the escape sequences as
 * written, not a real line break or control character.
 */
export const continueCommandDescription: Description = {
  name: 'continue_command',
  description:
    'Waits for a command that is still running, after typing into it if you give input. ' +
    'Returns what it has printed since you last looked, and its exit code once it has ended.',
  parameters: objectOf(
    {
      process_id: processId,
      input: {
        type: 'string',
        description:
          'Keys to type; only for a command started with tty. End a line with "\\n"; "\\u0003" is Ctrl-C and "\\u0004" Ctrl-D.',
      },
      wait_ms: {
        ...waitMs,
        description: `${waitMs.description} For an interactive session, which does not end, give a short one.`,
      },
    },
    ['process_id'],
  ),
}

/**
 * Takes no wait_ms, since the call lasts until the terminal has stopped.
 */
export const stopCommandDescription: Description = {
  name: 'stop_command',
  description: 'Ends a running command and everything it started, and returns its last output.',
  parameters: objectOf({ process_id: processId }, ['process_id']),
}
