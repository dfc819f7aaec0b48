/*
 * Checks what the window sends, passes it to the service and turns the answer into an account
 * state or a receipt. A set of running errands and one SMS cooldown decide what is refused as
 * busy. Input is checked and the errand is marked before the first await, so two calls in a row
 * can't both get through. A sign-in hands the account a function that obtains the token, and the
 * account's own sign-in returns the settled state.
 */
import type {
  PasswordRecoveryAnswer,
  PasswordResetReceipt,
  SettledAccountState,
  SmsCodeReceipt,
} from '../../../common/account/index.ts'
import type { ServiceEnvironment } from '../../../common/build.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import type { AccountClient } from '../session/account-client.ts'
import { type AuthTransport, isToken } from '../session/auth-transport.ts'
import { isQaToken } from './qa-token.ts'
import type { RegistrationMaterials } from './registration-materials.ts'
import { recoveryRequest, registrationBody, signInBody, smsPhone } from './sign-in-rules.ts'

interface SignInDeskDependencies {
  account: AccountClient
  transport: AuthTransport
  materials: RegistrationMaterials
  service: ServiceEnvironment
  qa: ServiceEnvironment | null
  clock: Clock
}

/**
 * A request for a reset code runs as 'recovery' and not as 'sms', so code that guards SMS requests
 * has to look at both.
 */
type Errand = 'sign-in' | 'sms' | 'recovery'

const smsCooldownSeconds = 60

/** Takes what the user types to sign in, register or recover a password. A second request is refused, never queued. */
export class SignInDesk {
  private readonly running = new Set<Errand>()
  /**
   * Shared by registration and reset codes, and missing until the first confirmed request.
   */
  private smsCooldown: Cooldown | undefined

  constructor(private readonly dependencies: SignInDeskDependencies) {}

  async login(request: unknown): Promise<SettledAccountState> {
    this.refuseWhileSigningIn()
    const body = signInBody(request)
    return this.signIn(signal => this.obtainToken('/auth/login', body, signal))
  }

  async register(request: unknown): Promise<SettledAccountState> {
    this.refuseWhileSigningIn()
    const body = registrationBody(request)
    return this.signIn(async signal => {
      // Runs inside the errand, so other sign-ins are refused meanwhile, and a withdrawn avatar
      // fails before the registration is sent.
      if (body.avatar_id) await this.dependencies.materials.requireSelectableAvatar(body.avatar_id)
      return this.obtainToken('/auth/register', body, signal)
    })
  }

  async registrationCode(request: unknown): Promise<SmsCodeReceipt> {
    const phone = smsPhone(request)
    if (this.isSmsBlocked || this.running.has('recovery')) {
      throw new DesktopError('BUSY', '验证码请求已提交，请稍后再试。')
    }
    return this.during('sms', () => this.sendCode('/auth/send-sms', phone))
  }

  async passwordRecovery(request: unknown): Promise<PasswordRecoveryAnswer> {
    const { action, ...body } = recoveryRequest(request)
    // A reset with a code in hand may run during an SMS request or the cooldown; only asking for
    // another code may not.
    if (this.running.has('recovery') || this.running.has('sign-in') || (action === 'sms' && this.isSmsBlocked)) {
      throw new DesktopError('BUSY', '请求正在进行，请稍后再试。')
    }
    return this.during<PasswordRecoveryAnswer>('recovery', () =>
      action === 'sms' ? this.sendCode('/auth/send-reset-sms', body.phone) : this.resetPassword(body),
    )
  }

  async acceptQaToken(token: unknown): Promise<SettledAccountState> {
    const { qa, service } = this.dependencies
    if (!qa || service.environment !== 'qa') throw new DesktopError('NOT_FOUND', '此安装包未开启 QA。')
    if (this.running.has('sign-in')) throw new DesktopError('BUSY', '登录正在进行。')
    if (!isToken(token)) throw invalidInput('交接凭证无效。')
    // The token is already here, so the function ignores the signal and sends nothing.
    return this.signIn(async () => token)
  }

  isQaSession(runId: string, generation: number): boolean {
    const { qa, account } = this.dependencies
    // Without a token the answer is false; isQaToken would throw for claims that it can't read.
    if (!qa || !account.token) return false
    return isQaToken(account.token, { environment: qa.environment, runId, generation })
  }

  private get isSmsBlocked(): boolean {
    return this.running.has('sms') || this.smsCooldown?.isRunning === true
  }

  private refuseWhileSigningIn(): void {
    if (this.running.has('sign-in') || this.running.has('recovery')) {
      throw new DesktopError('BUSY', '账户请求正在进行，请稍候。')
    }
  }

  private signIn(obtainToken: (signal: AbortSignal) => Promise<string>): Promise<SettledAccountState> {
    return this.during('sign-in', () => this.dependencies.account.signIn(obtainToken))
  }

  private async obtainToken(route: string, body: object, signal: AbortSignal): Promise<string> {
    return String((await this.dependencies.transport.json(route, { body, signal })).access_token)
  }

  private async sendCode(route: string, phone: string): Promise<SmsCodeReceipt> {
    const { status } = await this.post(route, { phone })
    if (status !== 'submitted') throw new DesktopError('INVALID_SERVICE', '验证码请求尚未确认，请稍后重试。')
    // Set only after the status check, so a request that failed or wasn't confirmed can be
    // repeated at once. 60 s become 60,000 ms here, while the receipt keeps seconds.
    this.smsCooldown = new Cooldown(this.dependencies.clock, smsCooldownSeconds * 1000)
    return { message: '验证码请求已提交，请留意手机短信。', cooldown: smsCooldownSeconds }
  }

  private async resetPassword(body: object): Promise<PasswordResetReceipt> {
    const { status, login_temporarily_limited } = await this.post('/auth/reset-password', body)
    if (status !== 'reset') throw new DesktopError('INVALID_SERVICE', '密码重置结果尚未确认，请稍后重试。')
    const message =
      login_temporarily_limited === true
        ? '密码已更新，登录限制暂未解除，请稍后重试。'
        : '密码已重置，请使用新密码登录。'
    return { message, reset: true }
  }

  private post(route: string, body: object): Promise<Record<string, unknown>> {
    return this.dependencies.transport.json(route, { body, signal: this.dependencies.account.signal })
  }

  /**
   * The caller must have checked that this errand isn't running: the set holds one mark per kind,
   * and the first of two to end would remove it for both.
   */
  private async during<T>(errand: Errand, work: () => Promise<T>): Promise<T> {
    this.running.add(errand)
    try {
      // Without this await the mark would be removed as soon as the promise is returned, while the
      // work still runs.
      return await work()
    } finally {
      this.running.delete(errand)
    }
  }
}
