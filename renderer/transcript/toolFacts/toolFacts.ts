/** What a row says about a call beside its label, read off the call alone. */
import { redactCredentials, redactNamedValue } from '#core/secrets/credentials.ts'
import { spelledOut } from '#renderer/content/display/unseenMarks.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { execState } from '#renderer/foundation/thread/receipts.ts'
import { firstOf } from '#renderer/foundation/thread/receiptsText.ts'
import { isToolRefused } from '#renderer/foundation/thread/titles.ts'
import {
  firstTextField,
  isLeftRunning,
  isLive,
  itemToolInput,
  itemToolName,
  parseJsonText,
  toolCategory,
} from '#renderer/foundation/thread/tools.ts'
import type { ToolRow } from '#renderer/foundation/thread/types.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { isRecord } from '#core/records/open.ts'

/** A command or a path as it may be shown: no secret, and nothing that reads otherwise than it runs. */
export const shownText = (text: string) => spelledOut(redactCredentials(text))

/** The label of a command is that command. */
export const shownLabel = ({ label, command }: ToolRow['receipt']) =>
  command ? shownText(label) : redactCredentials(label)

const cutTo = (text: string, most: number) => (firstOf(text, most) === text ? text : `${firstOf(text, most - 1)}…`)

// What runs now ----------------------------------------------------------------------------------------------------------

/** The call that a group is at: the last one that runs, else the first that waits. */
export const currentRow = (rows: readonly ToolRow[]): ToolRow | undefined =>
  rows.findLast(({ item }) => item.status === 'in_progress') ?? rows.find(({ item }) => item.status === 'queued')

/** The line under a folded group. It says something that the group's header doesn't, or nothing. */
export function liveSubcall(
  rows: readonly ToolRow[],
  header: string,
  open: boolean,
): { text: string; mono: boolean } | null {
  const current = open || rows.length < 2 ? undefined : currentRow(rows)
  if (!current) return null
  const isNews = (text: string) => text !== '' && text !== header

  // A secret that is cut in two would no longer be found.
  const command = current.receipt.command?.trim() ?? ''
  const line = shownText(command).split('\n', 1)[0]!.trim()
  if (isNews(command) && isNews(line)) return { text: cutTo(line, 110), mono: true }

  const other = rows.findLast((row) => row !== current && isLive(row.item))
  const named = [current, other].find((row) => row && isNews(row.receipt.label.trim()))
  return named ? { text: named.receipt.label.trim(), mono: named.receipt.monospace } : null
}

// How it ended -----------------------------------------------------------------------------------------------------------

export interface StateWord {
  state: 'blocked' | 'resting' | 'needs-you'
  word: string
}

export function failedExitCode(item: EngineItem): number | null {
  const { state, exitCode } = execState(item)
  return (state === 'failed' && exitCode) || null
}

/** None for a call that runs or went well: those need no word. */
export function toolStateWord(item: EngineItem): StateWord | null {
  if (isLeftRunning(item)) return { state: 'resting', word: translate('tool.left_running') }
  const { state, exitCode: code } = execState(item)
  if (state === 'failed' && code) return { state: 'blocked', word: translate('tool.exit_code', { code }) }
  if (state === 'failed' && !isToolRefused(item)) return { state: 'blocked', word: translate('tool.error') }
  const isUnbegun = item.metadata?.executed === false
  if (state === 'failed' || state === 'blocked' || (state === 'stopped' && isUnbegun))
    return { state: 'resting', word: translate('state.didnt_run') }
  if (state === 'stopped') return { state: 'resting', word: translate('state.stopped') }
  return state === 'queued' ? { state: 'resting', word: translate('fleet.run.queued') } : null
}

/** What package managers write before a script runs: its name and its command, which the row says already. */
const scriptHead = /^(?:\s*> .*\n)+\s*(?=\S)/

export function firstOutputLine(text: string): string | null {
  const line = text.replace(scriptHead, '').trimStart().split('\n', 1)[0]!.trim()
  return line ? cutTo(line, 180) : null
}

/** It failed because Computer Use hasn't been turned on. */
export function needsAppSetup({ status, detail }: EngineItem): boolean {
  const answer = status === 'failed' ? parseJsonText(detail) : null
  return isRecord(answer) && answer.ok === false && isRecord(answer.error) && answer.error.code === 'app_setup_required'
}

// What it was about ------------------------------------------------------------------------------------------------------

/** It drives the side browser: as a tool of the Engine's own, or through the application's server. */
export function isBrowserTool(item: EngineItem): boolean {
  const name = itemToolName(item) ?? ''
  if (name.startsWith('browser_')) return true
  return name.startsWith('mcp_') && name.includes('ridavuz-browser') && name.includes('_browser_')
}

export function browseTarget(item: EngineItem): { href: string; host: string } | null {
  if (toolCategory(item) !== 'browse' && !isBrowserTool(item)) return null
  const url = URL.parse(firstTextField(itemToolInput(item), ['url', 'href', 'uri'])?.trim() ?? '')
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return null
  return { href: url.href, host: url.host.replace(/^www\./i, '') }
}

/** What a call was given, for people, without secrets. */
export function parametersText(input: object, hideIn = redactNamedValue): string {
  const hide = (name: string, value: unknown) => {
    if (typeof value === 'string') return hideIn(name, value)
    // Whatever stands under a secret's name goes: numbers and whole objects too.
    return redactNamedValue(name, '') || value
  }
  return JSON.stringify(input, hide, 2)
}

export function toolParametersText(item: EngineItem): string | null {
  const input = itemToolInput(item)
  return input ? parametersText(input) : null
}
