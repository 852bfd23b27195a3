/** Keeps a look on the screen for long enough to be seen, and lets what is over come to rest. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TurnSignal } from '#renderer/foundation/thread/types.ts'
import type { VuzezLook } from './look.ts'

export interface VuzezHold {
  /** The look that is shown. */
  truth: VuzezLook
  key: string
  /** Since when. */
  at: number
  settled: boolean
  pending: { truth: VuzezLook; key: string; since: number } | null
}

const shortest = 1500

/** Looks with the same key look the same. */
const keyOf = ({ state, act, mark, caption, companions, target, turn }: VuzezLook) =>
  JSON.stringify([state, act, mark, caption, companions, target, turn])

/**
 * `reset` shows the look at once: the person looks at another conversation. An ending whose turn is among `settledTurns`
 * was celebrated before. Times are those of a clock that never goes back.
 */
export function holdVuzezLook(
  hold: VuzezHold | null,
  look: VuzezLook,
  now: number,
  reset: boolean,
  settledTurns: ReadonlySet<string>,
): { hold: VuzezHold; wakeAt: number | null } {
  const key = keyOf(look)
  const begin = (): VuzezHold => {
    const settled = look.state === 'ready' && look.turn !== null && settledTurns.has(look.turn)
    return { truth: look, key, at: now, settled, pending: null }
  }
  if (hold?.key === key) return settle({ ...hold, truth: look, pending: null }, now)
  if (!hold || reset) return settle(begin(), now)
  const isUrgent = (hold.truth.state === 'needs_you') !== (look.state === 'needs_you')
  const switchAt = isUrgent ? now : hold.at + shortest
  if (now >= switchAt) return settle(begin(), now)
  const since = hold.pending?.key === key ? hold.pending.since : now
  return settle({ ...hold, pending: { truth: look, key, since } }, now, switchAt)
}

function settle(hold: VuzezHold, now: number, switchAt: number | null = null) {
  const { settles } = hold.truth
  const settlesAt = settles && !hold.settled ? hold.at + settles.afterMs : null
  if (settlesAt !== null && now >= settlesAt) return { hold: { ...hold, settled: true }, wakeAt: switchAt }
  const due = [switchAt, settlesAt].filter((time) => time !== null)
  return { hold, wakeAt: due.length ? Math.min(...due) : null }
}

/** The look as it is drawn now. Lists of needs and endings are always the latest. */
export function presentVuzezLook(hold: VuzezHold, latest: VuzezLook = hold.truth): VuzezLook & { signal: TurnSignal } {
  const { truth, settled } = hold
  const { act, mark, caption } = settled && truth.settles ? truth.settles : truth
  const { needs, endings, heldNeeds, viewedNeed } = latest
  const { kind, turn, spans, failed, name } = truth
  return {
    ...{ ...truth, act, mark, caption, label: translate('vuzez.label', { name, caption }) },
    ...{ needs, endings, heldNeeds, viewedNeed },
    signal: { kind, turn, spans, failed },
  }
}
