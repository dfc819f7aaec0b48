/*
 * Draws the navigation rail: the brand, links to the pages, a place for the project sidebar, and a
 * footer with updates, settings and the account. The active view marks the current row. One
 * collapsed flag, kept in local storage, decides between the narrow and the wide form: narrow,
 * rows get tooltips and quick entries take the place of the sidebar. `item` builds the page rows,
 * so a view's name has to match its route.
 */
import { type ComponentProps, type Ref, useState } from 'react'
import { hasFoundUpdate, type UpdateState } from '../../../common/updates/index.ts'
import { storeLocally, useGuardedNavigate } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { classNames, Icon, type IconName, RowButton } from '../../ui/index.ts'
import { SidebarUpdateButton } from '../../updates/index.ts'
import { loadQuickEntries } from '../../workspace/index.ts'
import { lazyPage } from '../root/lazy-page.tsx'
import { AccountEntry } from './account-entry.tsx'
import { SidebarTogglePortal } from './sidebar-toggle-portal.tsx'
import { UpdateDot } from './update-dot.tsx'
import { useUnreadTotal } from './use-unread-total.ts'
import './rail.css'

/**
 * Loaded on demand, since just a collapsed rail with a workspace needs it.
 */
const QuickEntries = lazyPage(loadQuickEntries)

const collapsedKey = 'vir_sidebar_collapsed_v1'

/**
 * A key is used three ways: `library` is the view to compare with, the route `/library` and the
 * message `nav.library`. Renaming one means changing all of these.
 */
const railItems = [
  { key: 'library', icon: 'FolderOpen' },
  { key: 'collaboration', icon: 'Users' },
  { key: 'plans', icon: 'CalendarCheck' },
] as const

interface NavigationRailProps {
  /**
   * Compared with the row names; `settings` and `billing` mark the account entry when signed in.
   */
  activeView: string
  signedIn: boolean
  nickname?: string
  update: UpdateState
  /**
   * When false, the quick entries, the sidebar's place and the signed-out settings row are not
   * shown.
   */
  workspaceAvailable: boolean
  accountRevision: number
  /** The edition without accounts, where there is nothing to sign in to. */
  localOnly?: boolean
  /** Receives the place for the project and session sidebar. */
  workspaceHostRef?: Ref<HTMLDivElement>
}

export function NavigationRail(props: NavigationRailProps) {
  const { activeView, signedIn, update, workspaceAvailable, localOnly } = props
  // Puts a dot on the account entry and, while signed out, on the updates row, which is there even
  // in the edition without accounts.
  const updateAvailable = hasFoundUpdate(update)
  const { translate, language } = useMessages('shell')
  const navigate = useGuardedNavigate()
  // Read in a function, so storage is asked at the first render and not at later ones. Anything
  // but `1`, including no entry, means expanded.
  const [collapsed, setCollapsed] = useState(() => localStorage.getItem(collapsedKey) === '1')
  const unread = useUnreadTotal(signedIn, activeView === 'collaboration')

  // `collapsed` keeps its old value through both lines: from expanded, the state becomes true and
  // `1` is stored.
  function toggle() {
    setCollapsed(!collapsed)
    storeLocally(collapsedKey, collapsed ? '0' : '1')
  }

  // `more` is spread last, so a prop given there wins over the one set here.
  const item = (view: string, icon: IconName, label: string, more?: ComponentProps<typeof RowButton>) => (
    <RowButton
      key={view}
      mark={<Icon name={icon} />}
      current={activeView === view}
      title={collapsed ? label : undefined}
      onClick={() => navigate(`/${view}`)}
      {...more}
    >
      {label}
    </RowButton>
  )

  // The comparison matters: `unread && …` would make React print a 0, while false draws nothing.
  const unreadBadge = unread > 0 && (
    <span className="vrd-count" role="img" aria-label={translate('unreadMessages', { count: unread })}>
      {unread}
    </span>
  )

  // The sidebar's place is hidden rather than removed, so its element, and what is drawn into it,
  // outlasts collapsing.
  return (
    <nav
      className="vrd-rail sidebar"
      lang={language}
      aria-label={language === 'zh-CN' ? '主导航' : 'Main navigation'}
      data-collapsed={collapsed ? '' : undefined}
    >
      <SidebarTogglePortal
        collapsed={collapsed}
        label={translate(collapsed ? 'expandNav' : 'collapseNav')}
        onToggle={toggle}
      />
      <div className="vrd-rail-group">
        <RowButton
          className="vrd-brand"
          mark={<img src="/brand/virelo-logo.png" alt="" draggable={false} />}
          aria-label={translate('goHome')}
          title={collapsed ? 'Virelo' : undefined}
          onClick={() => navigate('/home')}
        >
          Virelo
        </RowButton>
        {item('home', 'SquarePen', translate('newTask'))}
        {railItems.map(({ key, icon }) =>
          item(key, icon, translate(`nav.${key}`), { value: key === 'collaboration' && unreadBadge }),
        )}
      </div>
      {collapsed && workspaceAvailable && <QuickEntries accountRevision={props.accountRevision} />}
      <div className="vrd-projects" ref={props.workspaceHostRef} hidden={collapsed || !workspaceAvailable} />
      {/* Every start is signed out for a moment, until the account is restored. */}
      <div className={classNames('vrd-rail-footer', !signedIn && 'vrd-when-slow')}>
        <SidebarUpdateButton update={update} collapsed={collapsed} />
        {!signedIn && item('updates', 'RefreshCw', '版本更新', { value: updateAvailable && <UpdateDot /> })}
        {!signedIn &&
          workspaceAvailable &&
          item('settings', 'Settings', translate('accountMenu.preferences'), {
            // Popovers that hang on the account entry hang here where there is none.
            className: classNames(localOnly && 'sidebar-user-entry'),
          })}
        {!localOnly && (
          <AccountEntry
            signedIn={signedIn}
            nickname={props.nickname}
            collapsed={collapsed}
            current={signedIn && (activeView === 'settings' || activeView === 'billing')}
            updateAvailable={updateAvailable}
          />
        )}
      </div>
    </nav>
  )
}
