/*
 * Offers the mode switch and the save button for a tab, and the notices that go with its edits.
 * Both components draw from the tab's flags alone and hold no state. Each action runs through
 * `access.runFileCommand`, which gets a function and not a started promise, so the command begins
 * under its control.
 */
import { Button, Notice, NoticeFooter, Segmented } from '../../ui/index.ts'
import { isProjectPage, type OpenFileTab } from '../documents/open-tab.ts'
import type { FileWorkbenchStore } from '../file-workbench-store.ts'

interface EditProps {
  files: FileWorkbenchStore
  tab: OpenFileTab
}

const pageModes = [
  { value: 'render', label: '预览' },
  { value: 'edit', label: '源码' },
] as const

/**
 * An HTML page gets a two-way switch even if it can't be edited, since its source can still be
 * read. Another file gets a toggle only if it is editable. Saving is also offered outside edit
 * mode while the tab is dirty, so that switching to the rendered view doesn't hide it.
 */
export function EditControls({ files: { access, editing }, tab }: EditProps) {
  const isEditing = tab.mode === 'edit'
  const switchTo = (mode: OpenFileTab['mode']) => access.runFileCommand(() => editing.switchMode(tab, mode))

  return (
    <>
      {isProjectPage(tab) && (
        <Segmented aria-label="显示方式" value={tab.mode} options={pageModes} onChange={switchTo} />
      )}
      {tab.editable && !isProjectPage(tab) && (
        <Button variant="ghost" onClick={() => switchTo(isEditing ? 'render' : 'edit')}>
          {isEditing ? '渲染' : '编辑'}
        </Button>
      )}
      {tab.editable && (isEditing || tab.dirty) && (
        <Button
          variant="primary"
          disabled={!tab.dirty}
          onClick={() => access.runFileCommand(() => editing.saveTab(tab.path))}
        >
          保存
        </Button>
      )}
    </>
  )
}

/**
 * The notices don't exclude each other: a dirty page in render mode that is also in conflict shows
 * two. The refresh notice is left out for a dirty tab, whose text is the user's and not the last
 * preview.
 */
export function EditNotices({ files: { access, editing }, tab }: EditProps) {
  const { path } = tab
  const command = (label: string, task: () => unknown) => (
    <Button size="sm" onClick={() => access.runFileCommand(task)}>
      {label}
    </Button>
  )

  return (
    <>
      {tab.refreshError && !tab.dirty && <Notice flush>文件更新暂未完成，保留上次预览，正在自动重试…</Notice>}
      {tab.conflict && (
        <Notice flush tone="warning" icon="CircleAlert">
          <span>磁盘文件已变化或不存在，编辑内容已保留。</span>
          <NoticeFooter>
            {command('比较磁盘内容', () => editing.compare(path))}
            {command('重新载入', () => editing.askToReload(path))}
            {command('明确覆盖', () => editing.askToOverwrite(path))}
          </NoticeFooter>
        </Notice>
      )}
      {isProjectPage(tab) && tab.mode === 'render' && tab.dirty && (
        <Notice flush className="vrd-browser-error">
          <span>预览为已保存版本</span>
          <NoticeFooter>{command('保存并刷新', () => editing.saveTab(path))}</NoticeFooter>
        </Notice>
      )}
    </>
  )
}
