import type { EventEmitter } from 'node:events'
import { hasErrorCode } from '../../../lib/system-error.ts'

const outputMethods = ['log', 'info', 'debug', 'dir', 'dirxml', 'table'] as const
const errorMethods = ['warn', 'error', 'trace', 'assert'] as const

type Method = (typeof outputMethods | typeof errorMethods)[number]
type Console = Record<Method, (...values: never[]) => void>

/**
 * A launcher that has gone closes our pipes, and the next log line would end the process. From then on that stream
 * stays silent instead. Returns the function that undoes the guard.
 */
export function guardConsolePipes(console: Console, output: EventEmitter, errors: EventEmitter): () => void {
  const broken = new Set<EventEmitter>()

  function noteFailure(stream: EventEmitter, error: unknown) {
    if (!hasErrorCode(error, 'EPIPE')) throw error
    broken.add(stream)
  }

  function watch(stream: EventEmitter) {
    const listener = (error: unknown) => noteFailure(stream, error)
    stream.on('error', listener)
    return () => stream.off('error', listener)
  }

  function wrap(method: Method, stream: EventEmitter) {
    const original = console[method]
    const guarded = (...values: never[]) => {
      try {
        if (!broken.has(stream)) original.apply(console, values)
      } catch (error) {
        noteFailure(stream, error)
      }
    }
    console[method] = guarded
    return () => {
      if (console[method] === guarded) console[method] = original
    }
  }

  const undoSteps = [
    ...[...new Set([output, errors])].map(watch),
    ...outputMethods.map(method => wrap(method, output)),
    ...errorMethods.map(method => wrap(method, errors)),
  ]
  return () => {
    for (const undo of undoSteps) undo()
  }
}
