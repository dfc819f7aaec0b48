import { Fence } from '../../../common/fence.ts'
import type { SessionContext } from '../session-context.ts'

/** Holds while the account that the browser acts for stays signed in and loaded. It is first asked when it is made. */
export class OwnerFence extends Fence {
  constructor(
    private readonly context: SessionContext,
    private readonly accountKey: string,
  ) {
    super(() => [context.data, context.closeCount, context.dependencies.accountRevision()])
    this.check()
  }

  override check(): void {
    if (!this.holds || !this.context.serves(this.accountKey)) throw new Error('OWNER_MISMATCH')
  }
}
