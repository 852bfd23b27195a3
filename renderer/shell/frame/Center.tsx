/** The middle column: the conversation, and over it whatever else is open. */
import { memo, type ReactNode, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import {
  ConversationSlot,
  CustomizeSlot,
  FullViewSlot,
  PlacesSlot,
  RoutinesSlot,
  VuzezSheetSlot,
} from '#renderer/shell/slots.ts'
import { useCenterCovered } from '#renderer/shell/stores/center.ts'
import { useCustomizeOverlay } from '#renderer/shell/stores/customize.ts'
import { usePlaceOverlay } from '#renderer/shell/stores/place.ts'
import { useRoutinesOverlay } from '#renderer/shell/stores/routines.ts'
import { useVuzezView } from '#renderer/shell/stores/vuzezView.ts'
import styles from './frame.module.css'
import { Region } from './Region.tsx'
import { WithSought } from './WithSought.tsx'

/** Another number when somebody signs out, or another person in. Signing in for the first time changes nothing. */
export function useAccountKey(): number {
  // Each caller counts from 0 by itself, so a number means something only beside earlier ones from
  // the same call. As a React key, a changed number discards the old person's subtree with its
  // state.
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const [known, setKnown] = useState({ person, key: 0 })
  if (known.person === person) return known.key
  // The step is counted on leaving, not on arriving. From nobody at key 0: A signs in, still 0; A
  // signs out, 1; B signs in, still 1. A switch straight from A to B adds one as well.
  const next = { person, key: known.key + (known.person === null ? 0 : 1) }
  // Set while drawing, so React draws again before the children see the old key. The comparison
  // above then matches, which ends the repetition.
  setKnown(next)
  return next.key
}

export const Center = memo(function Center(): ReactNode {
  // A covered conversation turns inert but stays mounted, so its state outlives whatever lies over
  // it. The overlays below are drawn only while this is true.
  const covered = useCenterCovered()
  // `sheet` makes only the customize layer inert, while `full` does so to the whole overlay layer
  // and is drawn outside it.
  const { full, sheet } = useVuzezView()
  const showsCustomize = useCustomizeOverlay(({ open }) => open)
  const showsRoutines = useRoutinesOverlay(({ open }) => open)
  const showsPlace = usePlaceOverlay(({ place }) => place !== null)
  return (
    <div className={styles.center}>
      <div className={styles.layer} data-covered={covered ? '' : undefined} inert={covered}>
        <Region name="conversation" key={useAccountKey()}>
          <WithSought>
            <ConversationSlot />
          </WithSought>
        </Region>
      </div>
      {covered && (
        <div className={styles.layer} data-covered={full ? '' : undefined} inert={full}>
          {showsCustomize && (
            <div className={styles.layer} data-covered={sheet ? '' : undefined} inert={sheet !== null}>
              <Region name="customize" claim="center">
                <CustomizeSlot />
              </Region>
            </div>
          )}
          {showsRoutines && (
            <Region name="routines" claim="center">
              <RoutinesSlot />
            </Region>
          )}
          {showsPlace && (
            <Region name="places" claim="center">
              <PlacesSlot />
            </Region>
          )}
          {sheet !== null && (
            <Region name="vuzez-sheet" claim="center">
              <VuzezSheetSlot />
            </Region>
          )}
        </div>
      )}
      {full && (
        <Region name="vuzez-full" fallback={null}>
          <FullViewSlot />
        </Region>
      )}
    </div>
  )
})
