/*
 * Answers the agent's list, read and materialize calls, and builds previews for the window. Each
 * call gets a DriveReader of its own, which makes the requests and checks after each wait whether
 * the result is still wanted. Files come as leases on cache entries: a tool's leases are kept
 * under its turn until `releaseRun`, while a preview's lease ends with the preview. The owner of
 * the turns must therefore call `releaseRun` for each, or its files stay held.
 */
import { isDriveId } from '../../../common/drive/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { PreviewFile } from '../../../common/files/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { type CloudDriveAdapter, maxResultLength, type ToolCallContext } from '../../agent/index.ts'
import { readText } from '../cache/cached-content.ts'
import { buildDrivePreview } from './drive-preview.ts'
import { DriveReader, type DriveReaderDependencies, type ReadNode } from './drive-reader.ts'
import { describeCached, materialize } from './materialize.ts'
import { validateCloudDriveToolArgs } from './tool-arguments.ts'

/** Reads the drive for the agent's three tools and for the window's preview. */
export class DriveClient implements CloudDriveAdapter {
  /** By turn: later tools of a turn read the paths that earlier ones were told. */
  private readonly runLeases = new Map<string, (() => void)[]>()

  constructor(private readonly dependencies: DriveReaderDependencies) {}

  /**
   * Arguments are validated before a reader exists, so a refused call sends nothing.
   */
  async execute(tool: string, args: unknown, context: ToolCallContext): Promise<unknown> {
    const call = validateCloudDriveToolArgs(tool, args)
    const reader = new DriveReader(this.dependencies, () => context.check())
    if (call.tool === 'vrd_cloud_drive_list')
      return { ...(await reader.listPage(call.args)), scope: call.args.scope ?? 'owned' }

    const node = await reader.findNode(call.args.node_id)
    if (!node) throw new DesktopError('CLOUD_NODE_NOT_FOUND', '云盘节点不存在或不可访问。')
    const cacheNode = async (wanted: ReadNode) => {
      const { file, release } = await reader.leaseNode(wanted, call.args)
      // The list is read after the wait, in one step with the write, so calls of one turn that run
      // side by side don't drop each other's leases. A materialize that fails halfway leaves its
      // earlier leases here for `releaseRun`.
      this.runLeases.set(context.turnId, [...(this.runLeases.get(context.turnId) ?? []), release])
      return file
    }
    if (call.tool === 'vrd_cloud_drive_materialize') return materialize(node, call.args, { reader, cacheNode })

    const file = await cacheNode(node)
    const text = await readText(file, maxResultLength)
    // Reading the file took time as well, so the turn is checked again before the text is handed
    // out.
    reader.check()
    const result = { ...describeCached(node, file), binary: text === undefined }
    // Without text the content is binary, and the model gets the path and the flag without a
    // preview.
    return text === undefined ? result : withTextThatFits(result, text)
  }

  releaseRun(turnId: string): void {
    // A turn that fetched nothing has no list, and releasing it does nothing.
    for (const release of this.runLeases.get(turnId) ?? []) release()
    this.runLeases.delete(turnId)
  }

  async preview(nodeId: unknown): Promise<PreviewFile> {
    const { account } = this.dependencies
    if (!isDriveId(nodeId)) throw invalidInput('云盘文件标识无效。')
    await account.requireSession()
    // The marks are read anew at each check. The fence is made after `requireSession`, so a change
    // that this call itself brings about doesn't stop the preview.
    const marks = () => [account.findAccountKey(), account.state().revision]
    const fence = new Fence(marks, 'SESSION_CHANGED', '账户已变更，预览已停止。')
    const reader = new DriveReader(this.dependencies, () => fence.check())
    const node = await reader.findNode(nodeId)
    if (node?.kind !== 'file') throw new DesktopError('CLOUD_FILE_UNAVAILABLE', '请选择可预览的云盘文件。')
    const { file, release } = await reader.leaseNode(node, {
      purpose: 'visualize',
      agent_run_id: `desktop-preview:${newId()}`,
    })
    // The lease ends whether the preview was built, failed or was stopped by the fence.
    return fence.after(buildDrivePreview(node, file)).finally(release)
  }
}

/** A result that is too long is lost whole, and in JSON a character of the text can take up to six. */
function withTextThatFits(result: object, text: string): object {
  // Room is what the limit leaves beside the other fields and an empty preview. If those fill it
  // already, the first character breaks the loop and the preview stays empty.
  let room = maxResultLength - JSON.stringify({ ...result, text_preview: '' }).length
  let length = 0
  // Iterating by code point keeps a surrogate pair whole, while `length` counts UTF-16 units as
  // `slice` does. A quote takes 2 from the room and adds 1 to the length; an emoji outside the
  // basic plane takes 2 and adds 2.
  for (const character of text) {
    room -= JSON.stringify(character).length - '""'.length
    if (room < 0) break
    length += character.length
  }
  return { ...result, text_preview: text.slice(0, length) }
}
