// The real helper, which kills the processes that `kill-order.json` names right after one of its renames.

import { existsSync, promises, readFileSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import '../../main/updates/helper/main.ts'

export interface KillOrder {
  /** A phase, or a step within one. */
  after: string
  victims: ('parentPID' | 'launchedPID' | 'helperPID')[]
}

const [command, planPath = ''] = process.argv.slice(2)
/**
 * Three steps up lead from `data/update-transactions/7/plan.json` to `data/kill-order.json`,
 * beside the transactions.
 */
const orderFile = join(planPath, '../../../kill-order.json')
/**
 * Kept before the replacement below, which would otherwise call itself.
 */
const { rename } = promises

promises.rename = async (from, to) => {
  await rename(from, to)
  if (!existsSync(orderFile)) return
  const { after, victims }: KillOrder = JSON.parse(readFileSync(orderFile, 'utf8'))
  const plan = JSON.parse(readFileSync(planPath, 'utf8'))
  if (after !== stepOf(basename(String(to)), plan)) return
  // Removed first, because this process may be a victim itself, and a helper that starts later
  // must not obey the order again.
  rmSync(orderFile)
  for (const victim of victims) process.kill(plan[victim], 'SIGKILL')
}

function stepOf(renamed: string, { phase, launchedPID }: { phase: string; launchedPID?: number }): string {
  if (renamed !== 'plan.json') return renamed === 'current' ? 'link turned' : 'version moved'
  if (phase === 'prepared' && command === 'install') return 'helper started'
  // The phase alone can't tell these two moments apart; the plan names a launched process only in
  // the second.
  return phase === 'launching' && launchedPID ? 'version started' : phase
}
