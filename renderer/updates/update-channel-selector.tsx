/*
 * Offers the stable and the latest channel as two buttons, marks the current one and leaves the
 * switching to `onSelect`. Pressing the marked one calls it too, so it also serves to look again.
 */
import type { PublicChannel, UpdateChannel } from '../../common/updates/index.ts'
import { Button } from '../ui/index.ts'

interface UpdateChannelSelectorProps {
  channel?: UpdateChannel
  disabled: boolean
  onSelect(channel: PublicChannel): void
}

export function UpdateChannelSelector({ channel, disabled, onSelect }: UpdateChannelSelectorProps) {
  // Someone on the internal channel gets no choice here.
  if (channel === 'internal') return null
  const choice = (offered: PublicChannel, label: string) => {
    // With no channel set, stable counts as the current one.
    const pressed = offered === (channel ?? 'stable')
    return (
      <Button
        variant={pressed ? 'primary' : 'secondary'}
        aria-pressed={pressed}
        disabled={disabled}
        onClick={() => onSelect(offered)}
      >
        {label}
      </Button>
    )
  }
  return (
    <section className="vrd-update-channels" aria-label="更新通道">
      <h3>选择要安装的版本</h3>
      <small>选择后检查并下载对应版本，显示版本号后由你确认安装。安装稳定版后，后续检查更新将跟随稳定版。</small>
      <div className="vrd-update-actions">
        {choice('stable', '安装最新稳定版')}
        {choice('latest', '安装最新版')}
      </div>
    </section>
  )
}
