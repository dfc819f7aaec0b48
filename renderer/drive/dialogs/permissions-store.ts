/*
 * Reads the grants of one node and sends changes to them. grant() and revoke() both go through
 * submit(), which sends a change together with the revision that load() last read, and then loads
 * the list again. State and keys hang together: while there is no revision, or after a conflict,
 * submit() does nothing until a load succeeds. Failures end up as text in the state instead of
 * being thrown.
 */
import type { DriveAclEntry, DriveAclList, DrivePermission } from '../../../common/drive/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { refusalCode, Store } from '../../base/index.ts'
import type { DriveApi, GrantChange } from '../nodes/drive-api.ts'

/**
 * Codes that aren't listed get their text from failureText().
 */
const refusals: Record<string, string> = {
  CLOUD_ACL_REVISION_CONFLICT: '权限已被其他设备更新。输入已保留，请刷新权限列表，核对后再提交。',
  CLOUD_USER_NOT_FOUND: '未找到该用户，请核对用户 ID。',
  CLOUD_OWNER_ACL: '所有者权限不能修改。',
  CLOUD_PERMISSION_DENIED: '当前没有管理权限。',
  CLOUD_NODE_NOT_FOUND: '当前项目已不可访问。',
  IDEMPOTENCY_CONFLICT: '请求身份冲突，请刷新权限列表后重试。',
}

interface PermissionsState {
  entries: readonly DriveAclEntry[]
  ownRight?: DriveAclList['node']
  /** Of the list that is shown. None while it is read, and after it couldn't be. */
  revision?: number
  userIdText: string
  permission: DrivePermission
  loading: boolean
  submitting: boolean
  /** Somebody else has changed the list. It must be read again before any change. */
  conflict: boolean
  error: string
}

interface PermissionsDependencies {
  api: Pick<DriveApi, 'grants' | 'changeGrant'>
  nodeId: string
  onSaved: () => void
}

/**
 * The buttons use this to disable themselves and submit() to refuse, so both follow one rule.
 */
export function acceptsChanges({ submitting, loading, conflict, revision }: PermissionsState): boolean {
  return !submitting && !loading && !conflict && revision !== undefined
}

/** Who has a right on one node. A change names the revision that it was made on, and is applied once however often it is sent. */
export class PermissionsStore extends Store<PermissionsState> {
  private readonly idempotencyKeys = new Map<string, string>()

  constructor(private readonly dependencies: PermissionsDependencies) {
    const idle = { submitting: false, conflict: false, error: '' }
    super({ ...idle, entries: [], userIdText: '', permission: 'read', loading: true })
  }

  protected override onStart(): void {
    void this.load()
  }

  /**
   * Keeps digits only: '7x' becomes '7'.
   */
  typeUserId(text: string): void {
    this.set({ userIdText: text.replace(/\D/g, '') })
  }

  choosePermission(permission: DrivePermission): void {
    this.set({ permission })
  }

  async load(): Promise<void> {
    const { api, nodeId } = this.dependencies
    // Without a revision no change can be sent while the list is read. The entries stay in the
    // state meanwhile.
    this.set({ loading: true, revision: undefined })
    try {
      const { items = [], node, acl_revision } = await api.grants(nodeId, this.signal)
      // Once the list has been read, the same change is a new operation and needs a new key. After
      // a failed reading the keys are kept.
      this.idempotencyKeys.clear()
      this.set({ entries: items, ownRight: node, revision: acl_revision, conflict: false, error: '', loading: false })
    } catch (error) {
      this.set({ error: failureText(error, '权限列表加载失败。'), loading: false })
    }
  }

  async grant(): Promise<void> {
    const { entries, userIdText, permission } = this.state
    const userId = Number(userIdText)
    if (!isIntegerBetween(userId, 1)) return this.set({ error: '请输入有效的用户 ID。' })
    // Revoked entries count too, so granting to such a user again is a PATCH.
    const method = entries.some(entry => entry.user_id === userId) ? 'PATCH' : 'POST'
    await this.submit({ method, userId, permission })
  }

  revoke(userId: number): Promise<void> {
    return this.submit({ method: 'DELETE', userId })
  }

  private async submit(change: GrantChange): Promise<void> {
    const { api, nodeId, onSaved } = this.dependencies
    const { revision } = this.state
    // The flag is set before the first await, so the second call of a double click ends here.
    if (revision === undefined || !acceptsChanges(this.state)) return
    this.set({ submitting: true, error: '' })
    try {
      // The key depends on change and revision. Sending the same change again after a failure
      // finds the same key, while another permission gets its own.
      await api.changeGrant(nodeId, change, revision, this.keyFor(JSON.stringify([change, revision])))
      if (this.ended) return
      // load() catches its own failure, so onSaved() runs even if the list can't be read again:
      // the change itself was made.
      await this.load()
      onSaved()
    } catch (error) {
      const code = refusalCode(error) ?? ''
      const conflict = code === 'CLOUD_ACL_REVISION_CONFLICT'
      this.set({ conflict, error: refusals[code] ?? failureText(error, '权限操作未完成。') })
    }
    this.set({ submitting: false })
  }

  private keyFor(operation: string): string {
    const key = this.idempotencyKeys.get(operation) ?? newId()
    this.idempotencyKeys.set(operation, key)
    return key
  }
}
