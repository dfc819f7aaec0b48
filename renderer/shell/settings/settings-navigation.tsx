/*
 * Draws the tabs of the settings and takes the current one from the path, so no state of its own
 * can disagree with it. A click only asks the guarded navigation to go there.
 */
import { useGuardedNavigate, useLocation } from '../../base/index.ts'

const sections = [
  { section: 'account', label: '账户' },
  { section: 'configuration', label: '配置' },
] as const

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

export function useSection(): (typeof sections)[number]['section'] {
  // A path other than this exact one counts as the account section, so `/settings` does too.
  return useLocation().pathname === '/settings/configuration' ? 'configuration' : 'account'
}
