import { randomUUID } from 'node:crypto'
import {
  baseInstructions,
  type InputPart,
  type ItemType,
  type RequestParams,
  type RuntimeItem,
  type RuntimeTurn,
} from '../../../common/runtime/index.ts'
import { testModelId } from './desktop-launch.ts'
import type { RuntimeClient } from './runtime-client.ts'

export const textInput = (text: string): InputPart[] => [{ type: 'text', text, text_elements: [] }]

/** The `config` of a thread that may start so many sub-agents at once. */
export const delegationConfig = (maxChildren: number) => ({
  'features.multi_agent_v2': {
    enabled: true,
    max_concurrent_threads_per_session: maxChildren + 1,
    max_spawn_depth: 1,
    expose_spawn_agent_model_overrides: false,
    non_code_mode_only: true,
    tool_namespace: 'collaboration',
    multi_agent_mode_hint_text: 'Delegate only when asked.',
  },
  'features.agent_message_board': false,
  'agents.max_depth': 1,
})

type TurnOptions = Partial<RequestParams<'turn/start'>>

/** One thread as seen through one runtime. */
export class TestThread {
  constructor(
    readonly client: RuntimeClient,
    readonly id: string,
  ) {}

  /** It may write in its folder and asks for the rest, unless `params` say otherwise. */
  static async start(client: RuntimeClient, params: RequestParams<'thread/start'>): Promise<TestThread> {
    const { thread } = await client.request('thread/start', {
      model: testModelId,
      modelProvider: 'vrd',
      approvalPolicy: 'on-request',
      approvalsReviewer: 'user',
      sandbox: 'workspace-write',
      historyMode: 'paginated',
      baseInstructions,
      ...params,
    })
    return new TestThread(client, thread.id)
  }

  async resumeIn(client: RuntimeClient, params: Partial<RequestParams<'thread/resume'>> = {}): Promise<TestThread> {
    await client.request('thread/resume', { threadId: this.id, excludeTurns: true, ...params })
    return new TestThread(client, this.id)
  }

  /** Starts a turn and returns its id. */
  async send(text: string, options: TurnOptions = {}): Promise<string> {
    const params = { threadId: this.id, clientUserMessageId: randomUUID(), input: textInput(text), ...options }
    return (await this.client.request('turn/start', params)).turn.id
  }

  /** The next end of a turn of this thread. */
  async end(): Promise<RuntimeTurn> {
    return (await this.client.next('turn/completed', ({ threadId }) => threadId === this.id)).turn
  }

  async run(text: string, options?: TurnOptions): Promise<RuntimeTurn> {
    await this.send(text, options)
    return this.end()
  }

  async read() {
    return (await this.client.request('thread/read', { threadId: this.id })).thread
  }

  async turns(): Promise<RuntimeTurn[]> {
    return (await this.client.request('thread/turns/list', { threadId: this.id, limit: 100, sortDirection: 'asc' }))
      .data
  }

  /** The stored items, or those of one type. */
  async items<Type extends ItemType>(type?: Type): Promise<RuntimeItem<Type>[]> {
    const items = (await this.client.history(this.id)).map(entry => entry.item)
    return items.filter(item => !type || item.type === type) as RuntimeItem<Type>[]
  }
}
