/*
 * Lets the user name this computer and open it to phones of the same account. The page owns one
 * DeviceStore; the switch, the button and the name form all send their commands through it, and
 * the outcome comes back as `device`, `saving` and `result`. Only the text being typed is kept
 * outside the store, in NameForm.
 */
import { type FormEvent, useState } from 'react'
import type { DeviceIdentityRecord, DeviceState, DeviceStatus } from '../../../common/remote/index.ts'
import { DeviceStore, useOwnedStore, useStore } from '../../base/index.ts'
import { Button, Input, Section, SettingRow, Switch } from '../../ui/index.ts'
import './device-settings.css'

const statusNotes: Record<DeviceStatus, string> = {
  'sign-in-required': '登录后可让同账号手机发现这台电脑。',
  online: '已连接，同账号手机可继续工作。',
  connecting: '正在连接',
  offline: '暂时离线，连接恢复后自动重试',
  disabled: '开启后可从同账号手机访问本机，创建项目时在手机上选择保存位置。',
}

/**
 * The device's own message wins over the fixed note. Before the device is known, the note for
 * `disabled` is shown.
 */
const noteOf = (device?: DeviceState) => device?.message ?? statusNotes[device?.status ?? 'disabled']

export function DeviceSettingsPage() {
  const store = useOwnedStore(() => new DeviceStore(window.desktop))
  // While `device` is undefined, the switch is off and disabled, and the name field can't be
  // edited.
  const { device, saving, result } = useStore(store)
  return (
    <Section heading="本机与多端互联" className="vrd-device-settings">
      <SettingRow label="本机标识" note="手机上会用这个名字显示这台电脑，支持中文。">
        <NameForm store={store} identity={device?.identity} saving={saving} />
      </SettingRow>
      <SettingRow label="多端互联" note={noteOf(device)}>
        <Switch
          // A new switch for the first state: the old one would slide there from "off".
          key={String(!device)}
          aria-label="多端互联"
          checked={device?.enabled ?? false}
          disabled={!device || saving || device.status === 'sign-in-required'}
          onCheckedChange={on => store.send({ kind: on ? 'authorize-projects' : 'disable' })}
        />
      </SettingRow>
      {device?.enabled && device.scope === 'legacy-workspace' && (
        <SettingRow label="当前沿用此前开放的项目范围">
          <Button variant="secondary" disabled={saving} onClick={() => store.send({ kind: 'authorize-projects' })}>
            开放此账号全部项目
          </Button>
        </SettingRow>
      )}
      {result && (
        <p role="status" data-failed={result.failed || undefined}>
          {result.text}
        </p>
      )}
    </Section>
  )
}

interface NameFormProps {
  store: DeviceStore
  identity?: DeviceIdentityRecord
  saving: boolean
}

function NameForm({ store, identity, saving }: NameFormProps) {
  const stored = identity?.name ?? ''
  // `stored` in the field is the name that the text was started from, which tells a changed name
  // apart from typing.
  const [field, setField] = useState({ text: stored, stored })
  // Setting state during render makes React render again before the old text is shown. It ends
  // there, as both names are then equal. A name that changes in the store thus replaces what was
  // typed, while a failed rename, which leaves the name as it was, keeps the text.
  if (field.stored !== stored) setField({ text: stored, stored })
  // Spaces around the name are no change: with `Mac` stored, `Mac ` can't be saved, nor can a
  // blank field.
  const canSave = identity && !saving && field.text.trim() !== '' && field.text.trim() !== stored

  function save(event: FormEvent) {
    event.preventDefault()
    if (canSave) void store.send({ kind: 'rename', name: field.text, revision: identity.revision })
  }

  return (
    <form onSubmit={save}>
      <Input
        aria-label="本机标识"
        placeholder="为这台电脑起个名字"
        value={field.text}
        disabled={!identity}
        // `disabled` would throw the keyboard's focus out of the field with each Enter.
        readOnly={saving}
        onChange={event => setField({ text: event.target.value, stored })}
      />
      <Button type="submit" variant="secondary" disabled={!canSave}>
        保存
      </Button>
    </form>
  )
}
