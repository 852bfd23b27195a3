/** What pages may offer: that depends on what they run under, and on which half of the interface the person wants. */
import { useSyncExternalStore } from 'react'
import type { Off } from '#core/signal.ts'
import { followPref, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import type { CustomizePage } from '#renderer/foundation/routes/routes.ts'
import { hasCustomizePage, hasPane, hasPlace } from '#renderer/foundation/slots.ts'

// What the host can ------------------------------------------------------------------------------------------------------

/** The desktop application, a server on the web, or an Engine that serves the pages itself. */
export type HostType = 'desktop' | 'web' | 'engine'

/**
 * One row for each ability, one column for each host. `satisfies` demands an answer for all three
 * hosts, yet keeps the row names exact, so `HostFlag` grows with the table.
 */
const can = {
  thisComputer: { desktop: true, web: false, engine: true },
  desktop: { desktop: true, web: false, engine: false },
  platform: { desktop: true, web: true, engine: false },
  folders: { desktop: true, web: false, engine: false },
  files: { desktop: true, web: true, engine: true },
  terminal: { desktop: true, web: false, engine: false },
  browser: { desktop: true, web: false, engine: false },
  updates: { desktop: true, web: false, engine: false },
} as const satisfies Record<string, Record<HostType, boolean>>

export type HostFlag = keyof typeof can

/**
 * `always` says outright that an entry needs nothing; leaving the entry out has the same effect in
 * the checks below.
 */
type Needs = Readonly<Record<string, HostFlag | 'always'>>

/** What each needs; what isn't named needs nothing either. */
const needs = {
  panes: { terminal: 'terminal', browser: 'browser', files: 'files' },
  actions: {
    'app.open_folder': 'folders',
    'workspace.new': 'folders',
    'workspace.open_existing': 'folders',
    'work.terminal': 'terminal',
    'work.files': 'files',
    'work.browser': 'browser',
    'app.update': 'updates',
    'app.new_window': 'desktop',
    'app.connect': 'desktop',
    'app.account': 'platform',
    'app.sign_out': 'platform',
    'environments.open': 'platform',
    'environments.guided_setup': 'platform',
    'environments.test_setup': 'platform',
    'environments.place': 'platform',
    'organization.open': 'platform',
    'organization.members': 'platform',
    'organization.policies': 'platform',
    'organization.audit': 'platform',
    'message.rewind': 'thisComputer',
    'app.add_model': 'thisComputer',
    'customize.plugins': 'thisComputer',
    'customize.browse_plugins': 'thisComputer',
    'customize.import_setups': 'thisComputer',
    'customize.profiles': 'thisComputer',
    'customize.hooks': 'thisComputer',
    'customize.skills': 'thisComputer',
    'work.open': 'thisComputer',
    'pulls.open': 'thisComputer',
    'work.tasks': 'thisComputer',
    'work.agents': 'thisComputer',
    'work.background': 'thisComputer',
    'work.context': 'thisComputer',
    'work.cost': 'thisComputer',
    'conversation.read': 'thisComputer',
    'conversation.rename': 'always',
    'conversation.archive': 'always',
    'conversation.delete': 'always',
  },
  places: { work: 'thisComputer', pulls: 'thisComputer', environments: 'platform', project: 'platform' },
  customize: { models: 'thisComputer', profiles: 'thisComputer', skills: 'thisComputer', hooks: 'thisComputer' },
  command: { models: 'thisComputer', agents: 'thisComputer', plugins: 'thisComputer', environments: 'platform' },
  settings: {
    this_computer: 'thisComputer',
    archive_idle: 'thisComputer',
    agents: 'thisComputer',
    vuzez_on_screen: 'desktop',
    keep_awake: 'desktop',
    keep_awake_battery: 'desktop',
    chrome_target: 'desktop',
    branch_prefix: 'folders',
    config_files: 'folders',
    updates: 'updates',
    update_channel: 'updates',
    cloud_environments: 'platform',
    sign_in: 'platform',
    cloud_limit: 'platform',
    data_privacy: 'platform',
  },
} satisfies Record<string, Needs>

type Table = keyof typeof needs

export type HostCapabilities = { can: Record<HostFlag, boolean> } & Record<Table, Record<string, boolean>>

/**
 * The type and the function share this name; callers get no say in `without`, which only
 * `withoutPlatform` uses.
 */
export const HostCapabilities = (kind?: string): HostCapabilities => capabilitiesOf(kind)

/** `without`: what this one lacks all the same. */
function capabilitiesOf(kind?: string, without: readonly HostFlag[] = []): HostCapabilities {
  // Any other kind, also none at all, counts as the desktop.
  const host: HostType = kind === 'web' || kind === 'engine' ? kind : 'desktop'
  // `without` can only take abilities away, never grant one that the host lacks.
  const flags = Object.fromEntries(
    Object.entries(can).map(([flag, by]) => [flag, by[host] && !without.includes(flag as HostFlag)]),
  ) as Record<HostFlag, boolean>
  // Answers each named id through its flag: on `web`, `work.terminal` becomes false because
  // `terminal` is false there, while `conversation.rename` is true everywhere. Ids that the table
  // doesn't name don't appear in the result, and the checks below take that as allowed.
  const allowed = (table: Needs) =>
    Object.fromEntries(Object.entries(table).map(([id, flag]) => [id, flag === 'always' || flags[flag]]))
  return {
    can: flags,
    panes: allowed(needs.panes),
    actions: allowed(needs.actions),
    places: allowed(needs.places),
    customize: allowed(needs.customize),
    command: allowed(needs.command),
    settings: allowed(needs.settings),
  }
}

/**
 * The one set of answers for this page, made for the desktop. The checks below keep references to
 * its inner tables, so these may be changed but not replaced.
 */
const here = HostCapabilities()

/** The host has no platform: nothing of it shows, and nobody is asked. To be called before anything is drawn. */
export function withoutPlatform(): void {
  // Must start from the same kind as `here`, or more than the platform would change.
  const less = capabilitiesOf(undefined, ['platform'])
  // Writes into the tables that exist already. `HOST_CAN`, `isPlaceAllowed` and
  // `isActionAvailable` took hold of them when the module loaded; a new table put in `here` would
  // never reach them. Nothing tells React of the change, so what is already drawn stays as it was.
  for (const name of Object.keys(less) as (keyof HostCapabilities)[]) Object.assign(here[name], less[name])
}

/**
 * The same object as `here.can`, so it shows what `withoutPlatform` takes away.
 */
export const HOST_CAN = here.can
/**
 * Read once, at loading. `withoutPlatform` leaves the `desktop` flag alone, so the two can't drift
 * apart.
 */
export const HOST_KIND: 'desktop' | 'web' = HOST_CAN.desktop ? 'desktop' : 'web'

// What the person wants to see -------------------------------------------------------------------------------------------

/** With everything about code, or without. */
export type InterfaceLayout = 'engineering' | 'knowledge'

/**
 * What the `knowledge` layout hides. Every feature named in the tables below must be one of these,
 * which `Features` enforces.
 */
export const ENGINEERING_FEATURES = ['review', 'terminal', 'files', 'editor', 'git', 'branch', 'pulls'] as const

type Features = Readonly<Record<string, (typeof ENGINEERING_FEATURES)[number]>>

const paneFeatures: Features = { review: 'review', terminal: 'terminal', files: 'files' }
/**
 * Comes on top of what the host must be able to do: `workspace.new` needs `folders` there and
 * `branch` here, and either can rule it out. `app.review` is named only here, so only the layout
 * decides.
 */
const actionFeatures: Features = {
  'pulls.open': 'pulls',
  'work.terminal': 'terminal',
  'work.files': 'files',
  'app.review': 'review',
  'files.search_text': 'files',
  'workspace.new': 'branch',
  'workspace.open_in': 'files',
}
const settingFeatures: Features = { branch_prefix: 'branch' }
const placeFeatures: Features = { pulls: 'pulls' }

/**
 * Nothing stored, or a value that isn't known, reads as `engineering`.
 */
export const readInterfaceLayout = (): InterfaceLayout =>
  readPref('interface-layout') === 'knowledge' ? 'knowledge' : 'engineering'

/**
 * The default is stored as no value at all, which `readInterfaceLayout` reads as `engineering`.
 */
export const setInterfaceLayout = (layout: InterfaceLayout): void =>
  writePref('interface-layout', layout === 'knowledge' ? layout : null)

const followLayout = (heard: () => void): Off => followPref('interface-layout', heard)

export const useInterfaceLayout = (): InterfaceLayout => useSyncExternalStore(followLayout, readInterfaceLayout)

/**
 * The default is read anew at each call, also when a caller hands on `undefined`. A feature
 * outside the list, such as the empty text, is allowed in both layouts.
 */
export const layoutAllows = (feature: string, layout = readInterfaceLayout()): boolean =>
  layout !== 'knowledge' || !(ENGINEERING_FEATURES as readonly string[]).includes(feature)

/**
 * Passes on the layout from the hook, so the component is drawn again when the choice changes.
 */
export const useLayoutAllows = (feature: string): boolean => layoutAllows(feature, useInterfaceLayout())

/**
 * Looks only at the table's own keys; otherwise an id like `constructor` would find something
 * inherited from `Object.prototype`.
 */
const own = <Value>(table: Readonly<Record<string, Value>>, id: string) =>
  Object.hasOwn(table, id) ? table[id] : undefined

/**
 * Both the host and the layout must agree. For `work.terminal` on the desktop the host says true,
 * but under `knowledge` its feature `terminal` is hidden, so the answer is false. An id that
 * neither table names is available.
 */
const isAvailable = (allowed: Record<string, boolean>, features: Features) => (id: string, layout?: InterfaceLayout) =>
  (own(allowed, id) ?? true) && layoutAllows(own(features, id) ?? '', layout)

/**
 * Bound to the table itself and not to a copy, so later changes in `here` count.
 */
const isPaneAllowed = isAvailable(here.panes, paneFeatures)

/** Also of a detail of the overview. */
export const isPaneAvailable = (pane: string, layout?: InterfaceLayout): boolean =>
  hasPane(pane) && isPaneAllowed(pane, layout)

const isPlaceAllowed = isAvailable(here.places, placeFeatures)

export const isPlaceAvailable = (place: string, layout?: InterfaceLayout): boolean =>
  hasPlace(place) && isPlaceAllowed(place, layout)

/**
 * The layout has no say here, only whether the page exists and what the host can do.
 */
export const isCustomizePageAvailable = (page: CustomizePage): boolean =>
  hasCustomizePage(page) && (own(here.customize, page) ?? true)

/**
 * Unlike panes and places, this doesn't ask whether anything has been registered under the id: an
 * unknown action counts as available.
 */
export const isActionAvailable = isAvailable(here.actions, actionFeatures)
export const isSettingAvailable = isAvailable(here.settings, settingFeatures)
/**
 * Depends on the host alone; a section that isn't named is available.
 */
export const isCommandSectionAvailable = (section: string): boolean => own(here.command, section) ?? true
