import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { gatewayLaunch } from './desktop-launch.ts'
import { query, readRollout } from './home-files.ts'
import { type Launch, RuntimeClient } from './runtime-client.ts'
import { TestModel } from './test-model.ts'
import { walkWholeTask } from './whole-task.ts'

const lineLength = 150

/** Ids are told apart by their ends, and would otherwise fill the line. */
const watch: Launch['watch'] = (direction, message) => {
  const line = JSON.stringify(message).replace(/[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{8}/g, '…')
  console.log(direction, line.slice(0, lineLength))
}

/** Prints a whole task as it goes over the wire, then what the home holds. Both folders stay for a look. */
export async function showWholeTask(root: string): Promise<void> {
  const home = join(root, 'home')
  const folder = join(root, 'project')
  await rm(root, { recursive: true, force: true })
  await mkdir(folder, { recursive: true })
  const model = await TestModel.start()
  const startRuntime = () => RuntimeClient.start({ home, ...gatewayLaunch(model), watch })
  const { client, threads } = await walkWholeTask({ folder, model, startRuntime }, 'echo aligning; sleep 60')
  await client.stop()
  model.close()

  console.table(query(home, 'state', 'SELECT id, first_user_message, agent_path, forked_from_id FROM threads'))
  for (const { id, path } of threads) {
    const items = `SELECT turn_id, item ->> 'type' AS type, status FROM thread_items WHERE thread_id = ? ORDER BY ordinal`
    console.table(query(home, 'history', items, id))
    console.log(`${readRollout(path).length} lines in ${path}`)
  }
}
