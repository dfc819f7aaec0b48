/*
 * Turns tasks that carry an attention item into system notifications. announce picks the matters
 * not yet handled, waits for the settings, then marks each as handled and shows those that are
 * wanted and out of sight. The open notifications are kept too, so that a reset or switching them
 * off can close them.
 */
import type { WindowPresence } from '../../../common/presence.ts'
import type { NotificationPreferences } from '../../../common/settings/index.ts'
import type { AttentionItem, AttentionKind, TaskOverview } from '../../../common/workbench/index.ts'
import type { Notifications, ShownNotification } from '../../../shell/index.ts'
import { NotificationSettingsCache } from '../../account/index.ts'
import type { ControlScope } from './control-identity.ts'

const bodies: Record<AttentionKind, string> = {
  waiting: '有任务需要你处理，请打开主对话查看。',
  completed: '有任务已完成，可以查看结果。',
  failed: '有任务需要查看执行结果。',
  interrupted: '有任务需要查看执行结果。',
}

/**
 * Carries the scope it was found in, so that whoever receives the click can check whether that
 * scope still holds.
 */
export interface NotifiedMatter {
  scope: ControlScope
  taskId: string
  attention: AttentionItem
}

interface TaskNotificationsDependencies {
  notifications: Notifications
  presence(): WindowPresence
  preferences(): Promise<NotificationPreferences>
  clicked(matter: NotifiedMatter): void
}

/** Tells the user once of each matter that needs attention, unless it is in front of their eyes. */
export class TaskNotifications {
  /** The task that the window has on screen. */
  viewing: string | null = null
  private readonly handled = new Set<string>()
  private readonly shown = new Set<ShownNotification>()
  private readonly settings: NotificationSettingsCache

  constructor(private readonly dependencies: TaskNotificationsDependencies) {
    this.settings = new NotificationSettingsCache(dependencies.preferences)
  }

  async announce({ tasks }: TaskOverview, scope: ControlScope): Promise<void> {
    // The empty array makes flatMap drop tasks without an attention item.
    const matters = tasks.flatMap(({ taskId, attention }) => (attention ? { scope, taskId, attention } : []))
    const fresh = matters.filter(matter => !this.handled.has(keyOf(matter)))
    if (fresh.length === 0) return
    const { value, current } = await this.settings.snapshot()
    // The account may have changed during the wait. The check then throws before anything is
    // marked or shown.
    scope.check()
    const isWanted = current() && value.taskNotificationsEnabled && this.dependencies.notifications.isSupported()
    for (const matter of fresh) {
      // Marked even if nothing is shown, so a matter that was in sight, or came while
      // notifications were off, is not announced later.
      this.handled.add(keyOf(matter))
      if (isWanted && !this.isInSight(matter.taskId)) this.show(matter, !value.notificationSoundEnabled)
    }
  }

  preferencesChanged(preferences: NotificationPreferences): void {
    this.settings.changed(preferences)
    if (!preferences.taskNotificationsEnabled) this.withdraw()
  }

  /**
   * Forgetting the handled keys lets the same matters be announced again.
   */
  reset(): void {
    this.viewing = null
    this.settings.reset()
    this.handled.clear()
    this.withdraw()
  }

  private isInSight(taskId: string): boolean {
    const { visible, focused, minimized } = this.dependencies.presence()
    // A task that is on screen in a minimized or unfocused window does not count as seen and is
    // still announced.
    return visible && focused && !minimized && this.viewing === taskId
  }

  private show(matter: NotifiedMatter, silent: boolean): void {
    const { notifications, clicked } = this.dependencies
    const notification = notifications.show({ title: 'Virelo 任务状态', body: bodies[matter.attention.kind], silent })
    this.shown.add(notification)
    notification.events.on('click', () => clicked(matter))
    notification.events.on('close', () => this.shown.delete(notification))
    notification.events.on('failed', () => this.shown.delete(notification))
  }

  private withdraw(): void {
    // Walks a copy, because closing can run the close handler, which deletes from the set.
    for (const notification of [...this.shown]) notification.close()
    this.shown.clear()
  }
}

/**
 * JSON keeps the two parts apart: a with b:c and a:b with c differ here, while joining by colons
 * gives a:b:c for both. The scope is not in the key, so the handled keys must be cleared when the
 * account changes.
 */
function keyOf({ taskId, attention }: NotifiedMatter): string {
  return JSON.stringify([taskId, attention.id])
}
