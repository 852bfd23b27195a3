/*
 * Shows where the second key can lead while a chord waits, and lets the same targets be clicked.
 * The waiting lives in the chord's `pending` store, so keys, timer and buttons act on one state.
 * Pointer and focus inside the hint hold the chord, which stops its timer until both are gone.
 */
import { useStore } from 'zustand'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import type { CommandContext } from '#renderer/shell/actions/types.ts'
import styles from './ChordHint.module.css'
import { type GoChord, goToTargets } from './goTo.ts'

interface Props {
  chord: GoChord
  context: CommandContext
}

/** After a G: where the next key can lead. */
export function ChordHint({ chord, context }: Props) {
  const isPending = useStore(chord.pending)
  // A live region speaks only of what changes in it, so it is there beforehand.
  return (
    <div aria-live="polite" className={styles.region}>
      {isPending && <Targets chord={chord} context={context} />}
    </div>
  )
}

/**
 * Focus that moves from one button to the next stays inside, so the hold remains; when it goes
 * elsewhere or nowhere, `contains` answers false and the timer starts afresh.
 */
function Targets({ chord, context }: Props) {
  return (
    <div
      role="status"
      data-chord-hud="g"
      className={joinClasses(classes.overlay, styles.hint)}
      onPointerEnter={() => chord.hold('hover', true)}
      onPointerLeave={() => chord.hold('hover', false)}
      onFocus={() => chord.hold('focus', true)}
      onBlur={({ currentTarget, relatedTarget }) => chord.hold('focus', currentTarget.contains(relatedTarget))}
    >
      <span className={styles.leader}>
        <kbd>G</kbd> {translate('palette.go_to')}
      </span>
      {goToTargets().map(({ key, label, run }) => (
        <button
          key={key}
          type="button"
          data-chord-item={key}
          className={styles.target}
          onClick={() => {
            // Ending first takes the hint away and clears the timer before the target opens
            // anything.
            chord.end()
            run(context)
          }}
        >
          <kbd>{key}</kbd> {translate(label, { name: context.app.vuzez.name })}
        </button>
      ))}
    </div>
  )
}
