/*
 * Shows the game in a dialog and drives it: while it runs, each animation frame passes the elapsed
 * seconds to `stepCompanionGame`, and a press or key turns into a stroke or a new game. The state
 * of play is one immutable object that the pure functions of game.ts replace. Whether it has
 * started or is paused is kept here beside it, and the loop runs only when it has started, isn't
 * paused and isn't over. Positions are in units of FIELD and become percentages for the swimmer,
 * so it keeps its place over the scaled drawing at any size.
 */
import { type KeyboardEvent, type PointerEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { useVuzezStillOrReducedMotion } from '#renderer/foundation/page/look/useVuzezStill.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { DotPet } from '#renderer/vuzez/creature/DotPet.tsx'
import { FIELD, GATE, newCompanionGame, stepCompanionGame, swimCompanionGame } from './game.ts'
import styles from './play.module.css'

interface CompanionGameProps {
  name: string
  color: string
  onClose(): void
}

export function CompanionGame({ name, color, onClose }: CompanionGameProps): ReactNode {
  useLocale()
  const [game, setGame] = useState(newCompanionGame)
  // Stays true after a game is lost; `over` in the game tells that a new one may begin.
  const [isStarted, setStarted] = useState(false)
  const [isPaused, setPaused] = useState(false)
  // Only takes away the tilt of the swimmer; the game itself still moves.
  const isStill = useVuzezStillOrReducedMotion()
  const field = useRef<HTMLDivElement>(null)
  const [rules, status] = [useId(), useId()]
  const { x, y, velocity, score, over, gates } = game
  const isRunning = isStarted && !isPaused && !over

  useEffect(() => {
    if (!isRunning) return
    // Taken anew whenever the loop starts, so the time of a pause isn't played. The first frame's
    // time may lie slightly before it; `stepCompanionGame` takes a negative span as 0.
    let last = performance.now()
    let frame = requestAnimationFrame(function draw(now) {
      const seconds = (now - last) / 1000
      last = now
      // Works from the latest state, not the one this effect closed over, so strokes between
      // frames aren't lost and the loop needn't restart with each step.
      setGame((game) => stepCompanionGame(game, seconds))
      // Kept up to date so that the cleanup cancels the frame now pending, not the first one.
      frame = requestAnimationFrame(draw)
    })
    return () => cancelAnimationFrame(frame)
  }, [isRunning])

  useEffect(() => {
    // The page has to be both visible and focused to go on, and then it does so by itself. A blur
    // pauses without asking.
    const look = () => setPaused(document.hidden || !document.hasFocus())
    const offs = [
      listen(window, 'blur', () => setPaused(true)),
      listen(window, 'focus', look),
      listen(document, 'visibilitychange', look),
    ]
    return () => {
      for (const off of offs) off()
    }
  }, [])

  function begin() {
    setGame(newCompanionGame())
    setStarted(true)
    // A blur before the start also sets the pause, which would keep a new game from running.
    setPaused(false)
    // The button that was pressed disappears once the game runs, so the keys have to go to the
    // field.
    field.current?.focus()
  }
  // A stroke while running, nothing while paused, and a new game before the start or after the
  // end.
  const act = () => (isStarted && !over ? isPaused || setGame(swimCompanionGame) : begin())
  function hearPointer(event: PointerEvent) {
    if (event.button !== 0) return
    event.preventDefault()
    field.current?.focus()
    act()
  }
  function hearKey(event: KeyboardEvent) {
    if (event.key !== ' ' && event.key !== 'ArrowUp') return
    // Comes before the check for repeats, as a held key would otherwise scroll. Holding it gives
    // one stroke only.
    event.preventDefault()
    if (!event.repeat) act()
  }

  // Degrees, nose down when sinking. A stroke's -220 gives -12.2, held at -12; a fall at 270 gives
  // 15, and from 324 on it stays at 18.
  const turn = isStill ? 0 : Math.min(18, Math.max(-12, velocity / 18))
  // The end outranks a pause, and a pause before the start isn't told: the score of 0 is shown
  // then.
  const told = over
    ? translate('vuzez.play.over', { score })
    : translate(isStarted && isPaused ? 'vuzez.play.pause' : 'vuzez.play.score', { score })
  return (
    <ModalDialog
      open
      wide
      onOpenChange={(open) => open || onClose()}
      initialFocus={field}
      title={translate('vuzez.play.title')}
      closeLabel={translate('action.close')}
      actions={
        <>
          <p id={status} role="status" className={styles.status}>
            {told}
          </p>
          {(!isStarted || over) && (
            <Button variant="primary" onClick={begin}>
              {translate(over ? 'vuzez.play.retry' : 'vuzez.play.start')}
            </Button>
          )}
        </>
      }
    >
      <p id={rules} className={styles.rules}>
        {translate('vuzez.play.controls')}
      </p>
      <div
        ref={field}
        role="application"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a game takes keys
        tabIndex={0}
        className={styles.sea}
        aria-label={translate('vuzez.play.interact', { name })}
        aria-describedby={`${rules} ${status}`}
        data-vuzez-game=""
        data-state={over ? 'over' : isStarted ? (isPaused ? 'paused' : 'running') : 'ready'}
        onPointerDown={hearPointer}
        onKeyDown={hearKey}
      >
        <svg aria-hidden viewBox={`0 0 ${FIELD.width} ${FIELD.height}`}>
          {gates.map((gate) => (
            <g key={gate.center}>
              <rect x={gate.x} y={0} width={GATE.width} height={gate.center - GATE.gap} rx={10} />
              <rect
                x={gate.x}
                y={gate.center + GATE.gap}
                width={GATE.width}
                height={FIELD.height - gate.center - GATE.gap}
                rx={10}
              />
            </g>
          ))}
        </svg>
        <span
          style={{
            left: `${(100 * x) / FIELD.width}%`,
            top: `${(100 * y) / FIELD.height}%`,
            rotate: `${turn}deg`,
          }}
        >
          <DotPet size={68} color={color} restOnly decorative />
        </span>
      </div>
    </ModalDialog>
  )
}
