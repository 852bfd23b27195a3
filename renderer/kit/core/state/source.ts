/** Who makes a change. Code that acts for somebody runs in that one's scope, and all changes inside tell it. */
import { ensureModalityTracking, modalityOfEvent } from '#renderer/kit/core/focus/modality.ts'
import type { ChangeDetails, ChangeReason, ChangeSource, CommitDetails } from '#renderer/kit/core/types.ts'

/** Reasons by which a person closes a popup. Its owner may refuse these, and only these. */
export const USER_CLOSE_REASONS: ReadonlySet<string> = new Set([
  'escape-key',
  'outside-press',
  'focus-out',
  'window-blur',
  'back',
  'swipe',
])

export const isUserCloseReason = (reason: string) => USER_CLOSE_REASONS.has(reason)

/** Reasons behind which nobody stands, whatever event happens to be under way. */
export const PROGRAMMATIC_REASONS: ReadonlySet<string> = new Set([
  'image-load',
  'image-error',
  'imperative',
  'item-removed',
  'unmount',
  'reset',
  'restore',
  'timeout',
  'resize',
  'page-hide',
])

let scope: ChangeSource | undefined

/** The scope covers what runs at once; what happens after a wait is outside. */
export function runWithSource<Result>(source: ChangeSource | null | undefined, run: () => Result): Result {
  const outer = scope
  scope = source ?? undefined
  try {
    return run()
  } finally {
    scope = outer
  }
}

export function resolveChangeSource(reason: string, modality?: () => ChangeSource): ChangeSource {
  if (scope === 'agent') return scope
  if (PROGRAMMATIC_REASONS.has(reason)) return 'programmatic'
  const acted = modality?.() ?? 'programmatic'
  return acted === 'programmatic' ? (scope ?? acted) : acted
}

export type ChangeSourceResolver = (reason: string, event?: Event | null) => ChangeSource

export const changeSourceOf: ChangeSourceResolver = (reason, event) =>
  resolveChangeSource(reason, event ? () => modalityOfEvent(event) : undefined)

export function changeSourceResolver(): ChangeSourceResolver {
  ensureModalityTracking()
  return changeSourceOf
}

export function withChangeSource(details: ChangeReason, source: ChangeSource, cancelable: false): CommitDetails
export function withChangeSource(details: ChangeReason, source: ChangeSource, cancelable?: true): ChangeDetails
export function withChangeSource(details: ChangeReason, source: ChangeSource, cancelable = true): CommitDetails {
  if (!cancelable) return { ...details, source }
  let canceled = false
  return {
    ...details,
    source,
    cancel() {
      canceled = true
    },
    get canceled() {
      return canceled
    },
  }
}
