import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { open, readFile } from 'node:fs/promises'
import { isRunning } from '../../../lib/is-running.ts'
import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { killGroup } from '../../../lib/run-program.ts'
import { poll } from '../../../lib/waiting/poll.ts'
import { healthMarkerBeside } from '../install/install-plan.ts'
import { cancel } from './prepare.ts'
import type { Transaction } from './transaction.ts'

const everyMs = 20
const quitLimitMs = 300_000
const politeEndMs = 5000
const giveWayLimitMs = 30_000

/** The new version runs from its own folder first, and becomes `current` only once it has shown that it starts. */
export async function install(transaction: Transaction, markerLimitMs = 60_000): Promise<void> {
  const { installation } = transaction
  transaction.requirePhase('prepared')
  if (!(await untilApplicationEnded(transaction))) return cancel(transaction)

  const { id, nonce, version } = transaction.plan
  let launched: ChildProcess | undefined
  /** Returns false when it has given way to a version that the user has started meanwhile. */
  async function hasStarted(): Promise<boolean> {
    launched = await launch(transaction, version, [`--vrd-update-id=${id}`, `--vrd-update-nonce=${nonce}`])
    await transaction.record({ launchedPID: launched.pid })
    try {
      await untilHealthy(transaction, launched, markerLimitMs)
      return true
    } catch (error) {
      if (launched.exitCode === 0) return false
      throw error
    }
  }
  try {
    await transaction.record({ phase: 'replacing' })
    await installation.moveIn()
    await transaction.record({ phase: 'launching' })
    // That version quits as soon as it has read the plan.
    const isIn = await poll(hasStarted, { everyMs: 200, limitMs: giveWayLimitMs })
    if (!isIn) throw new Error('Another version is running')
    await installation.turnLink()
    await transaction.record({ phase: 'confirmed' })
  } catch (error) {
    if (launched) await end(launched)
    return settle(transaction, messageOf(error))
  }
  await installation.prune()
}

export async function recover(transaction: Transaction): Promise<void> {
  transaction.requirePhase('replacing', 'launching')
  if (await untilApplicationEnded(transaction)) await settle(transaction, 'The installation was interrupted')
}

/** Goes by where the link points, and leaves the user in that version. */
async function settle(transaction: Transaction, failure: string): Promise<void> {
  const { installation, plan } = transaction
  // It may be a third version, installed since the interruption, whose data the old one must not meet.
  const current = (await installation.findCurrentVersion()) ?? plan.oldVersion
  if (current === plan.version) {
    await transaction.record({ phase: 'confirmed' })
    await launch(transaction, current)
    await installation.prune()
    return
  }
  // First of all, since the new version may have filled the disk, which then takes no plan. What stays goes with the
  // next update.
  const removed = installation.moveOut(plan.version).then(() => installation.removeStaging())
  await removed.catch(() => {})
  await transaction.record({ phase: 'rolled-back', failure })
  await launch(transaction, current)
}

function untilApplicationEnded({ plan }: Transaction): Promise<boolean> {
  return poll(() => !isRunning(plan.parentPID), { everyMs, limitMs: quitLimitMs })
}

async function launch(transaction: Transaction, version: string, args: string[] = []): Promise<ChildProcess> {
  const log = await open(transaction.launchLog, 'a', 0o600)
  try {
    const options = { cwd: transaction.plan.target, detached: true }
    const child = spawn(transaction.installation.starterOf(version), args, {
      ...options,
      stdio: ['ignore', log.fd, log.fd],
    })
    await once(child, 'spawn')
    child.unref()
    return child
  } finally {
    await log.close()
  }
}

async function untilHealthy({ plan, planPath }: Transaction, launched: ChildProcess, limitMs: number): Promise<void> {
  async function hasReported(): Promise<boolean> {
    // The marker may be missing or half written.
    const { nonce, version } = fieldsOf(parseJson(await readFile(healthMarkerBeside(planPath), 'utf8').catch(() => '')))
    if (hasEnded(launched)) throw new Error(`The new version ended with ${launched.exitCode ?? launched.signalCode}`)
    return nonce === plan.nonce && version === plan.version
  }
  if (!(await poll(hasReported, { everyMs, limitMs }))) throw new Error('The new version did not report its start')
}

/** Until it has gone it holds the user's data, and the version that is started next would give way to it. */
async function end(child: ChildProcess): Promise<void> {
  const untilEnded = () => poll(() => hasEnded(child), { everyMs, limitMs: politeEndMs })
  child.kill()
  await untilEnded()
  if (child.pid) killGroup(child.pid)
  await untilEnded()
}

const hasEnded = ({ exitCode, signalCode }: ChildProcess) => exitCode !== null || signalCode !== null
