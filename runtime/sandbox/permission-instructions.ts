/*
 * Turns a confinement into the text that tells the model what it may do. Without one the text
 * states full access. Otherwise the limits come first, followed by a sentence picked by whether
 * this machine can sandbox and by the approval policy. Nothing is enforced here, so the wording
 * must keep in step with the mounts and the socket filter.
 */
import { basename } from 'node:path'
import type { ApprovalPolicy } from '../../common/runtime/index.ts'
import type { Confinement } from './confinement.ts'

/** Tells the model its limits beforehand, so that it doesn't take a refused write for a fault of its script. */
export function permissionInstructions(
  confinement: Confinement | undefined,
  approvalPolicy: ApprovalPolicy,
  canSandbox: boolean,
): string {
  // Without a confinement, neither the approval policy nor `canSandbox` changes the text.
  const paragraphs = confinement
    ? [limitsOf(confinement), (canSandbox ? beyondTheSandbox : withoutSandbox)[approvalPolicy]]
    : [
        'You have full access to this computer and the network. Nothing you run is sandboxed or shown for approval first.',
      ]
  return ['# Permissions', ...paragraphs].join('\n')
}

function limitsOf({ areas, network }: Confinement): string {
  // Quoted as JSON, so that a path with spaces or commas stays one item in the list.
  const writable = areas.filter(area => area.access === 'write').map(area => JSON.stringify(area.path))
  const writing = writable.length > 0 ? `write only in ${writable.join(', ')}` : 'write nothing'
  // Goes by the last name only: `/a/.git` brings the sentence, a separate git folder `/a/store`
  // doesn't.
  const git = areas.some(area => basename(area.path) === '.git') ? ' ".git" is read-only: a commit needs more.' : ''
  return (
    `You may read any file but the secrets of this application, and ${writing}.${git} ` +
    `Commands have ${network ? 'the' : 'no'} network, ` +
    'and cannot use Unix sockets, the GPU or other processes of this computer.'
  )
}

const beyondTheSandbox: Record<ApprovalPolicy, string> = {
  'on-request':
    'When the task needs more, such as a download, an installation or a file elsewhere, run that one command with ' +
    'outside_sandbox and a reason: the user is then asked. Do not ask for it in a message first.',
  never: 'These limits cannot be lifted in this task. If they keep you from something, say so.',
}

const withoutSandbox: Record<ApprovalPolicy, string> = {
  'on-request':
    'This computer has no sandbox to enforce that, so the user is asked before every command. ' +
    'Use few commands that are easy to read, and give each a reason.',
  never: 'This computer has no sandbox to enforce that, so no command can be run in this task.',
}
