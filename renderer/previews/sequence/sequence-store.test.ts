/*
 * Tests the store against a fake host, together with the pure functions that convert positions
 * between a record and its window. Each screen starts a real SequenceStore, waits for its first
 * record, and then logs the kinds of request that follow. A test can hold back the host's answers
 * to create overlapping requests, or change the host's version to have an answer refused.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SequenceAnnotation, SequencePreviewRequest, SequenceRecord } from '../../../common/files/index.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import { SequenceStore } from './sequence-store.ts'
import { effectiveView, recordSelectionOf, segmentsOf, windowSelectionOf } from './sequence-window.ts'

const summary = { id: 'record-1', name: 'p', description: '' }
/**
 * The range crosses the border between two windows at 20,000, so a window can hold only part of
 * it.
 */
const gene: SequenceAnnotation = {
  id: 'feature-0',
  name: 'g',
  type: 'gene',
  location: '',
  attributes: {},
  ranges: [{ start: 19_000, end: 21_000, strand: -1 }],
}

/**
 * The sequence is the window's part alone: at most 10,000 letters, and fewer near the record's
 * end. A length of 25,000 with offset 20,000 gives 5000.
 */
function aRecord(length: number, offset = 0): SequenceRecord {
  const sequence = 'A'.repeat(Math.min(10_000, length - offset))
  const features = { annotations: [gene], annotationCount: 1, diagnostics: [] }
  return { ...summary, ...features, sequence, offset, length, kind: 'dna', topology: 'circular' }
}

async function aScreen(length = 25_000) {
  const host = { asked: [] as string[], held: undefined as Deferred<void> | undefined, version: 'v' }
  const copyText = vi.fn(async () => ({ ok: true, value: null }) as const)
  async function sequencePreview(request: SequencePreviewRequest) {
    host.asked.push(request.kind)
    // A cancel is answered even while other answers are held. The store waits for it before it
    // sends the next request, so holding it too would stall the newer one.
    if (request.kind !== 'cancel') await host.held?.promise
    // Every reply carries the answers of all kinds, and the requester picks the one under the kind
    // it asked for. The second match begins two places before the end, so a longer query runs
    // through the origin.
    const answers = {
      index: { records: [{ ...summary, id: 'record-0', error: '坏' }, summary], diagnostics: [] },
      record: aRecord(length, ('offset' in request && request.offset) || 0),
      search: { matches: [12_345, length - 2], truncated: false },
      selection: 'ACGT',
      source: { text: 'LOCUS', offset: 0, total: 5 },
    }
    // The request is spread into the reply, so its requestId and recordId come back as sent and
    // pass the requester's checks.
    return { ok: true, value: { ...request, ...answers, version: host.version } } as const
  }
  const grant = { token: 't', version: 'v', format: 'genbank', parserVersion: 'vrd-sequence-1' } as const
  const store = new SequenceStore({ desktop: { sequencePreview, copyText }, grant })
  const close = store.start()
  onTestFinished(close)
  await vi.waitUntil(() => store.state.record, { interval: 1 })
  // The opening requests for the index and first record are dropped from the log, so tests list
  // just what they cause.
  host.asked.length = 0
  const hold = () => {
    host.held = deferred()
    return host.held.resolve
  }
  return { store, host, hold, close, copyText }
}

// record-0 has an error and is passed over. 5000 places fit in one window, so the circular record
// gets 'both', which needs 720 px; 10,001 places don't fit, and the view stays linear.
test('the first sound record opens, and a plasmid with both maps where there is room', async () => {
  const { recordId, view, record } = (await aScreen(5000)).store.state
  expect(recordId).toBe('record-1')
  expect(effectiveView(view, record, 720)).toBe('both')
  expect(effectiveView(view, record, 719)).toBe('linear')
  expect((await aScreen(10_001)).store.state.view).toBe('linear')
})

// The query becomes ACGT, four long, so the match at 12,345 ends at 12,349. Stepping back from
// match 0 wraps to 24,998: its window starts at 25,000 − 10,000 = 15,000, and its end of 25,002
// becomes 2. The gene opens the window at 10,000 and is cut at 20,000.
test('matches and annotations are selected in a window that holds them', async () => {
  const { store } = await aScreen()
  store.setQuery(' AC GT')
  await store.runSearch()
  expect(store.state).toMatchObject({ record: { offset: 12_345 }, selection: { start: 12_345, end: 12_349 } })
  await store.stepMatch(-1)
  expect(store.state).toMatchObject({ record: { offset: 15_000 }, selection: { start: 24_998, end: 2 } })
  await store.chooseAnnotation(gene)
  expect(store.state).toMatchObject({ windowField: '10001', selection: { start: 19_000, end: 20_000 } })
  expect(store.state.matches).toHaveLength(2)
})

