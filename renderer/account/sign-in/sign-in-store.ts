/*
 * Holds the state of the sign-in card and carries out its requests: signing in, registering,
 * sending a code and finishing a half-done sign-in. Methods check the state, set busy or
 * sendingCode before their first await so that a second click is turned away, and then write the
 * answer back. Successful paths meet in finishSignIn, which either offers the choice of a picture
 * or enters the application. A failed attempt reads the account again, since the desktop may hold
 * an accepted password that submit then finishes through recoverPendingSignIn.
 */
import {
  type AccountState,
  parseReferralCode,
  type RecoverAccountRequest,
  type RegistrationRequest,
} from '../../../common/account/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { ErrorCode } from '../../../common/errors/index.ts'
import {
  askDesktop,
  DesktopRequestClient,
  LatestRun,
  type Navigation,
  type RouteLocation,
  raiseWindowEvent,
  Store,
} from '../../base/index.ts'
import { interfaceLanguage } from '../../i18n/index.ts'
import { CodeCooldown } from '../forms/code-cooldown.ts'
import { rememberedPhone, storePhoneChoice } from './remembered-phone.ts'
import { safeReturnPath } from './safe-return-path.ts'
import {
  codeRequestProblem,
  registrationProblem,
  type SignInFields,
  signInProblem,
  type Wording,
} from './sign-in-rules.ts'
import { failureStatus, firstSignInState, type SignInState, type SignInStatus } from './sign-in-state.ts'

const profileUnreadable = '账户资料暂时无法读取。'

const asksForRegistration = ({ search }: RouteLocation) => new URLSearchParams(search).get('mode') === 'register'

/** Everything the sign-in card keeps and does, from the first keystroke to entering the application. */
export class SignInStore extends Store<SignInState> {
  /**
   * The countdown writes into the state, so secondsLeft there is the one value that the guard and
   * the button read.
   */
  private readonly cooldown = new CodeCooldown(this.timers, secondsLeft => this.set({ secondsLeft }))
  /**
   * Where loads overlap, the answer of the newest counts, and this one is tied to the store's own
   * signal.
   */
  private readonly agreementLoads = new LatestRun(this.signal)
  /** Not bound to the view: a sign-in that succeeds after the card was left must still be announced. */
  private readonly recoveries = new LatestRun()
  /**
   * Set from the account as last read after a start or a failed attempt; it permits
   * finishIfRestored to act.
   */
  private connectionRetryable = false
  private qaRunId?: string

  constructor(
    private readonly desktop: DesktopApi,
    private readonly router: Navigation['router'],
  ) {
    super(firstSignInState(asksForRegistration(router.state.location) ? 'registration' : 'sign-in'))
  }

  protected override onStart(): void {
    // The constructor takes the mode from the route but not the test run, so the route is read
    // once more before changes to it are followed.
    this.followRoute()
    void this.readPendingAuthentication()
    // Loaded in sign-in mode as well, so the versions can be there when the user switches to
    // registration.
    void this.loadAgreements()
    this.endWithView(
      this.router.subscribe(() => this.followRoute()),
      this.desktop.onAccountRestored(() => void this.finishIfRestored()),
    )
  }

  edit(fields: Partial<SignInFields>): void {
    this.set(fields)
  }

  /**
   * A half-finished sign-in keeps its mode, because finishSignIn decides by the mode whether a
   * picture is to be chosen.
   */
  switchMode(): void {
    const { busy, pending, mode } = this.state
    if (!busy && !pending) this.set({ mode: mode === 'sign-in' ? 'registration' : 'sign-in' })
  }

  setRemember(remember: boolean): void {
    // Switching on replaces a typed number with the remembered one if there is one; an empty one
    // is falsy and leaves the typed number. Switching off changes the flag alone, and storage is
    // untouched until a sign-in succeeds.
    this.set({ remember, phone: (remember && rememberedPhone()) || this.state.phone })
  }

  /** Consent is given to certain versions, so it doesn't outlast them. */
  loadAgreements(): Promise<void> {
    this.set({ versions: undefined, agreementsError: undefined, consent: false })
    return this.agreementLoads.run(
      () => askDesktop(this.desktop.registrationAgreements, '注册协议暂不可用，请重试。'),
      answer => this.set(answer.ok ? { versions: answer.value } : { agreementsError: answer.message }),
    )
  }

