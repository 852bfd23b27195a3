/** What the home page has to say first, and where its draft belongs. It follows from the window and is never stored. */
import type { HostState } from '#core/records/hostState.ts'
import { externalAgentsEnabled, meetsAgentsVersion } from '#renderer/foundation/engine/externalAgents.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { chosenFolder } from '#renderer/foundation/state/list/folders.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ConnectHost } from '#renderer/shell/slots.ts'
import type { HomeProject, StartPlace } from './slots.ts'

export type HomePageState = 'no_folder' | 'loading' | 'blocked' | 'trust' | 'no_model' | 'ready'

export interface HomeFacts extends Pick<AppState, 'config' | 'workspace' | 'trustSkipped'> {
  host: HostState
  start: StartPlace
  /** A model or an agent was chosen for the next conversation, whatever the Engine is set to. */
  hasChoice: boolean
  /** Loading has taken too long. */
  isLate: boolean
}

/** What tells where a draft belongs. */
export type DraftFacts = Pick<HomeFacts, 'host' | 'start' | 'workspace'>

const isCloudPlace = ({ place }: StartPlace) => place?.startsWith('cloud:') === true

/** The place that was chosen is an environment that is no longer there. */
export const isPlaceGone = (start: StartPlace): boolean => isCloudPlace(start) && !start.environment

export function homePageState(facts: HomeFacts): HomePageState {
  const { host, start, config, workspace } = facts
  if (isPlaceGone(start)) return 'no_folder'
  if (start.environment) return 'ready'
  if (host.workspace === null) return 'no_folder'
  if (host.engine.state === 'unavailable' || workspace?.missing) return 'blocked'
  if (!config || !workspace) return facts.isLate ? 'blocked' : 'loading'
  if (workspace.trusted === false && !facts.trustSkipped && !host.homeFolder) return 'trust'
  return config.model || facts.hasChoice ? 'ready' : 'no_model'
}

export const isFolderToBlame = ({ host, workspace }: Pick<HomeFacts, 'host' | 'workspace'>): boolean =>
  host.engine.folder === true || workspace?.missing === true

/** Agents of other makers can be connected in place of a model, where there are any. */
export const offersAgents = ({ engine }: HostState): boolean =>
  isFilled(ConnectHost) && HOST_CAN.thisComputer && meetsAgentsVersion(engine.version) && externalAgentsEnabled()

export function homeHeading(state: HomePageState, facts: HomeFacts): string {
  if (state === 'no_model') return translate('empty.no_model')
  if (state === 'trust') return translate('trust.heading')
  if (state === 'blocked') {
    if (isFolderToBlame(facts)) return translate('empty.folder_unreadable')
    // An Engine that runs and only didn't answer isn't down.
    return translate(facts.host.engine.state === 'ready' ? 'actions.not_done' : 'empty.engine_down')
  }
  if (state === 'no_folder' && (!HOST_CAN.folders || isPlaceGone(facts.start))) return translate('web.choose_computer')
  const name = firstName(facts.host.account)
  return name ? translate('empty.welcome_named', { name }) : translate('empty.welcome')
}

/** Why nothing can be sent in that state; null where there is nothing to say beyond that it didn't work. */
export function homeObjection(state: HomePageState, facts: HomeFacts): string | null {
  if (state === 'ready' || state === 'loading') return null
  return homeHeading(state, facts)
}

/** The person is known a moment before the sign-in is confirmed: the greeting doesn't wait, so that it doesn't change. */
function firstName({ person, expired }: HostState['account']): string | null {
  if (!person || expired || person.name.includes('@')) return null
  return person.name.trim().split(/\s+/)[0] || null
}

export function homeDraftKey(host: HostState, start: StartPlace, project?: HomeProject): string {
  const place = isCloudPlace(start)
    ? `environment:${start.environment?.id ?? start.place?.slice('cloud:'.length)}`
    : `folder:${chosenFolder(host) ?? ''}`
  return project ? `new:project:${project.id}:${place}` : `new:${place}`
}

/** Nobody has chosen yet where what is written now shall run, or it can't run there. */
export const isUnplaced = (facts: DraftFacts, project?: HomeProject): boolean =>
  !facts.start.environment &&
  !isPlaceGone(facts.start) &&
  (project !== undefined || chosenFolder(facts.host) === null || isFolderToBlame(facts))
