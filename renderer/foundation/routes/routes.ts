/** The places of the main window, and how they are written in its address. */
import { isOrganizationPage, isSettingsPage, type SettingsPageId, settingsAlias } from './settingsPages.ts'

/**
 * The type and the check both come from this list, so a word added here parses at once.
 */
export const CONVERSATION_PANES = ['overview', 'review', 'terminal', 'browser', 'files'] as const
export type ConversationPane = (typeof CONVERSATION_PANES)[number]

export const CUSTOMIZE_PAGES = ['ossels', 'profiles', 'plugins', 'connectors', 'skills', 'hooks', 'models'] as const
export type CustomizePage = (typeof CUSTOMIZE_PAGES)[number]

export type PlaceRoute =
  | { kind: 'project'; id: string; roomThread?: string }
  | { kind: 'artifacts'; id?: string }
  | { kind: 'projects' | 'environments' | 'command' | 'pulls' | 'work' }

/**
 * The parser sets `organization` just with a page of the organization, and `project` just with the
 * page "project". A null page is the settings as such.
 */
export interface SettingsRoute {
  kind: 'settings'
  page: SettingsPageId | null
  /** What to show of the page. */
  row?: string
  organization?: string
  /** The key of the project whose settings these are. */
  project?: string
}

export type HashRoute =
  | { kind: 'home' }
  | { kind: 'conversation'; id: string; pane: ConversationPane | null }
  | { kind: 'invite'; token: string }
  | { kind: 'place'; place: PlaceRoute }
  | { kind: 'routines' }
  | { kind: 'customize'; page: CustomizePage | null }
  | SettingsRoute
  /** Leads home. */
  | { kind: 'unknown'; path: string }

/**
 * This check and those below refuse the empty text, so a missing part can be passed on as ''.
 */
const isId = (text: string) => /^[\w-]{1,128}$/.test(text)
const isToken = (text: string) => isId(text) && text.length >= 4
/**
 * Unlike ids, keys may hold dots, colons and "@", as in "git:org@host".
 */
const isKey = (text: string) => /^[\w.:@-]{1,128}$/.test(text)
const isRow = (text: string) => /^[\w.-]{1,128}$/.test(text)
const isRoomThread = (text: string) => /^pm_[0-9a-f]{32}$/.test(text)
const isArtifact = (text: string) => /^artifact_[0-9a-f]{24}$/.test(text)

/**
 * Makes a type guard from a list. The cast lets `includes` take a text that may not be one of the
 * names.
 */
const isOneOf =
  <Name extends string>(names: readonly Name[]) =>
  (text: string): text is Name =>
    (names as readonly string[]).includes(text)

export const isConversationPane = isOneOf(CONVERSATION_PANES)
const isCustomizePage = isOneOf(CUSTOMIZE_PAGES)