  async sendRegistrationCode(): Promise<void> {
    if (this.state.sendingCode || this.state.secondsLeft > 0) return
    const problem = codeRequestProblem(this.state)
    if (problem) return this.showError(problem)
    // Set before the await, so a second call in the same moment stops at the guard above.
    this.set({ sendingCode: true, status: { kind: 'info', wording: { key: 'status.sendingCode' } } })
    try {
      const { message, cooldown } = await DesktopRequestClient.post('/auth/send-sms', { phone: this.state.phone })
      this.set({ status: { kind: 'success', wording: { text: message } } })
      // The countdown begins before sendingCode is cleared, which leaves no gap in which another
      // code could be asked for. After a failure no countdown begins, and the user may try again
      // at once.
      this.cooldown.begin(cooldown)
    } catch (error) {
      this.set({ status: failureStatus(error, { key: 'errors.sendCodeFailed' }) })
    }
    this.set({ sendingCode: false })
  }

  async submit(): Promise<void> {
    const { busy, avatarChoice, pending, mode } = this.state
    // An account that waits for its picture exists already, so submitting again must not register
    // it twice.
    if (busy || avatarChoice) return
    if (pending) return this.recoverPendingSignIn('retry')
    return mode === 'sign-in' ? this.signIn() : this.register()
  }

  /** Giving up is accepted even while a retry runs, whose answer is then dropped. */
  async recoverPendingSignIn(action: RecoverAccountRequest): Promise<void> {
    if (this.state.busy && action === 'retry') return
    this.set({ busy: true })
    // A pause starts a newer run, which makes the answer of a running retry obsolete. Busy is
    // therefore cleared by the answer to the pause.
    await this.recoveries.run(
      () => askDesktop(() => this.desktop.recoverAccount(action)),
      answer => {
        this.set({ busy: false })
        if (answer.ok) this.followRecovery(action, answer.value)
        else this.showError({ text: answer.message }, answer.code)
      },
    )
  }

  leaveAvatarChoice(): void {
    // This is the point at which a registration is announced to the other views; without a choice
    // to leave, nothing happens.
    if (this.state.avatarChoice) this.enterApplication(this.state.avatarChoice.nextPath)
  }

  async copyDiagnostics(): Promise<void> {
    const events = await askDesktop(this.desktop.authDiagnostics)
    // The events are copied as indented JSON, and a failed read leaves the clipboard alone.
    if (events.ok) await askDesktop(() => this.desktop.copyText(JSON.stringify(events.value, null, 2)))
  }

  private async signIn(): Promise<void> {
    const problem = signInProblem(this.state)
    if (problem) return this.showError(problem)
    const { phone, password, remember } = this.state
    await this.authenticate({ key: 'status.loggingIn' }, { key: 'errors.loginFailed' }, async () => {
      const answer = await DesktopRequestClient.post('/auth/login', { phone, password })
      // Reached after the desktop has accepted the password, so a refused number is not
      // remembered.
      storePhoneChoice(remember, phone)
      this.set({ password: '', status: { kind: 'success', wording: { key: 'status.loginSuccess' } } })
      this.finishSignIn(answer.accountRevision, answer.post_login_action.redirect_path)
    })
  }

  private async register(): Promise<void> {
    // Consent and versions come before the field checks in registrationProblem, and narrowing
    // versions here lets the request be typed without a cast.
    const { consent, versions, phone, code, password, invitation } = this.state
    if (!consent) return this.showError({ key: 'errors.agreeRequired' })
    if (!versions) return this.showError({ text: '请等待协议加载完成，或重试加载协议。' })
    const problem = registrationProblem(this.state, interfaceLanguage())
    if (problem) return this.showError(problem)

    const request: RegistrationRequest = {
      phone,
      code,
      password,
      referral_code: parseReferralCode(invitation).code,
      agreements_accepted: consent,
      agreement_versions: versions,
    }
    await this.authenticate({ key: 'status.creatingAccount' }, { key: 'errors.registerFailed' }, async () => {
      const answer = await DesktopRequestClient.post('/auth/register', request)
      const status: SignInStatus = { kind: 'success', wording: { key: 'status.registerSuccess' } }
      // The phone stays, while the secrets and the used invitation go. The mode is still
      // registration, so finishSignIn offers the picture next.
      this.set({ password: '', code: '', invitation: '', status })
      this.finishSignIn(answer.accountRevision, answer.post_login_action.redirect_path)
    })
  }

