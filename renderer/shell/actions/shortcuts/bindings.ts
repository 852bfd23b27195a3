/** The keys that an action has now: the person's own, else its usual ones. */
import { useMemo } from 'react'
import { chordBinding, formatKeyBinding, type KeyBinding, normalizeChord } from '#core/keys/chords.ts'
import { type KeyPress, keyEventMatches } from '#core/keys/press.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import type { ActionId, SoughtId } from '#renderer/shell/actions/order.ts'
import { findAction } from '#renderer/shell/actions/registry.ts'
import { getShortcutOverrides, type ShortcutOverrides, useShortcutOverrides } from './overrides.ts'

export const hasShortcutOverride = (id: string, overrides = getShortcutOverrides()): boolean =>
  Object.hasOwn(overrides, id)

export function actionBindings(id: string, overrides = getShortcutOverrides()): KeyBinding[] {
  if (hasShortcutOverride(id, overrides)) return overrides[id]!.map(chordBinding)
  const action = findAction(id)
  return [action?.keys, action?.altKeys].filter((binding) => binding !== undefined)
}

export function useActionBindings<Text extends string>(id: SoughtId<Text>): KeyBinding[] {
  const overrides = useShortcutOverrides()
  return useMemo(() => actionBindings(id, overrides), [id, overrides])
}

/** The keys that an action has now, as a menu writes them. */
export function useShortcutLabel(id: string): string | undefined {
  const [binding] = useActionBindings(id)
  return binding && formatKeyBinding(binding, isMac)
}

export const actionMatchesEvent = (id: ActionId, event: KeyPress, mac = isMac): boolean =>
  actionBindings(id).some((binding) => keyEventMatches(binding, event, mac))

/** The same as texts, as an entry would hold them. */
export function effectiveChords(id: string, overrides: ShortcutOverrides, mac = isMac): string[] {
  if (hasShortcutOverride(id, overrides)) return overrides[id]!
  return actionBindings(id, overrides)
    .map((binding) => normalizeChord(mac ? binding.mac : binding.other))
    .filter((chord) => chord !== null)
}
