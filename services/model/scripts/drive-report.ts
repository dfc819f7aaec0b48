/*
 * Reports on a table from the user's cloud drive. A path in the task is followed folder by folder;
 * without one, the drive is searched for the first table. The file found is then fetched by its
 * id, and the summary is made from the local path that comes back.
 */
import * as v from 'valibot'
import { type Answer, call, say, type Task, type Work } from './language.ts'
import { plain } from './markdown.ts'
import { summariseTable } from './table-report/table-report.ts'
import { answerOf, discover } from './tools.ts'

const listingSchema = v.object({ items: v.array(v.object({ id: v.string(), name: v.string(), kind: v.string() })) })
const fetchedSchema = v.object({ files: v.tuple([v.object({ cache_path: v.string() })]) })

type Node = v.InferOutput<typeof listingSchema>['items'][number]

/**
 * Bounds the search at nine listings: the top level and eight folders.
 */
const mostFoldersOpened = 8

/** The line by which the application hands over one of the user's own drive files. */
export const driveReference = /云盘路径："我的文件\/([^"\\]+)"/
const isTable = ({ kind, name }: Node) => kind === 'file' && /\.[ct]sv$/i.test(name)

/** Finds a table in the drive, has the application fetch it, and reads the local copy with a command. */
export function* driveReport(task: Task): Work<Answer> {
  yield* discover(task, ['vrd_cloud_drive_list', 'vrd_cloud_drive_materialize'], [say('我先看看云盘里有什么。')])
  const path = driveReference.exec(task.text)?.[1]
  const table = yield* path ? findTableAt(path) : findTable()
  if (!table && path) return [say(`云盘里的 ${plain(path)} 不是我能找到的 CSV 或 TSV 表格。`)]
  if (!table) return [say('云盘的前两层目录里没有找到 CSV 或 TSV 表格。上传一份再试试。')]
  const fetch = call('vrd.vrd_cloud_drive_materialize', { node_id: table.id, agent_run_id: 'drive-report' })
  const { files } = yield* answerOf(fetchedSchema, fetch, [say(`取回 ${plain(table.name)}。`)])
  return [say(yield* summariseTable(files[0].cache_path, table.name))]
}

function* findTable(): Work<Node | undefined> {
  const top = yield* list({})
  let table = top.find(isTable)
  for (const folder of top.filter(({ kind }) => kind === 'folder').slice(0, mostFoldersOpened)) {
    // `??=` skips its right side once a table is found, so no further folder is listed. A table at
    // the top level wins over any in a folder.
    table ??= (yield* list({ parent_id: folder.id, kind: 'file' })).find(isTable)
  }
  return table
}

function* findTableAt(path: string): Work<Node | undefined> {
  let node: Node | undefined
  for (const name of path.split('/')) {
    // Each listing supplies the parent of the next: for “a/b.csv” the top level is searched for
    // `a`, then `a` for `b.csv`. At first `parent_id` is undefined, and JSON leaves it out.
    node = (yield* list({ parent_id: node?.id })).find(child => child.name === name)
    if (!node) return undefined
  }
  // The path may end at a folder or another kind of file, which counts as not found.
  return node && isTable(node) ? node : undefined
}

function* list(query: object): Work<Node[]> {
  return (yield* answerOf(listingSchema, call('vrd.vrd_cloud_drive_list', query))).items
}
