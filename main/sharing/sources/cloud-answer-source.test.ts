/*
 * Tests reading a cloud session against a fake computer that answers from a table of routes. One
 * test follows which pictures are fetched and which keep their place without data, and the other
 * checks the refusal given for each kind of unreadable session.
 */
import { expect, test } from 'vitest'
import type { BusinessRequest } from '../../../common/account/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { anItem, gel, gelUrl } from '../sharing.fixture.ts'
import { readCloudAnswerSource } from './cloud-answer-source.ts'

const session = { computerId: 'c'.repeat(32), sessionId: 'draft:1', revision: 1 }
const attachment = (digit: string, mime: string, size = 1) => ({ id: digit.repeat(32), name: digit, mime, size })
const asking = (id: string, ...cloudAttachments: object[]) => ({ ...anItem(id, 'userMessage', '问'), cloudAttachments })

/**
 * A route outside the table gets a 404. Every requested route is noted before the answer goes out,
 * so failed reads count in `asked` too.
 */
function aComputer(record: object) {
  const asked: string[] = []
  const answers: Record<string, object> = {
    workspace: { sessions: [{ id: 'draft:1', project_id: 'p', title: '低氧' }], projects: [{ id: 'p', name: '云端' }] },
    'sessions/draft%3A1': record,
    [`attachments/${'1'.repeat(32)}/content`]: gel.bytes,
  }
  async function businessRequest({ path }: BusinessRequest) {
    const route = path.replace(`/cloud-computers/v1/computers/${session.computerId}/`, '')
    const answer = answers[route]
    asked.push(route)
    const bytes = answer instanceof Uint8Array ? answer : Buffer.from(JSON.stringify(answer ?? {}))
    return { status: answer ? 200 : 404, contentType: 'image/png', bytes, requestId: '' }
  }
  return { asked, businessRequest }
}

test("only the answer's turn gets its pictures, and one that is too large or gone has no data", async () => {
  const pictures = [
    attachment('1', 'image/png'),
    attachment('2', 'image/png', 8 * MiB + 1),
    attachment('3', 'image/png'),
  ]
  // The CSV file becomes an attachment without being read. The entry whose id isn't 32 hex digits
  // fails the schema and is dropped, so its id never becomes part of a path.
  const strays = [attachment('4', 'text/csv'), { ...attachment('5', 'image/png'), id: '../workspace' }]
  const items = [asking('t1:1', attachment('6', 'image/png')), asking('t2:1', ...pictures, ...strays)]
  const computer = aComputer({ updated_at: 1, snapshot: { session_id: 'draft:1', items } })
  const view = await readCloudAnswerSource(computer, session, {
    withImages: true,
    answer: { turnId: 't2', itemIds: [] },
  })
  expect(view.sessions).toEqual([{ id: 'draft:1', projectId: 'p', name: '低氧' }])
  // The first picture is read, the second is one byte over the limit and isn't asked for, and the
  // third gets a 404.
  expect(view.state?.items[1]?.images?.map(({ dataURL }) => dataURL)).toEqual([gelUrl, undefined, undefined])
  expect(view.state?.items[1]?.attachments).toMatchObject([{ name: '4' }])
  // The workspace, the session, and pictures 1 and 3. Picture 6 belongs to the other turn and
  // isn't requested.
  expect(computer.asked).toHaveLength(4)
})

// In order: a record without `updated_at`, a snapshot of another session, a session answered with
// 404, and an id refused before any request.
test.each([
  [{ snapshot: { session_id: 'draft:1' } }, {}, '云端回答正在同步，请稍后重试。'],
  [{ updated_at: 1, snapshot: { session_id: 'other' } }, {}, '云端回答正在同步，请稍后重试。'],
  [{}, { sessionId: 'unknown' }, '当前账号无法读取这条云端回答。'],
  [{}, { sessionId: '../x' }, '云端会话标识无效。'],
])('a session that cannot be read says why: %j %j', async (record, ids, refusal) => {
  await expect(readCloudAnswerSource(aComputer(record), { ...session, ...ids })).rejects.toThrow(refusal)
})
