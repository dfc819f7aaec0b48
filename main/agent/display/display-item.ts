/*
 * Converts a raw runtime item into the item that the timeline shows. Four basic texts are taken
 * from every item, and then the branch for its type adds members or replaces those texts. Tool
 * calls branch further, because a question, a screenshot or a set of files is shown as something
 * other than a plain call. Item members arrive as unknown, so each is checked or clipped before
 * use.
 */
import { basename } from 'node:path'
import type { DisplayItem } from '../../../common/conversation/index.ts'
import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'
import { isBrowserToolName } from '../tools/browser/browser-tool-schemas.ts'
import { asyncQuestionList } from './async-questions.ts'
import { collaborationCallDisplay, subAgentActivityDisplay } from './collaboration-display.ts'
import { parseDeliverables } from './deliverables.ts'
import { truncateFileChanges } from './file-changes.ts'
import { clipItemText, type ItemFields, maxPathLength, prettyJson, textsOfParts } from './item-text.ts'
import { reasoningDisplayItem } from './reasoning-display.ts'
import { toolCallDisplay } from './tool-call-display.ts'
import { isAutomationScreenshot, isBrowserCapture, isQuestionCall } from './tool-kinds.ts'
import { webSearchText } from './web-search-text.ts'

type Members = Partial<DisplayItem>

const maxBrowserDetailLength = 60_000
/**
 * The id may stand alone or follow the turn's prefix, so the match starts at the beginning or
 * after a colon. The 7 is the version digit, and only that version starts with a time.
 */
