/** The agents of a conversation, grouped by what they work towards. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import { firstOf } from '#renderer/foundation/thread/receiptsText.ts'
import type { AgentState, AgentView } from '#renderer/foundation/thread/types.ts'

/**
 * The least that grouping needs. The groups keep the caller's fuller type through `Agent`.
 */
type Member = Pick<AgentView, 'title' | 'state' | 'started'> & { initiative?: string | null }

export interface InitiativeGroup<Agent extends Member = AgentView> {
  initiative: string
  agents: Agent[]
  visible: Agent[]
  hiddenCount: number
  canCollapse: boolean
  counts: { running: number; ready: number; blocked: number; needsYou: number }
}

/** The one it was given, else the first words of a title such as "Auth: fix login". */
export function initiativeOf(title: string, initiative?: string | null): string {
  // An initiative of blanks counts as none, and the title decides.
  const given = initiative?.trim()
  if (given) return firstOf(given, 60)
  const whole = title.trim()
  // The colon is tried before the dash, and each must stand at 3 to 32. "Auth: fix login" has its
  // colon at 4 and gives "Auth"; "UI: fix login" has it at 2 and goes to the unnamed group. A
  // missing mark is -1 and fails the same test.
  const end = [':', ' — '].map((mark) => whole.indexOf(mark)).find((at) => at >= 3 && at <= 32)
  return end === undefined ? translate('vuzez.rollup.unnamed') : whole.slice(0, end).trim()
}

export function groupAgentsByInitiative<Agent extends Member>(
  all: readonly Agent[],
  { limit = 5, expandedGroups }: { limit?: number; expandedGroups?: ReadonlySet<string> } = {},
): InitiativeGroup<Agent>[] {
  // A limit of 0 or less still shows one agent of each group.
  const most = Math.max(1, limit)
  // A Map keeps the order of insertion, so groups stand in the order of their first started agent.
  const groups = new Map<string, Agent[]>()
  for (const agent of all.filter(({ started }) => started)) {
    const name = initiativeOf(agent.title, agent.initiative)
    groups.set(name, [...(groups.get(name) ?? []), agent])
  }
  return [...groups].map(([initiative, agents]) => {
    const isExpanded = expandedGroups?.has(initiative) ?? false
    const visible = isExpanded ? agents : agents.slice(0, most)
    // Counts hidden agents too, so folding a group doesn't change its numbers.
    const count = (...states: AgentState[]) => agents.filter(({ state }) => states.includes(state)).length
    // With seven agents and a limit of five, five are visible and two hidden. Once expanded, all
    // seven are visible, none is hidden, and the group can collapse.
    return {
      initiative,
      agents,
      visible,
      hiddenCount: agents.length - visible.length,
      canCollapse: isExpanded && agents.length > most,
      counts: {
        running: count('running', 'starting'),
        ready: count('ready'),
        blocked: count('blocked'),
        needsYou: count('needs_you'),
      },
    }
  })
}
