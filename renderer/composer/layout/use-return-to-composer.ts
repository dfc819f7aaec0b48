import { type RefObject, useEffect } from 'react'

/** Approvals, questions, the queue and all else beside the message box, and the button that closes the sub-agents. */
const places = '[data-pending-approval], .vrd-question-card, .vrd-file-composer-host, [aria-controls="vrd-agent-panel"]'

/** The message box takes the focus of a control that has done its work and is disabled, hidden or gone. */
export function useReturnToComposer(view: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const host = view.current
    async function onFocusOut({ target }: FocusEvent) {
      if (!(target instanceof Element && target.closest(places))) return
      const isDisabled = target.matches(':disabled')
      // What is being removed is still there when it loses the focus, and the next place may take that by itself.
      await new Promise(requestAnimationFrame)
      if (document.activeElement !== document.body || !(isDisabled || !target.checkVisibility())) return
      host?.querySelector<HTMLElement>('.vrd-agent-composer textarea')?.focus({ preventScroll: true })
    }
    // React is deaf to events while it removes elements.
    host?.addEventListener('focusout', onFocusOut)
    return () => host?.removeEventListener('focusout', onFocusOut)
  }, [view])
}
