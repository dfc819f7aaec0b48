/*
 * Runs a read and records its duration and outcome, leaving both result and error to the caller
 * unchanged.
 */
import { classifyErrorCode } from '../../common/errors/index.ts'
import { createTraceContext, errorFingerprint } from '../core/index.ts'

/**
 * Tried in order against the end of the path: `a.docx` is `office`, and `a.md` matches none and
 * becomes `other`.
 */
const fileTypes = Object.entries({
  image: /\.(png|jpe?g|gif|webp)$/i,
  pdf: /\.pdf$/i,
  office: /\.(doc|ppt|xls)x?$/i,
  html: /\.html?$/i,
})

/** Tells the diagnostics how a read went. Of the path they learn only the type of file. */
export async function observeRead<T>(path: string, read: () => Promise<T>): Promise<T> {
  const trace = createTraceContext()
  const startedAt = performance.now()
  const fileType = fileTypes.find(([, pattern]) => pattern.test(path))?.[0] ?? 'other'
  // Shared by both events, so success and failure can be compared by file type.
  const attributes = { module: 'preview', stage: 'read', file_type: fileType }
  try {
    const file = await read()
    trace.record({
      event_name: 'preview.ready',
      result: 'success',
      duration_ms: performance.now() - startedAt,
      attributes,
    })
    return file
  } catch (error) {
    const code = classifyErrorCode(error, 'PREVIEW_FAILED')
    trace.record({
      event_name: 'preview.failed',
      level: 'error',
      result: 'failed',
      error_code: code,
      duration_ms: performance.now() - startedAt,
      attributes: { ...attributes, reason_code: code, fingerprint: errorFingerprint(error) },
    })
    // Recording doesn't handle the error, so the caller must still do that.
    throw error
  }
}
