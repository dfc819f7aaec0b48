/*
 * Holds the folder that a connection works in and confines file access to it. Choosing a folder
 * stops the running work, then replaces the conversation state and the attachment staging
 * together. The first snapshot after a start or a close makes that same choice with the most
 * recent folder of the account. Listings and previews resolve their path through `localPath`
 * first, which needs a chosen workspace.
 */
import { readdir, realpath, stat } from 'node:fs/promises'
import { basename, isAbsolute, resolve } from 'node:path'
import type { RecentWorkspace } from '../../../common/agent/index.ts'
import {
  type ConversationState,
  defaultConversationState,
  type Workspace,
  type WorkspaceEntry,
} from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { AttachmentInput, PreviewFile, StagedAttachment } from '../../../common/files/index.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import {
  AttachmentStaging,
  buildStrictPreviewFile,
  previewLimitBytes,
  RecentWorkspaces,
  readFileBounded,
  type StagedEntry,
  withEntry,
  withFolder,
} from '../../files/index.ts'
import type { ConnectionContext } from './context.ts'

/**
 * Counted after hidden names and links are dropped, so those take up no places. Further entries
 * are cut without a notice.
 */
const maxListedEntries = 1000

export const workspaceRequired = () => new DesktopError('WORKSPACE_REQUIRED', '请先选择本地文件夹。')

/** The folder that a connection works in, its files, and the attachments that wait for the next message. */
export class WorkspaceAccess {
  private readonly recent: RecentWorkspaces
  /**
   * Undefined until a folder is adopted, and again after a close.
   */
  private attachments: AttachmentStaging | undefined
  /**
   * Also set by `adopt`, so that a snapshot doesn't replace a folder chosen before it with the
   * last one used.
   */
  private restored = false

  constructor(private readonly context: ConnectionContext) {
    this.recent = new RecentWorkspaces(context.dependencies.homeRoot)
  }

  /** The first one brings back the folder that was used last. */
  async snapshot(): Promise<ConversationState> {
    const { context } = this
    const accountKey = await context.guard()
    if (this.restored) return context.state
    // Set before the next await, so that an overlapping snapshot doesn't start a second restore. A
    // failed restore is not tried again until a close.
    this.restored = true
    const [last] = await this.recent.list(accountKey)
    try {
      if (last) await this.selectWorkspace(last.path)
    } catch {
      // Any failure of the choice ends here, not just a missing folder.
      context.state.error = '上次工作区不可用，请重新选择本地文件夹。'
    }
    return context.state
  }

  /**
   * The workspace in the state is replaced only after the new folder was resolved and listed. A
   * path that fails leaves the earlier workspace in place, though its turn may already be stopped.
   */
  selectWorkspace(path: string): Promise<Workspace> {
    const { context } = this
    return context.exclusive(async () => {
      await context.dependencies.validateWorkspace?.(path)
      const accountKey = await context.guard()
      await context.untilClosed().after(context.stop())
      const fence = context.scope()
      // The real path is kept because `localPath` compares real paths with it. If `/work` were a
      // link to `/data`, the file `/data/a.md` would otherwise count as outside `/work`.
      const realPath = await realpath(path)
      const workspace = { path: realPath, name: basename(realPath), entries: await listFolder(realPath) }
      await context.initializePermission()
      // Must come before `adopt`, which overwrites the only reference held here to the old
      // staging.
      await this.attachments?.discard()
      // Resolving, listing and discarding all wait, so the scope is checked once more right before
      // the state is replaced.
      fence.check()
      this.adopt(workspace)
      await this.recent.save(accountKey, realPath)
      context.changed()
      return workspace
    })
  }

  /** Takes a folder without looking at it: for one that is gone, so that its history can still be read. */
  adopt(workspace: Workspace): void {
    const { context } = this
    const { modelReady, modelLabel } = context.state
    // Thread, turn, messages and error all fall back to defaults; only the model's readiness and
    // label carry over. This is a new object, so a reference to the old state goes stale here.
    context.state = { ...defaultConversationState(), modelReady, modelLabel, workspace }
    this.attachments = new AttachmentStaging(context.attachmentRoot, context.dependencies.preserveAttachments)
    this.restored = true
  }

