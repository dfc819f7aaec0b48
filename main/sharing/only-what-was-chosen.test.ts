/*
 * Sends shares through the whole sharer and then searches all that reached the collaboration
 * service for a mark that was planted in everything private. One test covers conversations, the
 * other a folder on disk. Both first make sure that the chosen content did arrive, because a share
 * that sent nothing would pass the search as well.
 */
import { symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { aFigure, anItem, aSharer, aView, gelUrl, type Sharer } from './sharing.fixture.ts'

/** Stands in everything that must stay here. */
const mark = 'PRIVATE'

/**
 * Paths and headers are searched along with the bodies, so a mark in a URL counts as a leak too.
 */
function receivedText({ services }: Sharer): string {
  return services
    .requests(/collaboration/)
    .map(({ path, headers, body }) => `${path} ${JSON.stringify(headers)} ${body}`)
    .join('\n')
}

/**
 * Only `t2:1` and `t2:6` hold text that should go out, and even there the mark sits inside local
 * paths: POSIX, Windows, file URL and network share. The rest of `t2` is work, and `t1` and `t3`
 * are other turns.
 */
const turns = [
  anItem('t1:1', 'userMessage', `an earlier question ${mark}`),
  anItem('t1:2', 'agentMessage', `an earlier answer ${mark}`),
  anItem('t2:1', 'userMessage', `chosen question /home/${mark}/a.csv`, {
    images: [{ name: `C:\\${mark}\\gel.png`, dataURL: gelUrl }],
  }),
  anItem('t2:2', 'reasoning', mark, { reasoning: { content: [mark], summary: [mark] } }),
  anItem('t2:3', 'commandExecution', mark, { detail: mark }),
  anItem('t2:4', 'fileChange', mark),
  { ...aFigure('t2:5'), imageView: { path: `/data/${mark}/gel.png`, name: 'gel.png', show: true } },
  anItem('t2:6', 'agentMessage', `chosen answer file:///${mark} \\\\${mark}\\x`, {
    phase: 'final_answer',
    detail: mark,
  }),
  anItem('t3:1', 'userMessage', `a later question ${mark}`),
]

test.each([
  ['one answer', { turnId: 't2', itemIds: ['t2:6'] }],
  ['part of a conversation', undefined],
])('of %s, no other turn, none of the work and no local path leaves the machine', async (_name, answer) => {
  const sharer = await aSharer()
  sharer.world.view = { ...aView(turns, `/Users/${mark} 的会话`), projects: [{ id: 'p', name: `/tmp/${mark}` }] }
  const { source } = await sharer.ask({ kind: 'source', sessionId: 's', answer })
  const selection = sharer.draftOf(source).selection.filter(({ id }) => id.startsWith('t2:'))
  const job = await sharer.share(source, { selection, title: `见 /var/${mark}`, note: `D:/${mark}` })
  expect(job?.status).toBe('completed')
  expect(receivedText(sharer)).toMatch(/chosen question.*chosen answer/)
  expect(receivedText(sharer)).not.toContain(mark)
})

test("of a folder, no sibling, hidden file or link's target leaves the machine, nor where it lies", async () => {
  const sharer = await aSharer()
  const { root, writeFiles, fileSource, draftOf, share } = sharer
  const base = `${mark}/数据`
  await writeFiles({
    [`${base}/原始/chosen.csv`]: 'chosen bytes',
    [`${base}/原始/${mark}.csv`]: mark,
    [`${base}/${mark}/a.csv`]: mark,
    [`${base}/.env`]: mark,
    secret: mark,
  })
  await symlink(join(root, 'secret'), join(root, base, 'link'))
  const source = await fileSource(base)
  // The relative path starts at the shared folder's own name, so the marked folder above it
  // doesn't appear.
  const chosenId = source.candidates.find(({ relativePath }) => relativePath === '数据/原始/chosen.csv')?.id
  const selection = draftOf(source).selection.filter(({ id }) => id === chosenId)
  expect((await share(source, { selection, note: `/home/${mark}/x` }))?.status).toBe('completed')
  expect(receivedText(sharer)).toContain('chosen bytes')
  for (const kept of [mark, root, '.env', '数据/link']) expect(receivedText(sharer)).not.toContain(kept)
})
