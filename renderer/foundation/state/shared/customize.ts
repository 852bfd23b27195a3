/**
 * What other parts of the interface ask of the pages that set up connectors, skills and plugins. An intent is meant once:
 * the page that acts on it clears it.
 */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { type Clock, systemClock } from '#core/clock.ts'
import { openCustomize } from '#renderer/foundation/slots.ts'

// Connectors -------------------------------------------------------------------------------------------------------------

interface ConnectorRequests {
  focus: string | null
  intent: string | null
  /** Setups of other programs are to be taken over. */
  importSetups: boolean
  /** An agent asks for this connector. */
  ask: string | null
}

const connectors = createStore<ConnectorRequests>(() => ({ focus: null, intent: null, importSetups: false, ask: null }))

export const focusConnector = (focus: string | null, intent: string | null = null): void =>
  connectors.setState({ focus, intent })
export const clearConnectorIntent = (): void => connectors.setState({ intent: null })
export const useConnectorFocus = (): Pick<ConnectorRequests, 'focus' | 'intent'> => ({
  focus: useStore(connectors, ({ focus }) => focus),
  intent: useStore(connectors, ({ intent }) => intent),
})

export const requestSetupsImport = (): void => connectors.setState({ importSetups: true })
export function takeSetupsImportRequest(): boolean {
  const { importSetups } = connectors.getState()
  connectors.setState({ importSetups: false })
  return importSetups
}
export const useSetupsImportRequest = (): boolean => useStore(connectors, ({ importSetups }) => importSetups)

/** So long an agent waits. Later the person would connect it for nobody. */
const askPatienceMs = 300_000
let forgetLater = () => {}

export function askConnect(connector: string, clock: Clock = systemClock): void {
  forgetLater()
  forgetLater = clock.after(askPatienceMs, () => void takeAskConnect())
  connectors.setState({ ask: connector })
  openCustomize('connectors')
}
export function takeAskConnect(): string | null {
  const { ask } = connectors.getState()
  connectors.setState({ ask: null })
  return ask
}
export const useAskConnect = (): string | null => useStore(connectors, ({ ask }) => ask)

// Skills and plugins -----------------------------------------------------------------------------------------------------

export const isPluginItem = ({ kind }: { kind: string }): boolean => kind === 'plugin'
export const isConnectorItem = ({ kind }: { kind: string }): boolean => kind === 'connector'
export const isSkillItem = ({ kind }: { kind: string }): boolean => kind === 'skill'

interface Selection {
  selected: string | null
  intent: string | null
}

const skills = createStore<Selection>(() => ({ selected: null, intent: null }))

export const selectSkill = (selected: string | null, intent: string | null = null): void =>
  skills.setState({ selected, intent })
export const clearSkillIntent = (): void => skills.setState({ intent: null })
export const useSkillSelection = (): Selection => useStore(skills)

interface PluginSelection extends Selection {
  /** The person looks for new ones. */
  browse: boolean
  browseQuery: string
}

const plugins = createStore<PluginSelection>(() => ({ selected: null, intent: null, browse: false, browseQuery: '' }))

export const selectPlugin = (selected: string | null, intent: string | null = null): void =>
  plugins.setState({ selected, intent, browse: false, browseQuery: '' })
export function deselectPlugin(plugin: string): void {
  if (plugins.getState().selected === plugin) plugins.setState({ selected: null, intent: null })
}
export const clearPluginIntent = (): void => plugins.setState({ intent: null })
export const browsePlugins = (browse = true, query?: string): void =>
  plugins.setState(({ selected, browseQuery }) => ({
    browse,
    selected: browse ? null : selected,
    browseQuery: query ?? (browse ? browseQuery : ''),
  }))
export const setPluginBrowseQuery = (browseQuery: string): void => plugins.setState({ browseQuery })
export const usePluginSelection = (): PluginSelection => useStore(plugins)

// Who works --------------------------------------------------------------------------------------------------------------

/** The page about helpers with a name of their own, and the one about ways of working. */
export const profilesTitleKey = (view: string) => (view === 'ossels' ? 'customize.ossels' : 'customize.profiles')
export const profilesSubtitleKey = (view: string) => `${profilesTitleKey(view)}.subtitle` as const
