export interface NotificationPreferences {
  messageNotificationsEnabled: boolean
  taskNotificationsEnabled: boolean
  notificationSoundEnabled: boolean
}

/** A switch that was never set is on; one that holds anything but `true` is off. */
export function normalizeNotificationPreferences(
  source: { readonly [Switch in keyof NotificationPreferences]?: unknown } = {},
): NotificationPreferences {
  const isOn = (value: unknown) => value === undefined || value === true
  return {
    messageNotificationsEnabled: isOn(source.messageNotificationsEnabled),
    taskNotificationsEnabled: isOn(source.taskNotificationsEnabled),
    notificationSoundEnabled: isOn(source.notificationSoundEnabled),
  }
}
