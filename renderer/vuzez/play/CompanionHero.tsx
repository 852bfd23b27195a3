/** The creature as a button. Who presses it three times in a row may play with it. */
import { type ReactNode, useRef, useState } from 'react'
import { playCue } from '#renderer/foundation/notices/sounds.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { DotPet } from '#renderer/vuzez/creature/DotPet.tsx'
import { useCurrentVuzezColor } from '#renderer/vuzez/look/currentColour.ts'
import styles from './play.module.css'

const CompanionGame = lazyPart(async () => (await import('./CompanionGame.tsx')).CompanionGame)

const patienceMs = 650

interface CompanionHeroProps {
  name: string
  size?: number
  /** Another one's than the Vuzez's own: it only rests then. */
  color?: string
  restOnly?: boolean
}

export function CompanionHero({
  name,
  size = 112,
  color,
  restOnly = color !== undefined,
}: CompanionHeroProps): ReactNode {
  const ownColor = useCurrentVuzezColor()
  const [isPlaying, setPlaying] = useState(false)
  const presses = useRef({ count: 0, last: Number.NEGATIVE_INFINITY })
  const hero = useRef<HTMLButtonElement>(null)

  function press() {
    const now = performance.now()
    const { count, last } = presses.current
    const next = now - last < patienceMs ? count + 1 : 1
    presses.current = { count: next % 3, last: now }
    if (next === 3) setPlaying(true)
  }
  function close() {
    setPlaying(false)
    requestAnimationFrame(() => hero.current?.focus())
  }
  return (
    <>
      <button
        ref={hero}
        type="button"
        className={styles.hero}
        // Its body stands on the text edge, not its canvas, in which it needs room to move.
        style={restOnly ? undefined : { marginInlineStart: -0.116 * size }}
        aria-label={translate('vuzez.play.interact', { name })}
        onClick={press}
        data-vuzez-hero=""
      >
        <DotPet
          size={size}
          color={color}
          restOnly={restOnly}
          morph={!restOnly}
          interactive={!restOnly}
          onPet={() => playCue('pet')}
          decorative
        />
      </button>
      {isPlaying && <CompanionGame name={name} color={color ?? ownColor} onClose={close} />}
    </>
  )
}
