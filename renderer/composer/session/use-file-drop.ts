import { type DragEvent, useLayoutEffect, useRef } from 'react'
import { askDesktop } from '../../base/index.ts'
import type { ComposerView } from './composer-rules.ts'

interface DropContext {
  view: ComposerView
  text: string
  onText: (text: string) => void
  onFiles: (files: File[]) => void
}

/** A file of the project is named in the text. Only a file from elsewhere is attached. */
export function useFileDrop(context: DropContext): (event: DragEvent) => Promise<void> {
  const latest = useRef(context)
  useLayoutEffect(() => {
    latest.current = context
  })

  return async ({ dataTransfer }) => {
    const { sessionId, projectId } = context.view
    const files = [...dataTransfer.files]
    const path =
      dataTransfer.getData('application/vrd-file') || (projectId && (await findProjectPath(files, projectId)))
    const { view, text, onText, onFiles } = latest.current
    if (view.sessionId !== sessionId) return
    if (path) onText(`${text}\n本地文件引用：${JSON.stringify(path)}\n`)
    else onFiles(files)
  }
}

/** A file that was dragged out of the window comes back as any other does. */
async function findProjectPath(files: File[], projectId: string): Promise<string | undefined> {
  const result = await askDesktop(() => window.desktop.resolveProjectFileDrop(files, projectId))
  return result.ok && typeof result.value === 'string' ? result.value : undefined
}
