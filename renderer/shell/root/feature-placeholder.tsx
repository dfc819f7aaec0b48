/*
 * Draws an empty state for a page that has no view, with words that depend on whether `isOpenTo`
 * admits the account. A signed-in account is admitted to every page, so the button for the status
 * and the one for the sign-in don't appear together.
 */
import type { AccountState } from '../../../common/account/index.ts'
import { useGuardedNavigate } from '../../base/index.ts'
import { Button, EmptyState } from '../../ui/index.ts'
import { type AppPage, isOpenTo, pages } from './pages.ts'

interface FeaturePlaceholderProps {
  page: AppPage
  account: AccountState
  /**
   * Runs from the status button, which of all pages only `library` has.
   */
  onAskStatus: () => void
}

/** Stands where this account, or this version, has no page to show. */
export function FeaturePlaceholder({ page, account, onAskStatus }: FeaturePlaceholderProps) {
  const navigate = useGuardedNavigate()
  const { title, icon, hasStatus } = pages[page]
  // With `localOnly` set, `home` is open, while `library` needs an account and asks for the
  // sign-in.
  const isOpen = isOpenTo(page, account)
  return (
    <EmptyState icon={icon} heading={isOpen ? '此模块正在接入' : `登录后使用${title}`}>
      <p>
        {isOpen
          ? '本次先迁移 VL 布局与登录，后续接入完整任务和共享页面。'
          : '页面可以直接进入；使用本地工作区、研究和共享功能需要登录。'}
      </p>
      {page === 'legal' && <p>法律文件和密码重置暂请在VL develop 网页端查看与操作。</p>}
      {account.status === 'signed-in' && hasStatus && (
        <Button variant="primary" onClick={onAskStatus}>
          查看接入状态
        </Button>
      )}
      {!isOpen && (
        <Button variant="primary" onClick={() => navigate('/login')}>
          前往登录
        </Button>
      )}
    </EmptyState>
  )
}
