/*
 * Runs the reading, writing and launch lines of the tool server configuration against real files
 * in temporary homes. One helper makes the homes, and the cases then call the exported functions
 * and compare errors, lines and file contents. Reading and writing are tried together on bad
 * input, since a refused write must also leave the user's file as it was.
 */
import { readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { readMcpConfig, writeMcpConfig } from './mcp-config-file.ts'
import { mcpLaunchConfig } from './mcp-servers.ts'

const off = { schemaVersion: 1, cloud: false } as const
const local = { python: '/opt/python', repository: '/srv/tools' }

/**
 * Without content no file is written, but the path it would have is still returned, so a case can
 * put a link there.
 */
async function aHome(content?: string) {
  const home = await temporaryFolder()
  const path = join(home, 'vrd-mcp.json')
  if (content) await writeFile(path, content)
  return { home, path }
}

test('without a file no server is started', async () => {
  expect(await mcpLaunchConfig((await aHome()).home, 'https://maker.example')).toEqual({ config: [], cloudName: null })
})

test('both servers become lines, the cloud server under a name of this home', async () => {
  // Padded to exactly 16 KiB, the largest size that is accepted. JSON allows the trailing spaces.
  const content = JSON.stringify({ schemaVersion: 1, cloud: true, local }).padEnd(16_384)
  const launchOfNewHome = async () => mcpLaunchConfig((await aHome(content)).home, 'https://maker.example')
  const { config, cloudName } = await launchOfNewHome()

  expect(parse(config.join('\n')).mcp_servers).toMatchObject({
    [`${cloudName}`]: { url: 'https://maker.example/mcp', scopes: { length: 18 } },
    virelo_local: { command: local.python, cwd: local.repository },
  })
  // A second home with the same content must get another name, because the name comes from the
  // home's path.
  expect((await launchOfNewHome()).cloudName).not.toBe(cloudName)
})

test.each([
  '{',
  JSON.stringify({ ...off, more: true }),
  JSON.stringify({ ...off, local: null }),
  JSON.stringify({ ...off, local: { ...local, python: 'python' } }),
  JSON.stringify({ ...off, local: { ...local, python: '/a\nb' } }),
])('%s is neither used nor written over', async content => {
  const { home, path } = await aHome(content)
  // The user reads it on the message that couldn't be sent.
  await expect(readMcpConfig(home)).rejects.toThrow('请修正或移走后重试')
  await expect(writeMcpConfig(home, off)).rejects.toMatchObject({ code: 'MCP_CONFIG_INVALID' })
  expect(await readFile(path, 'utf8')).toBe(content)
})

test('nor is a link, or a file that is too large', async () => {
  // One byte over the limit, in otherwise valid JSON.
  const large = await aHome(JSON.stringify(off).padEnd(16_385))
  const linked = await aHome()
  // The link's target is a valid configuration, so only the link itself can cause the refusal.
  await symlink((await aHome(JSON.stringify(off))).path, linked.path)
  for (const { home } of [large, linked]) {
    await expect(readMcpConfig(home)).rejects.toMatchObject({ code: 'MCP_CONFIG_INVALID' })
    await expect(writeMcpConfig(home, off)).rejects.toMatchObject({ code: 'MCP_CONFIG_UNSAFE' })
  }
})

test('a write keeps the file before it', async () => {
  const before = JSON.stringify({ ...off, local })
  const { home } = await aHome(before)
  await writeMcpConfig(home, off)

  // The backup's name is the file's own name with a suffix, so it sorts second.
  const [, backup = ''] = (await readdir(home)).sort()
  expect(await readMcpConfig(home)).toEqual(off)
  expect(await readFile(join(home, backup), 'utf8')).toBe(before)
})
