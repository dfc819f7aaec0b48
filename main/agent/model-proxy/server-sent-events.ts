export interface ServerSentEvent {
  data: string
  /** 0 when the event has no number. */
  id: number
}

export interface EventLimit {
  size: number
  sizeOf(text: string): number
  exceeded(): Error
}

/** A blank line is at most four characters, so no more than three of it can lie in the chunks before. */
const overlap = 3

/** The events that have data. One that the end of the body cuts off is dropped. Leaving early cancels the body. */
export async function* readServerSentEvents(
  body: AsyncIterable<Uint8Array>,
  limit: EventLimit,
): AsyncGenerator<ServerSentEvent> {
  const decoder = new TextDecoder()
  // What has been searched is set aside, so that a large event isn't searched again with each of its chunks.
  let searched = ''
  let searchedSize = 0
  let tail = ''
  for await (const chunk of body) {
    const ends = (tail + decoder.decode(chunk, { stream: true })).split(/\r?\n\r?\n/)
    const rest = ends.pop() ?? ''
    for (const end of ends) {
      if (searchedSize + limit.sizeOf(end) > limit.size) throw limit.exceeded()
      const event = parseEvent(searched + end)
      searched = ''
      searchedSize = 0
      if (event.data) yield event
    }
    const done = rest.slice(0, -overlap)
    searched += done
    searchedSize += limit.sizeOf(done)
    tail = rest.slice(-overlap)
    if (searchedSize + limit.sizeOf(tail) > limit.size) throw limit.exceeded()
  }
}

function parseEvent(text: string): ServerSentEvent {
  const lines = text.split(/\r?\n/)
  const data = lines.filter(line => line.startsWith('data:')).map(line => line.slice('data:'.length).trimStart())
  const id = lines.map(line => /^id:\s*(\d+)$/.exec(line)?.[1]).find(Boolean)
  return { data: data.join('\n'), id: Number(id ?? 0) }
}
