import { useEffect, useMemo } from 'react'
import type { ConversationRef } from '../../../../common/account/index.ts'
import { useStableCallback } from '../../../base/index.ts'
import type { ConversationPreferences } from '../../service/preferences.ts'
import { SettingsStore } from './settings-store.ts'

interface SettingsOptions {
  /** The conversation is on screen, and the service keeps preferences. */
  enabled: boolean
  /** The settings are open, so they are polled on after the first answer. */
  isOpen: boolean
  onPreferences: (record: ConversationPreferences) => void
  onChanged: () => void
}

export function useSettings({ kind, id }: ConversationRef, options: SettingsOptions): SettingsStore {
  const { enabled, isOpen } = options
  const onPreferences = useStableCallback(options.onPreferences)
  const onChanged = useStableCallback(options.onChanged)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a conversation that is shown again begins afresh.
  const store = useMemo(
    () => new SettingsStore({ conversation: { kind, id }, onPreferences, onChanged }),
    [kind, id, enabled, onPreferences, onChanged],
  )
  useEffect(() => store.start(), [store])
  useEffect(() => {
    if (enabled) return store.watch({ untilKnown: !isOpen })
  }, [store, enabled, isOpen])
  return store
}
