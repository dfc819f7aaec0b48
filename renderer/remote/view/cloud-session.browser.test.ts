/*
 * Drives the cloud session view in a real page while a fake answers its business requests.
 * aCloudProject sets up one computer, project and session and expands the project; aCloudSession
 * also opens the session. Each test passes an `answer` function that overrides single paths, and
 * several change the object behind it halfway to play a service that recovers or a computer that
 * starts. The checks then go by what the page shows and by the requests counted or recorded.
 */
import { expect, test } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { accessibilityProblems } from '../../../tests/support/window/accessibility.ts'
import { aReply } from '../../base/page.fixture.ts'
import { button, workspacePages } from '../../workspace/page/workspace-page.fixture.ts'
import type { CloudComputer } from '../client/index.ts'
import { aComputer, aCloudProject as aProjectOf, aCloudSession as aSessionOf, aWorkspace } from '../cloud.fixture.ts'
import { aRead, messages } from '../session/session.fixture.ts'

const aWorkspacePage = workspacePages()

/** `answer` may answer any request, by its path. Returning nothing leaves it to a computer with one session. */
async function aCloudProject(computer: Partial<CloudComputer>, snapshot: object, answer: (path: string) => unknown) {
  const { fake, page } = await aWorkspacePage()
  const workspace = aWorkspace({ computer: aComputer(computer) })
  // Keys are path endings. The snapshot is spread last, so a test can replace the status or add
  // items, files and a cursor.
  const standing = {
    '/catalog': { enabled: true },
    '/computers': { items: [workspace.computer] },
    '/workspace': workspace,
    '/sessions/s1': aRead({ session_id: 's1', status: 'idle', ...snapshot }),
  }
  // The test's own answer comes first, then the standing ones. A path that neither knows gets a
  // 503 with an empty body, which some tests use as their failure.
  fake.answer('vrd:business-request', ({ path }) => {
    const body = answer(path) ?? Object.entries(standing).find(([end]) => path.endsWith(end))?.[1]
    return aReply(body ?? {}, { status: body ? 200 : 503 })
  })
  // The page was opened before these answers were set, so its list is refreshed before the project
  // is looked for.
  await page.getByRole('complementary', { name: '项目与会话' }).getByRole('button', { name: /^刷新/ }).click()
  await page.getByRole('region', { name: '项目 低氧' }).getByRole('button', { name: /^展开/ }).click()
  await page.getByText('作图').waitFor()
  return { fake, page, log: page.getByRole('log', { name: '云端消息' }) }
}

async function aCloudSession(...given: Parameters<typeof aCloudProject>) {
  const project = await aCloudProject(...given)
  await project.page.getByText('作图').click()
  return project
}

test('older history waits for the reader, and a page that failed for another movement', async () => {
  // A mutable object, so the test can count the reads and swap the answer while the page is open.
  // The first answer holds no page of messages and so plays the failure.
  const older = { reads: 0, answer: { state: 'stopped' } as object }
  const { page, log } = await aCloudSession({}, { items: messages(3, 4), next_cursor: 'c1' }, path => {
    if (!path.includes('cursor=c1')) return undefined
    older.reads++
    return older.answer
  })
  await log.getByText('第 4 条').waitFor()
  // Moving the caret in the input mustn't count as scrolling back: the read count is still 0 after
  // it.
  await page.getByRole('textbox', { name: '会话输入' }).press('ArrowUp')
  await log.hover()
  expect(older.reads).toBe(0)
  // One wheel movement makes one read, which fails and leaves the hint to scroll on. The second
  // gets messages 1 and 2, and the final count of 2 shows that nothing was retried in between by
  // itself.
  await page.mouse.wheel(0, -100)
  await log.getByText('历史暂未加载，继续向上滚动重试').waitFor()
  older.answer = aRead({ items: messages(1, 2), next_cursor: null })
  await page.mouse.wheel(0, -100)
  await log.getByText('第 1 条').waitFor()
  expect(older.reads).toBe(2)
})

