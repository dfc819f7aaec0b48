import { Brain, Cpu } from 'lucide-react'
import type { ComponentType } from 'react'
import type { AccountState } from '../../../common/account/index.ts'
import type { IconSource } from '../../ui/index.ts'
import { loadUpdatesPage } from '../../updates/index.ts'
import { SandboxPage } from '../hosts/sandbox-page.tsx'
import { loadWorkspaceRoute } from '../hosts/workspace-route.tsx'
import type { PageProps } from '../page-props.ts'
import { SettingsNavigation } from '../settings/settings-navigation.tsx'
import { lazyPage } from './lazy-page.tsx'

interface Page {
  title: string
  /** Stands on the page's placeholder. */
  icon: IconSource
  /** The frame draws a bar with the `title`, the page draws its `own`, or there is `none`, and no rail either. */
  header: 'title' | 'own' | 'none'
  /** Stands in the frame's bar, beside the title. */
  Tabs?: ComponentType
  /** `workspace` also admits those who work without an account. */
  access: 'anyone' | 'workspace' | 'account'
  /** `KeptPages` draws it, and only hides it while another page is shown. */
  isKept?: true
  /** A page that has neither a view nor `isKept` is drawn as a placeholder. */
  View?: ComponentType<PageProps> & { prefetch?: () => Promise<unknown> }
  /** The rail's name for it, where that is another. */
  railView?: string
  /** Speaks of restoring the sign-in, where other pages that are closed offer a new one. */
  awaitsRestore?: true
  /** A build may come without this page. Its placeholder can then ask the desktop for its status. */
  hasStatus?: true
}

const accountService = { title: '账户服务', icon: 'Users', header: 'title', access: 'account' } satisfies Page

const settings = {
  title: '设置',
  icon: 'Settings',
  header: 'title',
  Tabs: SettingsNavigation,
  access: 'workspace',
  awaitsRestore: true,
  View: lazyPage(async () => (await import('../settings/settings-shell.tsx')).SettingsShell),
} satisfies Page

const entryPages = () => import('../hosts/entry-pages.tsx')

const table = {
  home: { ...accountService, header: 'own', access: 'workspace', isKept: true },
  workspace: {
    title: '智能体',
    icon: Brain,
    header: 'own',
    access: 'workspace',
    railView: 'agent',
    View: lazyPage(loadWorkspaceRoute),
  },
  library: { title: '云盘', icon: 'FolderOpen', header: 'own', access: 'account', isKept: true, hasStatus: true },
  literature: { title: '文献库', icon: 'Users', header: 'own', access: 'account', isKept: true },
  collaboration: { title: '协作', icon: 'Users', header: 'own', access: 'account', isKept: true },
  plans: { title: '计划', icon: 'CalendarCheck', header: 'own', access: 'workspace', isKept: true },
  sandbox: { title: '沙盒', icon: Cpu, header: 'title', access: 'account', View: SandboxPage },
  updates: {
    title: '版本与更新',
    icon: 'RefreshCw',
    header: 'title',
    access: 'anyone',
    View: lazyPage(loadUpdatesPage),
  },
  billing: {
    title: '订阅与账单',
    icon: 'CreditCard',
    header: 'own',
    access: 'account',
    awaitsRestore: true,
    View: lazyPage(async () => (await import('../hosts/billing-route.tsx')).BillingRoute),
  },
  settings,
  account: { ...settings, railView: 'settings' },
  login: {
    ...accountService,
    header: 'none',
    access: 'anyone',
    View: lazyPage(async () => (await entryPages()).SignInPage),
  },
  'reset-password': {
    ...accountService,
    header: 'none',
    access: 'anyone',
    View: lazyPage(async () => (await entryPages()).ResetPasswordPage),
  },
  legal: accountService,
  /** Every path that names none of the others. */
  unknown: accountService,
} satisfies Record<string, Page>

/** The first segment of a route's path. */
export type AppPage = keyof typeof table

export const pages: Record<AppPage, Page> = table

export function pageOf(pathname: string): AppPage {
  const name = pathname.split('/')[1] || 'workspace'
  return isAppPage(name) ? name : 'unknown'
}

function isAppPage(name: string): name is AppPage {
  return Object.hasOwn(pages, name)
}

export function prefetchPagesWhenIdle(): void {
  for (const { View } of Object.values(pages)) {
    // A page that fails here is asked for again when it is opened, and says so then.
    requestIdleCallback(() => View?.prefetch?.().catch(() => {}))
  }
}

export function isWorkspaceAvailable(account: AccountState): boolean {
  return account.status === 'signed-in' || account.localDevelopment === true || account.localOnly === true
}

export function isOpenTo(page: AppPage, account: AccountState): boolean {
  const { access } = pages[page]
  if (access === 'anyone') return true
  return access === 'workspace' ? isWorkspaceAvailable(account) : account.status === 'signed-in'
}

/** Whether the sign-in takes the page's place. Whoever has a workspace is never sent there. */
export function needsSignIn(page: AppPage, account: AccountState): boolean {
  return account.status === 'signed-out' && !isWorkspaceAvailable(account) && !isOpenTo(page, account)
}
