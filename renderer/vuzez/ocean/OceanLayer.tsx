/** The water behind the main window. */
import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react'
import { useStore } from 'zustand'
import { useAppearance } from '#renderer/foundation/kept/appearance.ts'
import { useVuzezStillOrReducedMotion } from '#renderer/foundation/page/look/useVuzezStill.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { isLightTheme } from '#renderer/vuzez/look/ramp.ts'
import { useBreathing, useOceanAtmosphere } from './atmosphere.ts'
import { OceanCanvasHost } from './OceanCanvasHost.tsx'
import { renderLightField, type Theme } from './light.ts'
import { useOceanPrefs } from './preferences.ts'
import { seaLife } from './seaLife.ts'
import { createWater, type Water } from './water.ts'

/**
 * It stands outside the component so that it stays the same function; a new one at each render
 * would subscribe again each time.
 */
function followTheme(heard: () => void) {
  const observer = new MutationObserver(heard)
  observer.observe(document.documentElement, { attributeFilter: ['data-theme'] })
  return () => observer.disconnect()
}

const useDocumentTheme = (): Theme => (useSyncExternalStore(followTheme, isLightTheme) ? 'light' : 'dark')

/**
 * The water is there in any case; the canvas with the sea comes on top only when it is wanted and
 * possible. The phase from the conversation steers both.
 */
export function OceanLayer({ covered }: { covered: boolean }): ReactNode {
  useBreathing()
  const { phase } = useOceanAtmosphere(covered)
  const isStill = useVuzezStillOrReducedMotion()
  const theme = useDocumentTheme()
  // Who has chosen other colours has other water, with a light of its own.
  const hasOwnColours = useAppearance().custom[theme] !== undefined
  const { life, visits } = useOceanPrefs()
  // A thread that gave up, a preference without life or a wish for stillness each leave the water
  // without its sea.
  const hasSea = useStore(seaLife, ({ unavailable }) => !unavailable) && life && !isStill
  const swimming = phase === 'working' || phase === 'group'
  // Work in any listed conversation counts here, while `swimming` looks only at the open one.
  const working = useApp(({ conversations }) => conversations.some(({ row }) => row.state === 'running')) || swimming
  const [water, setWater] = useState<Water | null>(null)

  useEffect(() => {
    const made = createWater()
    // Kept as state, so that the effects below run again once there is water to tell.
    setWater(made)
    return made.end
  }, [])
  useEffect(() => water?.tell(phase, isStill), [water, phase, isStill])
  useEffect(() => {
    if (!water || hasOwnColours) return
    // The picture may come after the theme has changed; without this the old light would replace
    // the new.
    let isOver = false
    void renderLightField(theme).then((picture) => isOver || water.light(picture))
    return () => {
      isOver = true
      water.light(null)
    }
  }, [water, theme, hasOwnColours])
  useEffect(
    () => (water && (phase === 'attention' || phase === 'failed') ? followAnswer(water) : undefined),
    [water, phase],
  )
  return hasSea ? <OceanCanvasHost {...{ theme, phase, visits, swimming, working }} /> : null
}

/**
 * The observer also reports once right after it starts, so the water learns the place without a
 * change in size. Without a conversation on the page there is nothing to follow.
 */
function followAnswer(water: Water) {
  const conversation = document.querySelector('[data-conversation]')
  if (!conversation) return
  const observer = new ResizeObserver(() => {
    const { left, right } = conversation.getBoundingClientRect()
    water.answerAt(left, right)
  })
  observer.observe(conversation)
  return () => observer.disconnect()
}
