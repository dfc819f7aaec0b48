import { setTimeout as delay } from 'node:timers/promises'
import { hasErrorCode } from '../../../lib/system-error.ts'
import { type ProcessEntry, readProcessTable } from './process-table.ts'

/** Every command carries this variable, and whatever it starts inherits it, through `setsid` and `nohup` too. */
export const familyVariable = 'VIRELO_COMMAND_FAMILY'

const politeMs = 500
const forcedRounds = 40
const pollMs = 20

/**
 * Ends every process whose mark begins with `mark`, together with its descendants and its session: these two find
 * the ones that cleared their environment. Returns whether all are gone.
 */
export async function endFamily(mark: string, leader?: number): Promise<boolean> {
  const sessions = new Set(leader === undefined ? [] : [leader])
  const findMembers = async () => membersOf(await readProcessTable(), mark, sessions)

  let members = await findMembers()
  for (const { pid } of members) signal(pid, 'SIGTERM')
  const forceAt = performance.now() + politeMs
  for (let forced = 0; members.length > 0 && forced < forcedRounds; ) {
    await delay(pollMs)
    members = await findMembers()
    if (performance.now() < forceAt) continue
    for (const { pid } of members) signal(pid, 'SIGKILL')
    forced++
  }
  return members.length === 0
}

/** Adds to `sessions` as it goes: they are the only trace of an unmarked process once its parent has ended. */
function membersOf(table: ProcessEntry[], mark: string, sessions: Set<number>): ProcessEntry[] {
  const ownSession = table.find(entry => entry.pid === process.pid)?.session
  const others = table.filter(entry => entry.session !== ownSession)
  const members = new Map<number, ProcessEntry>()
  const belongs = (entry: ProcessEntry) =>
    sessions.has(entry.session) || members.has(entry.parent) || entry.environment.includes(`${familyVariable}=${mark}`)
  for (;;) {
    const found = others.filter(entry => !members.has(entry.pid) && belongs(entry))
    if (found.length === 0) return [...members.values()]
    for (const entry of found) {
      members.set(entry.pid, entry)
      sessions.add(entry.session)
    }
  }
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name)
  } catch (error) {
    // Gone already, or another user's: the next look at the table tells which.
    if (!hasErrorCode(error, 'ESRCH', 'EPERM')) throw error
  }
}
