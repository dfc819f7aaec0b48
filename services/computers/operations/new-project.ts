import { isComingUp } from '../registry.ts'
import type { Errand } from './errand.ts'
import type { Entry, Progress } from './ledger.ts'

/** A project with its first session, on a computer that may still be starting. */
export function newProjectProgress({ id, body: { name } }: Entry<{ name: string }>, errand: Errand): Progress {
  if (isComingUp(errand.computer)) return { status: 'pending' }
  const folderName = folderNameFor(name)
  const project = errand.send({ operation_id: `project_${id}`, kind: 'project.create', name: folderName })
  if (project.status !== 'applied') return project
  const { project_id } = project.result

  if (folderName !== name) {
    const rename = { kind: 'project.update', project_id, expected_revision: 0, patch: { name } }
    const renamed = errand.send({ operation_id: `name_${id}`, ...rename })
    if (renamed.status !== 'applied') return renamed
  }

  const session = errand.send({ operation_id: `session_${id}`, kind: 'session.create', project_id, name: '新会话' })
  const isListed = () => errand.catalogue().sessions.some(listed => listed.id === session.result.session_id)
  // The window opens it at once, and would find nothing there.
  return session.status === 'applied' && errand.computer.state === 'ready' && !isListed()
    ? { status: 'dispatched' }
    : session
}

/** A new project is named after its folder, which must be a name on every system. */
function folderNameFor(name: string): string {
  const plain = name.replaceAll(/["<>:/\\|?*]|^\.|\.$/g, '_')
  return /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(plain) ? `_${plain}`.slice(0, 99) : plain
}
