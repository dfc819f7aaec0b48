/*
 * Lets a user who is refused for an old version update from within the sign-in notice. The panel
 * owns a SignInUpdateStore, and describeSignInUpdate turns its state into the texts and buttons
 * shown; clicks go back to the store.
 */
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, NoticeFooter } from '../../ui/index.ts'
import { describeSignInUpdate, SignInUpdateStore } from './sign-in-update-store.ts'

export function SignInUpdatePanel() {
  const store = useOwnedStore(() => new SignInUpdateStore(window.desktop))
  const state = useStore(store)
  const { working, statusText, actionLabel, offersDownloadPage } = describeSignInUpdate(state)
  // A download that has not reported its progress yet shows as 0 of 100.
  return (
    <section className="vrd-sign-in-update" aria-label="登录版本更新" lang="zh-CN">
      <small role="status">{statusText}</small>
      {state.update?.phase === 'downloading' && (
        <progress aria-label="新版下载进度" max={100} value={state.update.progress ?? 0} />
      )}
      <NoticeFooter>
        <Button size="sm" loading={working} onClick={() => store.runUpdateAction()}>
          {actionLabel}
        </Button>
        {offersDownloadPage && (
          <Button variant="ghost" size="sm" onClick={() => store.openDownloadPage()}>
            官网下载
          </Button>
        )}
      </NoticeFooter>
    </section>
  )
}
