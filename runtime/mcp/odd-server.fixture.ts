// A tool server that does what the SDK's examples don't: it answers too much, too late or not at all.

import { appendFileSync, closeSync } from 'node:fs'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import sharp from 'sharp'

const server = new McpServer({ name: 'odd', version: '1' })
const text = (value: string) => ({ content: [{ type: 'text' as const, text: value }] })

// The answer shows which process is serving and what environment it was given, so a restart or a
// passed variable can be seen from outside.
server.registerTool('identity', {}, () => text(JSON.stringify({ pid: process.pid, env: process.env })))
server.registerTool('touch', {}, () => {
  // Adds one letter per call, so the file's length tells how often the tool ran.
  appendFileSync('touched', 'x')
  return text('touched')
})
// 4 × 2,200,000 is 8.8 million characters on one line, large but still under the 10 MiB at which
// `ServerProcess` closes a server.
server.registerTool('flood', {}, () => text('ACGT'.repeat(2_200_000)))
server.registerTool('crash', {}, () => process.exit(1))
server.registerTool('deafen', {}, () => {
  closeSync(0)
  return text('deaf')
})
server.registerTool('hang', {}, ({ signal }) => {
  // `hanging` appears once the call is under way and `cancelled` once it is called off. The
  // promise never settles, so no answer follows.
  appendFileSync('hanging', '')
  signal.addEventListener('abort', () => appendFileSync('cancelled', ''))
  return new Promise(() => {})
})
server.registerTool('screenshot', {}, async () => {
  const picture = sharp({ create: { width: 4, height: 4, channels: 3, background: 'red' } })
  const data = (await picture.png().toBuffer()).toString('base64')
  return { content: [{ type: 'image', mimeType: 'image/png', data }], structuredContent: { data } }
})
server.registerTool('structured', {}, () => ({ content: [], structuredContent: { reads: 42 } }))
// Set before connecting, so the listing carries it and `ToolServer.tools` leaves this tool out.
server.registerTool('task', {}, () => text('never')).execution = { taskSupport: 'required' }

// It doesn't leave when its input closes, either.
setTimeout(() => {}, 120_000)
await server.connect(new StdioServerTransport())
