/*
 * Shows the installed version, the updater's state and the controls to switch channel, check,
 * install or put off an update. It keeps no state: everything is drawn from `snapshot` and the
 * owner's flags, and requests to the desktop go through `runDesktopAction`. Deferring only hides
 * the row that offers the installation; the update itself stays ready.
 */
import type { AppSnapshot } from '../../common/app-snapshot.ts'
import type { BridgeResult } from '../../common/bridge/index.ts'
import { isUpdaterBusy } from '../../common/updates/index.ts'
import { Button, SettingRow } from '../ui/index.ts'
import { UpdateChannelSelector } from './update-channel-selector.tsx'
import './updates-page.css'

export interface UpdatesPageProps {
  snapshot: AppSnapshot
  busy: boolean
  updateDeferred: boolean
  deferUpdate(deferred: boolean): void
  runDesktopAction(action: () => Promise<BridgeResult<unknown>>): Promise<void>
}

const channelNames = { stable: 'Stable · 稳定版', latest: 'Latest · 最新版', internal: '内测版' }

/**
 * Keyed by the snapshot's `platform`; for another platform the lookup is undefined and React
 * renders nothing in its place.
 */
const systemWarnings: Record<string, string> = {
  darwin: '未经 Apple 公证，系统可能要求确认打开。',
  win32: 'Windows 可能显示发布者或 SmartScreen 提示，请核对安装包来源与发布校验信息。',
}

export function UpdatesPage({ snapshot, busy, updateDeferred, deferUpdate, runDesktopAction }: UpdatesPageProps) {
  const { desktop } = window
  const { version, platform, architecture, update } = snapshot
  const isStable = update.channel === 'stable'
  // Checking and switching channel wait for the updater as well as for the owner's `busy`. The
  // install button waits for `busy` alone, as it appears only once the update is ready.
  const cannotLook = busy || isUpdaterBusy(update)

  function lookAgain(action: () => Promise<BridgeResult<unknown>>) {
    // Takes back an earlier "later" first. Otherwise the update found by this search would become
    // ready without its install row being shown.
    deferUpdate(false)
    void runDesktopAction(action)
  }

  // Progress and the install row depend on the phase, but the release notes show whenever the
  // update has some, so they can be read before the download is done and after the installation
  // was put off.
  return (
    <div className="vrd-page" lang="zh-CN">
      <div className="vrd-updates">
        <header>
          <h2>Virelo Desktop</h2>
          <span>{version || '加载中'}</span>
          <small>{`${channelNames[update.channel ?? 'stable']} · ${platform} / ${architecture}`}</small>
        </header>
        <UpdateChannelSelector
          channel={update.channel}
          disabled={cannotLook}
          onSelect={channel => lookAgain(() => desktop.selectUpdateChannel(channel))}
        />
        <SettingRow label={<span role="status">{update.message || '正在检查…'}</span>}>
          <Button disabled={cannotLook} onClick={() => lookAgain(() => desktop.checkUpdates())}>
            检查更新
          </Button>
        </SettingRow>
        {update.phase === 'downloading' && (
          <progress aria-label="新版下载进度" max={100} value={update.progress ?? 0} />
        )}
        {update.phase === 'ready' && !updateDeferred && (
          <SettingRow label={<strong>{`${isStable ? '稳定版' : '新版本'} ${update.version} 已就绪`}</strong>}>
            <div className="vrd-update-actions">
              <Button onClick={() => deferUpdate(true)}>稍后</Button>
              <Button variant="primary" disabled={busy} onClick={() => runDesktopAction(() => desktop.installUpdate())}>
                {isStable ? '安装稳定版并重启' : '更新并重启'}
              </Button>
            </div>
          </SettingRow>
        )}
        <small>
          后台下载并验证发布签名。确认后停止任务、更新并重启；安装失败会尝试恢复原版本。{systemWarnings[platform]}
        </small>
        {update.notes && (
          <section className="vrd-release-notes">
            <h3>版本说明 · {update.version}</h3>
            <p>{update.notes}</p>
          </section>
        )}
        <footer>
          <Button onClick={() => runDesktopAction(() => desktop.openDownloadPage())}>下载与安装说明</Button>
        </footer>
      </div>
    </div>
  )
}