test('a running turn folds its commands, though its earlier ones may not be loaded', async () => {
  // Both ids begin with the running turn's id `t`, and the cursor says that there is more before
  // them. The fold must still count the two that are loaded.
  const command = { type: 'commandExecution', text: '', detail: 'ls', status: 'completed' }
  const items = [{ ...command, id: 't:1' }, { ...command, id: 't:2' }, ...messages(3, 3)]
  const snapshot = { status: 'running', turn_id: 't', items, next_cursor: 'c1' }
  const { log } = await aCloudSession({}, snapshot, () => undefined)
  await log.getByText('执行了 2 次命令').waitFor()
})

test('a failed upload holds the message back, and an uncertain message the whole view until it is looked at', async () => {
  // While this is false, the upload path has no answer and gets the 503. Every operation is
  // answered as uncertain from the start.
  const service = { takesFiles: false }
  const { page, log } = await aCloudSession({ capabilities: { chat_controls: true } }, {}, path => {
    if (path.endsWith('/attachments') && service.takesFiles)
      return { id: 'f1', name: 'a.csv', size: 3, mime: 'text/csv' }
    return path.includes('/operations') ? { operation_id: 'o1', status: 'uncertain' } : undefined
  })
  const view = page.locator('.vrd-cloud-session')
  // A trial click waits until the button could be clicked but doesn't click it, so the test goes
  // on once attachments are possible.
  await button(page, '添加附件').click({ trial: true })
  await page.getByRole('textbox', { name: '会话输入' }).fill('画图')
  await view.locator('[type=file]').setInputFiles({ name: 'a.csv', mimeType: 'text/csv', buffer: Buffer.from('1,2') })
  await button(page, '重试上传 a.csv').waitFor()
  // A message whose file hasn't arrived can't be sent; the retry has to succeed first.
  expect(await button(page, '发送').isDisabled()).toBe(true)
  service.takesFiles = true
  await button(page, '重试上传 a.csv').click()
  await button(page, '发送').click()

  await log.getByText('发送结果待确认，请先核对原会话').waitFor()
  // The uncertain result locks the composer, not just the send button. It is released by the
  // confirming button below, after which a trial click on the same button succeeds.
  expect(await button(page, '添加附件').isDisabled()).toBe(true)
  expect(await accessibilityProblems(page)).toEqual([])
  await button(page, '已查看原会话，继续操作').click()
  await button(page, '添加附件').click({ trial: true })
  // No path for the download is answered, so the preview ends in a message in the log.
  await button(page, '预览附件 a.csv').click()
  await log.getByText('附件暂时无法下载，请稍后重试。').waitFor()
})

test('a computer that answers no queries about files shows those that came with the page', async () => {
  // One link is an absolute path within the project, the other relative. Only the report is among
  // the files of the snapshot, so the first link opens its text and the second tells that the file
  // isn't there.
  const items = [{ ...messages(1, 1)[0], text: '见[报告](/projects/低氧/report.md)和[图](figure.png)。' }]
  const files = [{ name: 'report.md', text: '# 低氧' }]
  const { page, log } = await aCloudSession({}, { items, files }, () => undefined)
  await log.getByText('报告').click()
  await page.getByRole('region', { name: '文件内容' }).getByText('# 低氧').waitFor()
  await log.getByText('图', { exact: true }).click()
  await page.getByRole('alert').getByText('此文件暂未同步到当前会话。').waitFor()
})

test('a session whose page is damaged leaves the way to the others open', async () => {
  // An item without any fields breaks the drawing of the conversation. The error has to stay
  // within that area, with the project list still visible.
  const { page } = await aCloudSession({}, { items: [{}] }, () => undefined)
  await page.getByRole('alert').getByText('此区域暂时无法显示').waitFor()
  expect(await page.getByRole('region', { name: '项目 低氧' }).isVisible()).toBe(true)
})

test('the files of a computer that was off are listed as soon as it runs', async () => {
  // Shared by both answers below: setting `state` later changes what the workspace and the file
  // query say from the next request on.
  const computer = { state: 'stopped', capabilities: { files: true } }
  const entries = [{ kind: 'file', path: 'a.md', name: 'a.md' }]
  const { page } = await aCloudSession(computer, {}, path => {
    // Built anew for each request, because the standing workspace was made from the state at the
    // start and would go on saying 'stopped'.
    if (path.endsWith('/workspace')) return aWorkspace({ computer: aComputer(computer) })
    if (!path.endsWith('/query')) return undefined
    return computer.state === 'ready' ? aRead({ entries, nextOffset: null }) : { state: computer.state }
  })
  await button(page, '文件').click()
  const failure = page.getByRole('region', { name: '文件内容' }).getByRole('alert')
  await failure.getByText('云端电脑暂不可用').waitFor()
  // Nothing is clicked after this. The view has to notice the started computer by itself, list the
  // files and take the failure away.
  computer.state = 'ready'
  await page.getByRole('complementary', { name: '文件目录' }).getByText('a.md').waitFor()
  expect(await failure.count()).toBe(0)
})

