/*
 * Settles the model, instructions and tools that go with a thread. For an existing thread, the
 * records say which tools it was given; they set the context's registered tools and shape its
 * instructions. For a new one, the adapters at hand decide both the records and the tools, so that
 * the two tell the same story when the thread is resumed later.
 */
import { isEnterpriseEdition } from '../../../../common/build.ts'
import { baseInstructions, type DynamicTool, type RuntimeThread } from '../../../../common/runtime/index.ts'
import { checkRetiredHistoryTools } from '../../databases/retired-tools.ts'
import { rolloutHasDynamicTool } from '../../databases/rollout.ts'
import { interactionInstructions } from '../../launch/instructions.ts'
import { multiAgentRuntimeConfig } from '../../launch/multi-agent-config.ts'
import {
  browserOperatingInstructions,
  browserResultContractInstructions,
  deliverablesInstructions,
  dynamicToolsFor,
  webSearchToolInstructions,
} from '../../tools/index.ts'
import type { ConnectionContext } from '../context.ts'
import { lastingBrowserTools, type RuntimeConnector } from '../runtime/runtime-connector.ts'
import * as texts from './instruction-texts.ts'
import {
  newestEditions,
  readToolRecords,
  registeredToolsOf,
  type ToolRecords,
  workspaceShowOnly,
} from './tool-records.ts'

/** What a thread is started or resumed with: its model, its instructions and its tools. */
export class ThreadSetup {
  constructor(
    private readonly context: ConnectionContext,
    private readonly connector: RuntimeConnector,
  ) {}

  /** Takes on the tools that an existing thread has. With a `notice` the thread may only be read. */
  async recall({ id, path }: RuntimeThread): Promise<{ records: ToolRecords; notice: string | null }> {
    const { context } = this
    const fence = context.scope()
    const [records, notice, hasSummaryTool] = await Promise.all([
      readToolRecords(context.home, id),
      checkRetiredHistoryTools(context.home, id, path),
      rolloutHasDynamicTool(context.home, id, path, 'get_subagent_summary'),
    ])
    // Another scope may have begun during the reads, and its registered tools must not be
    // overwritten. The records are returned either way, and the caller checks its own fence.
    if (fence.holds) context.registered = registeredToolsOf(records, hasSummaryTool)
    return { records, notice }
  }

  /**
   * Developer instructions are left out for a thread with a parent, or when the connection itself
   * has one. Without an execution policy there is no `config` either.
   */
  threadFields(records: ToolRecords, parentThreadId?: string | null) {
    const { runningModel, dependencies, parent } = this.context
    return {
      model: runningModel.id,
      modelProvider: 'vrd',
      config: dependencies.executionPolicy && multiAgentRuntimeConfig(dependencies.executionPolicy),
      baseInstructions,
      developerInstructions: parent || parentThreadId ? undefined : this.developerInstructions(records),
    }
  }

  toolsOfNewThread(sandbox: boolean): { records: ToolRecords; dynamicTools: DynamicTool[] } {
    const { browserAdapter, playwrightFactory, cloudDriveAdapter, localPlanAdapter } = this.context.dependencies
    const webSearch = this.offersWebSearch
    // A family without its adapter ends up undefined and gets no record. With just a browser
    // adapter, the records are `exposure` and `browser`, and the latter says that the older
    // browser tools are absent.
    const records = {
      exposure: newestEditions.exposure,
      sandbox: sandbox ? newestEditions.sandbox : undefined,
      browser: browserAdapter && workspaceShowOnly,
      cloudDrive: cloudDriveAdapter && newestEditions.cloudDrive,
      webSearch: webSearch ? newestEditions.webSearch : undefined,
      localPlans: localPlanAdapter && newestEditions.localPlans,
    }
    // Decides between the full lasting browser tools and `workspace_show` alone. Without a browser
    // adapter neither is offered.
    const hasDirectory = playwrightFactory && !isEnterpriseEdition
    const dynamicTools = dynamicToolsFor({
      subagentSummary: this.context.isMultiAgent,
      sandbox,
      browser: browserAdapter && (hasDirectory ? lastingBrowserTools : ['workspace_show']),
      cloudDrive: cloudDriveAdapter !== undefined,
      localPlans: localPlanAdapter !== undefined,
      webSearch,
    })
    return { records, dynamicTools }
  }

  /** For a thread that is older than tools which are offered now. */
  missingToolsNotice(): string | undefined {
    const { registered, dependencies } = this.context
    // With a Playwright factory the notice is not given, whatever the thread's record says.
    const lacksBrowser =
      dependencies.browserAdapter && !dependencies.playwrightFactory && !registered.workspaceShowRegistered
    const notices = [
      lacksBrowser && '此历史会话未注册网页工具。文本和文件任务可继续，操作网页请新建会话。',
      this.offersWebSearch && !registered.webSearchRegistered && '此历史会话未注册联网搜索工具，请新建会话使用。',
    ]
    // Notices that apply are joined by a space. If none does, the empty text becomes undefined, so
    // callers can test for its presence.
    return notices.filter(Boolean).join(' ') || undefined
  }

  /**
   * Needs both the adapter and a running model that allows search, so the answer can change with
   * the model.
   */
  private get offersWebSearch(): boolean {
    return this.context.dependencies.webSearchAdapter !== undefined && this.context.runningModel.webSearchAvailable
  }

  /**
   * Joins the blocks that apply, in this order, and drops those that are false or undefined. Web
   * search is explained only if the thread's own record has the current edition; otherwise the
   * model would be told of a tool that the thread lacks.
   */
  private developerInstructions(records: ToolRecords): string {
    const { executionPolicy: policy, localPlanAdapter, projectId } = this.context.dependencies
    const blocks = [
      interactionInstructions,
      this.connector.scienceLease?.instructions,
      deliverablesInstructions,
      policy?.multiAgentVersion === 'v2' && texts.multiAgentInstructions(policy.maxConcurrentSubagents),
      ...this.browserInstructions(records),
      this.offersWebSearch && records.webSearch === newestEditions.webSearch && webSearchToolInstructions,
      localPlanAdapter && texts.localPlanToolInstructions(projectId),
    ]
    return blocks.filter(Boolean).join('\n')
  }

  /**
   * Playwright's text wins whatever the records say. Otherwise the thread must have a browser
   * edition: `browser-agent/v5` with the current exposure yields the deferred text and the result
   * contract, `browser-agent/v3` without an exposure record yields the operating text alone, and
   * `workspace-show/v1` yields nothing.
   */
  private browserInstructions(records: ToolRecords): string[] {
    const { playwrightFactory, browserAdapter } = this.context.dependencies
    if (playwrightFactory) return [texts.playwrightBrowserInstructions]
    // The second argument concerns the summary tool, which plays no part in these two flags.
    const { browserRegistered, browserStructuredRegistered } = registeredToolsOf(records, false)
    if (!browserAdapter || !browserRegistered) return []
    const usage =
      records.exposure === newestEditions.exposure
        ? texts.deferredBrowserToolInstructions
        : `${browserOperatingInstructions} ${texts.disabledBrowserToolsInstructions}`
    return browserStructuredRegistered ? [usage, browserResultContractInstructions] : [usage]
  }
}
