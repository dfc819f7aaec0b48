/*
 * Draws one settings page, whose content follows the section chosen in the navigation and the
 * state of the account. The account panel needs both a signed-in account and the section
 * `account`; any other combination falls through to the configuration. The snapshot's account
 * revision goes down to each part that takes one.
 */
import { AccountPanel } from '../../account/index.ts'
import { CloudUsageSettings, DeviceSettingsPage } from '../../remote/index.ts'
import type { PageProps } from '../page-props.ts'
import { AboutPage } from './about-page.tsx'
import { AppSettingsForm } from './app-settings-form.tsx'
import { useSection } from './settings-navigation.tsx'
import './settings.css'

/** Without an account there is only the configuration. */
export function SettingsShell({ snapshot, busy, runDesktopAction }: PageProps) {
  const { account, version, channel } = snapshot
  // Also the key of the usage settings below, so that a new revision mounts them afresh.
  const revision = account.revision ?? 0
  const section = useSection()
  return (
    // Keyed, so that each section begins at its top.
    <div key={section} className="vrd-page">
      <div>
        {account.status === 'signed-in' && section === 'account' ? (
          <AccountPanel
            revision={revision}
            nickname={account.nickname}
            version={version}
            channel={channel}
            busy={busy}
            onLogout={() => runDesktopAction(() => window.desktop.logout({ clearBrowserData: false }))}
          />
        ) : (
          <>
            {!account.localOnly && <DeviceSettingsPage />}
            {account.status === 'signed-in' && <CloudUsageSettings key={revision} revision={revision} />}
            <AppSettingsForm revision={revision} busy={busy} />
            <AboutPage version={version} />
          </>
        )}
      </div>
    </div>
  )
}
