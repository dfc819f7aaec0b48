import type { DesktopSection } from '../../../common/presence.ts'
import type { Bitmap, MenuItem, Shell, Tray } from '../../../shell/index.ts'
import { logEvent } from '../log.ts'
import { drawUnreadIcon, drawUnreadOverlay } from './tray-art.ts'

interface TrayDependencies {
  shell: Pick<Shell, 'app' | 'dock' | 'images' | 'createTray'>
  show(): void
  navigate(section: DesktopSection): void
}

const square = (size: number) => ({ width: size, height: size })
const wholeCount = (count: number) => Math.max(0, Math.trunc(count)) || 0

/** The application's signs outside its window: the tray icon with its menu, the dock's badge, the task bar's dot. */
export class TrayController {
  private tray: Tray | undefined
  private windowsArt: { plain: Bitmap; unread: Bitmap; overlay: Bitmap } | undefined
  private messages = 0
  private attention = 0
  private closed = false

  constructor(private readonly dependencies: TrayDependencies) {}

  /** Whether a hidden window could be brought back. */
  get canRestore(): boolean {
    return this.isMac || (this.tray !== undefined && !this.tray.isDestroyed())
  }

  /** Never fails: without a tray, closing the window only minimises it. */
  async start(iconPath: string): Promise<void> {
    try {
      await this.createTray(iconPath)
    } catch (error) {
      logEvent('tray-unavailable', { error: String(error) })
    }
    if (this.closed) this.close()
    else this.update()
  }

  unread(count: number): void {
    this.messages = wholeCount(count)
    this.update()
  }

  tasks(count: number): void {
    this.attention = wholeCount(count)
    this.update()
  }

  close(): void {
    this.closed = true
    this.tray?.destroy()
    this.tray = undefined
    this.dependencies.shell.dock.setBadge('')
  }

  private get isMac(): boolean {
    return this.dependencies.shell.app.platform === 'darwin'
  }

  private async createTray(iconPath: string): Promise<void> {
    const { shell, show } = this.dependencies
    const plain = await shell.images.load(iconPath, square(this.isMac ? 18 : 24))
    if (!plain) return
    if (shell.app.platform === 'win32') {
      const overlay = await shell.images.resize(drawUnreadOverlay(), square(16))
      this.windowsArt = { plain, unread: drawUnreadIcon(plain), overlay }
    }
    this.tray = await shell.createTray(plain)
    if (!this.isMac) this.tray?.events.on('click', show)
  }

  private update(): void {
    if (this.closed) return
    const { messages, attention, tray, windowsArt } = this
    const { dock } = this.dependencies.shell
    const total = messages + attention
    const menu = this.menu()

    tray?.setMenu(menu)
    tray?.setToolTip(total ? `Virelo · ${messages} 条未读消息 · ${attention} 个任务提醒` : 'Virelo · 正在运行')
    if (this.isMac) {
      const badge = total > 99 ? '99+' : String(total || '')
      dock.setBadge(badge)
      dock.setMenu(menu)
      tray?.setTitle(badge)
    }
    if (windowsArt) {
      if (total) dock.setOverlay(windowsArt.overlay, `${messages} 条未读消息，${attention} 个任务提醒`)
      else dock.setOverlay(undefined, '')
      tray?.setImage(total ? windowsArt.unread : windowsArt.plain)
    }
  }

  private menu(): MenuItem[] {
    const { messages, attention } = this
    const { shell, show, navigate } = this.dependencies
    return [
      { label: '打开 Virelo', click: show },
      { label: messages ? `协作 · ${messages} 条未读消息` : '协作消息', click: () => navigate('collaboration') },
      { label: attention ? `任务 · ${attention} 个提醒` : '查看任务', click: () => navigate('tasks') },
      { label: '设置', click: () => navigate('settings') },
      'separator',
      { label: '退出 Virelo', click: () => shell.app.quit() },
    ]
  }
}