test('an edit that isn’t saved is left only after a question, which is asked once', async () => {
  const entries = [{ kind: 'file', path: 'a.md', name: 'a.md' }]
  // Listing and file content are asked for by paths with the same ending, so one object carries
  // the fields of both answers.
  const listingAndFile = aRead({ entries, nextOffset: null, name: 'a.md', kind: 'text', text: '一', editable: true })
  const { page } = await aCloudSession({ capabilities: { files: true } }, {}, path =>
    path.endsWith('/query') ? listingAndFile : undefined,
  )
  const editor = page.getByRole('textbox', { name: '文件编辑器' })
  for (const name of ['文件', 'a.md', '编辑']) await button(page, name).click()
  await editor.fill('一二')
  const questions: string[] = []
  // The first question is declined and later ones accepted. Playwright dismisses dialogs by itself
  // if nobody listens, so the handler is needed to accept one.
  page.on('dialog', async dialog => {
    questions.push(dialog.message())
    await (questions.length === 1 ? dialog.dismiss() : dialog.accept())
  })
  await button(page, '新建任务').click()
  await expect.poll(() => questions).toEqual([expect.stringContaining('云端文件尚未保存')])
  // After the declined question the editor is still there with the unsaved text.
  expect(await editor.inputValue()).toBe('一二')

  await page.getByRole('region', { name: '项目 rna-seq' }).hover()
  await button(page, '在「rna-seq」中新建会话').click()
  await page.locator('#vrd-task-conversation').waitFor()
  // Two attempts to leave, two questions: the second way out, through a new session in a local
  // project, asked just once.
  expect(questions).toHaveLength(2)
})

test('the way back to a message that may have been sent also asks about an edit in another project', async () => {
  const entries = [{ kind: 'file', path: 'a.md', name: 'a.md' }]
  const listingAndFile = aRead({ entries, nextOffset: null, name: 'a.md', kind: 'text', text: '一', editable: true })
  // These capabilities reach the page through the overridden workspace answer; the computer given
  // to aCloudSession is left at its defaults.
  const computer = aComputer({ capabilities: { files: true, chat_controls: true } })
  const projects = [aProjectOf(), aProjectOf({ id: 'p2', name: '复氧' })]
  // The second session lies in the second project, so going back to the first changes the project
  // and would replace the open file.
  const sessions = [aSessionOf(), aSessionOf({ id: 's2', project_id: 'p2', title: '读图' })]
  const { page, log } = await aCloudSession({}, {}, path => {
    if (path.endsWith('/workspace')) return aWorkspace({ computer, projects, sessions })
    if (path.endsWith('/sessions/s2')) return aRead({ session_id: 's2', status: 'idle', items: [] })
    if (path.includes('/operations')) return { operation_id: 'o1', status: 'uncertain' }
    return path.endsWith('/query') ? listingAndFile : undefined
  })
  await page.getByRole('textbox', { name: '会话输入' }).fill('画图')
  await button(page, '发送').click()
  await log.getByText('发送结果待确认，请先核对原会话').waitFor()
  await page.getByRole('region', { name: '项目 复氧' }).getByRole('button', { name: /^展开/ }).click()
  await page.getByText('读图').click()
  for (const name of ['文件', 'a.md', '编辑']) await button(page, name).click()
  const editor = page.getByRole('textbox', { name: '文件编辑器' })
  await editor.fill('一二')
  // Waiting starts before the click, so the dialog can't be missed. The click isn't awaited yet,
  // since it may not finish while the dialog is open; awaiting it first could hang the test.
  const question = page.waitForEvent('dialog')
  const click = button(page, '查看待确认的会话').click()
  await (await question).dismiss()
  await click
  // Declining keeps both the second session and its edit in place.
  expect(await editor.inputValue()).toBe('一二')
})

