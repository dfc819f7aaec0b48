/*
 * Lists the paths chosen so far for one session, with a button for each that takes it off again.
 * It keeps no state: the parent owns the paths, and a removal hands it a new array through
 * onChange.
 */
import type { SessionRow } from '../../../common/workbench/index.ts'
import { Button } from '../../ui/index.ts'

interface TopicFileEditorProps {
  session: SessionRow
  paths: string[]
  /**
   * Holds back saving only; paths can be taken off and the editor closed while a request runs.
   */
  busy: boolean
  onChange: (paths: string[]) => void
  onSave: () => void
  onCancel: () => void
}

/** The files that are to be tied to a session. They are ticked in the file list below it. */
export function TopicFileEditor({ session, paths, busy, onChange, onSave, onCancel }: TopicFileEditorProps) {
  return (
    <section className="vrd-topic-file-editor">
      <h2>关联文件 · {session.name}</h2>
      <small>可选择多个项目文件，保存后与此会话关联。</small>
      <div className="vrd-topic-file-links">
        {paths.map(path => (
          <Button key={path} size="sm" title="取消关联" onClick={() => onChange(paths.filter(other => other !== path))}>
            {path} ×
          </Button>
        ))}
      </div>
      <div className="vrd-project-row-actions">
        <Button disabled={busy} onClick={onSave}>
          保存文件关联
        </Button>
        <Button variant="ghost" onClick={onCancel}>
          取消
        </Button>
      </div>
    </section>
  )
}
