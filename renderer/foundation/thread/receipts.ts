/** One step of the agent in one line, with as much of its output as helps. */
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineItem } from '#renderer/foundation/wire/engine.ts'
import { remembered } from './identity.ts'
import { blockedReason, failureSummaryLine, isBlocked, isDenied, unavailableReason } from './receipts-failure.ts'
import { type StepLabel, stepLabel } from './receipts-labels.ts'
import { withoutApprovalLine } from './receipts-text.ts'
import {
  isErrorFlagged,
  isLive,
  isRefusedItem,
  isSourceUnavailable,
  itemTargetPath,
  itemToolInput,
  parseJsonText,
  shortPath,
  toolCategory,
} from './tools.ts'
import type { ExecState, Receipt } from './types.ts'

/** The receipt of this item object, made once for a language. */
export const cachedReceipt = remembered(buildReceipt)

export function buildReceipt(item: EngineItem): Receipt {
  const tone = toneOf(item)
  const goal = tone === 'neutral' && goalReceipt(item)
  if (goal) return goal

  const step = stepLabel(item)
  const label = withEnding(item, tone, step.label)
  const detail = detailOf(item, step, label !== step.label && tone === 'failed')
  return {
    label,
    ...(step.command ? { command: step.command } : {}),
    outcome: outcomeOf(item, tone, step.label, label),
    monospace: step.monospace,
    tone,
    detail,
    preview: previewOf(item, tone, detail),
  }
}

function toneOf(item: EngineItem): Receipt['tone'] {
  if (isRefusedItem(item)) return 'failed'
  if (isSourceUnavailable(item) || execState(item).state === 'stopped') return 'neutral'
  if (item.status === 'failed' || item.kind === 'error' || isErrorFlagged(item)) return 'failed'
  return isLive(item) ? 'working' : 'neutral'
}

const goalReached =
  /^Goal over token budget \((\d+) \/ (\d+) tokens\) — continuing \(unbounded\); verify or \/goal clear when done\.$/

function goalReceipt({ kind, summary, detail }: EngineItem): Receipt | null {
  const [, used, target] = (kind === 'status' && (detail ?? summary) === summary && goalReached.exec(summary)) || []
  if (!used || !target) return null
  return {
    label: translate('receipts.goal_target_reached', { used, target }),
    outcome: null,
    monospace: false,
    tone: 'neutral',
    detail: translate('receipts.goal_target_continued'),
    preview: { mode: 'full' },
  }
}
