/** One step of the agent in one line, with as much of its output as helps. */
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { remembered } from './identity.ts'
import { readPatch } from './patch.ts'
import { blockedReason, failureSummaryLine, isBlocked, unavailableReason } from './receiptsFailure.ts'
import { receiptLabel } from './receiptsLabels.ts'
import { withoutApprovalLine } from './receiptsText.ts'
import {
  isCancelledToolItem,
  isDenied,
  isErrorFlagged,
  isLive,
  isRefusedItem,
  isSourceUnavailable,
  itemTargetPath,
  itemToolInput,
  shortPath,
  toolCategory,
} from './tools.ts'
import type { ExecState, Receipt } from './types.ts'

/** The receipt of this very item, made once for each language. */
export const cachedReceipt = remembered(buildReceipt)

/**
 * The tone is found first, because the wording for a goal, the reason for a refusal and the line
 * counts all depend on it.
 */
export function buildReceipt(item: EngineItem): Receipt {
  const tone = toneOf(item)
  const goal = tone === 'neutral' ? goalReceipt(item) : null
  if (goal) return goal

  const step = receiptLabel(item)
  // Only a status of failed is searched for a refusal. An item that is merely flagged as an error
  // keeps its plain label.
  const refusal = tone === 'failed' && item.status === 'failed' ? refusalOf(item) : null
  const label = withEnding(item, step.label, refusal)
  // The ending is read back out of the finished label: `Run · Didn’t run: a; b` begins with `Run ·
  // `, and what follows becomes the outcome. The 3 is the length of the separator, so the two must
  // change together. A translation that puts another separator there leaves the outcome without an
  // ending.
  const ending = label.startsWith(`${step.label} · `) ? label.slice(step.label.length + 3) : ''
  const detail = detailOf(item, step.isData, refusal !== null)
  return {
    label,
    ...(step.command && { command: step.command }),
    outcome: ending || (tone === 'neutral' ? diffCountText(item) : null),
    monospace: step.monospace,
    tone,
    detail,
    preview: previewOf(item, tone, detail),
  }
}

/**
 * The order matters. A source that can't be reached and a cancelled call often have the status
 * failed too, so they are sorted out as neutral before that status is looked at.
 */
function toneOf(item: EngineItem): Receipt['tone'] {
  if (isRefusedItem(item)) return 'failed'
  if (isSourceUnavailable(item) || execState(item).state === 'stopped') return 'neutral'
  if (hasFailed(item) || item.kind === 'error') return 'failed'
  return isLive(item) ? 'working' : 'neutral'
}

const hasFailed = (item: EngineItem) => item.status === 'failed' || isErrorFlagged(item)

const goalReached =
  /^Goal over token budget \((\d+) \/ (\d+) tokens\) — continuing \(unbounded\); verify or \/goal clear when done\.$/

function goalReceipt({ kind, summary, detail }: EngineItem): Receipt | null {
  // A detail that says something else than the summary keeps the item on the ordinary way, where
  // that detail is shown.
  const isPlain = kind === 'status' && (detail ?? summary) === summary
  const [, used = '', target = ''] = (isPlain && goalReached.exec(summary)) || []
  if (!used) return null
  return {
    label: translate('receipts.goal_target_reached', { used, target }),
    outcome: null,
    monospace: false,
    tone: 'neutral',
    detail: translate('receipts.goal_target_continued'),
    preview: { mode: 'full' },
  }
}

const refusalOf = (item: EngineItem) => (isDenied(item) ? 'denied' : isBlocked(item) ? 'blocked' : null)

/** The label, and behind it why the step didn't run or brought nothing. */
function withEnding(item: EngineItem, label: string, refusal: ReturnType<typeof refusalOf>): string {
  if (refusal === 'denied') return translate('receipts.not_approved', { label })
  if (refusal === 'blocked') {
    const reason = blockedReason(item)
    return reason ? translate('receipts.blocked', { label, reason }) : translate('receipts.blocked_plain', { label })
  }
  const reason = isSourceUnavailable(item) ? unavailableReason(item) : ''
  // A label that already holds the reason isn't given it twice; the cut mark is taken off so that
  // a shortened reason still matches. When the source was available the reason is empty, which
  // every label includes, so the label comes back unchanged.
  const isTold = label.toLowerCase().includes(reason.replace(/…$/, '').toLowerCase())
  return isTold ? label : translate('receipts.source_unavailable', { label, reason })
}

