/**
 * How a value of a component changes. The page hears of it first and may cancel; what the page controls changes only when
 * the page gives the new value back.
 */
import type {
  ChangeDetails,
  ChangeReason,
  ChangeSource,
  Loose,
  PrimitiveContext,
  PrimitiveObserver as Observer,
} from '#renderer/kit/core/types.ts'
import { sameValue } from './equality.ts'
import { type ChangeSourceResolver, changeSourceResolver, runWithSource, withChangeSource } from './source.ts'

/** Nobody in the pages fills it. */
export const PrimitiveObserver: Observer = {}

/** "value" and "Change" make `onValueChange`. */
export const callbackName = (key: string, suffix: string) => `on${key[0]!.toUpperCase()}${key.slice(1)}${suffix}`

let silent = false

/** While an instance goes, nobody hears of what its end still commits. */
export function runSilently(run: () => void): void {
  const outer = silent
  silent = true
  try {
    run()
  } finally {
    silent = outer
  }
}

export type ControlledSetter<S extends object> = <Key extends keyof S & string>(
  key: Key,
  value: S[Key],
  details: ChangeReason & Record<string, Loose>,
) => boolean

interface KeyChanges {
  /** Rises with each call, so that an outer one knows that it was overtaken. */
  count: number
  /** The value that is being set while the page's callback runs. */
  inFlight?: { value: unknown }
  /** Given to a page that controls the key, and not yet given back. */
  handed?: { value: unknown; source: ChangeSource }
}

/** Answers whether the change was made: also true for one that was handed to a page which controls the value. */
export function createControlledSetter<S extends object>(
  ctx: PrimitiveContext<Loose, S>,
  resolveSource: ChangeSourceResolver = changeSourceResolver(),
): ControlledSetter<S> {
  const { id, store } = ctx
  let changes: Map<string, KeyChanges> | undefined

  // The page's answer to a change is still that person's change.
  ctx.onOptions((_, patch) => {
    if (!changes || !patch) return
    let source: ChangeSource | undefined
    for (const [key, change] of changes) {
      if (!change.handed || !Object.hasOwn(patch, key)) continue
      if (sameValue(patch[key as keyof S], change.handed.value)) source = change.handed.source
      change.handed = undefined
    }
    return source
  })

  return (key, value, given) => {
    changes ??= new Map()
    let change = changes.get(key)
    if (!change) changes.set(key, (change = { count: 0 }))
    if (change.inFlight && sameValue(change.inFlight.value, value)) return false
    const call = ++change.count
    const current = store.get()[key]
    if (sameValue(current, value)) return false

    const details: ChangeDetails = withChangeSource(given, given.source ?? resolveSource(given.reason, given.event))
    const options: Record<string, Loose> = ctx.options()
    const controlled = options[key] !== undefined
    const outer = change.inFlight
    change.inFlight = { value }
    try {
      runWithSource(details.source, () => {
        options[callbackName(key, 'Change')]?.(value, details)
        if (!details.canceled && !controlled && change.count === call)
          store.set({ [key]: value } as object as Partial<S>)
      })
    } finally {
      change.inFlight = outer
    }
    if (details.canceled) return false
    PrimitiveObserver.change?.(id, key, value, details, current)
    if (controlled) change.handed = { value, source: details.source }
    return true
  }
}

/** Reports a value that the person has settled on: a slider let go, a field left. */
export function createCommitReporter<S extends object>(
  ctx: PrimitiveContext<Loose, S>,
  resolveSource: ChangeSourceResolver = changeSourceResolver(),
) {
  return (key: keyof S & string, value: unknown, given: ChangeReason & Record<string, Loose>): void => {
    if (silent) return
    const details = withChangeSource(given, given.source ?? resolveSource(given.reason, given.event), false)
    const options: Record<string, Loose> = ctx.options()
    runWithSource(details.source, () => options[callbackName(key, 'Commit')]?.(value, details))
    PrimitiveObserver.commit?.(ctx.id, key, value, details)
  }
}
