/*
 * Checks how the arguments of a browser tool depend on each other, such as fields that belong to
 * one action or scope. validateBrowserToolArgs looks up the rule by tool name after it has checked
 * each field alone, so the rules can compare values without testing their types again. A rule
 * returns nothing and refuses at the first conflict.
 */
import { matches } from '../../../../lib/pure/records.ts'
import { allowOnly, type BrowserArguments, limitTimeout, refuse, requireFilled } from './argument-checks.ts'
import { validateAct } from './browser-act-rules.ts'
import type { BrowserToolName } from './browser-tool-schemas.ts'

/** What each tool demands beyond the types of its fields, which have been checked. */
export const browserToolRules: Record<BrowserToolName, (args: BrowserArguments) => void> = {
  browser_resume: validateResume,
  research_directory: validateDirectory,
  workspace_show: validateShow,
  browser_tabs: validateTabs,
  browser_capture: validateCapture,
  browser_act: validateAct,
  browser_wait: validateWait,
  browser_files: validateFiles,
}

function validateResume(args: BrowserArguments): void {
  requireFilled(args, 'handoff_operation_id')
  // The two modes exclude each other's arguments: user_authorized has to name the user's message,
  // and autonomous may not carry one, not even an empty one.
  if (args.mode !== 'autonomous') requireFilled(args, 'user_message_id')
  else if (args.user_message_id !== undefined) {
    refuse(args, 'user_message_id', 'forbidden_with_mode', { allowed: 'omitted when mode=autonomous' })
  }
}

function validateDirectory(args: BrowserArguments): void {
  const subject = args.action === 'search' ? ['query'] : []
  // The allowed fields follow the action: list takes offset, search takes query and offset, and
  // open takes code alone, each beside action and locale.
  allowOnly(args, ['action', 'locale', ...subject, args.action === 'open' ? 'code' : 'offset'])
  requireFilled(args, ...(args.action === 'open' ? ['code'] : subject))
  // An omitted offset becomes NaN, which is not below 0, so it passes.
  if (Number(args.offset) < 0) refuse(args, 'offset', 'non_negative_integer_required', { allowed: { minimum: 0 } })
}

function validateShow(args: BrowserArguments): void {
  if (args.path !== undefined && args.view !== 'files') {
    refuse(args, 'path', 'field_not_allowed_for_view', { allowed: 'view=files' })
  }
}

function validateTabs(args: BrowserArguments): void {
  if (args.action === 'list') allowOnly(args, ['action'])
  else requireFilled(args, 'tab_id')
}

/**
 * The scopes viewport and page have no entry, so they get no extra fields and refuse a snapshot_id
 * or coordinates.
 */
const captureFields: Record<string, string[]> = {
  element: ['snapshot_id', 'ref'],
  region: ['snapshot_id', 'x', 'y', 'width', 'height'],
}

function validateCapture(args: BrowserArguments): void {
  const fields = captureFields[String(args.scope)] ?? []
  allowOnly(args, ['tab_id', 'scope', 'show', 'annotate', ...fields])
  requireFilled(args, ...fields)
  // Comparisons with NaN are false, so scopes without coordinates pass. For a region, x=0 is
  // accepted and width=0 is refused.
  if (Number(args.width) <= 0 || Number(args.height) <= 0 || Number(args.x) < 0 || Number(args.y) < 0) {
    refuse(args, 'region', 'non_negative_coordinates_and_positive_size_required', {
      allowed: { x_min: 0, y_min: 0, width_min: 1, height_min: 1 },
      received_type: 'object',
    })
  }
}

function validateWait(args: BrowserArguments): void {
  if (args.condition === 'loaded') allowOnly(args, ['tab_id', 'condition', 'timeout_ms'])
  else requireFilled(args, 'text')
  limitTimeout(args, 'timeout_ms')
}

/**
 * The action list has no entry and so takes nothing beyond tab_id and action.
 */
const fileFields: Record<string, { required: string[]; optional?: string[] }> = {
  upload: { required: ['snapshot_id', 'ref', 'paths'] },
  start_download: { required: ['snapshot_id'], optional: ['ref', 'expected_sha256', 'expected_content_type'] },
  get_download_status: { required: ['download_id'] },
  download: { required: ['download_id'] },
  materialize_download: { required: ['download_id', 'path'] },
  export_pdf: { required: ['path'] },
}

function validateFiles(args: BrowserArguments): void {
  const { required = [], optional = [] } = fileFields[String(args.action)] ?? {}
  allowOnly(args, ['tab_id', 'action', ...required, ...optional])
  requireFilled(args, ...required)
  if (args.expected_sha256 !== undefined && !matches(args.expected_sha256, /^[0-9a-f]{64}$/i)) {
    refuse(args, 'expected_sha256', 'sha256_hex_required', {
      allowed: '64 hexadecimal characters',
      next_action: 'Provide the expected lowercase SHA-256 digest or omit the field.',
    })
  }
  // The lookahead caps the whole type at 200 characters. Parameters do not fit the pattern:
  // application/pdf passes, but 'text/html; charset=utf-8' fails on the semicolon and the space.
  const mediaType = /^(?=.{1,200}$)[\w!#$&^.+-]+\/[\w!#$&^.+-]+$/
  if (args.expected_content_type !== undefined && !matches(args.expected_content_type, mediaType)) {
    refuse(args, 'expected_content_type', 'mime_type_required', {
      allowed: 'type/subtype',
      next_action: 'Provide a valid MIME type such as application/pdf.',
    })
  }
}
