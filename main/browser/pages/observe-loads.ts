/*
 * Turns a page's load events into trace records. One `load` is current at a time: the start of a
 * navigation replaces it, and whatever ends or crashes next is recorded against its trace and
 * start time.
 */
import { describeNetError } from '../../../common/browser/index.ts'
import type { Guest } from '../../../shell/index.ts'
import { createTraceContext } from '../../core/index.ts'

/** Tells the diagnostics how each of a page's loads ended, but not where it went. */
export function observeLoads({ events }: Guest, task: { readonly id: string }): void {
  const begin = () => ({ trace: createTraceContext(), startedAt: performance.now() })
  let load = begin()

  // A crash gives no duration: it can come long after the page was ready, so the time since the
  // start wouldn't measure a load.
  function record(stage: 'navigate' | 'render', errorCode?: string): void {
    load.trace.record({
      ...(errorCode
        ? { event_name: 'preview.failed', level: 'error', result: 'failed', error_code: errorCode }
        : { event_name: 'preview.ready', result: 'success' }),
      ...(stage === 'navigate' && { duration_ms: performance.now() - load.startedAt }),
      attributes: { module: 'browser', stage, file_type: 'html', conversation_id: task.id },
    })
  }

  events.on('navigation-started', () => {
    load = begin()
  })
  events.on('loaded', () => record('navigate'))
  events.on('load-failed', ({ code }) => record('navigate', describeNetError(code).code))
  events.on('crashed', () => record('render', 'PAGE_CRASHED'))
}
