import * as v from 'valibot'
import type { Relay } from '../relay/relay.ts'

// Any command that the user approves can make a computer say anything, so what it says is checked.

const project = v.object({
  id: v.string(),
  name: v.string(),
  description: v.string(),
  archived: v.boolean(),
  revision: v.number(),
  updated_at: v.number(),
})

const session = v.object({
  id: v.string(),
  project_id: v.string(),
  title: v.string(),
  archived: v.boolean(),
  status: v.string(),
  updated_at: v.number(),
  topicFiles: v.optional(v.object({ revision: v.number(), paths: v.array(v.string()) }), { revision: 0, paths: [] }),
})

export type Catalogue = ReturnType<typeof catalogueOf>

/** The projects and sessions that the computer last said it has. */
export function catalogueOf({ catalogs }: Relay, computerId: string) {
  const listed = <Item>(kind: 'projects' | 'sessions', schema: v.GenericSchema<unknown, Item>) =>
    (catalogs.find(computerId, kind) ?? []).flatMap(item => {
      const result = v.safeParse(schema, item)
      return result.success ? [result.output] : []
    })
  return { projects: listed('projects', project), sessions: listed('sessions', session) }
}

export function isAtWork(status: unknown): boolean {
  return ['starting', 'running', 'inProgress', 'children_running', 'stopping', 'waiting_input'].includes(String(status))
}
