/*
 * Asks for a name, either to rename a node or to create a folder, which can be shared with users
 * straight away. The dialog holds the typed name and the chosen members, while the saving is the
 * caller's: submit() hands the values to onSave, and the outcome comes back through busy and
 * error. A refused name therefore stays in the field to be corrected.
 */
import { type FormEvent, useEffect, useRef, useState } from 'react'
import type { DriveNode } from '../../../common/drive/index.ts'
import {
  Button,
  Checkbox,
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  InlineError,
  Input,
  Label,
} from '../../ui/index.ts'
import type { DriveApi, FolderMember, FolderSharing } from '../nodes/drive-api.ts'
import { baseNameLength } from '../nodes/node-labels.ts'
import { PermissionSelect } from './permission-select.tsx'
import { UserSearch } from './user-search.tsx'

interface NodeNameDialogProps {
  api: DriveApi
  /** The node to rename. Without one the dialog names a new folder. */
  node?: DriveNode
  busy: boolean
  error: string
  allowSharing: boolean
  onClose: () => void
  onSave: (name: string, sharing?: FolderSharing) => void
}

export function NodeNameDialog({ api, node, busy, error, allowSharing, onClose, onSave }: NodeNameDialogProps) {
  // The node's name is read on the first render only. A dialog for another node has to be mounted
  // anew.
  const [name, setName] = useState(node?.name ?? '')
  const [shares, setShares] = useState(false)
  const [members, setMembers] = useState<FolderMember[]>([])
  const input = useRef<HTMLInputElement>(null)

  // The field lost the focus when it was disabled, and a refused name is corrected there.
  useEffect(() => {
    if (error && !busy) input.current?.focus()
  }, [error, busy])

  // Runs when the dialog opens and takes the focus. For a rename it selects the base name, so that
  // typing replaces just that part, then scrolls back so that a long name shows its beginning.
  function selectBaseName() {
    if (node) input.current?.setSelectionRange(0, baseNameLength(node))
    input.current?.scrollTo({ left: 0 })
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    // Members stay in the state when the box is unticked, so the box has to be checked here as
    // well. A ticked box without members creates an ordinary folder.
    const isShared = allowSharing && shares && members.length > 0
    // A name of mere spaces satisfies the field's required attribute, so it is stopped here. ' a '
    // is saved as 'a'.
    if (name.trim()) onSave(name.trim(), isShared ? { members, inherit: true } : undefined)
  }

  return (
    <Dialog open onOpenChange={() => !busy && onClose()}>
      <DialogContent className="vrd-drive-dialog" showCloseButton={false} onOpenAutoFocus={selectBaseName}>
        <form onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>{node ? '重命名' : '新建文件夹'}</DialogTitle>
          </DialogHeader>
          <Field label={node ? '名称' : '文件夹名称'}>
            {control => (
              <Input
                {...control}
                ref={input}
                autoFocus
                required
                maxLength={255}
                value={name}
                disabled={busy}
                onChange={event => setName(event.target.value)}
              />
            )}
          </Field>
          {!node && allowSharing && (
            <fieldset className="vrd-drive-sharing" disabled={busy}>
              <Label>
                <Checkbox checked={shares} onCheckedChange={setShares} />
                同时共享给指定用户
              </Label>
              {shares && <Members api={api} members={members} onChange={setMembers} />}
            </fieldset>
          )}
          {error && <InlineError>{error}</InlineError>}
          <DialogFooter>
            <Button variant="secondary" disabled={busy} onClick={onClose}>
              取消
            </Button>
            <Button type="submit" variant="primary" disabled={busy || !name.trim()}>
              保存
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

interface MembersProps {
  api: DriveApi
  members: FolderMember[]
  onChange: (members: FolderMember[]) => void
}

function Members({ api, members, onChange }: MembersProps) {
  // Choosing a user twice changes nothing, which also keeps a right that was already set for them
  // and keeps the row keys unique. A new member starts with reading.
  function add(user_id: number) {
    if (!members.some(member => member.user_id === user_id)) onChange([...members, { user_id, permission: 'read' }])
  }

  // with() and toSpliced() return copies. The members belong to the parent's state, and React
  // wouldn't render again for an array changed in place.
  return (
    <>
      <UserSearch aria-label="搜索共享用户" api={api} limit={10} onChoose={add} />
      {members.map((member, index) => (
        <div key={member.user_id} className="vrd-drive-grant">
          <span>用户 {member.user_id}</span>
          <PermissionSelect
            aria-label={`用户 ${member.user_id} 权限`}
            size="sm"
            value={member.permission}
            onChange={permission => onChange(members.with(index, { ...member, permission }))}
          />
          <Button variant="ghost" size="sm" onClick={() => onChange(members.toSpliced(index, 1))}>
            移除
          </Button>
        </div>
      ))}
    </>
  )
}
