/*
 * Drives the workbench over the same channel that a page uses, and starts the desktop that the
 * tests run it on. Requests go through one function, which adds the reader's id, throws refusals
 * and unpacks the answer into a view; looking, waiting and writing are built on it. The reader
 * keeps state between answers, so a restarted desktop needs a workbench of its own.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, vi } from 'vitest'
import type { BridgeResult } from '../../../../common/bridge/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import {
  ViewReader,
  type WorkbenchKind,
  type WorkbenchRequestOf,
  type WorkbenchResults,
  type WorkbenchView,
} from '../../../../common/workbench/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { startServices, steps } from '../../../../tests/support/services.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { compareEverySave } from '../../../sessions/state/state-encoder.fixture.ts'
import { aSignedInDesktop, type aStartedDesktop } from '../signed-in-desktop.fixture.ts'

type Desktop = Awaited<ReturnType<typeof aStartedDesktop>>

/** Asks as a page does, so every view is put together from its changes. A refusal is thrown. */
export function workbenchOf({ shell }: Desktop) {
  const reader = new ViewReader(newId())

  async function act<Kind extends WorkbenchKind>(kind: Kind, fields: Omit<WorkbenchRequestOf<Kind>, 'kind'>) {
    const payload = { kind, ...fields, readerId: reader.id }
    const result = (await shell.messages.invoke('vrd:workbench', payload)) as BridgeResult<unknown>
    // The code is carried over, so a test can match a refusal by its code.
    if (!result.ok) throw new DesktopError(result.code, result.message)
    return reader.unpack(result.value) as WorkbenchResults[Kind]
  }

  const view = () => act('snapshot', {})

  // Polls every 20 ms for up to 20 seconds and returns the view for which the condition was
  // truthy, so a caller needn't ask again. A refusal while looking ends the waiting at once.
  async function until(holds: (view: WorkbenchView) => unknown): Promise<WorkbenchView> {
    const look = async () => {
      const seen = await view()
      return Boolean(holds(seen)) && seen
    }
    return vi.waitUntil(look, { timeout: 20_000, interval: 20 })
  }

  // The draft is saved first, because sending names the revision of the composer that saving
  // returns. The text goes to whichever session is open at that moment.
  async function write(text: string, type: 'enqueue' | 'sendNow' = 'enqueue') {
    const sessionId = (await view()).sessionId ?? ''
    const { composer } = await act('draft', { sessionId, text })
    return act('composer', { sessionId, revision: composer.revision, operation: { type } })
  }

  async function addProject(path: string) {
    await mkdir(path, { recursive: true })
    // The dialog's answer must be ready before the channel opens the dialog.
    shell.dialogs.openDialogs.answer([path])
    expect(await shell.messages.invoke('vrd:choose-project-directory')).toMatchObject({ ok: true })
    return act('projectCreate', { path, key: newId() })
  }

  return { act, view, until, write, addProject }
}

/**
 * A completed turn with messages still queued doesn't count as the end, and neither does an
 * interrupted one.
 */
export const hasEnded = ({ state, composer }: WorkbenchView) =>
  state?.status === 'completed' && composer.items.length === 0

/** The whole main process, signed in, with a new session in a project. Its runtimes are the built ones. */
export async function aWorkbench(options?: Parameters<typeof startServices>[0]) {
  compareEverySave()
  const services = await startServices(options)
  const folder = await temporaryFolder()
  const desktop = await aSignedInDesktop(services, folder)
  const workbench = workbenchOf(desktop)
  const project = join(folder, 'cells')
  const projectId = (await workbench.addProject(project)).projectId ?? ''

  /** In a new session. Returns its id. */
  async function finishTask(text: string): Promise<string> {
    await workbench.act('sessionNew', {})
    // Laid in before the message is written, since writing may start the turn at once.
    services.model.next([steps.say('好')])
    await workbench.write(text)
    return (await workbench.until(hasEnded)).sessionId ?? ''
  }

  return { ...desktop, ...workbench, services, folder, project, projectId, finishTask }
}
