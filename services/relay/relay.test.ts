/*
 * Plays a host against started services: the helper sends a host's requests to the relay routes,
 * while the tests queue operations and ask reads directly on `office.relay`. Its host is already
 * registered, switched on and has claimed once when a test begins. A test then compares what the
 * host is told, by status and body, with what the relay has stored. Time passes through the
 * services' own clock where a test needs it to.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'

/**
 * The helpers take `changes` that are laid over the host's own identity, so a test can pose as
 * another node, account or instance by naming just what differs.
 */
async function aHost() {
  const services = await startServices()
  const own = {
    node: randomUUID() as string,
    token: services.tokenFor(),
    hostToken: randomBytes(32).toString('hex'),
    instance: randomUUID() as string,
  }
  type Changes = Partial<typeof own>
  function post(path: string, body: object, changes: Changes = {}) {
    const { node, token, hostToken, instance } = { ...own, ...changes }
    const headers = { 'x-vrd-host-token': hostToken, 'x-vrd-host-instance': instance }
    // Registering carries the node in its body, so its address has no node segment.
    const address = path === 'register' ? path : `${node}/${path}`
    return services.request(`POST /api/mobile-control/v1/hosts/${address}`, { token, body, headers })
  }
  const registration = { node_id: own.node, device_id: randomUUID(), name: '实验室', workspace: '' }
  // A changed `node` has no effect here, because `node_id` comes from `own` and this address names
  // no node. Tests change the tokens instead.
  const register = (enabled: boolean, changes?: Changes) => post('register', { ...registration, enabled }, changes)
  // The body's instance has to equal the one in the header, or the claim is answered with 422. A
  // changed instance therefore goes into both.
  const claim = (changes: Changes = {}) => post('claim', { instance: changes.instance ?? own.instance }, changes)
  await register(true)
  // Reports are taken from the instance that holds the host's claim, so one claim is made before a
  // test posts any.
  await claim()
  return { services, id: own.node, post, register, claim, claimed: async () => (await claim()).json() }
}

test.each(['received', 'withdrawn'])('an answer that is %s is in no file any more', async ending => {
  const { services, id, post, claim, register } = await aHost()
  const { relay } = services.office
  async function filesWithIt() {
    // Matching on a part of the name also takes in the files SQLite keeps beside a database, such
    // as its write-ahead log, where a deleted text could linger.
    const names = (await readdir(services.dataFolder)).filter(name => name.includes('.sqlite'))
    const contents = await Promise.all(names.map(name => readFile(join(services.dataFolder, name))))
    return names.filter((_, index) => contents[index]?.includes('open-sesame'))
  }
  // This makes 11 × 1000 = 11,000 characters, more than SQLite's default page of 4096 bytes, so
  // the answer doesn't fit into one such page.
  relay.operations.enqueue(id, { operation_id: 'op', kind: 'session.answer', answers: ['open-sesame'.repeat(1000)] })
  // Proves that the search can find the answer at all. Without it, the empty result at the end
  // would mean nothing.
  expect(await filesWithIt()).not.toEqual([])

  // The two endings differ in whether a claim has carried the operation: a receipt follows a
  // claim, while switching off withdraws what is still waiting.
  if (ending === 'received')
    await claim().then(() => post('workspace/operations/op', { status: 'applied', result: {} }))
  else await register(false)
  expect(await filesWithIt()).toEqual([])
})

test('an operation is delivered until its first receipt, also after a restart, and its answers go with that', async () => {
  const { services, id, post, claimed } = await aHost()
  const answer = { operation_id: 'first', kind: 'session.answer', answers: ['secret'] }
  services.office.relay.operations.enqueue(id, answer)
  services.office.relay.operations.enqueue(id, { operation_id: 'second', kind: 'session.stop' })
  expect(await claimed()).toEqual({ operation: answer, reads: [] })
  // After the restart the operation can only come from the data folder, so this shows that it and
  // its answers were stored and that a first delivery didn't remove them.
  await services.stop()
  await services.resume()
  expect((await claimed()).operation).toEqual(answer)

  await post('workspace/operations/first', { status: 'applied', result: { session_id: 's' } })
  // The second receipt must change nothing: below, the status is still `applied` and the result
  // still names the session.
  await post('workspace/operations/first', { status: 'uncertain', result: {} })
  const { operations } = services.office.relay
  // Queuing the same operation again returns the existing record. Its answers are gone by now, yet
  // the repetition is still recognised as the same.
  expect(operations.enqueue(id, answer)).toEqual({
    operation: { operation_id: 'first', kind: 'session.answer' },
    status: 'applied',
    result: { session_id: 's' },
  })
  // The same id with other content is a conflict and throws, rather than returning the record of
  // the first.
  expect(() => operations.enqueue(id, { ...answer, kind: 'session.send' })).toThrow('已有记录')
  // The second operation gets its turn now that the first has its receipt. Until then, claims
  // carried the first one.
  expect((await claimed()).operation.operation_id).toBe('second')
})