const uuidV7 = /(?:^|:)([0-9a-f]{8})-([0-9a-f]{4})-7[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

/** What the timeline shows of a runtime item, whose id is already `<turnId>:<itemId>`. It never throws. */
export function displayItem(runtimeItem: unknown): DisplayItem {
  const item = fieldsOf(runtimeItem)
  // The members are spread last, so a branch can replace the basic texts, as when a captured
  // screenshot changes its type to 'imageView'.
  return {
    id: clipItemText(item.id),
    type: clipItemText(item.type),
    text: clipItemText(item.text),
    status: clipItemText(item.status),
    ...membersOf(item),
  }
}

function membersOf(item: ItemFields): Members {
  switch (item.type) {
    case 'userMessage':
      return userMessage(item)
    case 'agentMessage':
      return agentMessage(item)
    case 'reasoning':
      return reasoningDisplayItem(item)
    case 'commandExecution':
      return { toolDisplay: toolCallDisplay(item), detail: commandDetail(item) }
    case 'fileChange':
      return { fileChange: truncateFileChanges(item.changes) }
    case 'dynamicToolCall':
      return dynamicCall(item)
    case 'mcpToolCall':
      return mcpCall(item)
    case 'webSearch':
      return { detail: clipItemText(webSearchText(item)) }
    case 'imageView':
      return imageView(item)
    case 'collabAgentToolCall':
      return collaborationCallDisplay(item)
    case 'subAgentActivity':
      return subAgentActivityDisplay(item)
    default:
      // An unknown type still appears, with its four basic texts only.
      return {}
  }
}

function userMessage({ id, content, clientId }: ItemFields): Members {
  const sentAt = uuidV7Time(clipItemText(id))
  return {
    text: textsOfParts(content, 'text').join('\n'),
    ...(typeof clientId === 'string' && { clientId }),
    ...(sentAt && { sentAt }),
  }
}

/** Milliseconds since the epoch. */
function uuidV7Time(id: string): number | undefined {
  const [, high, low] = uuidV7.exec(id) ?? []
  // The 8 and 4 hex digits together are the 48-bit time, so 018f0000 and 0001 give 0x018f00000001.
  // Without a match, or for a time of zero, the result is undefined and sentAt is left out.
  return (high && Number.parseInt(high + low, 16)) || undefined
}

function agentMessage({ phase, delivery, questions: asked }: ItemFields): Members {
  const questions = asyncQuestionList(asked)
  // Unknown phases are dropped. Questions are passed on only with async delivery, even if the list
  // itself is valid.
  return {
    ...((phase === 'commentary' || phase === 'final_answer') && { phase }),
    ...(delivery === 'async' && { delivery, ...(questions && { questions }) }),
  }
}

function commandDetail({ command, cwd, aggregatedOutput, exitCode }: ItemFields): string {
  // The exit code is tested by its type and not its truth, so that a 0 is shown as well.
  const lines = [command, cwd, aggregatedOutput, typeof exitCode === 'number' && `Exit: ${exitCode}`]
  return clipItemText(lines.filter(line => clipItemText(line)).join('\n'))
}

function imageView({ path: given, show }: ItemFields): Members {
  if (typeof given !== 'string') return {}
  const path = given.slice(0, maxPathLength)
  // The name is taken from the path after the cut. A picture is shown unless show is false, unlike
  // a browser capture, which needs an explicit true.
  return { imageView: { path, name: basename(path), show: show !== false } }
}

function dynamicCall(item: ItemFields): Members {
  // Has to come first: as an ordinary call, the question would get a clipped detail.
  if (isQuestionCall(item)) return questionCall(item)
  const call = { text: clipItemText(item.tool), toolDisplay: toolCallDisplay(item) }
  const answers = textsOfParts(item.contentItems, 'inputText')
  if (isBrowserToolName(item.tool)) {
    // Only an explicit false rules out the picture, so a call that hasn't reported its success yet
    // already counts as one.
    const hasPicture = isBrowserCapture(item) && item.success !== false
    const detail = clipItemText(answers.join('\n'), maxBrowserDetailLength)
    return { ...call, detail, ...(hasPicture && screenshot(fieldsOf(item.arguments).show === true)) }
  }
  const deliverables = parseDeliverables(item)
  // Goes by the state of the card, not by success alone, because an answer can carry an error
  // although the call itself succeeded.
  const isDownload = item.tool === 'vrd_sandbox_download_artifact' && call.toolDisplay?.state === 'completed'
  return {
    ...call,
    detail: callDetail(item),
    ...(deliverables && { deliverables }),
    ...(isDownload && downloadedFile(answers[0])),
  }
}

/** The detail is never cut: the question's record is settled from it. */
function questionCall({ arguments: input, contentItems }: ItemFields): Members {
  const [result] = textsOfParts(contentItems, 'inputText')
  // Without a text answer, result is undefined and JSON.stringify leaves it out, so an open
  // question has only its input.
  return { type: 'hitl', text: '', detail: JSON.stringify({ input, result }) }
}

function downloadedFile(answer = ''): Members {
  const { path } = fieldsOf(parseJson(answer))
  // The download is shown through the list of files, with a fixed notice in the place of a diff.
  // An answer without a path in it adds nothing.
  return typeof path === 'string' ? { files: [{ path, diff: '已下载并验证文件。' }] } : {}
}

function mcpCall(item: ItemFields): Members {
  const toolDisplay = toolCallDisplay(item)
  const hasPicture = isAutomationScreenshot(item) && item.status !== 'failed' && !item.error
  // The text is set to the tool here because screenshot replaces only the type and adds the
  // picture.
  if (hasPicture) return { text: clipItemText(item.tool), toolDisplay, ...screenshot(true) }
  return { toolDisplay, detail: callDetail(item) }
}

function screenshot(show: boolean): Members {
  return { type: 'imageView', imageView: { path: '', name: '网页截图', show } }
}

function callDetail({ tool, status, success, arguments: args, contentItems, result, error }: ItemFields): string {
  // Dynamic calls answer in contentItems and MCP calls in result. If both are there, contentItems
  // wins.
  return clipItemText(prettyJson({ tool, status, success, arguments: args, result: contentItems ?? result, error }))
}
