import { isDeepStrictEqual } from 'node:util'
import type { NotificationPreferences } from '../../../common/settings/index.ts'

interface SettingsSnapshot {
  value: NotificationPreferences
  /** False once the user has changed the settings. */
  current(): boolean
}

/** Settings are read afresh for every notice. This only tells a delivery that they changed under it. */
export class NotificationSettingsCache {
  private generation = 0
  private value: NotificationPreferences | undefined

  constructor(private readonly read: () => Promise<NotificationPreferences>) {}

  changed(settings: NotificationPreferences): void {
    if (isDeepStrictEqual(settings, this.value)) return
    this.value = { ...settings }
    this.generation++
  }

  reset(): void {
    this.value = undefined
    this.generation++
  }

  async snapshot(): Promise<SettingsSnapshot> {
    const { generation } = this
    const current = () => generation === this.generation
    const value = await this.read()
    if (current()) this.value = { ...value }
    return { value, current }
  }
}
