/** The person's own shortcuts. The host keeps them; the page has a copy, so that keys are right before the host answers. */
import { useSyncExternalStore } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { normalizeChord } from '#core/keys/chords.ts'
import { ShortcutBindings } from '#core/records/preferences.ts'
import { createSignal, type Off } from '#core/signal.ts'
import { followPref, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { isRecord } from '#core/records/open.ts'

/** By action. An entry stands in place of all the action's usual keys; an empty one leaves it none. */
export type ShortcutOverrides = ShortcutBindings

export const MAX_SHORTCUTS = 4

export const emptyShortcutOverrides = (): ShortcutOverrides => ({})

/** Keeps what is sound of anything. */
export function cleanShortcutOverrides(value: unknown): ShortcutOverrides {
  const clean = emptyShortcutOverrides()
  for (const [id, given] of Object.entries(isRecord(value) ? value : {})) {
    if (!ShortcutBindings.keyType.safeParse(id).success || !Array.isArray(given)) continue
    const chords = given.map(normalizeChord).filter((chord) => chord !== null)
    clean[id] = [...new Set(chords)].slice(0, MAX_SHORTCUTS)
  }
  return clean
}

const isEmpty = (overrides: ShortcutOverrides) => Object.keys(overrides).length === 0

const changed = createSignal<[]>()
let current: ShortcutOverrides | null = null
/** Counts the saves: an answer of the host that was asked for before the last one is out of date. */
let revision = 0

function readKept(): ShortcutOverrides {
  try {
    return cleanShortcutOverrides(JSON.parse(readPref('shortcut-overrides') ?? '{}'))
  } catch {
    return emptyShortcutOverrides()
  }
}

function takeOver(overrides: ShortcutOverrides) {
  if (JSON.stringify(overrides) === JSON.stringify(current)) return
  current = overrides
  changed.tell()
}

export function getShortcutOverrides(): ShortcutOverrides {
  if (!current) {
    current = readKept()
    followPref('shortcut-overrides', () => takeOver(readKept()))
  }
  return current
}

export const useShortcutOverrides = (): ShortcutOverrides => useSyncExternalStore(changed.on, getShortcutOverrides)

/** For this page and, unless told otherwise, the other windows; the host hears of it only by `saveShortcutOverrides`. */
export function setShortcutOverrides(overrides: unknown, persist = true): ShortcutOverrides {
  getShortcutOverrides()
  const clean = cleanShortcutOverrides(overrides)
  if (persist) writePref('shortcut-overrides', isEmpty(clean) ? null : JSON.stringify(clean))
  takeOver(clean)
  return clean
}

type ShortcutHost = Partial<Pick<HostApi, 'shortcuts'>>

/** They hold at once, and are taken back if the host refuses them; then this fails. Answers what holds afterwards. */
export async function saveShortcutOverrides(
  overrides: ShortcutOverrides,
  api: ShortcutHost,
): Promise<ShortcutOverrides> {
  const before = getShortcutOverrides()
  revision += 1
  const mine = revision
  const clean = setShortcutOverrides(overrides)
  if (!api.shortcuts) return clean
  try {
    const stored = await api.shortcuts.set(clean)
    return mine === revision ? setShortcutOverrides(stored) : getShortcutOverrides()
  } catch (error) {
    if (mine === revision) setShortcutOverrides(before)
    throw error
  }
}

/** Follows the host until it is told to stop. */
export function syncShortcutOverrides({ shortcuts }: ShortcutHost): Off {
  const asked = revision
  let isAnswerWanted = true
  shortcuts
    ?.get()
    .then(async (stored) => {
      if (!isAnswerWanted || asked !== revision) return
      const own = getShortcutOverrides()
      // A file that can't be read answers as none. The page's copy is then the only one left.
      if (isEmpty(stored) && !isEmpty(own)) await saveShortcutOverrides(own, { shortcuts })
      else setShortcutOverrides(stored)
    })
    .catch(() => {})
  const stop = shortcuts?.onChange((stored) => {
    // What the host says by itself is newer than an answer that is still under way.
    isAnswerWanted = false
    setShortcutOverrides(stored)
  })
  return () => {
    isAnswerWanted = false
    stop?.()
  }
}
