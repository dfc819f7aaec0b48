import type { AccountState } from '../../../common/account/index.ts'

const appPageTitles = new Map([
  ['workspace', '智能体'],
  ['library', '云盘'],
  ['literature', '文献库'],
  ['collaboration', '协作'],
  ['plans', '计划'],
  ['sandbox', '沙盒'],
  ['updates', '版本与更新'],
  ['account', '设置'],
  ['settings', '设置'],
  ['billing', '订阅与账单'],
])

const pagesWithOwnHeader = ['home', 'workspace', 'library', 'literature', 'collaboration', 'plans']
const pagesWithoutAccount = ['login', 'reset-password', 'updates']
const workspacePages = ['home', 'workspace', 'plans', 'settings', 'account']

/** The first segment of a route's path. */
export type AppPage = string

export function pageOf(pathname: string): AppPage {
  return pathname.split('/')[1] || 'workspace'
}

export function pageTitle(page: AppPage): string {
  return appPageTitles.get(page) ?? '账户服务'
}

export function hasOwnHeader(page: AppPage): boolean {
  return pagesWithOwnHeader.includes(page)
}

export function isSettingsPage(page: AppPage): boolean {
  return page === 'settings' || page === 'account'
}

export function isWorkspaceAvailable(account: AccountState): boolean {
  return account.status === 'signed-in' || account.localDevelopment === true || account.localOnly === true
}

export function isOpenTo(page: AppPage, account: AccountState): boolean {
  if (account.status === 'signed-in' || pagesWithoutAccount.includes(page)) return true
  return isWorkspaceAvailable(account) && workspacePages.includes(page)
}

/** Whether the sign-in takes the page's place. Whoever has a workspace is never sent there. */
export function needsSignIn(page: AppPage, account: AccountState): boolean {
  return account.status === 'signed-out' && !isWorkspaceAvailable(account) && !isOpenTo(page, account)
}
