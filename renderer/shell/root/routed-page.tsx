/*
 * Picks what stands in the page area for one route, judged by the page's entry in `pages` and by
 * whether the account may open it. The checks run in order: an open page with a view is drawn, a
 * closed one that awaits the restore says so, a page that is drawn elsewhere leaves this place
 * empty, and the rest get the placeholder.
 */
import { useStore } from '../../base/index.ts'
import { EmptyState } from '../../ui/index.ts'
import type { PageProps } from '../page-props.ts'
import { FeaturePlaceholder } from './feature-placeholder.tsx'
import { type AppPage, isOpenTo, pages } from './pages.ts'
import type { RootStore } from './root-store.ts'

interface RoutedPageProps extends Pick<PageProps, 'snapshot' | 'sidebarHost'> {
  root: RootStore
  page: AppPage
}

export function RoutedPage({ root, snapshot, page, sidebarHost }: RoutedPageProps) {
  const busy = useStore(root, state => state.busy)
  const updateDeferred = useStore(root, state => state.updateDeferred)
  const { account } = snapshot
  const { View, awaitsRestore, isKept } = pages[page]
  const isOpen = isOpenTo(page, account)

  // `deferUpdate` is an arrow property and can be handed over as it is. `runDesktopAction` is a
  // method that needs its `this`, hence the wrapper.
  if (isOpen && View) {
    return (
      <View
        snapshot={snapshot}
        busy={busy}
        sidebarHost={sidebarHost}
        updateDeferred={updateDeferred}
        deferUpdate={root.deferUpdate}
        runDesktopAction={action => root.runDesktopAction(action)}
      />
    )
  }
  if (!isOpen && awaitsRestore) {
    return (
      <EmptyState icon="UserRound" heading="正在恢复 Virelo 登录">
        <p>可以重试恢复登录，或重新登录 VL 账户。</p>
      </EmptyState>
    )
  }
  // The library counts as drawn elsewhere only while the snapshot has it available; otherwise it
  // falls through to the placeholder.
  const isDrawnElsewhere = isKept && (page !== 'library' || snapshot.libraryAvailable)
  // The home page shows itself also to those who have yet to sign in.
  if (isDrawnElsewhere && (isOpen || page === 'home')) return null

  return (
    <FeaturePlaceholder
      page={page}
      account={account}
      onAskStatus={() => root.runDesktopAction(() => window.desktop.accessFeature(page))}
    />
  )
}
