/*
 * Shows the local MCP dialog against a fake desktop. `serveLocalMcp` has to register its answers
 * before the dialog asks for its configuration.
 */
import { useState } from 'react'
import type { McpConfigUpdate, McpConfigView } from '../../common/agent/index.ts'
import { LocalMcpDialog } from '../../renderer/components/mcp/local-mcp-dialog.tsx'
import { Button } from '../../renderer/ui/index.ts'
import type { FakeDesktop } from '../support/window/fake-desktop.ts'

/**
 * Omitted paths become null, and `configured` simply follows `enabled`.
 */
function viewOf({ enabled, python = null, repository = null }: McpConfigUpdate): McpConfigView {
  return { enabled, configured: enabled, python, repository, cloudEnabled: true }
}

export function serveLocalMcp(fake: FakeDesktop): void {
  // Held in the closure, so an update is what later reads return until the page is reloaded.
  let stored = viewOf({ enabled: false })
  fake
    .answer('vrd:mcp-config', () => stored)
    .answer('vrd:mcp-config-update', update => {
      stored = viewOf(update)
      return stored
    })
    .answer('vrd:mcp-choose-python', () => '/opt/virelo_mcp/venv/bin/python')
    .answer('vrd:mcp-choose-repository', () => '/opt/virelo_mcp')
}

export function LocalMcp() {
  const [open, setOpen] = useState(true)
  return (
    <>
      <Button onClick={() => setOpen(true)}>本地 MCP 服务</Button>
      {open && <LocalMcpDialog onClose={() => setOpen(false)} />}
    </>
  )
}
