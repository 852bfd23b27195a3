/** The way to the toasts by key, and back. */
import { follows } from '#renderer/kit/core/focus/documentOrder.ts'
import { focusQuietly } from '#renderer/kit/core/focus/modality.ts'
import { tabbablesIn } from '#renderer/kit/core/focus/tabbing.ts'
import { eventMatchesChord } from '#renderer/kit/core/page/chords.ts'
import { activeElementDeep, containsComposed } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'

interface FocusNeeds {
  region(): HTMLElement | null
  /** Those that show and stay, as they stand on the page. */
  toasts(): readonly HTMLElement[]
  shortcut(): string | null
}

export function createToastFocus({ region, toasts, shortcut }: FocusNeeds) {
  let returnTarget: HTMLElement | null = null
  let cameByKey = false
  /** The key that has just left the toasts is on its way to others. */
  let passes = false

  const focused = () => activeElementDeep(region()?.ownerDocument ?? document)
  const isInside = () => containsComposed(region(), focused())

  function goBack() {
    cameByKey = false
    if (returnTarget?.isConnected) focusQuietly(returnTarget)
  }

  return {
    passes: () => passes,
    entered(from: HTMLElement | null | undefined) {
      returnTarget = from ?? returnTarget
    },
    left() {
      cameByKey = false
    },
    focus(): boolean {
      const [first] = region() ? toasts() : []
      if (region() && isInside()) {
        goBack()
        return true
      }
      if (!first) return false
      const before = focused()
      returnTarget = before instanceof HTMLElement ? before : null
      cameByKey = true
      focusQuietly(first)
      return true
    },
    /** A toast that goes while it has the focus hands it to the next one. */
    passOn(leaving: HTMLElement) {
      if (!containsComposed(leaving, focused())) return
      const others = toasts()
      const next = others.find((el) => follows(leaving, el)) ?? others.at(-1)
      if (next) focusQuietly(next)
      else goBack()
    },
    keydown(event: KeyboardEvent) {
      const chord = shortcut()
      if (chord && (eventMatchesChord(event, chord) || eventMatchesChord(event, `Shift+${chord}`))) {
        // From there whoever goes round the regions of the window by this key goes on to the next one.
        passes = true
        afterTask(() => {
          passes = false
        })
        goBack()
        return
      }
      const el = region()
      if (!cameByKey || event.key !== 'Tab' || !el || !returnTarget?.isConnected) return
      const tabbables = tabbablesIn(el)
      if (focused() !== (event.shiftKey ? tabbables[0] : tabbables.at(-1))) return
      event.preventDefault()
      goBack()
    },
  }
}
