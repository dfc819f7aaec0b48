import { useEffect, useState } from 'react'
import { AlertDialog, AlertDialogContent, DialogHeader, DialogTitle } from '../ui/index.ts'

/** Covers the window while it can store nothing, so that nobody types what the restart would lose. */
export function InstallingDialog() {
  const [isInstalling, setInstalling] = useState(false)
  useEffect(
    () =>
      window.desktop.onDesktopPresence(({ phase }) =>
        setInstalling(before => phase === 'updating' || (before && phase === 'quitting')),
      ),
    [],
  )
  return (
    <AlertDialog open={isInstalling} onOpenChange={() => {}}>
      <AlertDialogContent size="sm" lang="zh-CN">
        <DialogHeader>
          <DialogTitle>正在更新</DialogTitle>
        </DialogHeader>
        <progress aria-label="正在更新" />
      </AlertDialogContent>
    </AlertDialog>
  )
}
