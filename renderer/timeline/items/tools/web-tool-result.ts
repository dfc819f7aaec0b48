/*
 * Reads the record of a web search or fetch and gives either its pages or the message for its
 * failure. Both exported functions go through one reader, which checks the tool's name and unpacks
 * the outer JSON, and then parse the inner answer themselves. Fields are tested before use, and a
 * source that doesn't fit is dropped.
 */
import { isWebToolErrorCode, webToolErrorTexts } from '../../../../common/conversation/index.ts'
import { fieldsOf, isTextBetween, parseJson, textOf } from '../../../../lib/pure/records.ts'
import { longestDetail } from '../item-summary.ts'

export interface WebSource {
  source_id: string
  title: string
  url: string
  snippet?: string
}

const mostSources = 5

function isWebTool(name: unknown): boolean {
  return name === 'vrd_web_search' || name === 'vrd_web_fetch'
}

/** The call's record holds the tool's answer as JSON within JSON. */
function readWebCall(detail: string | undefined) {
  // A detail that fails the length test or doesn't parse yields no tool name, so it is treated
  // like the record of another tool.
  const { tool, success, result } = fieldsOf(isTextBetween(detail, 0, longestDetail) && parseJson(detail))
  if (!isWebTool(tool)) return undefined
  const contents = Array.isArray(result) ? result.map(fieldsOf) : []
  const text = contents.find(({ type, text }) => type === 'inputText' && typeof text === 'string')?.text
  return { tool, success, text: text as string | undefined }
}

/** The pages that a successful search or fetch found. Nothing for any other record. */
export function parseWebToolResult(detail: string | undefined): WebSource[] | undefined {
  const call = readWebCall(detail)
  const parsed = call?.success === true && parseJson(call.text ?? '')
  if (!parsed) return undefined
  const answer = fieldsOf(parsed)
  // A fetch is itself the one page. Without content it gives an empty list, not undefined, since
  // the call did succeed.
  if (call.tool === 'vrd_web_fetch') return answer.content ? asSource(answer) : []
  // The cut comes before validation, so an invalid entry uses up one of the five places.
  return Array.isArray(answer.sources) ? answer.sources.slice(0, mostSources).flatMap(asSource) : undefined
}

/**
 * A list of one or none lets `flatMap` drop the invalid entries while it maps.
 */
function asSource(candidate: unknown): WebSource[] {
  const { source_id, title, url, snippet } = fieldsOf(candidate)
  if (typeof source_id !== 'string' || typeof title !== 'string' || !isPageAddress(url)) return []
  return [{ source_id, title, url, snippet: textOf(snippet) }]
}

function isPageAddress(url: unknown): url is string {
  // The pattern has to look at the raw string, because the URL parser would quietly drop tabs and
  // line breaks and turn backslashes into slashes.
  if (!isTextBetween(url, 1, 8192) || !/^https?:\/\/[^\s\\\0-\x1f]+$/i.test(url) || !URL.canParse(url)) return false
  const { username, password } = new URL(url)
  return !username && !password
}

/** Why a search or fetch failed, in the user's words. Nothing for any other record. */
export function webToolErrorMessage(detail: string | undefined): string | undefined {
  const call = readWebCall(detail)
  // The default `{}` lets a failure without answer text still reach the general message below.
  const answer = call?.success === false ? parseJson(call.text ?? '{}') : undefined
  if (answer === undefined) return undefined
  const { code } = fieldsOf(answer)
  return isWebToolErrorCode(code) ? webToolErrorTexts[code] : '联网搜索未完成，请稍后再试。'
}