test('switching off rejects only what no claim has carried', async () => {
  const { services, id, register, claim } = await aHost()
  const { operations } = services.office.relay
  for (const name of ['carried', 'waiting']) operations.enqueue(id, { operation_id: name, kind: 'session.stop' })
  await claim()
  await register(false)
  // A carried operation may already be running on the host, so it stays `dispatched` and can't
  // truthfully be called rejected.
  expect(['carried', 'waiting'].map(name => operations.find(id, name)?.status)).toEqual(['dispatched', 'rejected'])
  expect((await claim()).status).toBe(409)
})

test('another account, another token and a replaced instance get nothing', async () => {
  const { services, post, register, claim } = await aHost()
  // The first stranger has the right host token under another account, the second the right
  // account with another token. Sixty-four times `a` has a valid form, so the refusal is about the
  // token itself and not about its shape.
  for (const stranger of [{ token: services.tokenFor(services.addAccount()) }, { hostToken: 'a'.repeat(64) }]) {
    expect((await register(true, stranger)).status).toBe(403)
    expect(await (await claim(stranger)).json()).toEqual({ detail: '设备未注册或凭据无效。' })
  }
  // A new instance with the right token takes the host over at once. From then on the earlier one
  // is refused, both for claims and for reports.
  expect((await claim({ instance: randomUUID() })).status).toBe(200)
  expect((await claim()).status).toBe(409)
  expect((await post('workspace/content', { read_id: 'r', snapshot: {} })).status).toBe(409)
  // Ten seconds without a claim from the new instance are enough for the earlier one to take the
  // host back.
  services.advanceClock(10_000)
  expect((await claim()).status).toBe(200)
})

test('a catalogue shows only whole generations', async () => {
  const { services, id, post } = await aHost()
  const send = async (generation: number, page: number, complete: boolean) =>
    (await post('workspace/catalog', { kind: 'sessions', generation, page, complete, items: [{ generation, page }] }))
      .status
  const shown = () => services.office.relay.catalogs.find(id, 'sessions')
  await send(5, 0, true)
  // Generation 6 stays unfinished during the three refusals: page 2 skips page 1, generation 4 is
  // older than what is there, and generation 7 doesn't begin at page 0. Generation 5 is shown
  // meanwhile, and the refusals don't spoil 6, which page 1 then completes.
  await send(6, 0, false)
  expect(await send(6, 2, true)).toBe(409)
  expect(await send(4, 0, true)).toBe(409)
  expect(await send(7, 1, true)).toBe(409)
  expect(shown()).toEqual([{ generation: 5, page: 0 }])
  await send(6, 1, true)
  expect(shown()).toEqual([0, 1].map(page => ({ generation: 6, page })))
})

test("a cloud computer's claim waits for work, and its token lasts one start", async () => {
  const { services, post, claim } = await aHost()
  const { hosts, reads } = services.office.relay
  const computer = { id: 'c'.repeat(32), accountId: services.trial.id, name: '云端' }
  const as = { node: computer.id, hostToken: hosts.admitComputer(computer) }
  // Not awaited, since the claim must still be open when the read is asked.
  const held = claim(as)
  // The route notes the claim before it begins to wait, so `claimedAt` tells that the request has
  // arrived. A read asked earlier would be found at once, and no waiting would be tested.
  await expect.poll(() => hosts.find(computer.id)?.claimedAt, { interval: 5 }).toBeGreaterThan(0)
  const read = reads.ask(computer.id, { session_id: 's', query: { kind: 'agents' } })
  expect((await (await held).json()).reads).toEqual([{ read_id: read.id, ...read.request }])

  // This comes from the desktop, whose host id isn't the one the read was put to. It is ignored
  // and the read stays open, so the computer's own answer still counts.
  await post('workspace/content', { read_id: read.id, snapshot: { from: 'the desktop' } })
  await post('workspace/content', { read_id: read.id, snapshot: { nodes: [] } }, as)
  expect(read.snapshot).toEqual({ nodes: [] })
  // Admitting the computer again replaces its token, and the one in `as` stops working.
  hosts.admitComputer(computer)
  expect((await claim(as)).status).toBe(403)
})
