// vrd-update-helper prepare|cancel|install|recover <plan.json>

import { trustedUpdateKeys } from '../../../common/build.ts'
import { hasCode } from '../../../common/errors/index.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { cancel, prepare } from './prepare.ts'
import { install, recover } from './replace.ts'
import { Transaction } from './transaction.ts'

/**
 * Only `prepare` checks the signature, so it alone gets the keys. `install` keeps its default
 * limit for the health marker.
 */
const commands: Record<string, (transaction: Transaction) => Promise<void>> = {
  prepare: transaction => prepare(transaction, trustedUpdateKeys),
  cancel,
  install,
  recover,
}

/**
 * A missing name becomes an empty string, which matches no command and ends in the list of them
 * before a plan is opened.
 */
async function main([name = '', planPath = '']: string[]): Promise<void> {
  const command = commands[name]
  if (!command) throw new Error(`The commands are ${Object.keys(commands).join(', ')}`)
  const transaction = await Transaction.open(planPath)
  // A disk that the update has filled takes no plan before `cancel` has made room.
  if (command !== cancel) await transaction.takeOver()
  await command(transaction)
}

main(process.argv.slice(2)).catch(error => {
  // Standard output carries just this code, for a caller to read; the message goes to standard
  // error.
  if (hasCode(error, 'MANUAL_INSTALL_REQUIRED')) console.log(error.code)
  console.error(messageOf(error))
  process.exitCode = 1
})
