/*
 * Tours the signed-in app twice and hands each named screen to lookAt. The first round runs with
 * the services up, on a conversation filled with long project names, a long task and an answer
 * holding a table and code. The second follows a stop of the services and a page reload, and waits
 * for an alert before each look. Both rounds share lookAtEach, which takes the views in the order
 * they are written.
 */
import { test } from 'vitest'
import { allSamples } from '../../services/trial-account.ts'
import { type Journey, lookAt, startJourney } from '../support/journeys/journey.ts'
import { showMessenger } from '../support/journeys/messenger-journey.ts'
import { enterNewProject, sendMessage, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { chooseFromAccountMenu, signIn } from '../support/person.ts'
import { steps } from '../support/services.ts'

/**
 * The key becomes the name given to lookAt. A key that stands in both tables, such as
 * cloud-computers, is kept apart by the suffix -failed.
 */
type Views = Record<string, (journey: Journey) => Promise<unknown>>

const projects = [
  'Single-nucleus ATAC-seq of zebrafish heart regeneration',
  '小鼠肝脏 RNA-seq 高脂饮食第 12 周（第二批重测）',
]
const task = '把高脂饮食组和对照组的差异表达重新算一遍，按批次校正，再把前 20 个基因列成表，标出和脂滴相关的那些'
const answer = `按批次校正后，**1,284 个基因**差异显著（校正 p < 0.05）：

| 基因 | 功能 | log2FC | 校正 p |
| --- | --- | ---: | ---: |
| *Cidea* | 脂滴融合 | +5.82 | 1.4e−41 |
| *Scd1* | 脂肪酸去饱和 | −1.18 | 4.4e−4 |

\`\`\`r
dds <- DESeqDataSetFromMatrix(counts, colData = samples, design = ~ batch + diet)
\`\`\`
`

const press = (name: string | RegExp) => (journey: Journey) => journey.control('button', name).first().click()
const choose = (entry: string) => (journey: Journey) => chooseFromAccountMenu(journey.page, entry)
const open = (page: string) => (journey: Journey) =>
  journey.control('navigation', '主导航').getByRole('button', { name: page }).click()

/** What no other journey shows. */
const views: Views = {
  // Does nothing and has to come first: the finished turn has left the conversation on the screen.
  conversation: async () => {},
  'model-menu': press(/^选择模型/),
  'permission-menu': press('本机执行权限'),
  'effort-menu': press('推理强度'),
  'web-start': press('网页'),
  home: press('新建任务'),
  templates: press(/全部工作流/),
  template: press(/RNA-seq 差异表达分析$/),
  'cloud-computers': choose('云端电脑'),
  'running-status': choose('运行状态'),
  updates: choose('版本更新'),
  support: async journey => {
    await choose('问题反馈')(journey)
    await journey.page.getByText('还没有消息，发一句问候吧').waitFor()
  },
}

/** Each has read nothing yet when the services go away. */
const pages: Views = {
  drive: open('云盘'),
  messenger: showMessenger,
  plans: open('计划'),
  membership: choose('订阅与账单'),
  'cloud-computers': choose('云端电脑'),
}

async function lookAtEach(journey: Journey, views: Views, { failed = false } = {}): Promise<void> {
  for (const [name, show] of Object.entries(views)) {
    await show(journey)
    // Without this wait the look could be taken while the page is still loading.
    if (failed) await journey.page.locator('main').getByRole('alert').first().waitFor()
    await lookAt(journey, failed ? `${name}-failed` : name)
    // Closes a menu or dialog that would otherwise lie over the next view's button.
    await journey.page.keyboard.press('Escape')
  }
}

test('every view holds long names, and says so when its service is away', async () => {
  const journey = await startJourney({ samples: allSamples })
  const { page, services } = journey
  await signIn(page, services.trial)
  for (const name of projects) await enterNewProject(journey, name)
  // Queued before the message goes out, so that the turn finds its answer waiting.
  services.model.next([steps.say(answer)])
  await sendMessage(journey, task)
  await untilTurnsEnded(journey, 1)
  await lookAtEach(journey, views)

  await services.stop()
  await page.reload()
  await page.locator('.sidebar-user-entry').waitFor()
  await lookAtEach(journey, pages, { failed: true })
  await services.resume()
})
