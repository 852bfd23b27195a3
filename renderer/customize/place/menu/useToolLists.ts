/** What the person can name in a message, as it is when the menu opens. */
import { useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { listMcpServers } from '#renderer/apps/connectors/requests.ts'
import { listPlugins } from '#renderer/apps/plugins/requests.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { pluginDisplayName } from '#renderer/apps/records/plugins.ts'
import { skillInvocableByModel, skillLabel } from '#renderer/apps/skills/groups.ts'
import { listSkills } from '#renderer/apps/skills/requests.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import type { ThreadCommands } from '#renderer/foundation/thread/types.ts'

/**
 * This order is the order of the submenus. The type below is derived from it, so a kind added here
 * must also get an entry in every record keyed by ToolKind.
 */
export const TOOL_KINDS = ['skills', 'plugins', 'connectors'] as const
export type ToolKind = (typeof TOOL_KINDS)[number]

export interface NamedTool {
  name: string
  label: string
  /** One that is off can only be turned on. */
  enabled: boolean
}

/**
 * An empty array is a real answer, that there are none, and is kept apart from a failed reading.
 */
export type ToolList = readonly NamedTool[] | 'loading' | 'failed'

/**
 * Those that are on come first: for a on and b off, 0 - 1 gives -1. When both are alike the
 * difference is 0, and the labels decide.
 */
const byLabel = (a: NamedTool, b: NamedTool) => Number(b.enabled) - Number(a.enabled) || a.label.localeCompare(b.label)

/**
 * An undefined answer passes through the optional chaining and becomes 'failed' in the hook.
 * Skills and connectors are asked for by workspace, plugins are not.
 */
const read: Record<ToolKind, (api: HostApi, workspace: string | null) => Promise<NamedTool[] | undefined>> = {
  skills: async (api, workspace) => (await listSkills(api, workspace))?.rows.filter(skillInvocableByModel),
  plugins: async (api) => (await listPlugins(api))?.map((plugin) => ({ ...plugin, label: pluginDisplayName(plugin) })),
  connectors: async (api, workspace) =>
    (await listMcpServers(api, workspace))?.servers.map(({ name, enabled }) => ({
      ...{ name, enabled },
      label: humanizeIdentifier(name),
    })),
}

/** On another computer only names are known. */
async function readThere(commands: ThreadCommands | null, kind: ToolKind): Promise<NamedTool[] | undefined> {
  // Without commands, or when the answer holds no array for this kind, the result is undefined and
  // the menu says that it failed.
  const names = (await commands?.composerTools())?.[kind]
  if (!Array.isArray(names)) return undefined
  const label = kind === 'skills' ? skillLabel : humanizeIdentifier
  // Entries that are not strings are dropped. The rest count as enabled, so picking one inserts
  // it.
  return names.filter((name) => typeof name === 'string').map((name) => ({ name, label: label(name), enabled: true }))
}

/**
 * Starts with all three lists loading and reads each one by itself, here or on the other computer
 * as cloud says. A slow or failed kind does not hold up the others.
 */
export function useToolLists(cloud: boolean): Readonly<Record<ToolKind, ToolList>> {
  const api = useHost(({ api }) => api)
  const workspace = useHost(({ state }) => state.workspace)
  const commands = useConversationPart(({ commands }) => commands)
  const [lists, setLists] = useState<Record<ToolKind, ToolList>>({
    skills: 'loading',
    plugins: 'loading',
    connectors: 'loading',
  })
  useEffect(() => {
    // Belongs to this run of the effect alone. The cleanup sets it, so an answer that arrives
    // after a change of inputs or after unmounting is dropped.
    let isOver = false
    for (const kind of TOOL_KINDS) {
      const list = cloud ? readThere(commands, kind) : read[kind](api, workspace)
      // The catch stands after the sorting, so a rejected request and an error while sorting both
      // end as 'failed'.
      void list
        .then((tools) => tools?.toSorted(byLabel) ?? 'failed')
        .catch(() => 'failed' as const)
        .then((list) => {
          // Built on the state before, because the three answers come in any order and must not
          // overwrite each other. Nothing is set back to 'loading', so the old lists stay while
          // new ones are read.
          if (!isOver) setLists((before) => ({ ...before, [kind]: list }))
        })
    }
    return () => {
      isOver = true
    }
  }, [api, workspace, cloud, commands])
  return lists
}
