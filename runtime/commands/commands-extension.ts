/*
 * Joins the command tools to the runtime. One set of terminals serves the model's tools, the
 * client's requests and the cleanup, so the client can list and end what the model left running. A
 * thread's terminals go when it is released, and the rest when the extension closes. The
 * instructions are worked out for each turn, from its confinement and whether a sandbox is
 * available.
 */
import type { Extension } from '../extension.ts'
import { codeHostProgram } from '../program-folder.ts'
import { permissionInstructions } from '../sandbox/permission-instructions.ts'
import type { Sandbox } from '../sandbox/sandbox.ts'
import { CommandTools } from './command-tools.ts'
import { CodeHostLink } from './processes/code-host-link.ts'
import { Terminals } from './terminals.ts'

export function commandsExtension(sandbox: Sandbox): Extension {
  const terminals = new Terminals(new CodeHostLink(codeHostProgram))
  const tools = new CommandTools(terminals, sandbox)
  return {
    // A thread that isn't loaded here has no terminals. That is an answer: the client takes a failure for "busy".
    requests: {
      'thread/backgroundTerminals/list': ({ threadId, limit, cursor }) => {
        // The cursor is the last process id of the page before. Sorting and filtering must compare
        // alike, here as strings, or pages would skip or repeat entries. With p1 to p3 and a limit
        // of 2, the first page is p1 and p2 with cursor 'p2', the second p3 with null.
        const later = terminals
          .running(threadId)
          .map(({ facts }) => ({ processId: facts.processId }))
          .sort((a, b) => (a.processId < b.processId ? -1 : 1))
          .filter(({ processId }) => processId > (cursor ?? ''))
        const data = later.slice(0, limit ?? undefined)
        return { data, nextCursor: data.length < later.length ? (data.at(-1)?.processId ?? null) : null }
      },
      'thread/backgroundTerminals/terminate': async ({ threadId, processId }) => {
        // An unknown id is no error: the terminal may have ended since the client listed it.
        await terminals.find(threadId, processId)?.stop()
        return {}
      },
      'thread/backgroundTerminals/clean': async ({ threadId }) => {
        await terminals.clean(threadId)
        return {}
      },
    },
    tools: () => tools.all,
    async instructions(turn) {
      const confinement = await sandbox.confinementOf(turn)
      // Tells the model of a sandbox only if this turn is confined and bubblewrap was found.
      const canSandbox = confinement !== undefined && (await sandbox.bubblewrap()) !== undefined
      return permissionInstructions(confinement, turn.permissions.approvalPolicy, canSandbox)
    },
    releaseThread: threadId => terminals.clean(threadId),
    close: () => terminals.close(),
  }
}
