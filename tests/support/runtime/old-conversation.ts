/*
 * Fills a home's store with one thread of finished turns, without starting a runtime process or
 * asking a model. `writeOldConversation` opens the store and creates the thread, then for each
 * sample begins a turn, lets `writeTurn` save its content, and ends it. One made-up clock gives
 * the times for the ids and is handed to the store too. The database is closed before the id is
 * returned, so this writer no longer holds it when the caller goes on.
 */
import { randomUUID } from 'node:crypto'
import type { ItemFields, ItemType } from '../../../common/runtime/index.ts'
import type { Entry } from '../../../runtime/model/conversation.ts'
import { openStore, type Store } from '../../../runtime/store/store.ts'
import type { TurnKey } from '../../../runtime/store/turns.ts'
import { defaultSettings } from '../../../runtime/threads/settings.ts'
import { timeOrderedId } from '../../../runtime/time-ordered-id.ts'
import { newItem } from '../../../runtime/turns/live-item.ts'
import { testModelId } from './desktop-launch.ts'
import { textInput } from './test-thread.ts'

/**
 * One user message, three items for each of seven lanes, then a file change, a reasoning and the
 * final answer: 1 + 7 × 3 + 3 = 25. The number is written out by hand, so it must change together
 * with `writeTurn`.
 */
export const itemsPerOldTurn = 25

interface OldConversation {
  home: string
  cwd: string
  projectId?: string
  name?: string
  turns?: number
}

/** Writes a long thread into a home as the runtime would have, by default 5,000 items in 200 turns. Returns its id. */
export async function writeOldConversation(conversation: OldConversation): Promise<string> {
  const { home, cwd, projectId, name = '转录组分析', turns = 200 } = conversation
  let nowMs = Date.UTC(2026, 0, 5)
  // Each reading moves the time on by five seconds, so no two ids are made from the same moment
  // and later items get later times.
  const clock = { now: () => (nowMs += 5000) }
  const store = await openStore(home, 'virelo_desktop', clock)
  const settings = { ...defaultSettings, model: testModelId }
  const links = { projectId: projectId ?? null, parentThreadId: null, agentPath: null, forkedFromId: null }
  const { id } = store.threads.create({ id: timeOrderedId(clock.now()), cwd, name, settings, ...links }, [])
  store.database.transaction(() => {
    for (let sample = 1; sample <= turns; sample++) {
      const key = { threadId: id, turnId: timeOrderedId(clock.now()) }
      store.turns.begin(key, settings, null)
      writeTurn(store, key, { cwd, sample, newId: () => timeOrderedId(clock.now()) })
      store.turns.end(key, 'completed', null)
    }
  })
  store.database.close()
  return id
}

function writeTurn(
  store: Store,
  key: TurnKey,
  { cwd, sample, newId }: { cwd: string; sample: number; newId(): string },
) {
  // Ties the fields to the item type, and takes a new id at each call, so the order of the calls
  // below is the order of the ids' times.
  const add = <Type extends ItemType>(type: Type, fields: ItemFields[Type]) =>
    store.items.save(key, newItem(newId(), type, 'completed', fields))
  const task = `请检查样本 S${sample} 的测序质量，并更新汇总表。`
  const answer = `样本 S${sample} 质量合格。\n\n| 指标 | 数值 |\n|---|---|\n| Q30 | 94.${sample % 10}% |\n| 比对率 | 91.2% |`

  add('userMessage', { clientId: randomUUID(), content: textInput(task) })
  for (let lane = 1; lane <= 7; lane++) {
    const aggregatedOutput = Array.from({ length: 30 }, (_, row) => `tile_${row}\t${sample * lane + row}\tPASS\n`).join(
      '',
    )
    add('reasoning', { summary: [`先看第 ${lane} 条泳道的读段数和质量分布，再与其他泳道比较。`], content: [] })
    add('agentMessage', { text: `正在检查第 ${lane} 条泳道。`, phase: 'commentary' })
    add('commandExecution', {
      command: `python qc.py S${sample}_L${lane}.fastq.gz`,
      cwd,
      aggregatedOutput,
      exitCode: 0,
    })
  }
  add('fileChange', {
    changes: [{ path: `${cwd}/qc.tsv`, kind: { type: 'update' }, diff: `@@ -0,0 +1 @@\n+S${sample}\tPASS\n` }],
  })
  add('reasoning', { summary: ['各泳道结果一致，可以汇总。'], content: [] })
  add('agentMessage', { text: answer, phase: 'final_answer' })

  const heard: Entry[] = [
    { type: 'user', parts: [{ type: 'text', text: task }] },
    { type: 'assistant', text: answer },
  ]
  // The conversation gets just the task and the final answer, two entries against the 25 items of
  // the turn.
  store.conversations.append(key, heard)
}
