import { useEffect, useLayoutEffect, useReducer, useState } from 'react'
import { onWindowEvent } from '../../base/index.ts'
import {
  acquireCollaborationImage,
  invalidateCollaborationImage,
  mediaInvalidationMatches,
} from '../media/window-media.ts'

/** Holds a picture of the image store while the view shows it, and asks for it again when it is withdrawn. */
export function useProtectedImage(path: string, createdAt: string | undefined) {
  const [loads, reload] = useReducer((count: number) => count + 1, 0)
  const [outcome, setOutcome] = useState<{ load: string; url?: string; failed?: boolean }>()
  const load = `${loads} ${path}`

  useEffect(
    () => onWindowEvent('vrd:media-invalidated', detail => mediaInvalidationMatches(detail, path) && reload()),
    [path],
  )
  // Before the paint, so that a picture that the store holds shows without a flash.
  useLayoutEffect(() => {
    if (path) return holdImage(path, createdAt, result => setOutcome({ load, ...result }))
  }, [load, path, createdAt])

  const { url = '', failed = false } = outcome?.load === load ? outcome : {}
  useEffect(() => (failed ? onWindowEvent('vrd:collaboration-retry', reload) : undefined), [failed])
  return {
    url,
    failed,
    fail: () => setOutcome({ load, failed: true }),
    retry() {
      invalidateCollaborationImage(path)
      reload()
    },
  }
}

function holdImage(
  path: string,
  createdAt: string | undefined,
  tell: (result: { url?: string; failed?: boolean }) => void,
) {
  let isWanted = true
  try {
    const image = acquireCollaborationImage(path, createdAt)
    if (image.url) tell({ url: image.url })
    else {
      image.ready.then(
        url => isWanted && tell({ url }),
        () => isWanted && tell({ failed: true }),
      )
    }
    return () => {
      isWanted = false
      image.release()
    }
  } catch {
    tell({ failed: true })
  }
}
