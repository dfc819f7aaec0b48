import { mib } from '../../http/request.ts'
import { ModelFailure } from '../failure.ts'

const longestEvent = 16 * mib

/** The parsed data of each server-sent event, up to `[DONE]` or the end of the stream. */
export async function* readEventData(stream: AsyncIterable<Uint8Array>): AsyncIterable<unknown> {
  const decoder = new TextDecoder()
  let pending = ''
  for await (const chunk of stream) {
    const events = (pending + decoder.decode(chunk, { stream: true })).split(/\r?\n\r?\n/)
    pending = events.pop() ?? ''
    if (pending.length > longestEvent) throw new ModelFailure('MODEL_STREAM_FAILED', 'An event is too large')
    for (const data of events.map(dataOf).filter(Boolean)) {
      if (data === '[DONE]') return
      yield JSON.parse(data)
    }
  }
}

function dataOf(event: string): string {
  const lines = event.split(/\r?\n/).filter(line => line.startsWith('data:'))
  return lines.map(line => line.slice('data:'.length).trim()).join('\n')
}
