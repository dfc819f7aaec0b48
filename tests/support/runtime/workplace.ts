import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { RequestParams } from '../../../common/runtime/index.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { directLaunch, gatewayLaunch, testModelId } from './desktop-launch.ts'
import { type Launch, RuntimeClient } from './runtime-client.ts'
import { TestModel } from './test-model.ts'
import { TestThread } from './test-thread.ts'

export interface RuntimeOptions extends Partial<Launch> {
  /** The members of the test model's entry in the model catalogue. */
  catalogEntry?: object
  /** On a user's own endpoint instead of the gateway. */
  direct?: boolean
}

/** A home, a project folder and a model. They, and every runtime that is started here, end with the test. */
export async function aWorkplace() {
  const root = await temporaryFolder()
  const home = join(root, 'home')
  const folder = join(root, 'project')
  await Promise.all([mkdir(home), mkdir(folder)])
  const model = await TestModel.start()
  onTestFinished(() => model.close())

  async function startRuntime({ catalogEntry, direct, ...options }: RuntimeOptions = {}): Promise<RuntimeClient> {
    const { lines, env } = (direct ? directLaunch : gatewayLaunch)(model)
    if (catalogEntry) {
      const path = join(root, 'catalog.json')
      await writeFile(path, JSON.stringify({ models: [{ slug: testModelId, ...catalogEntry }] }))
      lines.push(`model_catalog_json=${JSON.stringify(path)}`)
    }
    const client = new RuntimeClient({
      home,
      ...options,
      lines: [...lines, ...(options.lines ?? [])],
      env: { ...env, ...options.env },
    })
    onTestFinished(async () => void (await client.stop()))
    await client.initialize()
    return client
  }

  return { home, folder, model, startRuntime }
}

/** A running runtime with a thread that has had no turn yet. */
export async function aSession({
  thread,
  ...options
}: RuntimeOptions & { thread?: RequestParams<'thread/start'> } = {}) {
  const workplace = await aWorkplace()
  const client = await workplace.startRuntime(options)
  return { ...workplace, client, thread: await TestThread.start(client, { cwd: workplace.folder, ...thread }) }
}
