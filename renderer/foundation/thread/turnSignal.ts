/** What the running turn is doing at this moment, in a word for people and in one for the creature that acts it out. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import { cachedReceipt } from './receipts.ts'
import { liveLabel } from './receiptsSteps.ts'
import { isLive } from './tools.ts'
import type { ThreadEntry, ThreadState, TurnSignal } from './types.ts'

export const quiet: TurnSignal = { kind: null, spans: [], failed: null, turn: null }

/** The entries of the running turn, the last one first, without what people wrote. */
function* latestSteps({ activeTurnId, turns, entries }: ThreadState): Generator<ThreadEntry> {
  const first = turns.get(activeTurnId ?? '')?.initialItemId
  for (let at = entries.all.length - 1; at >= 0; at--) {
    const entry = entries.all[at]!
    if (entry.id === first) return
    if ('turnId' in entry && entry.turnId === activeTurnId && entry.kind !== 'person') yield entry
  }
}

/** "Reading notes.md", "Thinking" */
export function liveCaption(state: ThreadState): string {
  for (const entry of latestSteps(state)) {
    if (entry.kind === 'reply' && entry.streaming) break
    if (entry.kind !== 'tool' && entry.kind !== 'reasoning') continue
    const label = liveLabel(entry.item)
    if (label) return label.replace(/…$/, '')
    if (entry.kind === 'tool' && isLive(entry.item)) return cachedReceipt(entry.item).label
  }
  return translate('common.thinking')
}

export function signalKind(state: ThreadState): string | null {
  const span = state.operations.spans.at(-1)
  if (span) return span.kind
  let isEmpty = true
  for (const entry of latestSteps(state)) {
    if (entry.kind === 'reply' && entry.streaming) return 'responding'
    if (entry.kind === 'reasoning' && entry.streaming) return 'thinking'
    isEmpty = false
  }
  return isEmpty ? 'thinking' : null
}

export const turnSignal = (
  { operations }: ThreadState,
  kind: string | null,
  turn: string | null = null,
): TurnSignal => ({
  kind,
  spans: operations.spans.map(({ kind, at }) => ({ kind, sinceMs: at })),
  failed: operations.failed,
  turn,
})
