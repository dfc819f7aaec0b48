/*
 * Checks what the store helpers promise about endings, overtaken work and object identity. Fake
 * timers and promises settled by hand put each event at a chosen moment, so the order of start,
 * end and late result is fixed. Identity is tested with `toBe`, since equal but new objects would
 * defeat the purpose of those helpers.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { keepUnchanged } from './keep-unchanged.ts'
import { LatestRun } from './latest-run.ts'
import { Selection } from './selection.ts'
import { Store } from './store.ts'

describe('a store', () => {
  // Opens the protected parts to the tests: `show` passes on to `set`, and `countOn` can run from
  // the start as well as after the end.
  class Counter extends Store<{ count: number }> {
    readonly unsubscribe = vi.fn()

    protected override onStart(): void {
      this.countOn()
    }

    countOn(): void {
      this.endWithView(this.unsubscribe)
      this.timers.every(1000, () => this.show(this.state.count + 1))
      this.timers.after(5000, () => this.show(0))
    }

    show(count: number): void {
      this.set({ count })
    }
  }

  test('ends its timers and subscriptions with its view, also those that late work begins', () => {
    vi.useFakeTimers()
    // Registered before the first expectation, so a failing test can't leave fake time to the next
    // one.
    onTestFinished(() => void vi.useRealTimers())
    const counter = new Counter({ count: 0 })
    const end = counter.start()
    // Two ticks bring the count to 2. The timer of 5000 ms is still waiting, so the end has both
    // an interval and a timeout to clear.
    vi.advanceTimersByTime(2000)
    end()
    // The signal is aborted by now, so `endWithView` unsubscribes at once and both new timers are
    // cleared as soon as they are made. That is the second call counted below; the first came from
    // `end`.
    counter.countOn()
    counter.show(9)
    expect(counter.state.count).toBe(2)
    expect(vi.getTimerCount()).toBe(0)
    expect(counter.unsubscribe.mock.calls.length).toBe(2)
  })

  test('tells nobody of a change that changes nothing', () => {
    const counter = new Counter({ count: 0 })
    const heard: number[] = []
    counter.subscribe(() => heard.push(counter.state.count))
    // The first 0 and the repeated 1 equal the current count, so `set` returns before it emits.
    for (const count of [0, 1, 1, 2]) counter.show(count)
    expect(heard).toEqual([1, 2])
  })
})

describe('the latest run', () => {
  function aJob() {
    const view = new AbortController()
    const latest = new LatestRun(view.signal)
    const applied: string[] = []
    function begin() {
      const call = deferred<string>()
      const work = vi.fn((_signal: AbortSignal) => call.promise)
      const done = latest.run(work, result => applied.push(result))
      // `run` calls `work` before its first await, so the recorded call is there already. Without
      // a call the signal stays undefined.
      return { call, done, signal: work.mock.calls[0]?.[0] }
    }
    return { view, latest, applied, begin }
  }

  test.each<[string, (job: ReturnType<typeof aJob>) => unknown]>([
    ['a newer run', job => job.begin()],
    ['an abort', job => job.latest.abort()],
    ['the end of the view', job => job.view.abort()],
  ])('%s aborts a run and drops its result or failure', async (_case, overtake) => {
    // A late result is dropped after the await and a late failure in the catch, each by its own
    // check, so both need a try.
    for (const outcome of ['resolve', 'reject'] as const) {
      const job = aJob()
      const { call, done, signal } = job.begin()
      overtake(job)
      call[outcome]('late')
      expect(await done).toBeUndefined()
      expect(signal?.aborted).toBe(true)
      expect(job.applied).toEqual([])
    }
  })

  test('is applied although an older one still waits, and its failure reaches the caller', async () => {
    const { begin, applied } = aJob()
    begin()
    const second = begin()
    second.call.resolve('second')
    await second.done
    const third = begin()
    // No newer run has aborted this one, so its error is thrown on to the caller.
    third.call.reject(new Error('third'))
    await expect(third.done).rejects.toThrow('third')
    expect(applied).toEqual(['second'])
  })

  test('doesn’t begin once the view has gone', () => {
    const { view, begin } = aJob()
    view.abort()
    expect(begin().signal).toBeUndefined()
  })
})

describe('a selection', () => {
  // The last value of a row tells whether the second read returns the first object. In the row
  // with another key, both objects have one key and `a` reads as undefined in both, so only the
  // test for the key's presence tells them apart.
  test.each([
    ['equal arrays of new objects', [{ id: 1, tags: ['a'] }], [{ id: 1, tags: ['a'] }], true],
    ['a change deep inside', [{ id: 1, tags: ['a'] }], [{ id: 1, tags: ['b'] }], false],
    ['one more item', [1], [1, 2], false],
    ['one more key', { a: 1 }, { a: 1, b: 2 }, false],
    ['another key', { a: undefined }, { b: 1 }, false],
    ['another map', new Map([[1, 1]]), new Map([[1, 2]]), false],
  ])('of %s', (_case, first, second, kept) => {
    const selection = new Selection<{ value: unknown }, unknown>()
    selection.read({ value: first }, state => state.value)
    // State and selector are both new here, so the remembered answer isn't reused and the data
    // itself is compared.
    expect(selection.read({ value: second }, state => state.value)).toBe(kept ? first : second)
  })

  test('that can’t be compared is still the same for the same state, and follows a new selector', () => {
    const selection = new Selection<number[], unknown>()
    const state = [1, 2]
    const asSet = (ids: number[]) => new Set(ids)
    // Two sets never count as the same data, so this holds only because state and selector are the
    // same as in the read before.
    expect(selection.read(state, asSet)).toBe(selection.read(state, asSet))
    expect(selection.read(state, ids => ids[1])).toBe(2)
  })
})

test.each([
  ['id', { id: 1, tags: ['a'] }, { id: 2 }],
  ['path', { path: 'a.csv', kind: 'file' }, { path: '0.csv', kind: 'file' }],
])('an item that is known by its %s stays the same object when another is put in front', (_case, known, added) => {
  // The clone makes every object new. At index 1 the previous array has nothing, so the item is
  // looked up by its id or path and found at the old index 0.
  expect(keepUnchanged([known], structuredClone([added, known]))[1]).toBe(known)
})
