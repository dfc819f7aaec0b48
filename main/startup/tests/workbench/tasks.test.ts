/*
 * Takes tasks through their whole life in a real main process: submitted, steered, queued,
 * stopped, waiting for the user, cut off by a quit or a kill, and shown again afterwards. The
 * model's responses are laid in before the message that uses them, and a silent step keeps a turn
 * running while a test acts on it. Tests that restart shut the first desktop down and start
 * another on the same services and folder. Checks on processes that name the folder show whether
 * anything was left running.
 */
import { mkdir, readdir, rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { WorkbenchView } from '../../../../common/workbench/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { deferred } from '../../../../lib/pure/waiting/deferred.ts'
import { tableReport } from '../../../../services/model/scripts/table-report/table-report.ts'
import { processesNaming } from '../../../../tests/support/machine/processes.ts'
import { steps } from '../../../../tests/support/services.ts'
import { aStartedDesktop } from '../signed-in-desktop.fixture.ts'
import { aWorkbench, hasEnded, workbenchOf } from './workbench.fixture.ts'

const saidByUser = ({ state }: WorkbenchView) =>
  state?.items.filter(({ type }) => type === 'userMessage').map(({ text }) => text)
/**
 * Compares the whole text of the very last item, so it stops holding as soon as another item
 * follows.
 */
const isSaying = (text: string) => (view: WorkbenchView) => view.state?.items.at(-1)?.text === text

test('a task from the home page leaves its files, and goes on in the same thread after a restart', async () => {
  const { act, until, services, folder, project, projectId, revision, shutdown } = await aWorkbench()
  const text = '请分析示例数据并生成报告'
  // Left to itself, the scripted model takes no task that comes with an attachment.
  services.model.script = tableReport
  const files = [{ name: 'notes.txt', bytes: Buffer.from('day 1') }]
  const submission = { key: newId(), revision, projectId, text, files, permission: 'workspace' as const }
  const { homeSubmission } = await act('homeSubmit', submission)
  expect(homeSubmission.status).toBe('accepted')

  const { sessionId } = homeSubmission
  const done = await until(hasEnded)
  expect(await readdir(project)).not.toEqual([])
  const row = done.sessions.find(({ id }) => id === sessionId)
  expect(row).toMatchObject({ name: text, status: 'completed', statusInfo: { unread: true } })
  // The completion's id says which ending was seen; once it is acknowledged, the row no longer
  // asks for attention.
  const seen = await act('sessionSeen', { id: sessionId, completionId: row?.completionId ?? '' })
  expect(seen.sessions.find(({ id }) => id === sessionId)?.attentionId).toBeUndefined()
  // This compares identity, not content: putting a view together from changes must keep the object
  // of an item that didn't change.
  expect(seen.state?.items[0]).toBe(done.state?.items[0])
  await shutdown.shutdownServices()
  // The host of the commands outlives its runtime by a moment.
  await expect.poll(() => processesNaming(folder)).toEqual([])

  const restarted = await aStartedDesktop(services, folder)
  const next = workbenchOf(restarted)
  // Takes the place of the report script for the next turn, which needs just one sentence.
  services.model.next([steps.say('还在。')])
  await next.write('还在吗')
  const view = await next.until(isSaying('还在。'))
  expect(view.sessionId).toBe(sessionId)
  expect(saidByUser(view)).toEqual([text, '还在吗'])
  // The first item is the user's message from before the restart, so its attachment must be
  // readable by a desktop that never received the upload.
  const { id: itemId = '', attachments = [] } = view.state?.items[0] ?? {}
  const attachment = { sessionId, itemId, attachmentId: attachments[0]?.id ?? '' }
  expect(await restarted.ask('vrd:preview-attachment', attachment)).toMatchObject({ value: { text: 'day 1' } })
  expect(await restarted.ask('vrd:conversation-search', { sessionId, query: '还在吗' })).toMatchObject({
    value: { matches: [{ author: '用户' }] },
  })
})

test('a steer joins the running turn, and a queued message follows it', async () => {
  const { write, until, services } = await aWorkbench()
  const thinking = deferred()
  // One list is one response of the model. The first stays open until the promise resolves, which
  // leaves time to add both messages while the turn is running.
  services.model.next([steps.say('一'), steps.silence(thinking.promise)], [steps.say('二')], [steps.say('三')])
  await write('first')
  await until(isSaying('一'))
  await write('third')
  // Written last but sent now, so it joins the running turn and lands before the queued message:
  // first, second, third.
  await write('second', 'sendNow')

  thinking.resolve()
  // An empty queue and a completed turn aren't taken as enough; the answer to the queued message
  // must be the last item as well.
  const done = await until(view => hasEnded(view) && isSaying('三')(view))
  expect(saidByUser(done)).toEqual(['first', 'second', 'third'])
  expect(done).toMatchObject({ pendingSteers: [], hasUnresolvedSteer: false })
})

test('a stop that still names the draft ends the turn and holds the queue', async () => {
  const { act, view, write, until, services, runningWork } = await aWorkbench()
  // Taken before the first message, and used for the stop after the session has been read again
  // from a later view.
  const draftId = (await view()).sessionId ?? ''
  services.model.next([steps.say('一'), steps.silence()])
  await write('first')
  const { sessionId } = await until(isSaying('一'))
  await write('second')
  // The label shows the first eight characters of the session's id.
  expect(await runningWork.labels()).toEqual([`会话 ${sessionId?.slice(0, 8)}`])

  // Two stops at once must both succeed, since a refusal of either would reject the pair; just the
  // first result is looked at further.
  const [stopped] = await Promise.all([act('stop', { sessionId: draftId }), act('stop', { sessionId: draftId })])
  expect(stopped.sessions).toMatchObject([
    { statusInfo: { kind: 'cancelled', cancelRequest: { status: 'confirmed' } } },
  ])
  // The message that was waiting is neither sent nor lost: it stays as the one item of a paused
  // queue.
  expect(stopped.composer.items).toHaveLength(1)
  expect(stopped.composer.paused).toBeTruthy()
  expect(await runningWork.labels()).toEqual([])
})

test('an approval and a question make the session wait, and their answers let it go on', async () => {
  const { act, ask, write, until, services, shell } = await aWorkbench()
  const options = [
    { id: 'tpm', label: 'TPM' },
    { id: 'cpm', label: 'CPM' },
  ]
  const questions = [{ id: 'method', title: '用哪种？', options, recommendedOptionId: 'tpm' }]
  // Three responses make one turn: a command that needs approval, a question, and the closing
  // words. Each of the first two holds the turn until the user has replied.
  services.model.next(
    [steps.call('run_command', { command: 'true', outside_sandbox: true })],
    [steps.call('request_user_input', { purpose: 'decision', questions })],
    [steps.say('好')],
  )
  await write('开始')
  const asking = await until(({ state }) => state?.approvals.length)
  const sessionId = asking.sessionId ?? ''
  expect(asking.sessions).toMatchObject([{ status: 'waiting_input', statusInfo: { waitingReason: 'approval' } }])
  // A session that waits for the user counts as busy and can't be archived.
  await expect(act('sessionArchive', { id: sessionId, archived: true })).rejects.toMatchObject({ code: 'BUSY' })
  await act('approve', { sessionId, input: { id: asking.state?.approvals[0]?.id ?? '', decision: 'accept' } })

  const waiting = await until(({ sessions }) => sessions[0]?.statusInfo?.waitingReason === 'answer')
  // The question is a new reason to call the user, so it must not reuse the id that the approval
  // had.
  expect(waiting.sessions[0]?.attentionId).not.toBe(asking.sessions[0]?.attentionId)
  const [key = ''] = Object.keys(waiting.state?.interactions?.hitl ?? {})
  expect(await ask('vrd:hitl-heartbeat')).toMatchObject({ ok: true })
  // Suspending the machine moves the open question to manual waiting, and it can still be answered
  // afterwards.
  shell.power.emit('suspend')
  await until(({ state }) => state?.interactions?.hitl?.[key]?.status === 'waiting_manual')

  const action = { key, operation: 'submit' as const, answers: ['CPM'], submissionId: newId() }
  // Naming an agent's thread gets the answer refused, and the refusal must not use up the
  // submission: the same action, with the same id, is accepted next.
  await expect(act('hitl', { sessionId, action, agentThreadId: 'x' })).rejects.toMatchObject({
    code: 'AGENT_ROOT_ONLY',
  })
  await act('hitl', { sessionId, action })
  expect((await until(hasEnded)).state?.interactions?.hitl?.[key]?.status).toBe('answered')
})

test('after a quit during a turn it shows as interrupted, and the queue waits', async () => {
  const { write, until, services, folder, shutdown } = await aWorkbench()
  services.model.next([steps.say('一'), steps.silence()])
  await write('first')
  await until(isSaying('一'))
  // Still queued when the desktop quits. After the restart it is found in the composer and not
  // among the things the user has said.
  await write('second')
  await shutdown.shutdownServices()
  expect(await processesNaming(folder)).toEqual([])

  const view = await workbenchOf(await aStartedDesktop(services, folder)).view()
  expect(view.sessions).toMatchObject([{ status: 'interrupted' }])
  expect(saidByUser(view)).toEqual(['first'])
  expect(view.composer).toMatchObject({ paused: '重启后已暂停，正在核对消息状态。', items: [{ status: 'queued' }] })
})

test('a killed runtime is recovered by itself, and the catalogue starts again', async () => {
  const { act, write, until, services, folder } = await aWorkbench()
  // The first response is cut off by the kill, and the second answers the turn that recovery
  // continues.
  services.model.next([steps.say('一半'), steps.silence()], [steps.say('另一半')])
  await write('开始')
  await until(isSaying('一半'))
  // Kills every process that names this desktop's folder. No message is written afterwards, so the
  // second answer can come only from recovery.
  for (const running of await processesNaming(folder)) running.kill()

  await until(view => hasEnded(view) && isSaying('另一半')(view))
  expect((await act('sessions', {})).sessions).toMatchObject([{ status: 'completed' }])
})

// The callback puts something in the removed folder's place, or nothing. In the second case the
// path exists again but leads into another folder, which must be treated like a missing one.
test.each([
  ['is gone', async () => {}],
  ['has become a link in a writable place', (project: string, target: string) => symlink(target, project)],
])('a project whose folder %s shows its history, and no turn starts in it', async (_, replace) => {
  const { finishTask, services, folder, project, shutdown } = await aWorkbench()
  await finishTask('first')
  await shutdown.shutdownServices()
  await mkdir(join(folder, 'secrets'))
  await rm(project, { recursive: true })
  await replace(project, join(folder, 'secrets'))

  const { view, write } = workbenchOf(await aStartedDesktop(services, folder))
  expect((await view()).state?.error).toBe('本地目录不可用；可读取历史，执行前请恢复目录。')
  // The refusal reaches the writer, yet the text isn't lost: it stays in the composer as a failed
  // item, outside the history.
  await expect(write('second')).rejects.toThrow('本地目录')
  expect(saidByUser(await view())).toEqual(['first'])
  expect((await view()).composer.items).toMatchObject([{ status: 'failed' }])
})

test('the next account sees nothing of the last one, whose waiting requests are refused', async () => {
  const { act, ask, view, write, until, services, folder, shell } = await aWorkbench()
  services.model.next([steps.say('一'), steps.silence()])
  await write('first')
  const { sessionId } = await until(isSaying('一'))
  // Left unawaited, so that these thirty requests are still under way when the account logs out.
  // Settling them all accepts that some are refused.
  const late = Promise.allSettled(Array.from({ length: 30 }, () => act('sessionNew', {})))

  await shell.messages.invoke('vrd:logout')
  const { phone, password } = services.addAccount()
  await ask('vrd:login', { phone, password })
  // Waiting here, after the new login, gives a late request the chance to leave a trace that the
  // next check would find.
  await late
  expect(await view()).toMatchObject({ projects: [], sessions: [], sessionId: null, state: null })
  await ask('vrd:logout')
  expect(await processesNaming(folder)).toEqual([])

  await ask('vrd:login', { phone: services.trial.phone, password: services.trial.password })
  // Looks for one row among the sessions and doesn't compare the list, since some of the thirty
  // requests may have made sessions too.
  expect((await view()).sessions).toContainEqual(expect.objectContaining({ id: sessionId, status: 'interrupted' }))
})
