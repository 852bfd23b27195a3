/*
 * Shows either the mission form or what the caller draws in its place, which is given a button to
 * begin a mission. The form needs two things: capabilities that allow creation, and a draft marked
 * as open. Because that mark lies in the draft and not here, a form left open returns once the
 * capabilities are known again; until then the caller gets null for the button. Opening fills an
 * empty draft with first members, while closing lowers flags and leaves the text.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { type FleetCapabilities, readFleetCapabilities } from '#renderer/foundation/fleet/capabilities.ts'
import { readPref } from '#renderer/foundation/kept/prefs.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PlusIcon } from '#renderer/kit/icons/icons.ts'
import { focusedElement, hasLayoutBox } from '#renderer/shell/stores/elements.ts'
import { useMissionDraft } from './draft.ts'
import { MissionForm, type MissionFormProps } from './MissionForm.tsx'
import { firstMembers, teamKey } from './team.ts'

interface MissionFormGateProps extends Pick<MissionFormProps, 'leaders' | 'onRefresh' | 'onPinMismatch'> {
  /** To which conversation a mission will belong that is begun here. */
  coordinatorThreadId: string | null
  onCreated: MissionFormProps['onCreated']
  /** What is there while the form isn't. `begin` opens it, where missions can be made. */
  children(begin: ReactNode): ReactNode
}

/** Null until it is known, and where none can be made. */
function useCapabilities(): FleetCapabilities | null {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const [can, setCan] = useState<FleetCapabilities | null>(null)
  useEffect(() => {
    // Leaves the last answer standing, so an engine that is briefly not ready doesn't take an open
    // form away.
    if (!isReady || folder === null) return
    let isOver = false
    void readFleetCapabilities(api, folder).then((told) => {
      // An answer for a former folder or api is dropped, as it could otherwise arrive late and
      // replace the newer one.
      if (!isOver) setCan(told?.create ? told : null)
    })
    return () => {
      isOver = true
    }
  }, [api, folder, isReady])
  return can
}

/** The form takes the place of the board. What is written in it stays, whatever closes it. */
export function MissionFormGate({ coordinatorThreadId, children, ...form }: MissionFormGateProps): ReactNode {
  const folder = useHost(({ state }) => state.workspace)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const can = useCapabilities()
  const { store, draft } = useMissionDraft()
  // True only after a click on the button here. A form that is open because the draft says so
  // doesn't take the focus.
  const [isFresh, setFresh] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  const isOpen = can !== null && draft.isOpen
  useEffect(() => {
    if (!isOpen) return
    // Runs when the form goes. The button is drawn only after that, hence the wait for a frame,
    // and it gets the focus only if no element with a layout box holds it already.
    return () => {
      requestAnimationFrame(() => hasLayoutBox(focusedElement()) || button.current?.focus({ preventScroll: true }))
    }
  }, [isOpen])
  // Stands below all the hooks, since React needs the same ones at each render.
  if (!can || folder === null) return children(null)

  function open() {
    // Asks the store for its present members: a team already in the draft is kept, and the stored
    // one is used only for an empty list.
    const { members } = store.getState()
    store.setState({
      ...{ isOpen: true, coordinator: coordinatorThreadId },
      members: members.length ? members : firstMembers(readPref(teamKey(folder!, person))),
    })
    setFresh(true)
  }
  function close() {
    // Closing also lowers the doubt about an unconfirmed mission, so the form can be submitted
    // when it is opened again.
    store.setState({ isOpen: false, isUnsure: false })
    setFresh(false)
  }
  if (draft.isOpen) {
    return <MissionForm {...form} {...{ store, draft, can, isFresh }} workspace={folder} onClose={close} />
  }
  return children(
    <Button ref={button} variant="ghost" icon={<PlusIcon size={16} />} data-fleet-new-mission="" onClick={open}>
      {translate('fleet.mission.new')}
    </Button>,
  )
}
