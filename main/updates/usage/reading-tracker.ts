import { isForegroundPresence } from '../../../common/presence.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { dropOldest } from '../../../lib/pure/ring.ts'
import type { AccountClient } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import { leastReadingMs } from './activity-queue.ts'
import type { ActivityTracker } from './activity-tracker.ts'

interface ReadingDependencies extends Pick<DesktopCore, 'registerHandler' | 'startupTimers'> {
  presence: Pick<DesktopCore['presence'], 'presence'>
  account: Pick<AccountClient, 'generation' | 'accountKey'>
  activity?: Pick<ActivityTracker, 'record'>
}

const mostReadings = 20
const tickMs = 1000

/** A conversation counts as read once for each stretch of ten seconds or more in which the user has it before them. */
export function startReadingTracker(dependencies: ReadingDependencies): void {
  const { registerHandler, startupTimers, presence, account, activity } = dependencies
  const readings = new Map<string, { owner: string; revision: number; since: number; done: boolean }>()
  const isInFront = () => isForegroundPresence(presence.presence())

  registerHandler('vrd:activity-reading', payload => {
    const { id, visible, revision } = fieldsOf(payload)
    if (!matches(id, /^[0-9a-f-]{36}$/) || revision !== account.generation) return null
    if (visible === false) readings.delete(id)
    // The page hears of its focus before the shell does, so whether the window is in front is left to the timer.
    if (visible === true && !readings.has(id)) {
      readings.set(id, { owner: account.accountKey(), revision, since: performance.now(), done: false })
      dropOldest(readings, mostReadings)
    }
    return null
  })

  startupTimers.every(tickMs, () => {
    for (const [id, reading] of readings) {
      const readForMs = performance.now() - reading.since
      const isOver = readForMs >= tickMs && !isInFront()
      if (isOver || reading.revision !== account.generation) readings.delete(id)
      else if (!reading.done && readForMs >= leastReadingMs) {
        reading.done = true
        void activity?.record('conversation_read', reading.owner, id, leastReadingMs)
      }
    }
  })
}
