/*
 * Draws the open place inside the common frame, and beside it the dialog that creates a project.
 * Which place is open and whether something is being created come from the overlay store, the page
 * itself from the table of places. The account decides which of the two dialogs appears, and
 * closing either one resets the creating flag in the store.
 */
import type { ReactNode } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { setPlaceCreating, usePlaceOverlay } from '#renderer/shell/stores/place.ts'
import { PlaceFrame } from './PlaceFrame.tsx'
import { places } from './places.ts'

const CreateProjectDialog = lazyPart(
  async () => (await import('#renderer/places/projects/CreateProjectDialog.tsx')).CreateProjectDialog,
)

const CreateAccountProjectDialog = lazyPart(
  async () => (await import('#renderer/places/projects/CreateAccountProjectDialog.tsx')).CreateAccountProjectDialog,
)

/** The place that is open, in the middle of the window. */
export function PlaceRouter(): ReactNode {
  const place = usePlaceOverlay(({ place }) => place)
  const isCreating = usePlaceOverlay(({ creating }) => creating)
  /** Nothing of one person is shown to another. */
  const person = useHost(({ state }) => state.account.person?.id ?? 'local')
  // Null unless the host has the platform, the person is signed in and their id is known. With an
  // owner the project is created in the account, without one in a folder, if the host has folders.
  const owner = useHost(
    ({ state: { account } }) => (HOST_CAN.platform && account.signedIn && account.person?.id) || null,
  )
  // A kind that isn't in the table draws nothing, not even the dialogs.
  const Page = place && places[place.kind]
  if (!Page) return null
  return (
    <>
      <PlaceFrame key={place.kind} place={place}>
        <Page key={person} />
      </PlaceFrame>
      {isCreating && owner !== null && (
        <CreateAccountProjectDialog key={owner} person={owner} onClose={() => setPlaceCreating(false)} />
      )}
      {isCreating && owner === null && HOST_CAN.folders && (
        <CreateProjectDialog onClose={() => setPlaceCreating(false)} />
      )}
    </>
  )
}
