import { resolve } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { playwrightResourceLock } from '../../../main/browser/automation/bundle/resource-lock.ts'

export const bundleFolder = resolve('resources/playwright-mcp')

/** The bundle's server, up to where it has listed its tools. The caller closes it. */
export async function startServer(cwd: string, ...options: string[]): Promise<Client> {
  const client = new Client({ name: 'bench', version: '1' })
  const args = [resolve(bundleFolder, playwrightResourceLock.entry), ...options]
  await client.connect(new StdioClientTransport({ command: process.execPath, args, cwd }))
  await client.listTools()
  return client
}