/** Of any text; what leads nowhere is "unknown". */
export function parseRoute(hash: string): HashRoute {
  // A second "?" belongs to the query, so its pieces are joined again below. Empty parts of the
  // path are dropped: "#//c//abc/" gives "c" and ["abc"]. The path is still escaped at this point.
  const [path = '', ...query] = hash.replace(/^#/, '').split('?')
  const [head, ...rest] = path.split('/').filter(Boolean)
  if (head === undefined) return { kind: 'home' }
  return routeOf(head, rest, new URLSearchParams(query.join('?'))) ?? { kind: 'unknown', path }
}

/** Words that stand for a place when nothing follows them. */
const plainPlaces: Readonly<Record<string, HashRoute>> = {
  artifacts: { kind: 'place', place: { kind: 'artifacts' } },
  environments: { kind: 'place', place: { kind: 'environments' } },
  command: { kind: 'place', place: { kind: 'command' } },
  board: { kind: 'place', place: { kind: 'command' } },
  pulls: { kind: 'place', place: { kind: 'pulls' } },
  'pull-requests': { kind: 'place', place: { kind: 'pulls' } },
  work: { kind: 'place', place: { kind: 'work' } },
  automations: { kind: 'routines' },
  routines: { kind: 'routines' },
}

/**
 * Null means that the words lead nowhere; parseRoute makes "unknown" of it.
 */
function routeOf(head: string, rest: readonly string[], query: URLSearchParams): HashRoute | null {
  const [first] = rest
  // Set when exactly one part follows the head, so that longer paths fail wherever it is asked
  // for.
  const only = rest.length === 1 ? first : undefined
  switch (head) {
    case 'invite':
    case 'join':
      return only && isToken(only) ? { kind: 'invite', token: only } : null
    case 'c':
      return conversation(rest)
    case 'projects':
      return project(rest, query)
    case 'p':
      // Needs an id, unlike "projects": a bare "#/p" is unknown and not the list.
      return only ? project(rest, query) : null
    case 'a':
      return only && isArtifact(only) ? { kind: 'place', place: { kind: 'artifacts', id: only } } : null
    case 'people':
      return first === undefined ? settings(['org-members'], query) : null
    case 'org':
      return only && isOrganizationPage(`org-${only}`) ? settings([`org-${only}`], query) : null
    case 'settings':
      return settings(rest, query)
    case 'customize': {
      if (first === undefined) return { kind: 'customize', page: null }
      const page = only === 'fleets' ? 'ossels' : only
      return page && isCustomizePage(page) ? { kind: 'customize', page } : null
    }
  }
  // hasOwn keeps out what objects inherit, such as "constructor". A plain word with more after it,
  // as in "work/1", is refused.
  return first === undefined && Object.hasOwn(plainPlaces, head) ? (plainPlaces[head] ?? null) : null
}

function conversation([id = '', pane, ...more]: readonly string[]): HashRoute | null {
  if (!isId(id) || more.length > 0) return null
  if (pane === undefined) return { kind: 'conversation', id, pane: null }
  return isConversationPane(pane) ? { kind: 'conversation', id, pane } : null
}

/** The project stands in the path, or in the query of the list. */
function project(rest: readonly string[], query: URLSearchParams): HashRoute | null {
  const threads = query.getAll('thread')
  // Parts of the path win; `project` in the query is then not looked at.
  const ids = rest.length > 0 ? rest : query.getAll('project')
  if (ids.length === 0 && threads.length === 0) return { kind: 'place', place: { kind: 'projects' } }
  const [id = ''] = ids
  const [roomThread] = threads
  // A thread without a project, two projects or two threads are refused; none of them is picked.
  if (ids.length !== 1 || !isId(id) || threads.length > 1) return null
  if (roomThread === undefined) return { kind: 'place', place: { kind: 'project', id } }
  return isRoomThread(roomThread) ? { kind: 'place', place: { kind: 'project', id, roomThread } } : null
}

function settings(rest: readonly string[], query: URLSearchParams): SettingsRoute | null {
  const [name, key] = rest
  const organizations = query.getAll('organization')
  const [organization] = organizations
  // An organization has to come once, well formed and with one of its own pages; otherwise the
  // whole address is refused.
  if (organization !== undefined) {
    const isMeant = rest.length === 1 && name !== undefined && isOrganizationPage(name)
    if (!isMeant || organizations.length > 1 || !isKey(organization)) return null
  }
  // A malformed row is merely dropped, and the page still opens: "models?row=a%20b" leads to the
  // models.
  const given = query.get('row') ?? ''
  const row = isRow(given) ? { row: given } : {}

  if (name === undefined) return { kind: 'settings', page: null, ...row }
  if (rest.length === 2 && name === 'projects') {
    // Checked after decoding, so "a%2Eb" is judged as "a.b".
    const project = decoded(key ?? '')
    return isKey(project) ? { kind: 'settings', page: 'project', project, ...row } : null
  }
  if (rest.length > 1) return null
  const alias = settingsAlias(name)
  // The row of the address comes last and wins: "trust?row=sandbox" shows "sandbox", while "trust"
  // alone shows "permission_posture".
  if (alias) return { kind: 'settings', ...alias, ...row }
  // "project" is a page, but is reached through "projects" and a key.
  if (name === 'project' || !isSettingsPage(name)) return null
  return { kind: 'settings', page: name, ...(organization !== undefined && { organization }), ...row }
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    // A broken escape such as "%E0" throws; the empty text then fails isKey.
    return ''
  }
}

/** The one hash of a route; others may lead there too. */
export function formatRoute(route: HashRoute): string {
  // What is written here must lead back to the same route through parseRoute, except for
  // "unknown", which becomes home.
  switch (route.kind) {
    case 'home':
    case 'unknown':
      return '#/'
    case 'conversation':
      return `#/c/${encodeURIComponent(route.id)}${route.pane ? `/${route.pane}` : ''}`
    case 'invite':
      return `#/invite/${encodeURIComponent(route.token)}`
    case 'routines':
      return '#/automations'
    case 'customize':
      return `#/customize${route.page ? `/${route.page}` : ''}`
    case 'place':
      return formatPlace(route.place)
    case 'settings':
      return formatSettings(route)
  }
}

export const routeHash = formatRoute

function formatPlace(place: PlaceRoute): string {
  if (place.kind === 'artifacts' && place.id) return `#/a/${place.id}`
  // The kind doubles as the word in the path, so routeOf has to know it too.
  if (place.kind !== 'project') return `#/${place.kind}`
  return `#/projects/${encodeURIComponent(place.id)}${place.roomThread ? `?thread=${place.roomThread}` : ''}`
}

function formatSettings({ page, row, organization, project }: SettingsRoute): string {
  // encodeURIComponent leaves dots as they are, so they are escaped separately: "a.b" becomes
  // "a%2Eb", which `decoded` turns back.
  const path =
    page === 'project' && project
      ? `/projects/${encodeURIComponent(project).replaceAll('.', '%2E')}`
      : page
        ? `/${encodeURIComponent(page)}`
        : ''
  const query = new URLSearchParams()
  if (row) query.set('row', row)
  // Left out for other pages, because the parser would refuse the whole hash with it.
  if (organization && page && isOrganizationPage(page)) query.set('organization', organization)
  return `#/settings${path}${query.size > 0 ? `?${query}` : ''}`
}
