/*
 * Shows the store's current status as a notice, with buttons that fit it. The status comes from
 * the SignInStore; a failed load of the agreements stands in when there is none. The buttons call
 * back into the store, whose next state redraws or removes the notice. A refusal that demands an
 * update brings in the update panel instead of the buttons for a half-finished sign-in.
 */
import { useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Button, Notice, NoticeFooter } from '../../ui/index.ts'
import { hasDiagnosticNumber } from './sign-in-rules.ts'
import type { SignInStatus } from './sign-in-state.ts'
import type { SignInStore } from './sign-in-store.ts'
import { SignInUpdatePanel } from './sign-in-update-panel.tsx'

/**
 * Keyed by the kind of a status. An error is an alert, which interrupts a screen reader, while the
 * other two are announced politely.
 */
const looks = {
  info: { role: 'status', tone: 'brand', icon: 'Clock' },
  success: { role: 'status', tone: 'success', icon: 'CircleCheck' },
  error: { role: 'alert' },
} as const

/** What happened last, and what can be done about it. */
export function SignInStatusBox({ store }: { store: SignInStore }) {
  const { translate } = useMessages('auth')
  const state = useStore(store)
  // The agreements are loaded in sign-in mode too, where a failure doesn't matter to the user and
  // stays hidden.
  const agreementsError = state.mode === 'registration' ? state.agreementsError : undefined
  // A status of its own hides the text about the agreements, but not their retry button, which
  // depends on agreementsError alone.
  const status: SignInStatus | undefined =
    state.status ?? (agreementsError ? { kind: 'error', wording: { text: agreementsError } } : undefined)
  if (!status) return null

  const text = 'key' in status.wording ? translate(status.wording.key) : status.wording.text
  // Recovering can't help a client that is refused for its age, so this also hides the retry and
  // cancel buttons.
  const needsUpdate = status.code === 'UPDATE_REQUIRED'
  return (
    // A new element for each kind: screen readers don't notice a role that changes in place.
    <Notice key={status.kind} className="vrd-sign-in-status" {...looks[status.kind]}>
      <p>{text}</p>
      {needsUpdate && <SignInUpdatePanel />}
      <NoticeFooter>
        {state.pending && !needsUpdate && (
          <>
            <Button size="sm" disabled={state.busy} onClick={() => store.recoverPendingSignIn('retry')}>
              重试完成登录
            </Button>
            <Button size="sm" onClick={() => store.recoverPendingSignIn('pause')}>
              取消并重新登录
            </Button>
          </>
        )}
        {agreementsError && (
          <Button size="sm" onClick={() => store.loadAgreements()}>
            重试
          </Button>
        )}
        {hasDiagnosticNumber(text) && (
          <Button size="sm" onClick={() => store.copyDiagnostics()}>
            复制诊断信息
          </Button>
        )}
      </NoticeFooter>
    </Notice>
  )
}
