import { useEffect, useState } from 'react'

/** An address for a blob, released when the blob changes or the view goes. Empty without a blob. */
export function useObjectUrl(blob: Blob | null | undefined): string {
  const [url, setUrl] = useState('')
  useEffect(() => {
    const made = blob ? URL.createObjectURL(blob) : ''
    setUrl(made)
    return () => URL.revokeObjectURL(made)
  }, [blob])
  return blob ? url : ''
}
