/** In which sections, and in which order, the palette lists what there is. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isHere, PALETTE_GROUPS, paletteGroupLabel, paletteGroupOf, SUGGESTED_COMMAND_IDS } from './actionItems.ts'
import { rankConversations, rankNeeds } from './conversationItems.ts'
import type {
  ActionItem,
  ConversationItem,
  FileItem,
  MoreItem,
  PaletteItem,
  PaletteSection,
  ThingItem,
} from './items.ts'
import { normalizePaletteText, paletteScore, rank } from './score.ts'

/** Of pull requests, and of projects. */
const mostThings = 8

/**
 * Everything the palette could list at one moment, with the query as it was typed. The functions
 * below choose from it and order it; they change none of its lists.
 */
export interface PaletteContent {
  query: string
  vuzezName: string
  actions: readonly ActionItem[]
  conversations: readonly ConversationItem[]
  needsYou: readonly ConversationItem[]
  /**
   * Already chosen and cut by whoever fills this in: they are listed in the order given, with no
   * ranking here.
   */
  files: readonly FileItem[]
  /** Beginnings: with an agent from outside. */
  agents: readonly ThingItem[]
  pulls: readonly ThingItem[]
  projects: readonly ThingItem[]
  settings: readonly ThingItem[]
  /** How many conversations show for a query; there may be more. */
  mostConversations: number
  /**
   * Brings the row for more even when the conversations at hand don't go over the limit.
   */
  hasMore: boolean
}

/**
 * Drops sections without rows, so that no heading stands alone. The callers can name every section
 * without first asking whether it has any.
 */
const filled = (sections: readonly PaletteSection[]) => sections.filter(({ items }) => items.length > 0)

const needsSection = (items: readonly PaletteItem[]): PaletteSection => ({
  value: 'needs_you',
  label: translate('state.needs_you'),
  items,
})

/** How many conversations show for a query, and then when more are asked for. The Engine lists no more than 500 at once. */
export const CONVERSATION_LIMITS = [20, 100, 250, 499]

/**
 * Takes the first limit above the one that shows now: 20 leads to 100, and 250 to 499. At 499 none
 * is larger, so the limit is null and the label changes. The last step is 499 because the search
 * asks for one more than it shows, which makes 500.
 */
function moreItem(most: number): MoreItem {
  const limit = CONVERSATION_LIMITS.find((limit) => limit > most) ?? null
  const label = translate(limit === null ? 'palette.search_more' : 'palette.show_more')
  return { kind: 'more', value: 'more', label, limit }
}

/**
 * With 23 rows and a limit of 20 it lists 20 and the row for more. An unlimited list passes
 * infinity: the slice then keeps all, and only `hasMore` could still add that row. When there are
 * no conversations but `hasMore` is true, the row stands alone and keeps the section from being
 * dropped.
 */
function conversationSection(items: readonly ConversationItem[], most: number, hasMore: boolean): PaletteSection {
  const more = moreItem(most)
  return {
    value: 'conversations',
    label: translate('palette.conversations'),
    items: [...items.slice(0, most), ...(hasMore || items.length > most ? [more] : [])],
  }
}

/**
 * A list of one section or of none, so that it can be spread among others or be all that shows.
 */
export const filesSection = (items: readonly FileItem[]): PaletteSection[] =>
  filled([{ value: 'files', label: translate('pane.files'), items }])

/** To choose one for a command: all of them, or those that fit. */
export function pickerSections({ query, conversations, mostConversations, hasMore }: PaletteContent): PaletteSection[] {
  const isAsked = normalizePaletteText(query) !== ''
  const items = isAsked ? rankConversations(conversations, query) : conversations
  // With nothing typed there is neither a limit nor a row for more: every conversation handed in
  // is shown, in the order it came.
  return filled([
    conversationSection(items, isAsked ? mostConversations : Number.POSITIVE_INFINITY, isAsked && hasMore),
  ])
}

/**
 * The normalized text picks one of three ways: nothing typed, a leading slash, or plain words.
 * Only the last gets that text handed on; the commands are scored by the query as it stands in the
 * content.
 */
export function paletteSections(content: PaletteContent): PaletteSection[] {
  const query = normalizePaletteText(content.query)
  if (query === '') return whatThereIs(content)
  return query.startsWith('/') ? commands(content) : whatFits(content, query)
}

