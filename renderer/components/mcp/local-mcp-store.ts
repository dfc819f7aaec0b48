/*
 * Holds the form of the local MCP dialog and exchanges it with the desktop. Starting the store
 * loads the stored configuration, edits change only the form, and saving sends the form and
 * refills it from the answer. A failed call leaves the fields as they are and sets the error text.
 */
import type { McpConfigView } from '../../../common/agent/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { askDesktop, Store } from '../../base/index.ts'

interface McpForm {
  enabled: boolean
  python: string
  repository: string
}

interface LocalMcpState extends McpForm {
  /** What is stored, as opposed to what the form holds. */
  view: McpConfigView | null
  loading: boolean
  saving: boolean
  error: string
  success: string
}

export class LocalMcpStore extends Store<LocalMcpState> {
  constructor(private readonly desktop: DesktopApi) {
    super({
      view: null,
      enabled: false,
      python: '',
      repository: '',
      loading: true,
      saving: false,
      error: '',
      success: '',
    })
  }

  protected override onStart(): void {
    void this.load()
  }

  async load(): Promise<void> {
    this.set({ loading: true, error: '' })
    const result = await askDesktop(() => this.desktop.mcpConfig(), '无法读取本地 MCP 配置，请重试。')
    // A successful read overwrites the whole form, including edits not yet saved.
    this.set({ loading: false, ...(result.ok ? filledFrom(result.value) : { error: result.message }) })
  }

  edit(fields: Partial<McpForm>): void {
    // The success message speaks of the saved values, so it goes as soon as the form differs.
    this.set({ ...fields, success: '' })
  }

  async choose(field: 'python' | 'repository'): Promise<void> {
    const { desktop } = this
    this.set({ error: '', success: '' })
    const ask = () => (field === 'python' ? desktop.chooseMcpPython() : desktop.chooseMcpRepository())
    const result = await askDesktop(ask, '无法打开系统选择器，请重试。')
    // An answer without a path is not an error; the field keeps its text.
    if (!result.ok) this.set({ error: result.message })
    else if (result.value) this.edit({ [field]: result.value })
  }

  async save(): Promise<void> {
    const { saving, enabled, python, repository } = this.state
    if (saving) return
    this.set({ saving: true, error: '', success: '' })
    // With the switch off the paths are left out of the request, even if the form still holds
    // some.
    const update = enabled ? { enabled, python, repository } : { enabled }
    const result = await askDesktop(() => this.desktop.updateMcpConfig(update), '配置未保存，请重试。')
    const success = '已保存。新启动的智能体运行时会读取这份配置，正在运行的会话不会切换连接。'
    this.set({ saving: false, ...(result.ok ? { ...filledFrom(result.value), success } : { error: result.message }) })
  }
}

function filledFrom(view: McpConfigView): Partial<LocalMcpState> {
  // Text inputs need a string, so a path stored as null becomes an empty one.
  return { view, enabled: view.enabled, python: view.python ?? '', repository: view.repository ?? '' }
}
