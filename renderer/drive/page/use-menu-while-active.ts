import { useState } from 'react'
import { useStore } from '../../base/index.ts'
import type { DrivePageStore } from './drive-page-store.ts'

/** The props of a dropdown that closes when the page is left. It is drawn above the page, and wouldn't hide with it. */
export function useMenuWhileActive(page: DrivePageStore) {
  const active = useStore(page, state => state.active)
  const [open, setOpen] = useState(false)
  if (open && !active) setOpen(false)
  return { open, onOpenChange: (wanted: boolean) => setOpen(wanted) }
}
