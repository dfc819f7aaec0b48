import type { AppSnapshot } from '../../../common/app-snapshot.ts'
import { useStore } from '../../base/index.ts'
import { EmptyState } from '../../ui/index.ts'
import { SettingsShell } from '../settings/settings-shell.tsx'
import { FeaturePlaceholder } from './feature-placeholder.tsx'
import { type AppPage, isOpenTo, isSettingsPage } from './pages.ts'
import type { RootStore } from './root-store.ts'

export function RoutedPage({ root, snapshot, page }: { root: RootStore; snapshot: AppSnapshot; page: AppPage }) {
  const busy = useStore(root, state => state.busy)
  const { account, version, channel } = snapshot
  const signedIn = account.status === 'signed-in'

  if (!isOpenTo(page, account) && (isSettingsPage(page) || page === 'billing')) {
    return (
      <EmptyState icon="UserRound" heading="正在恢复 Virelo 登录">
        <p>可以重试恢复登录，或重新登录 VL 账户。</p>
      </EmptyState>
    )
  }
  if (isSettingsPage(page)) {
    return (
      <SettingsShell
        revision={account.revision ?? 0}
        signedIn={signedIn}
        nickname={account.nickname}
        version={version}
        channel={channel}
        busy={busy}
        onLogout={clearBrowserData => root.runDesktopAction(() => window.desktop.logout({ clearBrowserData }))}
      />
    )
  }
  if (page === 'sandbox' && signedIn) {
    return (
      <EmptyState icon="FlaskConical" heading="沙盒维护中">
        <p>Server 2.0 暂不提供沙盒服务。</p>
      </EmptyState>
    )
  }
  // Every start passes through here: asking for a sign-in that is about to be restored would only flash.
  if (page === 'home' && account.status === 'restoring') return null

  const feature = page === 'home' ? 'workspace' : page
  return (
    <FeaturePlaceholder
      page={feature}
      account={account}
      onAskStatus={() => root.runDesktopAction(() => window.desktop.accessFeature(feature))}
    />
  )
}