// The first load is in flight, so the second and third each send a cancel. By the time those are
// answered the third is the latest, and the second gives up without asking for its record.
test('a newer request cancels the one in flight, and only its own answer counts', async () => {
  const { store, host, hold } = await aScreen()
  const release = hold()
  const loads = [1, 2, 3].map(offset => store.loadWindow(offset))
  release()
  expect((await Promise.all(loads)).map(record => record?.offset)).toEqual([undefined, undefined, 3])
  expect(host.asked).toEqual(['record', 'cancel', 'cancel', 'record'])

  // Loading ends without an error before the version is compared, so a refused answer leaves just
  // the missing record.
  host.version = 'other'
  await store.loadWindow(4)
  expect(store.state).toMatchObject({ record: undefined, loading: false, error: '' })
})

// A cancel also clears the in-flight mark, which is why the log shows no second cancel before each
// retry. Retrying follows the mode: a record window in one case, the source in the other.
test('what is cancelled stays so until it is retried, and closing releases the worker', async () => {
  const { store, host, close } = await aScreen()
  const load = store.loadWindow(10_000)
  store.cancel()
  await load
  expect(store.state).toMatchObject({ record: undefined, loading: false, error: '读取已取消。' })
  await store.retry()
  expect(store.state).toMatchObject({ record: { offset: 0 }, error: '' })

  const source = store.showSource()
  store.cancel()
  await source
  await store.retry()
  expect(store.state).toMatchObject({ mode: 'source', sourcePage: { offset: 0 }, error: '' })
  close()
  expect(host.asked).toEqual(['record', 'cancel', 'record', 'source', 'cancel', 'source', 'release'])
})

// Each step changes the state while an answer is on its way. The late search leaves no matches,
// the late window is shown without a selection, and the late copy doesn't reach the clipboard.
test('an answer for a text or a selection that has changed since is not used', async () => {
  const { store, copyText } = await aScreen()
  store.setQuery('AC')
  const search = store.runSearch()
  store.setQuery('ACG')
  await search
  expect(store.state.matches).toEqual([])

  await store.runSearch()
  const step = store.stepMatch(1)
  store.setQuery('ACGT')
  await step
  expect(store.state).toMatchObject({ record: { offset: 15_000 }, selection: undefined })

  store.select({ start: 1, end: 5 })
  const copy = store.copySelection()
  store.select({ start: 1, end: 6 })
  await copy
  expect(copyText).not.toHaveBeenCalled()
  await store.copySelection()
  expect(store.state.copied).toBe(true)
  expect(copyText.mock.calls).toEqual([['ACGT']])
})

// In the first window the gene would start at 19,000 and end at 10,000, so it is dropped. From
// 20,000 on, its start of −1000 becomes 0. An end beyond the origin is replaced by the window's
// end, unless the window holds the whole record.
test('positions pass between the record and its window', () => {
  expect(segmentsOf(aRecord(25_000))).toEqual([])
  expect(segmentsOf(aRecord(25_000, 20_000))).toMatchObject([{ id: 'feature-0:0', start: 0, end: 1000, direction: -1 }])
  expect(windowSelectionOf({ start: 24_998, end: 2 }, aRecord(25_000, 15_000))).toEqual({ start: 9998, end: 10_000 })
  expect(windowSelectionOf({ start: 98, end: 2 }, aRecord(100))).toEqual({ start: 98, end: 2 })
})

// Each window here is 100 long. A start of 100 becomes 0 by the remainder, and an end of 0 becomes
// 100, so a stretch that touches the origin stays in order; 90 to 10 really crosses it and keeps
// its end below its start.
test.each([
  ['backward in a later window', [30, 10, false], 10_000, [10_010, 10_030]],
  ['through the origin', [90, 10, true], 0, [90, 10]],
  ['from the origin on', [100, 10, true], 0, [0, 10]],
  ['back to the origin', [10, 100, false], 0, [0, 10]],
  ['up to the origin', [90, 0, true], 0, [90, 100]],
] as const)('a drag on the map selects %s', (_case, [start, end, clockwise], offset, expected) => {
  const selected = recordSelectionOf({ start, end, clockwise }, aRecord(offset + 100, offset))
  expect([selected.start, selected.end]).toEqual(expected)
})
