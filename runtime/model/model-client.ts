import { setTimeout as delay } from 'node:timers/promises'
import type { Dispatcher } from 'undici'
import { readBounded } from '../../lib/files/read-bounded.ts'
import { newId } from '../../lib/pure/clock.ts'
import { KiB } from '../../lib/pure/sizes.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import type { ModelProvider, RuntimeConfig } from '../config/config.ts'
import { type ModelEvent, readEvents, readOutputItem, textsOf } from './events.ts'
import { failureOfRefusal, ModelFailure } from './failure.ts'
import { type Prompt, requestBodyOf } from './request.ts'

const shutdownNoticeMs = 250

const refusalLimitBytes = 64 * KiB

/** It never repeats a request: the desktop's proxy resumes broken streams, and a repeat would be paid for twice. */
export class ModelClient {
  private dispatcher: Promise<Dispatcher> | undefined

  constructor(private readonly config: Pick<RuntimeConfig, 'provider' | 'reasoningSummary'>) {}

  /** Aborting closes the connection, which is how the proxy learns that it must cancel the request. */
  async *stream(prompt: Prompt, signal: AbortSignal): AsyncGenerator<ModelEvent> {
    const { statusCode, body } = await this.send(await requestBodyOf(prompt, this.config.reasoningSummary), signal)
    try {
      if (statusCode < 200 || statusCode > 299) {
        // The status alone still says what happened.
        const text = await readBounded(body, refusalLimitBytes).catch(() => '')
        throw failureOfRefusal(statusCode, text.toString())
      }
      yield* readEvents(body)
    } catch (error) {
      if (!(error instanceof ModelFailure)) await waitForShutdown(signal)
      signal.throwIfAborted()
      if (error instanceof ModelFailure) throw error
      throw new ModelFailure(`The model stream broke: ${messageOf(error)}`, 'responseStreamDisconnected')
    }
  }

  /** For a request whose answer nobody watches. */
  async answerText(prompt: Prompt, signal: AbortSignal): Promise<string> {
    const done: Record<string, unknown>[] = []
    for await (const event of this.stream(prompt, signal)) {
      if (event.type === 'response.output_item.done') done.push(event.item)
      if (event.type === 'response.completed' && done.length === 0) done.push(...event.response.output)
    }
    return done
      .map(readOutputItem)
      .flatMap(item => (item?.type === 'message' ? textsOf(item.content) : []))
      .join('\n')
  }

  private async send(body: string, signal: AbortSignal): Promise<Dispatcher.ResponseData> {
    const { provider } = this.config
    if (!provider) throw new ModelFailure('No model provider is configured', 'other')
    try {
      const url = new URL(`${provider.baseUrl}/responses`)
      this.dispatcher ??= createDispatcher(url, provider)
      const headers = {
        ...provider.headers,
        'content-type': 'application/json',
        accept: 'text/event-stream',
        // The proxy derives its idempotency key from this: without it, an equal request would get the old answer.
        'x-client-request-id': newId(),
      }
      const dispatcher = await this.dispatcher
      return await dispatcher.request({ origin: url.origin, path: url.pathname, method: 'POST', headers, body, signal })
    } catch (error) {
      await waitForShutdown(signal)
      signal.throwIfAborted()
      throw new ModelFailure(`The model service can't be reached: ${messageOf(error)}`, 'httpConnectionFailed')
    }
  }
}

async function createDispatcher({ hostname }: URL, { idleTimeoutMs }: ModelProvider): Promise<Dispatcher> {
  const { Agent, EnvHttpProxyAgent } = await import('undici')
  // The proxy keeps a parked stream silent for many minutes, also before its headers.
  const options = { headersTimeout: idleTimeoutMs, bodyTimeout: idleTimeoutMs }
  const isLoopback = /^(localhost|127(\.\d+){3}|\[::1\])$/.test(hostname)
  return isLoopback ? new Agent(options) : new EnvHttpProxyAgent(options)
}

/**
 * The model's proxy lives in the client's process. When that is killed, the connection may break a moment before the
 * standard input closes, and a turn that was only cut off would be stored as failed.
 */
function waitForShutdown(signal: AbortSignal): Promise<void> {
  // It rejects only for the signal, which the caller looks at next.
  return delay(shutdownNoticeMs, undefined, { signal }).catch(() => {})
}
