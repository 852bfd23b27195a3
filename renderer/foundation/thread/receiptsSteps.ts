/** What a turn did, in one line; and what it is doing right now. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { cachedReceipt } from './receipts.ts'
import { webQuery } from './receiptsLabels.ts'
import { clipFirstLine, foldToLine } from './receiptsText.ts'
import {
  actionField,
  fileBaseName,
  firstEntryField,
  firstTextField,
  isAgentPollCall,
  isLive,
  isSourceUnavailable,
  itemPath,
  itemToolInput,
  itemToolName,
  toolCategory,
  urlHost,
} from './tools.ts'
import type { ToolCategory } from './types.ts'

/** "Read notes.md · Ran 3 commands", in the order in which each kind of step came first. Null for none. */
export function summarizeSteps(items: readonly EngineItem[]): string | null {
  // A Map goes through its keys in the order they were added, so a later step joins its group
  // without moving it.
  const groups = new Map<ToolCategory, EngineItem[]>()
  let unavailable = 0
  for (const item of items) {
    const category = toolCategory(item)
    // Stands before the count of unavailable sources, so internal steps and polls of agents don't
    // show up there either.
    if (!category || item.metadata?.visibility === 'internal' || isAgentPollCall(item)) continue
    const group = groups.get(category)
    // A source that didn't load is counted apart and opens no group. Two pages that loaded and one
    // that didn't give "browse" with 2, then one unavailable. Every group thus has at least one
    // item, which the `items[0]!` below rely on.
    if (isSourceUnavailable(item)) unavailable++
    else if (group) group.push(item)
    else groups.set(category, [item])
  }
  const parts = [...groups].map(([category, steps]) => stepsText[category](steps))
  if (unavailable === 1) parts.push(translate('transcript.step.unavailable_one'))
  if (unavailable > 1) parts.push(translate('transcript.step.unavailable_many', { count: unavailable }))
  // Joining no parts gives an empty string, which becomes null.
  return parts.join(' · ') || null
}

/** The first of a group speaks for it; `count` says how many there are. */
const stepsText: Record<ToolCategory, (items: EngineItem[]) => string> = {
  search: ({ length: count }) =>
    count > 1 ? translate('transcript.step.search_many', { count }) : translate('transcript.step.search_one'),
  browse: ({ length: count }) =>
    count > 1 ? translate('transcript.step.browse_many', { count }) : translate('transcript.step.browse_one'),
  explore: ({ length: count }) =>
    count > 1 ? translate('transcript.step.explore_many', { count }) : translate('transcript.step.explore_one'),
  read(items) {
    if (items.length > 1) return translate('transcript.step.read_many', { count: items.length })
    const path = itemPath(items[0]!)
    return path
      ? translate('transcript.step.read_one', { name: fileBaseName(path) })
      : translate('transcript.step.read_file')
  },
  write(items) {
    // A file that was changed twice is one file; without a name, each change counts.
    const files = new Set(items.map((item) => itemPath(item) ?? item))
    // The set holds paths and, for changes without one, the items themselves, which are distinct
    // by identity. Two changes to a.ts make one entry and name the file; a.ts and a nameless
    // change make two.
    const [file] = files
    if (files.size > 1) return translate('transcript.step.write_many', { count: files.size })
    return typeof file === 'string'
      ? translate('transcript.step.write_one', { name: fileBaseName(file) })
      : translate('transcript.step.write_file')
  },
  run(items) {
    if (items.length > 1) return translate('transcript.step.run_many', { count: items.length })
    const command = firstTextField(itemToolInput(items[0]!), ['command', 'cmd', 'script'])
    return command
      ? translate('transcript.step.run_one', { command: clipFirstLine(command, 80) })
      : translate('transcript.step.run_command')
  },
  screen: otherSteps,
  other: otherSteps,
}

/**
 * A lone step has no wording of its own here, so it borrows the label of its receipt.
 */
function otherSteps(items: EngineItem[]) {
  return items.length > 1
    ? translate('transcript.step.other_many', { count: items.length })
    : cachedReceipt(items[0]!).label
}

/** Of a step that is still to end. Null where there are no words for it. */
export function liveLabel(item: EngineItem): string | null {
  // Reasoning is answered before the categories are asked, and an item that is no longer live gets
  // null whatever its kind.
  if (!isLive(item)) return null
  if (item.kind === 'agent_reasoning') return translate('transcript.live.thinking')
  switch (toolCategory(item)) {
    case 'search': {
      const query = searchedFor(item)
      return query
        ? translate('transcript.live.search_query', { query: foldToLine(query) })
        : translate('transcript.live.search')
    }
    case 'browse': {
      const host = visitedHost(item)
      return host ? translate('transcript.live.browse_host', { host }) : translate('transcript.live.browse')
    }
    case 'read': {
      const path = itemPath(item)
      return path
        ? translate('transcript.live.read', { name: fileBaseName(path) })
        : translate('transcript.live.read_files')
    }
    case 'explore':
      return translate('transcript.live.explore')
    case 'write': {
      const path = itemPath(item)
      return path
        ? translate('transcript.live.write', { name: fileBaseName(path) })
        : translate('transcript.live.write_files')
    }
    case 'run':
      return translate('transcript.live.run')
    case 'screen': {
      // Exactly "person" selects the wording for the person's own screen; a missing input or
      // another value gives the general one.
      const isPersons = itemToolInput(item)?.screen === 'person'
      return translate(isPersons ? 'transcript.live.screen_yours' : 'transcript.live.screen')
    }
    default:
      return null
  }
}

/**
 * The lists of a browsing call come first. If they hold no query, a tool whose name starts with
 * "web.run" gets none at all, and the live line says only that it searches; other tools, nameless
 * ones too, are asked through webQuery.
 */
function searchedFor(item: EngineItem): string | undefined {
  const input = itemToolInput(item)
  const asked = firstEntryField(input, 'search_query', 'q') ?? firstEntryField(input, 'image_query', 'q')
  return asked ?? (itemToolName(item)?.startsWith('web.run') ? undefined : webQuery(input))
}

/**
 * The address may lie in the input itself, in its action or in the first page to open. That last
 * one is a reference and need not be an address; without a host, liveLabel uses the wording
 * without one.
 */
function visitedHost(item: EngineItem): string | null {
  const input = itemToolInput(item)
  const url = firstTextField(input, ['url']) ?? actionField(input, 'url') ?? firstEntryField(input, 'open', 'ref_id')
  return urlHost(url?.trim() ?? '')
}
