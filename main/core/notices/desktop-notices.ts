import { type ConversationRef, conversationKey, type DesktopNotice } from '../../../common/account/index.ts'
import { DesktopError, toDesktopError } from '../../../common/errors/index.ts'
import type { ShownNotification } from '../../../shell/index.ts'
import type { DesktopCore } from '../desktop-core.ts'

const maxKeptNotices = 100

export type DesktopNoticesDependencies = Pick<
  DesktopCore,
  'shell' | 'push' | 'presence' | 'mainWindow' | 'closeConfirmation'
>

interface NoticeSource {
  /** Checks that the message is still there to be shown, and adds what opening it takes. */
  resolve(notice: unknown): Promise<DesktopNotice> | undefined
  signedInRevision(): number | undefined
}

interface KeptNotice {
  notice: DesktopNotice
  native?: ShownNotification
}

/** Shows that a message has arrived, once for each conversation, and takes the user there. */
export class DesktopNotices {
  /** By conversation, the newest last. */
  private readonly kept = new Map<string, KeptNotice>()
  /** The conversation whose notice the window was given last. */
  private inWindow: string | undefined

  constructor(
    private readonly core: DesktopNoticesDependencies,
    private readonly source: NoticeSource,
  ) {}

  readonly showDesktopNotice = (notice: DesktopNotice, mode: 'in-app' | 'system', silent: boolean): void => {
    const key = conversationKey(notice.conversation)
    const entry: KeptNotice = { notice }
    this.withdraw(key)
    this.kept.set(key, entry)
    for (const oldKey of [...this.kept.keys()].slice(0, -maxKeptNotices)) this.withdraw(oldKey)
    if (mode === 'system') {
      this.showInSystem(entry, silent)
    } else {
      this.inWindow = key
      this.core.push('vrd:desktop-notice', notice)
    }
  }

  readonly clearDesktopNotices = (conversation?: ConversationRef): void => {
    const keys = conversation ? [conversationKey(conversation)] : [...this.kept.keys()]
    for (const key of keys) this.withdraw(key)
    // Whoever reads along in one conversation still wants to hear of another.
    if (conversation && this.inWindow && !keys.includes(this.inWindow)) return
    this.inWindow = undefined
    this.core.push('vrd:desktop-notice', null)
  }

  /** Does nothing more when the page has unsaved work and the user stays with it. */
  async openConversationFromNotice(notice: unknown): Promise<null> {
    const { presence, closeConfirmation, push } = this.core
    presence.show()
    try {
      const resolved = await this.source.resolve(notice)
      if (!resolved) throw new Error('Nobody can resolve notices')
      if (!(await closeConfirmation.confirmCloseWithWindow())) return null
      if (resolved.revision !== this.source.signedInRevision()) throw new Error('The account has changed')
      push('vrd:desktop-conversation', resolved)
      this.clearDesktopNotices(resolved.conversation)
      return null
    } catch (cause) {
      const message = '这条消息已不可用，或当前账号已变更。请在协作中查看。'
      throw new DesktopError('NOTIFICATION_UNAVAILABLE', message, undefined, { cause })
    }
  }

  /** For the tray: the conversation of the newest notice, or else the list of all. */
  async openNewest(): Promise<void> {
    const showList = () => this.core.push('vrd:desktop-navigate', 'collaboration')
    const newest = [...this.kept.values()].at(-1)
    if (newest) await this.openConversationFromNotice(newest.notice).catch(showList)
    else showList()
  }

  private showInSystem(entry: KeptNotice, silent: boolean): void {
    const { notifications } = this.core.shell
    if (!notifications.isSupported()) return
    try {
      entry.native = notifications.show({ title: 'Virelo', body: entry.notice.title, silent })
    } catch {
      // The message is still counted as unread, and the tray still leads to it.
      return
    }
    entry.native.events.on('click', () => void this.followClick(entry.notice))
    entry.native.events.on('close', () => {
      entry.native = undefined
    })
  }

  private async followClick(notice: DesktopNotice): Promise<void> {
    try {
      await this.openConversationFromNotice(notice)
    } catch (error) {
      const { shell, mainWindow } = this.core
      if (!mainWindow.current) return
      // Nobody is left to tell when not even a message box opens.
      await shell.dialogs.showMessageBox({ type: 'info', message: toDesktopError(error).message }).catch(() => {})
    }
  }

  private withdraw(key: string): void {
    this.kept.get(key)?.native?.close()
    this.kept.delete(key)
  }
}