function detailOf(item: EngineItem, isData: boolean, isRefused: boolean): string | null {
  const summary = item.summary.trim()
  // The approval line has to go first: the pattern for the prefix fits only at the very start of
  // the text.
  const output = withoutApprovalLine(item.detail ?? '')
    .replace(/^Failed to execute tool: /, '')
    .trim()
  // The output comes first, then a summary that is data and so isn't in the label, then the whole
  // path.
  const detail = indented(output || (isData ? summary : '')) || cutPath(item)
  // The system's own number of the error may stand in the summary only.
  if (summary.includes('(os error ') && !detail.includes('(os error '))
    return detail ? `${detail}\n${summary}` : summary
  // The summary of a refused step is kept as its detail; for any other failure without output the
  // detail is null.
  return detail || (isRefused && summary) || null
}

/** JSON for people. With numbers longer than a program can hold it stays as it is: reading them would change them. */
function indented(text: string): string {
  // Whole numbers are exact up to 9007199254740991, which has 16 digits. Any run of 16 digits
  // therefore leaves the text alone, even inside a string.
  if (!/^[{[]/.test(text) || /\d{16}/.test(text)) return text
  try {
    // Text may begin with a bracket and still be no JSON; then it is returned as it is.
    return JSON.stringify(JSON.parse(text), null, 2)
  } catch {
    return text
  }
}

/** The whole path, where the label had room for its end only. */
function cutPath(item: EngineItem): string {
  if (item.kind !== 'file_change' && item.kind !== 'tool_call') return ''
  const path = itemTargetPath(item, itemToolInput(item))?.trim() ?? ''
  // Nothing is added when shortening left the path as it was, since the label then shows all of
  // it.
  return path === shortPath(path) ? '' : path
}

/** "+3 −1", of a step that changed a file. */
function diffCountText(item: EngineItem): string | null {
  // A step that isn't completed yields no numbers, so a change under way shows no counts.
  const [added, removed] = item.status === 'completed' ? changedLines(item) : []
  if (added === undefined || removed === undefined || !(added || removed)) return null
  if (item.kind !== 'file_change' && toolCategory(item) !== 'write') return null
  return `+${formatNumber(added)} −${formatNumber(removed)}`
}

function changedLines({ metadata, detail }: EngineItem): (number | undefined)[] {
  const { added, lines_added, removed, lines_removed, diff } = metadata ?? {}
  const counts = [lineCount(added ?? lines_added), lineCount(removed ?? lines_removed)]
  const patch = typeof diff === 'string' ? diff : (detail ?? '')
  // As soon as one of the two numbers is missing, both are taken from the patch, so they come from
  // one source. Reading starts at the first `@@`, which keeps the file headers above it out of the
  // count.
  const firstHunk = counts.includes(undefined) ? patch.search(/^@@/m) : -1
  if (firstHunk < 0) return counts
  const read = readPatch(patch.slice(firstHunk))
  return [read.added, read.removed]
}

/**
 * Turns 3.9 into 3. Negative numbers, NaN and numbers written as text count as unknown, not as
 * zero.
 */
const lineCount = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.trunc(value) : undefined

function previewOf({ kind }: EngineItem, tone: Receipt['tone'], detail: string | null): Receipt['preview'] {
  if (kind === 'file_change') return { mode: 'head', lines: 12 }
  if (kind !== 'command_execution' && kind !== 'tool_call') return { mode: 'full' }
  if (tone === 'failed') return { mode: 'tail', lines: 10 }
  // JSON and running steps are shown from the start, other output from its end. Failures never get
  // here, so failed JSON shows its last lines.
  return tone === 'working' || /^[{[]/.test(detail ?? '') ? { mode: 'head', lines: 12 } : { mode: 'tail', lines: 5 }
}

export function execState(item: EngineItem): ExecState {
  const code = item.metadata?.exit_code
  // A code that isn't a whole number is treated as missing and says nothing about success.
  const exitCode = typeof code === 'number' && Number.isInteger(code) ? code : null
  return { state: execWord(item, exitCode), exitCode }
}

/**
 * The first match wins: blocked before any status, and cancelled before failed, since a cancelled
 * call may carry the status failed. An exit code of 0 and a missing one are both falsy and leave
 * the decision to the status. Whatever is neither running nor queued by then is done.
 */
function execWord(item: EngineItem, exitCode: number | null): ExecState['state'] {
  const { status, metadata } = item
  if (metadata?.blocked === true) return 'blocked'
  if (isCancelledToolItem(item)) return 'stopped'
  if (hasFailed(item) && failureSummaryLine(item).startsWith('Tool execution cancelled:')) return 'stopped'
  if (hasFailed(item) || exitCode) return 'failed'
  return status === 'in_progress' ? 'running' : status === 'queued' ? 'queued' : 'done'
}