function whatThereIs({ actions, conversations, needsYou, agents, vuzezName }: PaletteContent): PaletteSection[] {
  // Whoever waits for the person has a row in the first section. Without this set the same
  // conversation would be listed again below.
  const waiting = new Set(needsYou.map(({ id }) => id))
  const here = actions.filter(isHere)
  // `here` and `others` share out the actions between them. Suggestions and groups draw on
  // `others` alone, so what belongs to this conversation shows only in its own section. A
  // suggested action is not taken out of its group.
  const others = actions.filter((item) => !isHere(item))
  // The order here is the order on the screen. Two further conversations show below those that
  // wait, or five when none waits. Suggestions follow the order of their ids, and an id without an
  // action adds no row.
  return filled([
    needsSection(needsYou),
    {
      value: 'conversations',
      label: translate('palette.conversations'),
      items: conversations.filter(({ id }) => !waiting.has(id)).slice(0, needsYou.length > 0 ? 2 : 5),
    },
    {
      value: 'suggested',
      label: translate('palette.suggested'),
      items: SUGGESTED_COMMAND_IDS.flatMap((id) => others.find(({ value }) => value === id) ?? []),
    },
    { value: 'agents', label: translate('model.agents'), items: agents },
    { value: 'here', label: translate('palette.this_conversation'), items: here },
    ...PALETTE_GROUPS.map((group) => ({
      value: group,
      label: paletteGroupLabel(group, vuzezName),
      items: others.filter(({ action }) => paletteGroupOf(action) === group),
    })),
  ])
}

/**
 * After a slash only actions are searched, by label and by slash name. Agents from outside are
 * left out.
 */
const commands = ({ actions, query }: PaletteContent): PaletteSection[] =>
  filled([
    {
      value: 'actions',
      items: rank(actions, ({ label, action }) => paletteScore(query, { label, slash: action.slash })).map(
        ({ item }) => item,
      ),
    },
  ])

/**
 * Takes the query first and gives back a function of the item, which is what `rank` needs. A
 * missing `english` or `detail` is filtered out before joining, or the word "undefined" could be
 * found.
 */
const scoreOfThing = (query: string) => (item: ThingItem) =>
  paletteScore(query, {
    label: item.label,
    english: [item.english, item.detail].filter(Boolean).join(' '),
    terms: item.terms,
  })

/**
 * Cut only after ranking, so the best ones stay. Without `most` the slice keeps all, as for the
 * settings.
 */
const things = (items: readonly ThingItem[], query: string, most?: number) =>
  rank(items, scoreOfThing(query))
    .slice(0, most)
    .map(({ item }) => item)

/** The order of equally good ones: what can be done now, commands before beginnings, short names. */
const rest = (item: ActionItem | ThingItem) => [
  item.kind === 'action' && item.reason !== null ? 1 : 0,
  item.kind === 'action' ? 0 : 1,
  item.label.length,
]

/**
 * Commands and agents are ranked in one list. For a command the label is set again after both
 * spreads, since a label in `action` would otherwise replace the one that the row shows.
 */
function rankActions({ actions, agents }: PaletteContent, query: string) {
  const ranked = rank<ActionItem | ThingItem>([...actions, ...agents], (item) =>
    item.kind === 'thing'
      ? scoreOfThing(query)(item)
      : paletteScore(query, { ...item, ...item.action, label: item.label }),
  )
  // The better score goes first. Between equals the first place where `rest` differs decides: [0,
  // 0, 8] comes before [0, 0, 12] by the shorter name, and [0, 1, 20] before [1, 0, 4] because the
  // latter can't be done now. Where no place differs the result is 0, and the order stays as it
  // was.
  return ranked.sort((a, b) => {
    const [first, second] = [rest(a.item), rest(b.item)]
    const at = first.findIndex((value, place) => value !== second[place])
    return b.score - a.score || (at < 0 ? 0 : first[at]! - second[at]!)
  })
}

/**
 * These work in any language, beside the translated name. They are compared as they stand, so each
 * must be written in the form that `normalizePaletteText` gives.
 */
const askingForNeeds = ['needs', 'needs you', 'approval', 'approve', 'waiting']

function whatFits(content: PaletteContent, query: string): PaletteSection[] {
  const found = rankActions(content, query)
  const needs = rankNeeds(content.needsYou, query)
  // The words must begin with the query, not the query with the words: "appr" asks for needs,
  // "approve it" doesn't. A single "a" is enough.
  const isAskedFor = [normalizePaletteText(translate('state.needs_you')), ...askingForNeeds].some((words) =>
    words.startsWith(query),
  )
  // Asked for by name, needs lead whatever their score. Otherwise the best of them must beat the
  // best action, and a tie leaves the actions first. The -1 stands in where no action fits.
  const needsLead = needs.length > 0 && (isAskedFor || needs[0]!.score > (found[0]?.score ?? -1))
  const waiting = needsSection(needs.map(({ item }) => item))
  // Holds only the needs that fit the query. One that waits but isn't among them can still be
  // found as a conversation.
  const shown = new Set(needs.map(({ item }) => item.id))
  const conversations = rankConversations(content.conversations, query).filter(({ id }) => !shown.has(id))
  return filled([
    ...(needsLead ? [waiting] : []),
    { value: 'actions', items: found.map(({ item }) => item) },
    ...(needsLead ? [] : [waiting]),
    conversationSection(conversations, content.mostConversations, content.hasMore),
    ...filesSection(content.files),
    { value: 'pulls', label: translate('palette.pulls'), items: things(content.pulls, query, mostThings) },
    {
      value: 'projects_cached',
      label: translate('palette.projects'),
      items: things(content.projects, query, mostThings),
    },
    { value: 'settings', label: translate('nav.settings'), items: things(content.settings, query) },
  ])
}
