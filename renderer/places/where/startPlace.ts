/** Where the next conversation begins: as the person has chosen, or as it is usual. */
import { useMemo } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { HomeProject, StartPlace } from '#renderer/composer/home/slots.ts'
import type { CloudEnvironment } from '#renderer/foundation/cloud/environmentRecords.ts'
import {
  getPlacesSnapshot,
  type PlacesSnapshot,
  useCloudLaunchClosed,
  usePlaces,
} from '#renderer/foundation/cloud/stores.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** The person's own choice; null without one. */
interface NewSessionPlace {
  /** "this-mac", or "cloud:" and the id of an environment. */
  place: string | null
  /**
   * Null when nobody has typed one, "" when the field was cleared.
   */
  branch: string | null
  /** Who has chosen. It says nothing about where others work. */
  person: string | null
}

/**
 * One shared object, so that a choice ignored for another person doesn't make useStartPlace
 * compute anew each time.
 */
const unchosen: NewSessionPlace = { place: null, branch: null, person: null }

export const NewSessionPlaceStore = createStore<NewSessionPlace>(() => unchosen)

/**
 * Replaces the whole choice and marks it with the person of the moment. Leaving the branch out
 * clears an earlier one.
 */
export const setNewSessionPlace = (place: string, branch: string | null = null): void =>
  NewSessionPlaceStore.setState({ place, branch, person: getPlacesSnapshot().person })
export const resetNewSessionPlace = (): void => NewSessionPlaceStore.setState(unchosen)

export const thisComputerName = (): string => translate(isMac ? 'environment.this_mac' : 'settings.row.this_computer')

/**
 * The prefix is also tested for with startsWith in several places, so both sides have to change
 * together.
 */
export const cloudPlace = ({ id }: Pick<CloudEnvironment, 'id'>): string => `cloud:${id}`
/**
 * Without a repository the right side is undefined, which equals no name, so nothing holds it.
 */
const holds = ({ repositories }: CloudEnvironment, repo: string | null | undefined) =>
  repositories.some((one) => one.repo.toLowerCase() === repo?.toLowerCase())

/** Those in which something can begin. */
export const offeredIn = ({ cloud }: Pick<PlacesSnapshot, 'cloud'>, isClosed: boolean | null) =>
  isClosed === true ? [] : (cloud?.filter(({ lifecycle }) => !lifecycle?.deletionPending) ?? [])

/**
 * The project's repository comes first, then the account's default, then the first on offer. With
 * boat and pier offered and pier as the default, a project on boat's repository gets boat and
 * other projects get pier. Null when nothing is offered.
 */
export const defaultCloudEnvironment = (
  offered: readonly CloudEnvironment[],
  defaultId: string | null,
  project?: HomeProject,
): CloudEnvironment | null =>
  offered.find((one) => holds(one, project?.defaultRepo)) ??
  offered.find(({ id }) => id === defaultId) ??
  offered[0] ??
  null

export interface Places extends Pick<PlacesSnapshot, 'cloud' | 'defaultId' | 'canCreate'> {
  isSignedIn: boolean
  isClosed: boolean | null
}

/**
 * Works from its arguments and the host's abilities alone, so it can be called outside a
 * component. The place and the environment may disagree on purpose: a chosen place that isn't
 * offered is kept, with a null environment, so callers can tell that the choice can't be met.
 */
export function startPlaceFor(
  places: Places,
  chosen: Pick<NewSessionPlace, 'place' | 'branch'>,
  project?: HomeProject,
): StartPlace {
  const { cloud, canCreate, isSignedIn, isClosed } = places
  const offered = offeredIn(places, isClosed)
  const isHere = HOST_CAN.thisComputer && !project
  const usualCloud = defaultCloudEnvironment(offered, places.defaultId, project)
  const usual = isHere ? 'this-mac' : usualCloud && cloudPlace(usualCloud)
  // A cloud choice counts even when it isn't offered, while "this-mac" counts just where this
  // computer is a choice. Otherwise the usual place is taken, and a stored branch is ignored with
  // it.
  const isOwn = chosen.place?.startsWith('cloud:') || (chosen.place === 'this-mac' && isHere)
  const place = isOwn ? chosen.place : usual
  const environment = offered.find((one) => cloudPlace(one) === place) ?? null
  // The project's default branch means something just where its repository is. Elsewhere the
  // branch stays null unless the person has typed one.
  const projectBranch = environment && holds(environment, project?.defaultRepo) ? project?.defaultBranch : null
  return {
    place,
    environment,
    branch: (isOwn && chosen.branch !== null ? chosen.branch.trim() : projectBranch) || null,
    places: isSignedIn && cloud !== null && (!isHere || offered.length > 0 || canCreate),
  }
}

/**
 * A choice made by somebody else is treated as none, so after a change of account the usual place
 * shows at once.
 */
export function useStartPlace(project?: HomeProject): StartPlace {
  const chosen = useStore(NewSessionPlaceStore)
  const isClosed = useCloudLaunchClosed()
  const places = usePlaces((state) => state)
  // Its facts are compared by what they are: the page is drawn anew whenever this is another object.
  return useMemo(
    () =>
      startPlaceFor(
        { ...places, isSignedIn: places.person !== null, isClosed },
        chosen.person === places.person ? chosen : unchosen,
        project,
      ),
    [places, isClosed, chosen, project],
  )
}
