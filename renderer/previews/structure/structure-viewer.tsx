/*
 * Draws a three-dimensional structure from a file's name and text into a div, with a status or
 * error line until the drawing stands. The component passes the div to an async function, which
 * checks the format, then WebGL, and only then loads the drawing code. Failures there come back as
 * values, so one place puts every outcome into state. Each run has its own abort signal, tied to
 * the effect that began it.
 */
import { useEffect, useRef, useState } from 'react'
import { classNames, Icon } from '../../ui/index.ts'
import type { StructureFile } from './draw-structure.ts'
import { structureFormatOf } from './structure-format.ts'
import './structure-viewer.css'

type Progress = 'loading' | 'shown' | { error: string }

export function StructureViewer({ name, text }: Omit<StructureFile, 'format'>) {
  const box = useRef<HTMLDivElement>(null)
  const [progress, setProgress] = useState<Progress>('loading')

  useEffect(() => {
    if (!box.current) return
    const run = new AbortController()
    setProgress('loading')
    void show(box.current, { name, text }, run.signal).then(outcome => {
      // When the file changes, the older run may still settle. Its signal is aborted by then, so
      // its outcome can't replace the newer run's progress.
      if (run.signal.aborted) return
      setProgress(outcome)
      // A failed run is aborted at once, so the drawing code hears of it without waiting for an
      // unmount or another file.
      if (outcome !== 'shown') run.abort()
    })
    return () => run.abort()
  }, [name, text])

  const error = typeof progress === 'object' && progress.error
  return (
    <div className="fv-structure3d-shell">
      <div ref={box} className="fv-structure3d-canvas" />
      {progress !== 'shown' && (
        <p
          role={error ? 'alert' : 'status'}
          className={classNames('fv-structure3d-overlay', error && 'fv-structure3d-overlay--error')}
        >
          <Icon name={error ? 'CircleAlert' : 'LoaderCircle'} spin={!error} />
          {error || '正在加载三维结构…'}
        </p>
      )}
    </div>
  )
}

async function show(box: HTMLElement, file: Omit<StructureFile, 'format'>, signal: AbortSignal): Promise<Progress> {
  const format = structureFormatOf(file.name)
  if (!format) return { error: '当前文件格式暂不支持三维结构预览。' }
  if (!hasWebGL()) return { error: '当前浏览器环境不支持 WebGL，无法显示三维结构。' }
  try {
    // Loaded on demand, so an unknown format or a window without WebGL never fetches it. A failed
    // import ends in the same catch as a failed drawing.
    const { drawStructure } = await import('./draw-structure.ts')
    await drawStructure(box, { ...file, format }, signal)
    return 'shown'
  } catch {
    // The viewer's own words are English, and about its insides.
    return { error: '三维结构加载失败' }
  }
}

function hasWebGL(): boolean {
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('webgl') ?? canvas.getContext('webgl2')
  // A page may hold only a few contexts, and the oldest is taken away for one more.
  context?.getExtension('WEBGL_lose_context')?.loseContext()
  return context !== null
}
