import { DesktopError } from '../../common/errors/index.ts'
import { Fence } from '../../common/fence.ts'
import type { SessionContext } from './session-context.ts'

/** Holds while the same sign-in lasts, its state stays loaded and the further marks stay the same. */
export class AccountFence extends Fence {
  constructor(
    private readonly context: SessionContext,
    private readonly refusal: { code: string; text: string },
    readMarks: () => readonly unknown[],
  ) {
    const { accountRevision } = context.dependencies
    super(() => [context.data, context.closeCount, accountRevision(), ...readMarks()], refusal.code, refusal.text)
  }

  /** Also fails when the loaded state isn't the signed-in account's, or the window saw another `revision`. */
  async checkAccount(revision: unknown = this.context.dependencies.accountRevision()): Promise<void> {
    const { context, refusal } = this
    const accountKey = await this.after(context.localAuthorize())
    if (accountKey !== context.owner || revision !== context.dependencies.accountRevision()) {
      throw new DesktopError(refusal.code, refusal.text)
    }
  }
}
