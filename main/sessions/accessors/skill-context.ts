/*
 * Works out where and with which settings skills are looked up, and how to start a client for
 * that. The account revision, the close count and the requested selection are fixed at the start,
 * and `check` compares them again after the slow steps. The result carries a key, the folder, the
 * client of an open session if there is one, and `create` for starting a new one.
 */
import { mkdir, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { SkillsRequest } from '../../../common/agent/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { buildRuntimeLaunchConfig, type SkillContext } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'

const refusal = ['SKILL_CONTEXT_STALE', '账号或项目已变化，请重新打开技能。'] as const

/** The user's own skills can be listed before any project is, so this doesn't load the account. */
export async function skillContext(context: SessionContext, request: SkillsRequest): Promise<SkillContext> {
  const { agentHost, localAuthorize, accountRevision, modelFreeCatalog } = context.dependencies
  const { binary, homeRoot, userData, serviceOrigin, models, createClient } = agentHost
  const { projectId = null, sessionId = null } = request
  const accountKey = localAuthorize()
  const revision = accountRevision()
  const { closeCount } = context
  const home = join(homeRoot, accountKey)

  function check(): void {
    context.loader.refuseAfterEnd()
    const isSameAccount = accountRevision() === revision && context.closeCount === closeCount
    // If another account is loaded, or none, its selection doesn't count. Then only a request
    // without project and session passes.
    const selection = context.owner === accountKey ? context.data : { projectId: null, sessionId: null }
    const isSelected = selection.projectId === projectId && selection.sessionId === sessionId
    if (!isSameAccount || !isSelected || context.loader.isClosing) throw new DesktopError(...refusal)
  }

  check()
  const project = projectId === null ? undefined : context.readProject(projectId)
  const connection = sessionId === null ? undefined : context.runtimes.get(sessionId)
  await mkdir(home, { recursive: true, mode: 0o700 })
  // The session's workspace comes first, then the project's first folder, then the account's home,
  // which was created above so that it can be resolved.
  const cwd = await realpath(connection?.state.workspace?.path ?? project?.roots[0]?.path ?? home)
  const settings = await models.read(accountKey)
  if (!settings && !modelFreeCatalog) throw new DesktopError('MODEL_CONFIG_REQUIRED', '当前运行时配置不可用。')
  // The folder and the settings took time to read, and the account or selection may have changed.
  check()

  async function create() {
    const launch = await buildRuntimeLaunchConfig({ userData, serviceOrigin, home, settings })
    check()
    const client = createClient({ binary, home, cwd, ...launch })
    client.events.on('rpc-error', context.report)
    // A client that fails to start, or that is out of date once started, is stopped here so that
    // it doesn't linger. An error from stopping is reported, and the first one is thrown.
    try {
      await client.start()
      check()
      return client
    } catch (error) {
      await client.stop().catch(context.report)
      throw error
    }
  }

  // The same account, revision, selection, folder and settings give the same key; a change in one
  // of them gives another.
  const key = sha256Hex(JSON.stringify([accountKey, revision, projectId, sessionId, cwd, settings]))
  return { key, cwd, client: connection?.queryClient ?? null, create }
}
