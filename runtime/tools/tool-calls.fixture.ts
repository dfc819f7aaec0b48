import type { RequestParams } from '../../common/runtime/index.ts'
import { call, resultsOf, type TestModel, type TestThread } from '../../tests/support/runtime/index.ts'

export type TurnOptions = Partial<RequestParams<'turn/start'>>

interface Session {
  model: TestModel
  thread: TestThread
}

export const fullAccess: TurnOptions = { approvalPolicy: 'never', sandboxPolicy: { type: 'dangerFullAccess' } }
export const readOnly: TurnOptions = { approvalPolicy: 'never', sandboxPolicy: { type: 'readOnly' } }

/** Without the temporary folder, where everything of a test lies. */
export const projectOnly: TurnOptions = {
  approvalPolicy: 'on-request',
  sandboxPolicy: { type: 'workspaceWrite', excludeSlashTmp: true },
}

/** A whole turn in which the model makes one call. Returns what the model was told. */
export async function callTool(
  { model, thread }: Session,
  name: string,
  input: object | string,
  options?: TurnOptions,
) {
  model.script(call(name, input))
  await thread.run('Go on.', options)
  return resultsOf(model.lastRequest).at(-1)
}

/** Waits for the command's end, however busy the machine is. */
export function runCommand(session: Session, command: string, options?: TurnOptions) {
  return callTool(session, 'run_command', { command, wait_ms: 60_000 }, options)
}

export const patchOf = (body: string) => `*** Begin Patch\n${body}\n*** End Patch`

export const patiently = { timeout: 15_000 }
