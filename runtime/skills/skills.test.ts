/*
 * Writes SKILL.md files into the user's and the project's folders of a running session, then
 * checks what the client is listed, when it is notified and what the model is told.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { aSession, textsOf } from '../../tests/support/runtime/index.ts'

async function aSkilledSession() {
  const session = await aSession()
  const { client, home, folder } = session
  const places = { user: join(home, 'skills'), repo: join(folder, '.virelo', 'skills') }
  return {
    ...session,
    async write(scope: keyof typeof places, name: string, text: string) {
      await mkdir(join(places[scope], name), { recursive: true })
      await writeFile(join(places[scope], name, 'SKILL.md'), text)
      return join(places[scope], name, 'SKILL.md')
    },
    list: async (forceReload = false) => (await client.request('skills/list', { cwds: [folder], forceReload })).data,
  }
}

/**
 * The closing "---" follows directly, so any extra text must end with a line break.
 */
const skill = (name: string, more = '') => `---\nname: ${name}\ndescription: About ${name}.\n${more}---\nThe steps.\n`

test('the skills of the project and of the user are listed, the same way each time', async () => {
  const { write, list, folder } = await aSkilledSession()
  const details = `shortDescription: >
  质控
  流程
interface: { displayName: 测序质控 }
dependencies: { tools: [{ type: mcp, value: blast, url: "https://example.org" }] }
unknown: 1
`
  // A byte order mark, Windows line ends and a body far beyond the 32 KiB that are read must not
  // matter. This skill is written first but listed second, as the project comes before the user.
  const user = await write('user', 'qc', `\ufeff${skill('qc', details).replaceAll('\n', '\r\n')}${'x'.repeat(300_000)}`)
  const repo = await write('repo', 'plots', skill('plots', 'enabled: false\n'))

  const listing = await list()
  expect(listing).toEqual([
    {
      cwd: folder,
      errors: [],
      skills: [
        { name: 'plots', description: 'About plots.', enabled: false, scope: 'repo', path: repo, pluginId: null },
        {
          name: 'qc',
          description: 'About qc.',
          shortDescription: '质控 流程',
          interface: { displayName: '测序质控' },
          dependencies: { tools: [{ type: 'mcp', value: 'blast', url: 'https://example.org' }] },
          enabled: true,
          scope: 'user',
          path: user,
          pluginId: null,
        },
      ],
    },
  ])
  // Compares text, so the order of skills and of their keys counts too.
  expect(JSON.stringify(await list(true))).toBe(JSON.stringify(listing))
})

test('a broken skill is named with its fault and hides no other', async () => {
  const { write, list } = await aSkilledSession()
  const bare = await write('user', 'a', 'No front matter.')
  const malformed = await write('user', 'b', '---\nname: [\n---\n')
  const nameless = await write('user', 'c', '---\ndescription: x\n---\n')
  await write('user', 'd', skill('sound'))

  // Arrays must match in length here, so this also rules out a fourth error or a second skill.
  expect(await list()).toMatchObject([
    {
      skills: [{ name: 'sound' }],
      errors: [{ path: bare }, { path: malformed }, { path: nameless, message: expect.stringContaining('name') }],
    },
  ])
})

test('the client hears when a skill appears in a folder that was not there, changes or goes', async () => {
  const { client, write, list } = await aSkilledSession()
  // The first listing starts the regular looking and sets what later looks are compared with.
  // Without it no notice would come.
  await list()
  const path = await write('repo', 'qc', skill('qc'))
  // Each notice is awaited before the next change, since two changes between looks would give only
  // one.
  await client.next('skills/changed')
  await writeFile(path, `${skill('qc')}One more step.`)
  await client.next('skills/changed')
  await rm(path)
  await client.next('skills/changed')
})

test('the model is told where the enabled skills are, and not their bodies', async () => {
  const { write, thread, model } = await aSkilledSession()
  const path = await write('user', 'qc', skill('qc'))
  await write('user', 'plots', skill('plots', 'enabled: false\n'))
  await thread.run('Hello.')
  const instructions = textsOf(model.lastRequest, 'developer').join()
  expect(instructions).toContain(`- qc: About qc. ("${path}")`)
  // The disabled skill must be absent altogether, and of the enabled one only the line with its
  // path may appear.
  expect(instructions).not.toMatch(/plots|The steps/)
})

test('a project that brings a hundred skills leaves room for the task, and for the skills of the user', async () => {
  const { write, thread, model } = await aSkilledSession()
  for (let number = 0; number < 100; number++) {
    // Each line takes over 1900 characters, so at most 17 of the hundred fit into the 32768 that a
    // scope has. The user's skill counts against another scope and is still listed, and the total
    // stays below 50,000.
    await write('repo', `s${number}`, `---\nname: s${number}\ndescription: ${'x'.repeat(1900)}\n---\n`)
  }
  await write('user', 'qc', skill('qc'))
  await thread.run('Hello.')
  const instructions = textsOf(model.lastRequest, 'developer').join()
  expect(instructions).toContain('- s0: xxx')
  expect(instructions).toContain('- qc: About qc.')
  expect(instructions.length).toBeLessThan(50_000)
})
