import type { Locator } from 'playwright-core'
import type { Journey } from './journey.ts'

/** The plans page, as a person works it. */
export class PlansDesk {
  constructor(private readonly journey: Journey) {}

  get editor(): Locator {
    return this.journey.control('dialog', /^(新建|编辑)计划$/)
  }

  get detail(): Locator {
    return this.journey.page.locator('.vrd-plan-detail')
  }

  /** The first that is drawn: a calendar has one on each of the plan's days. */
  row(title: string): Locator {
    return this.journey.page.locator('.vrd-plan-rows > button', { hasText: title }).first()
  }

  async visit(): Promise<void> {
    await this.journey.page.locator('.sidebar').getByRole('button', { name: '计划', exact: true }).click()
    await this.journey.control('heading', '计划').waitFor()
  }

  /** In the dialog or the editor that is open. */
  press(name: string): Promise<void> {
    return this.journey.page.getByRole('dialog').getByRole('button', { name, exact: true }).click()
  }

  field(label: string): Locator {
    return this.editor.getByLabel(label, { exact: true })
  }

  /** Types, chooses the entry that begins so, or ticks. */
  async fill(values: Record<string, string | true>): Promise<void> {
    for (const [label, value] of Object.entries(values)) {
      const field = this.field(label)
      if (value === true) await field.check()
      else if (await field.evaluate(({ tagName }) => tagName !== 'SELECT')) await field.fill(value)
      else await field.selectOption(await field.locator('option', { hasText: value }).first().getAttribute('value'))
    }
  }

  async save(): Promise<void> {
    await this.editor.getByRole('button', { name: /^保存(计划|修改)$/ }).click()
    await this.editor.waitFor({ state: 'detached' })
  }

  /** Leaves its details open. */
  async create(title: string, values: Record<string, string | true>): Promise<void> {
    await this.journey.control('button', '＋ 新建计划').click()
    await this.fill({ 名称: title, 保存状态: '启用计划', ...values })
    await this.save()
    await this.journey.control('button', '列表').click()
    await this.row(title).click()
  }

  /** The page asks every five seconds, and a run on a busy machine takes its time. */
  async untilRun(text: string | RegExp): Promise<Locator> {
    const run = this.detail.locator('.vrd-plan-record', { hasText: text }).first()
    await run.waitFor({ timeout: 120_000 })
    return run
  }
}
