/** The one listener for the keys of a main window, with what they open over it. It must stand where nothing makes it inert. */
import { useEffect, useEffectEvent, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useCommandContext } from '#renderer/shell/actions/commandContext.ts'
import { syncShortcutOverrides } from '#renderer/shell/actions/shortcuts/overrides.ts'
import { LatePalette } from '#renderer/shell/palette/late.ts'
import { LateShortcutSheet } from '#renderer/shell/sheet/late.ts'
import { LateSwitcher } from '#renderer/shell/switcher/late.ts'
import { ChordHint } from './ChordHint.tsx'
import { createGoChord } from './goTo.ts'
import { installMenuKeyboard } from './menuKeyboard.ts'
import { handleChordKey, handleKey, runHostAction } from './windowKeys.ts'

/**
 * Holds the one chord that the key handlers and the hint share, and passes both the current
 * command context.
 */
export function KeyboardHost() {
  const context = useCommandContext()
  const { api, state: host } = useHost()
  // The function itself is passed, so React calls it for the first render's state and later
  // renders keep that chord with its timer.
  const [chord] = useState(createGoChord)
  // Read at the moment of a key, this gives the latest context and host without the listeners
  // being added again at each render.
  const scene = useEffectEvent(() => ({ context, host, chord }))

  useEffect(installMenuKeyboard, [])
  useEffect(() => syncShortcutOverrides(api), [api])
  useEffect(() => api.onRunAction?.((id) => runHostAction(id, scene())), [api])

  useEffect(() => {
    const listening = new AbortController()
    const { signal } = listening
    // Capture puts the chord ahead of `handleKey` and of handlers inside the page, so a second key
    // is judged before anything else hears it.
    addEventListener('keydown', (event) => handleChordKey(event, scene()), { capture: true, signal })
    addEventListener('keydown', (event) => handleKey(event, scene()), { signal })
    return () => {
      // One abort removes both listeners; ending the chord also clears a timer that would
      // otherwise fire after the host is gone.
      listening.abort()
      chord.end()
    }
  }, [chord])

  return (
    <>
      <LatePalette />
      <LateSwitcher />
      <LateShortcutSheet />
      <ChordHint chord={chord} context={context} />
    </>
  )
}