  private async authenticate(progress: Wording, failure: Wording, attempt: () => Promise<void>): Promise<void> {
    this.set({ busy: true, status: { kind: 'info', wording: progress } })
    try {
      await attempt()
    } catch (error) {
      // Shown first, then possibly replaced by the account's own message. Busy lasts until that
      // read is done, so a new submit already knows whether the sign-in is pending.
      this.set({ status: failureStatus(error, failure) })
      // The password may have been accepted before something else failed.
      await this.readPendingAuthentication()
    }
    this.set({ busy: false })
  }

  private followRecovery(action: RecoverAccountRequest, account: AccountState): void {
    // An account that is signed in ends the matter whichever action was asked. Otherwise a pause
    // clears the notice, and a failed retry says what the account reports.
    this.set({ pending: account.pendingAuthentication === true })
    if (account.status === 'signed-in') this.finishPendingSignIn(account.revision)
    else if (action === 'pause') this.set({ status: undefined })
    else this.showAccountProblem(account)
  }

  private async readPendingAuthentication(): Promise<void> {
    const account = await this.readAccount()
    if (!account) return
    this.connectionRetryable = account.connectionRetryable === true
    // The shell starts its connection recovery when it sees this state.
    if (this.connectionRetryable) raiseWindowEvent('vrd:account-changed')
    this.set({ pending: account.pendingAuthentication === true })
    if (!account.pendingAuthentication) return
    // The desktop finishes a pending sign-in without them, as recoverAccount is sent only the
    // action.
    this.set({ password: '', code: '' })
    this.showAccountProblem(account)
  }

  private async finishIfRestored(): Promise<void> {
    // A function, because it is asked again after the await: a retry or a choice of picture may
    // have begun while the account was read.
    const isWaiting = () => this.connectionRetryable && !this.state.busy && !this.state.avatarChoice
    if (!isWaiting()) return
    const account = await this.readAccount()
    if (!account || !isWaiting()) return
    this.set({ pending: account.pendingAuthentication === true })
    if (account.status !== 'signed-in') return
    // Cleared so that another restored event doesn't finish the same sign-in twice.
    this.connectionRetryable = false
    this.finishPendingSignIn(account.revision)
  }

  private async readAccount(): Promise<AccountState | undefined> {
    const snapshot = await askDesktop(this.desktop.snapshot)
    // A failed read and a closed card both give undefined, so callers stop without touching the
    // state.
    return snapshot.ok && !this.ended ? snapshot.value.account : undefined
  }

  /** What was still missing has come, and must not stand behind the choice of a picture. */
  private finishPendingSignIn(revision: number): void {
    this.set({ status: undefined })
    this.finishSignIn(revision)
  }

  private finishSignIn(revision: number, suggestedPath?: string): void {
    // The page the user was heading for outranks the path from the answer. A recovery has no such
    // path, and safeReturnPath turns what it doesn't accept into /home.
    const nextPath = safeReturnPath(this.router.state.location.state?.returnTo ?? suggestedPath)
    // With the card gone nobody could choose a picture, so a registration is announced at once.
    if (!this.ended && this.state.mode === 'registration') this.set({ avatarChoice: { nextPath, revision } })
    else this.enterApplication(nextPath)
  }

  private enterApplication(path: string): void {
    // Raised before the check below, because the other views must learn of the account even when
    // the card is gone. Replacing the entry keeps the back button from returning to the sign-in.
    raiseWindowEvent('vrd:account-changed')
    // Whoever left the card while the answer was on its way stays where they went.
    if (!this.ended) this.router.navigate(path, { replace: true })
  }

  private followRoute(): void {
    const { location } = this.router.state
    // The route can turn registration on but not off, so a switch made by the user on a plain
    // route survives later changes of it.
    if (asksForRegistration(location)) this.set({ mode: 'registration' })
    const qaRunId = location.state?.qaRunId
    // The id is remembered, so further changes of the route within the same run don't wipe what
    // was typed.
    if (qaRunId && qaRunId !== this.qaRunId) this.beginQaRun()
    this.qaRunId = qaRunId
  }

  private beginQaRun(): void {
    const emptyForm = { phone: '', password: '', code: '', consent: false }
    this.set({ ...emptyForm, mode: 'registration', status: undefined, avatarChoice: undefined })
    this.cooldown.end()
  }

  private showAccountProblem({ message }: AccountState): void {
    // The code of the previous status is carried over: when UPDATE_REQUIRED is followed by the
    // account's message, the update panel stays. An empty message gives way to the fallback.
    this.showError({ text: message || profileUnreadable }, this.state.status?.code)
  }

  private showError(wording: Wording, code?: ErrorCode): void {
    this.set({ status: { kind: 'error', wording, code } })
  }
}
