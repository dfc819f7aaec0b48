import { useGuardedNavigate, useLocation } from '../../base/index.ts'
import { AccountPanel, Configuration } from '../later-pages.ts'

const sections = [
  { section: 'account', label: '账户' },
  { section: 'configuration', label: '配置' },
] as const

interface SettingsShellProps {
  revision: number
  /** Without an account there is only the configuration. */
  signedIn: boolean
  nickname?: string
  version: string
  channel: string
  busy: boolean
  onLogout: (clearBrowserData: boolean) => void
}

export function SettingsShell({ signedIn, onLogout, ...props }: SettingsShellProps) {
  const section = useSection()
  return (
    // Keyed, so that each section begins at its top.
    <div key={section} className="vrd-page">
      <div>
        {signedIn && section === 'account' ? (
          <AccountPanel {...props} onLogout={() => onLogout(false)} />
        ) : (
          <Configuration {...props} />
        )}
      </div>
    </div>
  )
}

/** Stands in the page's header, beside its title. */
export function SettingsNavigation() {
  const shown = useSection()
  const navigate = useGuardedNavigate()
  return (
    <nav className="vrd-workspace-tabs" aria-label="设置导航">
      {sections.map(({ section, label }) => (
        <button
          key={section}
          type="button"
          aria-current={section === shown ? 'page' : undefined}
          onClick={() => navigate(`/settings/${section}`)}
        >
          {label}
        </button>
      ))}
    </nav>
  )
}

function useSection(): (typeof sections)[number]['section'] {
  return useLocation().pathname === '/settings/configuration' ? 'configuration' : 'account'
}
