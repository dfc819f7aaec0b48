/*
 * Merges the handler tables of the separate areas into one map of commands and one of queries. A
 * later spread silently replaces an earlier handler of the same kind, and the type checker doesn't
 * report it, so two tables must not share a kind.
 */
import { composerKinds } from '../queue/index.ts'
import { agentKinds } from './agent-kinds.ts'
import { archiveKinds } from './archive-kinds.ts'
import { conversationKinds } from './conversation-kinds.ts'
import { homeCommands, homeQueries } from './home-kinds.ts'
import type { Commands, Queries } from './kind-handlers.ts'
import { listCommands, listQueries } from './list-kinds.ts'
import { projectKinds } from './project-kinds.ts'
import { sessionCommands, sessionQueries } from './session-kinds.ts'
import { topicKinds } from './topic-kinds.ts'

// Every kind of `vrd:workbench` but `hitl`, which never waits in the queue.

export const commands: Commands = {
  ...composerKinds,
  ...conversationKinds,
  ...agentKinds,
  ...projectKinds,
  ...sessionCommands,
  ...archiveKinds,
  ...topicKinds,
  ...listCommands,
  ...homeCommands,
}

export const queries: Queries = { ...sessionQueries, ...listQueries, ...homeQueries }
