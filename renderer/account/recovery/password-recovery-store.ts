/*
 * Runs password recovery: it holds the form, checks it, and asks the desktop to send an SMS code
 * or to set the new password. `request` is the single way in for both actions; it validates, then
 * passes a trimmed request to `send`, which records the outcome. Sending a code starts a cooldown
 * that counts down in `secondsLeft`. A confirmed reset clears the secrets and sets `done`, after
 * which further requests are ignored.
 */
import { mainlandPhonePattern, type PasswordRecoveryRequest } from '../../../common/account/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { askDesktop, Store } from '../../base/index.ts'
import { CodeCooldown, defaultCooldownSeconds } from '../forms/code-cooldown.ts'
import { cutCode, emptyNewPassword, type NewPassword, newPasswordProblem } from '../forms/new-password.ts'

export interface RecoveryFields extends NewPassword {
  phone: string
}

type RecoveryAction = PasswordRecoveryRequest['action']

interface PasswordRecoveryState extends RecoveryFields {
  running?: RecoveryAction
  secondsLeft: number
  message?: string
  error?: string
  done: boolean
}

/** Sets a new password by SMS code. It signs nobody in. */
export class PasswordRecoveryStore extends Store<PasswordRecoveryState> {
  private readonly cooldown = new CodeCooldown(this.timers, secondsLeft => this.set({ secondsLeft }))

  constructor(private readonly desktop: DesktopApi) {
    super({ ...emptyNewPassword, phone: '', secondsLeft: 0, done: false })
  }

  edit(fields: Partial<RecoveryFields>): void {
    // `code` comes after the spread so that the cut value replaces the raw one. An edit without a
    // code passes the current one through again.
    this.set({ ...fields, code: cutCode(fields.code ?? this.state.code) })
  }

  async request(action: RecoveryAction): Promise<void> {
    const { running, done, secondsLeft, code, password } = this.state
    // `send` sets `running` before its first await, so a second click finds it set and stops here.
    if (running || done) return
    const error = problemOf(action, this.state)
    this.set({ error, message: undefined })
    // The cooldown holds back only another SMS; a reset may be sent while it runs.
    if (error || (action === 'sms' && secondsLeft > 0)) return

    const phone = this.state.phone.trim()
    await this.send(action === 'sms' ? { action, phone } : { action, phone, code: code.trim(), new_password: password })
  }

  private async send(request: PasswordRecoveryRequest): Promise<void> {
    this.set({ running: request.action })
    const answer = await askDesktop(() => this.desktop.passwordRecovery(request), '账户服务暂时无法连接，请稍后重试。')
    // A failure leaves the fields as they were, so the user can try again without retyping.
    if (!answer.ok) return this.set({ running: undefined, error: answer.message })

    const receipt = answer.value
    this.set({ running: undefined, message: receipt.message })
    // A receipt without a cooldown falls back to the default wait. A reset counts as done only
    // when the receipt says so; otherwise its message appears above a form that is still filled
    // in.
    if (request.action === 'sms') this.cooldown.begin('cooldown' in receipt ? receipt.cooldown : defaultCooldownSeconds)
    else if ('reset' in receipt && receipt.reset) this.set({ ...emptyNewPassword, done: true })
  }
}

/**
 * Returns the first problem found. An SMS needs only a valid phone, so an empty code or password
 * does not block it.
 */
function problemOf(action: RecoveryAction, fields: RecoveryFields): string | undefined {
  if (!mainlandPhonePattern.test(fields.phone.trim())) return '请输入有效的手机号。'
  return action === 'reset' ? newPasswordProblem(fields) : undefined
}
