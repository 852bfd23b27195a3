/** G, then a letter: the places that are two keys away. */
import { createStore } from 'zustand/vanilla'
import { chordBinding, type KeyBinding } from '#core/keys/chords.ts'
import { isModifierKey } from '#core/keys/press.ts'
import { isCustomizePageAvailable, isPlaceAvailable } from '#renderer/foundation/page/host.ts'
import type { CustomizePage } from '#renderer/foundation/routes/routes.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import { CustomizeSlot, PlacesSlot, SettingsSlot } from '#renderer/shell/slots.ts'
import { showCustomizePage } from '#renderer/shell/stores/customize.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'
import { hasCommandModifier, pressedLetter } from './keyTests.ts'

export interface GoToTarget {
  /** The second key, a capital. */
  key: string
  label: TextKey
  /** Both keys, for whoever lists shortcuts. */
  keys: KeyBinding
  /** Whether this window has it. */
  isOffered(): boolean
  run(context: CommandContext): void
}

const named = (key: string, label: TextKey) => ({ key, label, keys: chordBinding(`G ${key}`) })

const place = (kind: 'work' | 'pulls') => ({
  isOffered: () => isFilled(PlacesSlot) && isPlaceAvailable(kind),
  run: () => openPlace({ kind }),
})

const customizePage = (page: CustomizePage) => ({
  isOffered: () => isFilled(CustomizeSlot) && isCustomizePageAvailable(page),
  run: () => showCustomizePage(page),
})

const targets: readonly GoToTarget[] = [
  { ...named('H', 'actions.open_home'), isOffered: () => true, run: ({ app }) => app.openHome() },
  { ...named('A', 'work.title'), ...place('work') },
  { ...named('P', 'pulls.title'), ...place('pulls') },
  { ...named('X', 'customize.plugins'), ...customizePage('plugins') },
  { ...named('M', 'customize.models'), ...customizePage('models') },
  { ...named('C', 'customize.connectors'), ...customizePage('connectors') },
  { ...named('S', 'nav.settings'), isOffered: () => isFilled(SettingsSlot), run: ({ s }) => s.openSettings() },
]

/** Asked anew each time: the person's layout decides too. */
export const goToTargets = (): GoToTarget[] => targets.filter((target) => target.isOffered())

export const goToTargetByKey = (text: string): GoToTarget | null =>
  goToTargets().find(({ key }) => key === text.trim().toUpperCase()) ?? null

/** What the key after the G is: none yet, an ordinary key, one that only ends the waiting, or the letter of a place. */
export function chordStep(
  event: KeyboardEvent,
  typing: boolean,
  lookup: (key: string) => GoToTarget | null,
): 'wait' | 'pass' | 'swallow' | 'run' {
  if (isComposing(event) || isModifierKey(event.key)) return 'wait'
  if (typing) return 'pass'
  if (event.key === 'Escape') return 'swallow'
  if (hasCommandModifier(event)) return 'pass'
  const letter = pressedLetter(event)
  if (letter === 'G') return 'swallow'
  return letter && lookup(letter) ? 'run' : 'pass'
}

/** How long the second key is waited for. */
export const GO_CHORD_WINDOW_MS = 1200

export type GoChord = ReturnType<typeof createGoChord>

/** The waiting for the second key. It doesn't end by itself while the person reads the hint. */
export function createGoChord() {
  const pending = createStore(() => false)
  const holds = new Set<'hover' | 'focus'>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function arm() {
    clearTimeout(timer)
    if (pending.getState() && holds.size === 0) timer = setTimeout(end, GO_CHORD_WINDOW_MS)
  }

  function end() {
    pending.setState(false, true)
    arm()
  }

  return {
    pending,
    end,
    start() {
      holds.clear()
      pending.setState(true, true)
      arm()
    },
    hold(by: 'hover' | 'focus', isHeld: boolean) {
      if (isHeld) holds.add(by)
      else holds.delete(by)
      arm()
    },
  }
}
