/** Whether the creature, and everything else that moves without a reason, stands still. */
import { createStore } from 'zustand/vanilla'
import { effectiveScreenReader, readAppearance, subscribeAppearance } from '#renderer/foundation/kept/appearance.ts'
import { followPref, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'

/** For those who draw frames; style sheets see `data-motion` at the root. */
export const stillMotion = createStore<{ still: boolean }>(() => ({ still: false }))

function apply() {
  const root = document.documentElement
  const still =
    readPref('vuzez-still') === 'on' ||
    effectiveScreenReader(readAppearance().screenReader) ||
    root.dataset['screenReader'] === 'on'
  if (still) root.dataset['motion'] = 'still'
  else delete root.dataset['motion']
  stillMotion.setState({ still })
}

let isFollowing = false

export function installStillMotion(): void {
  apply()
  if (isFollowing) return
  isFollowing = true
  subscribeAppearance(apply)
  followPref('vuzez-still', apply)
}

export function setVuzezStill(still: boolean): void {
  writePref('vuzez-still', still ? 'on' : null)
  apply()
}
