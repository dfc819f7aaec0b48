/*
 * Joins one setting of the store to a settings row. It selects the shown value by name and hands
 * it to the render function together with a `save` that sends a patch of this one key.
 */
import type { ReactNode } from 'react'
import type { AppSettingsPatch, AppSettingsRecord } from '../../../common/settings/index.ts'
import { useStore } from '../../base/index.ts'
import { SettingRow } from '../../ui/index.ts'
import { type AppSettingsStore, shownSettings } from './app-settings-store.ts'

export interface SettingProps<Name extends keyof AppSettingsPatch> {
  store: AppSettingsStore
  name: Name
  label: string
  note?: string
  error?: ReactNode
  children: (value: AppSettingsRecord[Name], save: (value: AppSettingsRecord[Name]) => Promise<void>) => ReactNode
}

/** The row of one setting. A change of another setting doesn't redraw it. */
export function Setting<Name extends keyof AppSettingsPatch>({ store, name, children, ...row }: SettingProps<Name>) {
  const value = useStore(store, state => shownSettings(state)?.[name])
  const save = (next: AppSettingsRecord[Name]) => store.save({ [name]: next })
  // Only undefined, after a failed first read, gives the dash. Null is a stored value, as with the
  // default model, and reaches `children`.
  return <SettingRow {...row}>{value === undefined ? <small>—</small> : children(value, save)}</SettingRow>
}
