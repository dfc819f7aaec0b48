import { isRecord } from '../../lib/pure/records.ts'

const unknownCode = 'CLIENT_ERROR'
const wellFormedCode = /^[A-Z0-9_.:-]{1,80}$/
/** Not in a path, a file's name or a quoted title: `MODEL_KRAS_G12D.pdb` is the user's work, however like a code. */
const codeInText =
  /(?<![/\\“「])\b(?:(?:MODEL|QUOTA|IMAGE|PROVIDER)_[A-Z0-9_]+|CLOUD_QUOTA_AUTHORIZED|SUBSCRIPTION_REQUIRED|TEST_BUDGET_EXHAUSTED)\b(?!\/|[.-]\w)/

/** A code for diagnostics, which must never carry the free text of a failure. */
export function errorCodeFromMessage(text: string, code?: string): string {
  if (code && wellFormedCode.test(code)) return code
  return codeInText.exec(text)?.[0].slice(0, 80) ?? unknownCode
}

export function classifyErrorCode(failure: unknown, fallback = unknownCode): string {
  const given = isRecord(failure) ? [failure.runtimeCode, failure.code] : []
  const candidate = given.find(value => typeof value === 'string')
  const code = errorCodeFromMessage(failure instanceof Error ? failure.message : '', candidate)
  return code === unknownCode ? fallback : code
}
