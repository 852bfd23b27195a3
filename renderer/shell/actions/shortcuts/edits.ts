/** Changing the person's shortcuts: whether a chord can be had, and the map that results. Nothing here saves. */
import { acceleratorKeys } from '#core/keys/accelerators.ts'
import { canonicalChord, type KeyBinding, normalizeChord } from '#core/keys/chords.ts'
import { type ChordRefusal, chordRefusal, takenByBrowsers } from '#core/keys/reserved.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { floatingState } from '#renderer/foundation/state/floating.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { ACTIONS, isActionOffered } from '#renderer/shell/actions/registry.ts'
import { effectiveChords } from './bindings.ts'
import { cleanShortcutOverrides, getShortcutOverrides, MAX_SHORTCUTS, type ShortcutOverrides } from './overrides.ts'

export type ShortcutCheck =
  | { ok: true; chord: string; warnBrowser: boolean }
  | { ok: false; reason: ChordRefusal | 'limit' | 'floating_conflict' | 'duplicate' }
  | { ok: false; reason: 'conflict'; conflictActionId: string; conflictLabel: TextKey }

const sameAs = (chord: string, mac: boolean) => (other: string | KeyBinding) =>
  canonicalChord(other, mac) === canonicalChord(chord, mac)

const holders = (chord: string, mac: boolean, overrides: ShortcutOverrides) =>
  ACTIONS.filter(({ id }) => id !== 'vuzez.ask' && effectiveChords(id, overrides, mac).some(sameAs(chord, mac)))

/** Actions that have the chord though this window doesn't offer them. Nobody has to be asked before they give it up. */
export const unofferedHolders = (chord: string, mac = isMac, overrides = getShortcutOverrides()): string[] =>
  holders(chord, mac, overrides).flatMap((action) => (isActionOffered(action) ? [] : action.id))

/** `floating` is the accelerator of the floating window; with null it doesn't count. */
export function checkShortcut(
  id: string,
  text: string,
  mac = isMac,
  overrides = getShortcutOverrides(),
  floating = floatingState().shortcut,
  desktop = HOST_CAN.desktop,
): ShortcutCheck {
  const own = effectiveChords(id, overrides, mac)
  if (own.length >= MAX_SHORTCUTS) return { ok: false, reason: 'limit' }
  const refusal = chordRefusal(text, mac)
  if (refusal) return { ok: false, reason: refusal }

  const chord = normalizeChord(text)!
  const isSame = sameAs(chord, mac)
  if (floating && isSame(acceleratorKeys(floating))) return { ok: false, reason: 'floating_conflict' }
  if (own.some(isSame)) return { ok: false, reason: 'duplicate' }

  const holder = holders(chord, mac, overrides).find(isActionOffered)
  if (!holder) return { ok: true, chord, warnBrowser: !desktop && takenByBrowsers(chord, mac) }
  return { ok: false, reason: 'conflict', conflictActionId: holder.id, conflictLabel: holder.title ?? holder.label }
}

/** `replaceActionId` names an action that has the chord, and gives it up. */
export function withShortcutAdded(
  id: string,
  text: string,
  mac = isMac,
  overrides = getShortcutOverrides(),
  replaceActionId?: string,
): ShortcutOverrides {
  const next = cleanShortcutOverrides(overrides)
  const chord = normalizeChord(text)
  if (!chord) return next
  const isSame = sameAs(chord, mac)
  if (replaceActionId && replaceActionId !== id) {
    next[replaceActionId] = effectiveChords(replaceActionId, next, mac).filter((other) => !isSame(other))
  }
  const own = effectiveChords(id, next, mac)
  if (!own.some(isSame)) next[id] = [...own, chord]
  return cleanShortcutOverrides(next)
}

/** Where a usual key goes, the other usual ones become the person's own. */
export function withShortcutRemoved(
  id: string,
  index: number,
  overrides = getShortcutOverrides(),
  mac = isMac,
): ShortcutOverrides {
  const clean = cleanShortcutOverrides(overrides)
  const own = effectiveChords(id, clean, mac)
  return own[index] === undefined ? clean : cleanShortcutOverrides({ ...clean, [id]: own.toSpliced(index, 1) })
}

/** The action has its usual keys again. */
export function withShortcutReset(id: string, overrides = getShortcutOverrides()): ShortcutOverrides {
  const { [id]: _own, ...others } = overrides
  return cleanShortcutOverrides(others)
}