test.each(['cloud', 'local'])('from a %s session, a message for a new one can be typed at once', async from => {
  // Spread into each answer when it is asked for, so the later Object.assign turns the pending
  // creation into an applied one.
  const creation = { status: 'pending', result: {} }
  const { fake, page } = await aCloudProject({ capabilities: { chat_controls: true } }, {}, path => {
    if (path.includes('/operations')) return { operation_id: 'o1', ...creation }
    if (path.endsWith('/sessions/s2')) return aRead({ session_id: 's2', status: 'idle', items: [] })
    const sessions = [aSessionOf(), aSessionOf({ id: 's2', title: '新会话' })]
    return path.endsWith('/workspace') ? aWorkspace({ computer: aComputer(), sessions }) : undefined
  })
  // Collects the `text` of every business request that has one, so a message sent twice would show
  // up twice.
  const sent = () => fake.asked('vrd:business-request').flatMap(({ body }) => fieldsOf(body).text ?? [])
  const input = page.getByRole('textbox', { name: '会话输入' })
  // In the local case this step is left out, and the old text is typed into the local conversation
  // that is already open.
  if (from === 'cloud') await page.getByText('作图').click()
  await input.fill('写给旧会话')
  await page.getByRole('region', { name: '项目 低氧' }).hover()
  await button(page, '在「低氧」中新建会话').click()
  // Focus has to move into the input without a click, or the keys typed next would be lost.
  await expect.poll(() => input.evaluate(element => element === document.activeElement)).toBe(true)
  await page.keyboard.type('比较')
  // Creating it takes a while, and who clicks again still wants that one session.
  await button(page, '在「低氧」中新建会话').click()
  // The second click took the focus to the button. What is typed now must join the first part,
  // giving “比较两组”.
  await input.focus()
  await page.keyboard.type('两组')
  // Sent while the creation is still pending. The message has to wait for session `s2` and then go
  // out exactly once.
  await page.keyboard.press('Enter')
  Object.assign(creation, { status: 'applied', result: { session_id: 's2' } })
  // Polled for longer than usual, as the page has to learn first that the creation was applied.
  await expect.poll(sent, { timeout: 15_000 }).toEqual(['比较两组'])
  await page.getByText('作图').click()
  // The old text belongs to the session it was typed in: it is back in the cloud session, but if
  // it was typed locally, the cloud session's input is empty.
  await expect.poll(() => input.inputValue()).toBe(from === 'cloud' ? '写给旧会话' : '')
})

test('a text that is too long to be pasted is refused aloud, not cut', async () => {
  const { page } = await aCloudSession({}, {}, () => undefined)
  const input = page.getByRole('textbox', { name: '会话输入' })
  // dispatchEvent returns false when a handler has called preventDefault, so true means that the
  // paste was let through and false that it was refused. The event must be cancelable for that.
  const paste = (text: string) =>
    input.evaluate((field, text) => {
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/plain', text)
      return field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    }, text)
  // Two characters are there already. 11,998 line breaks make exactly 12,000 if each CRLF counts
  // as one, and are allowed; 11,999 letters would make 12,001 and are refused.
  await input.fill('ab')
  expect(await paste('\r\n'.repeat(11_998))).toBe(true)
  expect(await paste('x'.repeat(11_999))).toBe(false)
  await page
    .getByRole('alert')
    .getByText(/^最多 12000 个字符/)
    .waitFor()
})

test('what failed on this computer is told beside the cloud session, until it has been read', async () => {
  const { fake, page } = await aCloudSession({}, {}, () => undefined)
  // Creating a session on this computer fails from here on, while the cloud session stays open.
  // The notice must therefore appear beside a view that has nothing to do with the failed action.
  fake.answerKinds('vrd:workbench', {
    sessionNew() {
      throw new DesktopError('SESSION_LIMIT', '会话暂时无法新建。')
    },
  })
  await page.getByRole('region', { name: '项目 rna-seq' }).hover()
  await button(page, '在「rna-seq」中新建会话').click()
  const notice = page.getByRole('alert').filter({ hasText: '会话暂时无法新建。' })
  await notice.getByRole('button', { name: '重试' }).click()
  await notice.waitFor({ state: 'detached' })
})
