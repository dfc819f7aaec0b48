/*
 * Shows three buttons that can be tried as drag sources for project files: a plain one, one marked
 * dirty and one with dragging disabled.
 */
import { ExternalFileDragSource } from '../../renderer/base/index.ts'
import { Button, Section } from '../../renderer/ui/index.ts'

const files = [
  { relativePath: '生长曲线.csv' },
  { relativePath: '未保存的报告.md', dirty: true },
  { relativePath: '结果文件夹', enabled: false },
]

export function FileDrag() {
  // `relativePath` is taken out for the key, source and label. Whatever remains, `dirty` or
  // `enabled`, is spread as props, so the plain file leaves both unset.
  return (
    <Section heading="拖出文件">
      <div className="gallery-row">
        {files.map(({ relativePath, ...options }) => (
          <ExternalFileDragSource
            key={relativePath}
            source={{ kind: 'project-file', projectId: 'project', relativePath }}
            {...options}
          >
            <Button>{relativePath}</Button>
          </ExternalFileDragSource>
        ))}
      </div>
    </Section>
  )
}
