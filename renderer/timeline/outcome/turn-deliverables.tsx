/*
 * Lists a turn's files as buttons that hand their path to the caller's `onFile`. The label of each
 * is worked out against the whole list, so it can change when a namesake joins.
 */
import type { Deliverable } from '../../../common/conversation/index.ts'
import { FileTypeIcon } from '../../base/index.ts'
import type { OpenFile } from '../../ui/index.ts'
import { deliverableLabel } from './deliverable-label.ts'

interface TurnDeliverablesProps {
  files: Deliverable[]
  /** What a turn left before it failed or was stopped isn't called delivered. */
  completed: boolean
  onFile: OpenFile
}

/**
 * Paths are the keys of the buttons, so none may occur twice in `files`.
 */
export function TurnDeliverables({ files, completed, onFile }: TurnDeliverablesProps) {
  const title = completed ? '交付文件' : '已生成文件'
  return (
    <section className="vrd-turn-deliverables" aria-label={title}>
      <h2 className="vrd-box-head">{title}</h2>
      {files.map(file => (
        <button key={file.path} type="button" title={`${file.name}\n${file.path}`} onClick={() => onFile(file.path)}>
          <FileTypeIcon kind="file" name={file.name} />
          <span>{deliverableLabel(file, files)}</span>
        </button>
      ))}
    </section>
  )
}
