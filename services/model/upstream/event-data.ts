import * as v from 'valibot'
import { mib } from '../../http/request.ts'
import { ModelFailure } from '../failure.ts'

const longestEvent = 16 * mib
const jsonText = v.pipe(v.string(), v.parseJson())

/** The parsed data of each server-sent event, up to `[DONE]` or the end. An `error:` line becomes `{ error }`. */
export async function* readEventData(stream: AsyncIterable<Uint8Array>): AsyncIterable<unknown> {
  for await (const event of readEvents(stream)) {
    const data = fieldOf(event, 'data:')
    const error = fieldOf(event, 'error:')
    if (error) yield { error: v.parse(v.fallback(jsonText, error), error) }
    if (data === '[DONE]') return
    if (data) yield JSON.parse(data)
  }
}

async function* readEvents(stream: AsyncIterable<Uint8Array>): AsyncIterable<string> {
  const decoder = new TextDecoder()
  let pending = ''
  for await (const chunk of stream) {
    const events = (pending + decoder.decode(chunk, { stream: true })).split(/\r?\n\r?\n/)
    pending = events.pop() ?? ''
    if (pending.length > longestEvent) throw new ModelFailure('MODEL_STREAM_FAILED', 'An event is too large')
    yield* events
  }
  // A service that gives up may hang up without the closing blank line.
  yield pending
}

function fieldOf(event: string, prefix: string): string {
  const lines = event.split(/\r?\n/).filter(line => line.startsWith(prefix))
  return lines.map(line => line.slice(prefix.length).trim()).join('\n')
}