  async recentWorkspaces(): Promise<RecentWorkspace[]> {
    return this.recent.list(await this.context.guard())
  }

  async selectRecentWorkspace(path: unknown): Promise<Workspace> {
    // An exact match is required, and the listed value is what gets passed on, so an unknown value
    // of any type ends in `INVALID_PATH`.
    const listed = (await this.recentWorkspaces()).find(entry => entry.path === path)
    if (!listed) throw new DesktopError('INVALID_PATH', '请从最近工作区选择。')
    return this.selectWorkspace(listed.path)
  }

  async localPath(relativePath: unknown): Promise<string> {
    await this.context.guard()
    const root = this.context.state.workspace?.path
    if (!root) throw workspaceRequired()
    if (!isTextBetween(relativePath, 0, 4096) || isAbsolute(relativePath)) {
      throw new DesktopError('INVALID_PATH', '请选择工作区内的文件。')
    }
    // Links and `..` are resolved before the check: `link/secret.txt` looks harmless as text, but
    // its real path lies outside the root. A path that doesn't exist rejects here.
    const path = await realpath(resolve(root, relativePath))
    if (!isInside(root, path)) throw new DesktopError('INVALID_PATH', '文件位于当前工作区之外。')
    return path
  }

  async files(relativePath: unknown): Promise<WorkspaceEntry[]> {
    return listFolder(await this.localPath(relativePath))
  }

  async readFile(relativePath: unknown): Promise<PreviewFile> {
    const path = await this.localPath(relativePath)
    // Asked first, so that a large file gets an error of its own before any content is read.
    if ((await stat(path)).size > previewLimitBytes) {
      throw new DesktopError('PREVIEW_LIMIT', '大文件请在文件页面确认后打开。')
    }
    const name = basename(path)
    const shownPath = String(relativePath)
    return withEntry({ path }, async pinnedPath => {
      // The hook is optional. Without it, or when it returns nothing, the bounded preview is
      // built.
      const sequence = await this.context.dependencies.grantSequencePreview?.(name, pinnedPath, shownPath)
      return sequence ?? buildStrictPreviewFile(name, await readFileBounded(pinnedPath), shownPath)
    })
  }

  addAttachment(input: AttachmentInput): Promise<StagedAttachment> {
    return this.context.exclusive(async () => {
      await this.context.guard()
      if (!this.attachments) throw new DesktopError('WORKSPACE_REQUIRED', '请先选择工作区再添加附件。')
      return this.attachments.add(input)
    })
  }

  async removeAttachment(id: string): Promise<null> {
    await this.context.guard()
    await this.attachments?.remove(id)
    return null
  }

  async restoreAttachments(references: readonly { id: string }[]): Promise<void> {
    await this.attachments?.restore(references)
  }

  resolveAttachments(ids: readonly string[]): StagedEntry[] {
    // Without a chosen folder this gives an empty list and no error.
    return this.attachments?.resolve(ids) ?? []
  }

  /** Their files stay, since the history names them. */
  forgetSentAttachments(): void {
    if (!this.attachments?.retained) this.attachments?.reset()
  }

  async close(): Promise<void> {
    // Both fields are cleared before the await, so a call that comes during the discard doesn't
    // find the old staging.
    const { attachments } = this
    this.attachments = undefined
    this.restored = false
    if (!attachments?.retained) await attachments?.discard()
  }
}

async function listFolder(path: string): Promise<WorkspaceEntry[]> {
  const entries = await withFolder({ path }, folder => readdir(folder.child('.'), { withFileTypes: true }))
  // A symbolic link is neither a directory nor a file in these entries, so the filter drops it.
  return entries
    .filter(entry => !entry.name.startsWith('.') && (entry.isDirectory() || entry.isFile()))
    .slice(0, maxListedEntries)
    .map(entry => ({ name: entry.name, kind: entry.isDirectory() ? 'directory' : 'file' }))
}
