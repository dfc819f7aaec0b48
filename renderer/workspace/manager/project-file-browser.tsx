/*
 * Renders one project's folder as a list the user can walk through, preview files from and, while
 * files are being chosen, tick. A store owned by the component holds the folder, the loaded rows
 * and the preview; clicks call its methods, and the new state comes back through useStore. The
 * ticked paths are not kept here: they come in as a prop, and a tick hands a whole new array to
 * onSelected.
 */
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, Checkbox, Icon, InlineError, RowButton } from '../../ui/index.ts'
import { cloudTargetOf } from '../projects/cloud-projects.ts'
import type { SidebarProjectEntry } from '../projects/project-entries.ts'
import { cloudFiles, localFiles } from './project-file-source.ts'
import { type FirstPages, ProjectFilesStore } from './project-files-store.ts'

interface ProjectFileBrowserProps {
  revision: number
  project: SidebarProjectEntry
  /**
   * Filled by the store with a project's first page, so that a browser opened later for the same
   * project has rows to show at once.
   */
  cache: FirstPages
  /** The ticked paths, while files are being chosen. */
  selected: string[] | undefined
  onSelected: (paths: string[]) => void
}

/**
 * Once 100 paths are ticked, the unticked boxes are disabled. Ticked ones stay enabled, so a path
 * can still be dropped to make room for another.
 */
const maxSelected = 100

export function ProjectFileBrowser({ revision, project, cache, selected, onSelected }: ProjectFileBrowserProps) {
  // The source is chosen here, from the props of the render that makes the store. The overview
  // around this component is keyed by project, so another project gets a new component and with it
  // a new store.
  const files = useOwnedStore(() => {
    const target = cloudTargetOf(project)
    const source = target ? cloudFiles(revision, target) : localFiles(window.desktop, project.id)
    return new ProjectFilesStore(source, project.key, cache)
  })
  const { directory, entries, nextOffset, loading, error, preview } = useStore(files)

  return (
    <section className="vrd-project-file-browser" aria-label="项目文件">
      <div className="vrd-project-row-actions">
        <h2>文件</h2>
        {directory && (
          <Button size="sm" variant="ghost" onClick={() => files.openParent()}>
            上一级
          </Button>
        )}
        <small>{directory || '项目目录'}</small>
        <Button size="sm" variant="ghost" aria-label="刷新项目文件" onClick={() => files.list()}>
          刷新
        </Button>
      </div>
      {error && <InlineError>{error}</InlineError>}
      {entries.length === 0 && !error && (
        <p className="vrd-project-empty">{loading ? '正在读取文件…' : '此目录暂无文件'}</p>
      )}
      <ul>
        {entries.map(({ name, path, kind }) => (
          <li key={path}>
            <RowButton
              mark={<Icon name={kind === 'directory' ? 'Folder' : 'File'} />}
              onClick={() => (kind === 'directory' ? files.openDirectory(path) : files.preview(path))}
            >
              {name}
            </RowButton>
            {selected && kind === 'file' && (
              <Checkbox
                aria-label={`关联 ${name}`}
                checked={selected.includes(path)}
                disabled={selected.length >= maxSelected && !selected.includes(path)}
                onCheckedChange={checked =>
                  onSelected(checked ? [...selected, path] : selected.filter(other => other !== path))
                }
              />
            )}
          </li>
        ))}
      </ul>
      {nextOffset !== null && (
        <Button size="sm" variant="ghost" disabled={loading} onClick={() => files.list(nextOffset)}>
          加载更多文件
        </Button>
      )}
      {preview && (
        <div className="vrd-project-file-preview">
          <div className="vrd-project-row-actions">
            <b>{preview.path}</b>
            <Button size="sm" variant="ghost" onClick={() => files.closePreview()}>
              关闭预览
            </Button>
          </div>
          {preview.text === undefined ? <p className="vrd-project-empty">正在读取预览…</p> : <pre>{preview.text}</pre>}
        </div>
      )}
    </section>
  )
}
