/*
 * Shows the versions of the app and of the agent runtime, and opens the third-party notices in a
 * dialog. `AboutStore` reads the runtime version when it starts, but the notices only when the
 * dialog is opened. The documents live in the store and not in the dialog, so a second opening
 * shows the earlier ones at once while they are read again.
 */
import { useState } from 'react'
import type { ThirdPartyNotice } from '../../../common/runtime-status.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, Dialog, DialogContent, DialogTitle, Icon, Notice, Section, SettingRow } from '../../ui/index.ts'
import { AboutStore } from './about-store.ts'

export function AboutPage({ version }: { version?: string }) {
  const store = useOwnedStore(() => new AboutStore(window.desktop))
  const { runtimeVersion, documents, error } = useStore(store)
  const [open, setOpen] = useState(false)

  // The dialog opens before the answer is there, and `Notices` fills the wait with its status
  // line.
  function showNotices() {
    setOpen(true)
    void store.readNotices()
  }

  return (
    <Section heading="关于 Virelo">
      <SettingRow label="Virelo Desktop">
        <small>{version || '—'}</small>
      </SettingRow>
      <SettingRow label="智能体执行服务">
        <small>{runtimeVersion ?? '暂未就绪'}</small>
      </SettingRow>
      <SettingRow label="第三方开源组件">
        <Button onClick={showNotices}>查看声明</Button>
      </SettingRow>
      {open && <ThirdPartyNoticesDialog documents={documents} error={error} onClose={() => setOpen(false)} />}
    </Section>
  )
}

interface NoticesProps {
  documents?: ThirdPartyNotice[]
  error: string
}

/**
 * `open` is constant here, so a change that the dialog reports can only be a closing. The parent
 * then unmounts it.
 */
function ThirdPartyNoticesDialog({ onClose, ...notices }: NoticesProps & { onClose: () => void }) {
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent size="document" className="vrd-third-party-notices" showCloseButton={false}>
        <div className="vrd-bar">
          <DialogTitle>第三方开源组件</DialogTitle>
          <span className="vrd-spacer" />
          <Button aria-label="关闭开源声明" onClick={onClose}>
            关闭
          </Button>
        </div>
        <div>
          <Notices {...notices} />
        </div>
      </DialogContent>
    </Dialog>
  )
}

/**
 * The error goes first: after a failed second read the store still holds the earlier documents,
 * and they would hide it.
 */
function Notices({ documents, error }: NoticesProps) {
  if (error) return <Notice role="alert">{error}</Notice>
  if (!documents) {
    return (
      <p role="status" className="vrd-when-slow">
        正在读取声明…
      </p>
    )
  }
  return documents.map(({ id, title, text }) => (
    <details key={id}>
      <summary className="vrd-row">
        <span className="vrd-row-mark">
          <Icon name="ChevronRight" size={14} />
        </span>
        <span className="vrd-row-text">{title}</span>
      </summary>
      <pre>{text}</pre>
    </details>
  ))
}
