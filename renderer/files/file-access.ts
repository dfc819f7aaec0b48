import type { AskOfKind, DesktopApi } from '../../common/bridge/index.ts'
import { DesktopError } from '../../common/errors/index.ts'
import type { FileActionRequest, FileActionResults } from '../../common/files/index.ts'
import { failureText } from '../../lib/pure/text/message-of.ts'
import { askDesktop, isRequestCancelled, Store, valueOrThrow, withReadTimeout } from '../base/index.ts'

type ActionKind = FileActionRequest['kind']
type ActionFields<Kind> = Omit<AskOfKind<'vrd:file-action', Kind>, 'kind' | 'projectId'>

export const slowReadTimeoutMs = 150_000
const officePath = /\.(?:docx?|pptx?|xlsx?|od[pts]|rtf)$/i

/** The workbench's one way to its project's files, and the text of the last command that failed. */
export class FileAccess extends Store<{ operationError: string }> {
  /** Told once, and until the work succeeds. */
  private backgroundError = ''

  constructor(
    readonly desktop: DesktopApi,
    readonly projectId: string,
  ) {
    super({ operationError: '' })
  }

  /** Rejects once the workbench has gone, so that no command goes on to its next step. */
  async requestFileAction<Kind extends ActionKind>(
    kind: Kind,
    fields: ActionFields<Kind>,
  ): Promise<FileActionResults[Kind]> {
    this.signal.throwIfAborted()
    const request = { kind, projectId: this.projectId, ...fields } as FileActionRequest
    const result = await withTimeoutOf(
      request,
      askDesktop(() => this.desktop.fileAction(request)),
    )
    this.signal.throwIfAborted()
    if (!result.ok && result.code === 'UNAVAILABLE' && kind !== 'recovery') {
      throw new DesktopError(result.code, '文件或项目目录不可用，可能已删除、移动或没有访问权限。')
    }
    return valueOrThrow(result) as FileActionResults[Kind]
  }

  /** Never rejects. Work in the `background` neither clears nor replaces the failure of a command. */
  async runFileCommand(task: () => unknown, { background = false } = {}): Promise<void> {
    if (!background) this.clearError()
    try {
      await task()
      if (background) this.endBackgroundError()
    } catch (error) {
      // The user has said no to the desktop's question.
      if (isRequestCancelled(error)) return
      const text = failureText(error, '文件操作失败。')
      if (!background) this.set({ operationError: text })
      else if (!this.state.operationError && text !== this.backgroundError) {
        this.backgroundError = text
        this.set({ operationError: text })
      }
    }
  }

  private endBackgroundError(): void {
    if (this.state.operationError === this.backgroundError) this.clearError()
    this.backgroundError = ''
  }

  clearError(): void {
    this.set({ operationError: '' })
  }
}

/** A change is awaited without limit, because giving up wouldn't stop it. */
function withTimeoutOf<Value>(request: FileActionRequest, answer: Promise<Value>): Promise<Value> {
  const { kind } = request
  if (kind === 'read' && (request.confirmedLargeFileStamp || officePath.test(request.path))) {
    return withReadTimeout(answer, slowReadTimeoutMs)
  }
  const onlyReads = kind === 'recovery' ? !request.documents : ['read', 'list', 'stat'].includes(kind)
  return onlyReads ? withReadTimeout(answer) : answer
}
