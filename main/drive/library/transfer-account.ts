import { DesktopError } from '../../../common/errors/index.ts'
import type { AccountClient } from '../../account/index.ts'

/** The account under which the user asked for a transfer. */
export interface TransferAccount {
  revision: number
  /** Throws once that account is no longer signed in. Asked after every wait. */
  check(): void
}

/** The revision comes from the window, which may already be behind when its request arrives. */
export function transferAccount(account: AccountClient, revision: unknown): TransferAccount {
  function check(): void {
    account.accountKey()
    if (revision !== account.generation) throw new DesktopError('SESSION_CHANGED', '账户已变更，请重新操作。')
  }
  check()
  return { revision: account.generation, check }
}
