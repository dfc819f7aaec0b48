/*
 * Shows who has rights on one drive node and lets the user grant, change or revoke them. One
 * PermissionsStore serves the whole dialog: the form for a new grant and the list of grants both
 * read it and call it, so a change sent from one locks the other. A user picked in the search is
 * just written into the store's user ID, and nothing is sent until the grant button is pressed.
 * After a change the store reads the list again and then calls onSaved.
 */
import type { DriveAclList, DriveNode } from '../../../common/drive/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  InlineError,
  Input,
} from '../../ui/index.ts'
import type { DriveApi } from '../nodes/drive-api.ts'
import { PermissionSelect, permissionLabels } from './permission-select.tsx'
import { acceptsChanges, PermissionsStore } from './permissions-store.ts'
import { UserSearch } from './user-search.tsx'

/**
 * Owner stays out of permissionLabels because those entries also become the options of
 * PermissionSelect. An owner is shown with the same word as somebody with the manage right.
 */
const ownRightLabels: Record<string, string> = { ...permissionLabels, owner: '管理' }
const sourceLabels: Record<string, string> = { owner: '所有者', inherited: '父文件夹继承', direct: '直接授权' }

interface DrivePermissionsDialogProps {
  api: DriveApi
  node: DriveNode
  onClose: () => void
  onSaved: () => void
}

export function DrivePermissionsDialog({ api, node, onClose, onSaved }: DrivePermissionsDialogProps) {
  const store = useOwnedStore(() => new PermissionsStore({ api, nodeId: node.id, onSaved }))
  const { ownRight, loading, submitting, error } = useStore(store)
  // A wish to close is ignored while a change is being sent. The refresh button stays usable after
  // a conflict, as reading the list again is what unlocks changes.
  return (
    <Dialog open onOpenChange={() => !submitting && onClose()}>
      <DialogContent className="vrd-drive-dialog" showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>权限管理</DialogTitle>
          <DialogDescription title={node.name}>{node.name}</DialogDescription>
          {ownRight && <small>{describeOwnRight(ownRight)}</small>}
        </DialogHeader>
        <Field label="搜索用户">
          {control => (
            <UserSearch
              {...control}
              api={api}
              limit={20}
              disabled={submitting}
              onChoose={userId => store.typeUserId(String(userId))}
            />
          )}
        </Field>
        <NewGrant store={store} />
        {error && <InlineError>{error}</InlineError>}
        <Grants store={store} />
        <DialogFooter>
          <Button variant="ghost" disabled={submitting || loading} onClick={() => store.load()}>
            刷新权限列表
          </Button>
          <Button variant="secondary" disabled={submitting} onClick={onClose}>
            关闭
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * An ID can be typed while the list loads, but not sent. A bad ID doesn't disable the button:
 * grant() answers it with an error.
 */
function NewGrant({ store }: { store: PermissionsStore }) {
  const state = useStore(store)
  return (
    <fieldset className="vrd-drive-new-grant" disabled={state.submitting}>
      <Field label="用户 ID">
        {control => (
          <Input
            {...control}
            inputMode="numeric"
            value={state.userIdText}
            onChange={event => store.typeUserId(event.target.value)}
          />
        )}
      </Field>
      <Field label="权限">
        {control => (
          <PermissionSelect {...control} value={state.permission} onChange={chosen => store.choosePermission(chosen)} />
        )}
      </Field>
      <Button variant="primary" disabled={!acceptsChanges(state)} onClick={() => store.grant()}>
        添加／更新
      </Button>
    </fieldset>
  )
}

function Grants({ store }: { store: PermissionsStore }) {
  const state = useStore(store)
  // The store keeps the former entries while it reads, so they are hidden here. If the reading
  // fails they come back with their buttons disabled, since there is no revision. For the same
  // reason an empty list isn't then reported as having no grants.
  const entries = state.loading ? [] : state.entries
  return (
    <div className="vrd-drive-grants" aria-busy={state.loading}>
      {state.loading && <p>加载中…</p>}
      {entries.length === 0 && state.revision !== undefined && <p>暂无直接用户授权。</p>}
      {entries.map(({ user_id, permission, status }) => (
        <div key={user_id} className="vrd-drive-grant">
          <span>
            用户 {user_id} <small>{status === 'active' ? '当前授权' : '已撤销'}</small>
          </span>
          {permissionLabels[permission] ?? permissionLabels.read}
          <Button
            variant="ghost"
            size="sm"
            disabled={!acceptsChanges(state) || status !== 'active'}
            onClick={() => store.revoke(user_id)}
          >
            撤销
          </Button>
        </div>
      ))}
    </div>
  )
}

/**
 * For example, 'write' with the source 'inherited' and inherited_from 'A' gives 当前用户：编辑 ·
 * 来源：父文件夹继承 · 继承自 A. A missing or unknown value falls back to the words for no access or no
 * source.
 */
function describeOwnRight(right: NonNullable<DriveAclList['node']>): string {
  const permission = ownRightLabels[right.effective_permission ?? ''] ?? '不可访问'
  const source = sourceLabels[right.permission_source ?? ''] ?? '无'
  return `当前用户：${permission} · 来源：${source}${right.inherited_from ? ` · 继承自 ${right.inherited_from}` : ''}`
}
