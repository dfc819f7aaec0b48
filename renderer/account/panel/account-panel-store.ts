/*
 * Carries out the changes a user makes to their own account: nickname, password and avatar. The
 * nickname, code and password requests go through one runner, which admits one at a time and turns
 * failures into an error in the state. The avatar change bypasses it and rejects to its caller. A
 * successful nickname or avatar change is merged into the cached profile, and each finished change
 * closes its own dialog and shows a passing notice.
 */
import type { QueryClient } from '@tanstack/react-query'
import { isRecord } from '../../../lib/pure/records.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import {
  type CancelTimer,
  DesktopRequestClient,
  ownAvatarKey,
  parseUserProfile,
  raiseWindowEvent,
  Store,
  type UserProfile,
  userProfileKey,
} from '../../base/index.ts'
import { type AvatarChoice, saveAvatarChoice } from '../avatar/save-avatar-choice.ts'
import { CodeCooldown, defaultCooldownSeconds } from '../forms/code-cooldown.ts'
import { cutCode, emptyNewPassword, type NewPassword, newPasswordProblem } from '../forms/new-password.ts'

const noticeShownMs = 4500
const longestNickname = 20

interface AccountFields extends NewPassword {
  nickname: string
}

/**
 * Dialogs and actions overlap but differ: sending a code has no dialog of its own, and the avatar
 * isn't saved through the runner.
 */
type AccountDialog = 'name' | 'password' | 'avatar'
type AccountAction = 'name' | 'sms' | 'password'

interface AccountPanelState extends AccountFields {
  dialog?: AccountDialog
  running?: AccountAction
  secondsLeft: number
  error?: string
  notice?: string
  codeHint?: string
}

/** Changes to the signed-in account. It belongs to one revision, as does the query cache that it is given. */
export class AccountPanelStore extends Store<AccountPanelState> {
  /**
   * The cooldown reports its seconds into the state, where both the dialog and the check before
   * sending read them.
   */
  private readonly cooldown = new CodeCooldown(this.timers, secondsLeft => this.set({ secondsLeft }))
  private cancelNoticeTimer?: CancelTimer

  constructor(
    private readonly revision: number,
    private readonly queries: QueryClient,
  ) {
    super({ ...emptyNewPassword, nickname: '', secondsLeft: 0 })
  }

  /**
   * Closing first clears the secrets, hint and error of whichever dialog was open. The nickname is
   * set afterwards and starts empty unless given.
   */
  openDialog(dialog: AccountDialog, nickname = ''): void {
    this.closeDialog()
    this.set({ dialog, nickname, notice: undefined })
  }

  /** The cooldown runs on: closing the dialog doesn't unsend the code. */
  closeDialog(): void {
    this.set({ ...emptyNewPassword, dialog: undefined, codeHint: undefined, error: undefined })
  }

  edit(fields: Partial<AccountFields>): void {
    // The code is cleaned on each edit, even one of another field, which leaves a clean code as it
    // was. "1a 2" becomes "12".
    this.set({ ...fields, code: cutCode((fields.code ?? this.state.code).replace(/\D/g, '')) })
  }

  async saveNickname(): Promise<void> {
    const nickname = this.state.nickname.trim()
    // Spreading splits by code point, so an emoji of two UTF-16 units counts once.
    if (!nickname || [...nickname].length > longestNickname) return this.set({ error: '昵称长度须为 1 至 20 个字符。' })
    await this.run('name', async () => {
      // The merge comes before the event, so a listener that reads a cached profile finds the new
      // name.
      await this.mergeIntoProfile(await this.post('/auth/update-profile', { nickname }))
      raiseWindowEvent('vrd:account-changed')
      this.finish('name', '昵称已更新')
    })
  }

  async sendResetCode(phone: string): Promise<void> {
    if (this.state.secondsLeft > 0) return
    await this.run('sms', async () => {
      const answer = await this.post('/auth/send-reset-sms', { phone })
      // Any other answer, such as "queued", is an error and starts no cooldown, so the user can
      // try again at once.
      if (!isRecord(answer) || answer.status !== 'submitted') throw new Error('验证码请求尚未确认，请稍后重试。')
      this.cooldown.begin(defaultCooldownSeconds)
      this.set({ codeHint: '验证码请求已提交，请留意手机短信。' })
    })
  }

  async changePassword(phone: string): Promise<void> {
    // A problem found here is shown without sending anything.
    const error = newPasswordProblem(this.state)
    if (error) return this.set({ error })
    const { code, password } = this.state
    await this.run('password', async () => {
      await this.post('/auth/reset-password', { phone, code, new_password: password })
      this.finish('password', '密码已更新')
    })
  }

  /** A failure goes back to the picker, which shows it. */
  async applyAvatarChoice(choice: AvatarChoice): Promise<void> {
    const answer = await saveAvatarChoice(choice, this.revision)
    // A picture read that is still under way could otherwise overwrite the new one.
    await this.queries.cancelQueries({ queryKey: ownAvatarKey })
    await this.mergeIntoProfile(answer)
    // The uploaded picture is already at hand, whereas a built-in one is known just by its id and
    // has to be read again.
    if (choice.kind === 'upload') this.queries.setQueryData(ownAvatarKey, choice.blob)
    else void this.queries.invalidateQueries({ queryKey: ownAvatarKey })
    this.finish('avatar', '头像已更新')
  }

  /**
   * The revision ties the request to the account the store was made for; after a switch the
   * request is refused.
   */
  private post(path: string, body: object): Promise<unknown> {
    return DesktopRequestClient.post(path, body, { revision: this.revision })
  }

  private async run(action: AccountAction, work: () => Promise<void>): Promise<void> {
    // A second action is dropped silently, not queued.
    if (this.state.running) return
    this.set({ running: action, error: undefined, notice: undefined })
    try {
      await work()
    } catch (error) {
      this.set({ error: failureText(error, '操作未完成，请重试。') })
    }
    // Reached after a failure too, as the catch doesn't rethrow; otherwise the panel would stay
    // locked.
    this.set({ running: undefined })
  }

  private async mergeIntoProfile(answer: unknown): Promise<void> {
    const changed = parseUserProfile(answer)
    // A read that began before the change would bring the old values back.
    await this.queries.cancelQueries({ queryKey: userProfileKey })
    // Read after the cancellation, so the merge builds on what the cache holds then.
    const profile = this.queries.getQueryData<UserProfile>(userProfileKey)
    // The changed fields alone would pass for a whole profile, without phone or membership.
    if (profile) this.queries.setQueryData(userProfileKey, { ...profile, ...changed })
    else void this.queries.invalidateQueries({ queryKey: userProfileKey })
  }

  private finish(dialog: AccountDialog, notice: string): void {
    // The user may have opened another dialog while the request ran, and that one stays open with
    // its input.
    if (this.state.dialog === dialog) this.closeDialog()
    this.set({ notice })
    // Without this, the timer of an earlier notice would cut a later one short: a notice set 3000
    // ms after the first would vanish after 1500.
    this.cancelNoticeTimer?.()
    this.cancelNoticeTimer = this.timers.after(noticeShownMs, () => this.set({ notice: undefined }))
  }
}
