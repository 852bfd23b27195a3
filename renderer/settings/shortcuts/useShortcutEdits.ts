/** Choosing keys: the one that is waited for, what came of the last one, and what is saved. */
import { type KeyboardEvent, useState } from 'react'
import { acceleratorKeys } from '#core/keys/accelerators.ts'
import { canonicalChord } from '#core/keys/chords.ts'
import { captureAccelerator } from '#core/keys/press.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { effectiveChords } from '#renderer/shell/actions/shortcuts/bindings.ts'
import {
  checkShortcut,
  type ShortcutCheck,
  unofferedHolders,
  withShortcutAdded,
  withShortcutRemoved,
  withShortcutReset,
} from '#renderer/shell/actions/shortcuts/edits.ts'
import {
  emptyShortcutOverrides,
  getShortcutOverrides,
  type ShortcutOverrides,
  saveShortcutOverrides,
} from '#renderer/shell/actions/shortcuts/overrides.ts'

/** The chord belongs to another action, and could be taken from it. */
export interface Conflict {
  kind: 'conflict'
  chord: string
  /** Whoever has to give it up; the label is that of the last one. */
  from: readonly string[]
  holderLabel: TextKey
}

export type Outcome = Conflict | { kind: 'warning' | 'error'; text: TextKey }

type Refusal = Exclude<Extract<ShortcutCheck, { ok: false }>['reason'], 'conflict'>

export const refusals: Record<Refusal, TextKey> = {
  limit: 'settings.shortcuts.limit',
  invalid: 'settings.shortcuts.invalid',
  reserved: 'settings.shortcuts.reserved',
  needs_modifier: 'settings.shortcuts.needs_modifier',
  os_reserved: 'settings.shortcuts.os_reserved',
  zoom: 'settings.shortcuts.zoom_reserved',
  floating_conflict: 'settings.shortcuts.floating_conflict',
  duplicate: 'settings.shortcuts.duplicate',
}

/** No key is shown twice: whoever has been given one of them meanwhile loses it again. */
function withUsualKeys(id: string): ShortcutOverrides {
  const next = withShortcutReset(id)
  const usual = effectiveChords(id, next).map((chord) => canonicalChord(chord, isMac))
  const others = Object.entries(next).map(([other, chords]) => [
    other,
    chords.filter((chord) => !usual.includes(canonicalChord(chord, isMac))),
  ])
  return Object.fromEntries(others)
}

/** The keys that the person presses to choose them; 'cancel' for Escape, null as long as they are not all there. */
export function recordedKeys(event: KeyboardEvent): { accelerator: string } | 'cancel' | null {
  // Neither the settings nor the window may act on it.
  event.preventDefault()
  event.stopPropagation()
  // The key that began it may still be down.
  if (event.repeat) return null
  const captured = captureAccelerator(event.nativeEvent, isMac)
  if (captured.kind === 'wait') return null
  return captured.kind === 'cancel' ? 'cancel' : captured
}

export const chordOf = (accelerator: string): string => acceleratorKeys(accelerator)[isMac ? 'mac' : 'other']

export function useShortcutEdits() {
  const { api } = useSettingsWindow()
  const [recording, setRecording] = useState<string | null>(null)
  /** `at`: the action that it is about; null for all of them. */
  const [last, setLast] = useState<{ at: string | null; outcome: Outcome } | null>(null)

  function save(at: string | null, overrides: ShortcutOverrides) {
    saveShortcutOverrides(overrides, api).catch(() =>
      setLast({ at, outcome: { kind: 'error', text: 'settings.not_saved' } }),
    )
  }

  function change(at: string | null, overrides: ShortcutOverrides) {
    setLast(null)
    save(at, overrides)
  }

  /** `from`: the actions that give the chord up. */
  function give(id: string, chord: string, from: readonly string[] = []) {
    const overrides = getShortcutOverrides()
    const without = Object.fromEntries(from.map((holder) => [holder, []]))
    const check = checkShortcut(id, chord, isMac, { ...overrides, ...without })
    if (check.ok) {
      setLast(
        check.warnBrowser ? { at: id, outcome: { kind: 'warning', text: 'settings.shortcuts.browser_warn' } } : null,
      )
      const taken = (next: ShortcutOverrides, holder?: string) => withShortcutAdded(id, chord, isMac, next, holder)
      const givingUp = [...from, ...unofferedHolders(chord, isMac, overrides)]
      return save(id, givingUp.reduce(taken, taken(overrides)))
    }
    if (check.reason !== 'conflict') {
      return setLast({ at: id, outcome: { kind: 'error', text: refusals[check.reason] } })
    }
    const all = [...from, check.conflictActionId]
    setLast({ at: id, outcome: { kind: 'conflict', chord, from: all, holderLabel: check.conflictLabel } })
  }

  return {
    recording,
    last,
    record(id: string) {
      setLast(null)
      setRecording(id)
    },
    endRecording: () => setRecording(null),
    hearKey(id: string, event: KeyboardEvent) {
      const recorded = recordedKeys(event)
      if (!recorded) return
      setRecording(null)
      if (recorded !== 'cancel') give(id, chordOf(recorded.accelerator))
    },
    replace: (id: string, { chord, from }: Conflict) => give(id, chord, from),
    dismiss: () => setLast(null),
    remove: (id: string, at: number) => change(id, withShortcutRemoved(id, at)),
    reset: (id: string) => change(id, withUsualKeys(id)),
    resetAll() {
      setRecording(null)
      change(null, emptyShortcutOverrides())
    },
  }
}

export type ShortcutEdits = ReturnType<typeof useShortcutEdits>
