/*
 * Draws the one dialog that serves both renaming and deleting a session. Its `edit` comes from the
 * state of the session operations, which decide whether the dialog is shown, busy or showing an
 * error; just the typed name lives here. Submitting hands that name to `submitDialog`, and a
 * refusal comes back as `error` in the dialog that is still open.
 */
import { type KeyboardEvent, useState } from 'react'
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  InlineError,
  Input,
  isEnter,
} from '../../ui/index.ts'
import type { SessionEdit, SessionOperations } from './session-operations.ts'
import './sessions.css'

const looks = {
  rename: { title: '重命名会话', description: '名称仅影响当前会话。', confirm: '保存', variant: 'primary' },
  delete: {
    title: '彻底删除会话',
    description: '删除后无法恢复会话历史，项目文件保留。',
    confirm: '彻底删除',
    variant: 'danger',
  },
} as const

export function SessionEditDialog({ operations, edit }: { operations: SessionOperations; edit: SessionEdit }) {
  const { kind, target, busy, error } = edit
  const { title, description, confirm, variant } = looks[kind]
  // Read from the session when the dialog mounts and not reset when `edit` changes, so a failed
  // save keeps what was typed.
  const [name, setName] = useState(target.session.name)
  // A name of spaces alone trims to '' and can't be saved, while a deletion ignores the name.
  // Enter and the confirm button both obey this condition.
  const maySubmit = !busy && (kind === 'delete' || name.trim() !== '')

  function submitOnEnter(event: KeyboardEvent) {
    if (!isEnter(event)) return
    event.preventDefault()
    if (maySubmit) void operations.submitDialog(name)
  }

  // `open` is constant because the dialog is mounted just as long as there is an edit. Closing is
  // a request to the operations, which ignore it while they are busy.
  return (
    <Dialog open onOpenChange={() => operations.closeDialog()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {kind === 'rename' ? (
          <Input
            aria-label="会话名称"
            maxLength={200}
            value={name}
            disabled={busy}
            onChange={event => setName(event.target.value)}
            onKeyDown={submitOnEnter}
          />
        ) : (
          <p className="vrd-session-edit-name">{name}</p>
        )}
        {error && <InlineError>{error}</InlineError>}
        <DialogFooter>
          <Button variant="secondary" disabled={busy} onClick={() => operations.closeDialog()}>
            取消
          </Button>
          <Button variant={variant} disabled={!maySubmit} onClick={() => operations.submitDialog(name)}>
            {busy ? '正在处理…' : confirm}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
