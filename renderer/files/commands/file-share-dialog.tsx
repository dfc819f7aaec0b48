/*
 * Shows the share dialog for as long as the command store has a target, and drops the target when
 * hidden, so the dialog does not return by itself.
 */
import { useEffect } from 'react'
import { useShareViews, useStore } from '../../base/index.ts'
import type { CommandStore } from './command-store.ts'

export function FileShareDialog({ commands, visible }: { commands: CommandStore; visible: boolean }) {
  const { ShareDialog } = useShareViews()
  const target = useStore(commands, state => state.shareTarget)
  useEffect(() => {
    if (!visible) commands.closeShare()
  }, [commands, visible])
  return target && <ShareDialog files={target} onClose={() => commands.closeShare()} />
}
