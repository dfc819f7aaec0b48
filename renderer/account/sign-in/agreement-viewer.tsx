/*
 * Shows one legal document in a dialog, read by an `AgreementStore` of its own. The body shows the
 * text, a note that it is being read, or the error with a button that loads again.
 */
import { useRef } from 'react'
import type { LegalDocumentKey } from '../../../common/account/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { CloseButton, Dialog, DialogContent, DialogTitle, type Drawing, Markdown, RetryNotice } from '../../ui/index.ts'
import { AgreementStore } from './agreement-store.ts'

/**
 * A link is reduced to its text and a picture to nothing, so the document can't lead out of the
 * dialog.
 */
const withoutLinksAndPictures: Partial<Drawing> = { link: (_href, text) => text, image: () => null }

/**
 * Stands in the title bar until the document brings its own title, and remains there if reading
 * fails.
 */
const titles: Record<LegalDocumentKey, string> = { 'user-service': '用户服务协议', privacy: '隐私政策' }

export function AgreementViewer({ documentKey, onClose }: { documentKey: LegalDocumentKey; onClose: () => void }) {
  const store = useOwnedStore(() => new AgreementStore(window.desktop, documentKey))
  const { agreement, error } = useStore(store)
  // The article takes the focus when the dialog opens, so that the keyboard scrolls the text at
  // once.
  const page = useRef<HTMLElement>(null)

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        size="document"
        aria-label="注册协议"
        showCloseButton={false}
        onOpenAutoFocus={() => page.current?.focus()}
      >
        <div className="vrd-bar">
          <DialogTitle>{agreement?.title ?? titles[documentKey]}</DialogTitle>
          <small>{agreement?.version}</small>
          <span className="vrd-spacer" />
          <CloseButton label="关闭协议" title="关闭" onClick={onClose} />
        </div>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll only what has the focus. */}
        <article ref={page} tabIndex={0}>
          {agreement && <Markdown text={agreement.content} drawing={withoutLinksAndPictures} />}
          {!agreement && !error && (
            <small role="status" className="vrd-when-slow">
              正在读取协议…
            </small>
          )}
          {error && <RetryNotice onRetry={() => store.load()}>{error}</RetryNotice>}
        </article>
      </DialogContent>
    </Dialog>
  )
}
