/** How much of each conversation's room is taken before it begins: by a project's rules, skills, agents and connectors. */
import type { Customizations, StandingItem } from '#core/engine/skills.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { supports } from '#renderer/foundation/engine/capabilities.ts'
import { projectFinder } from '#renderer/foundation/projects/finder.ts'
import type { LocalProject } from '#renderer/foundation/projects/records.ts'
import { timeOf } from '#renderer/foundation/state/list/order.ts'
import type { SummaryIndex } from '#renderer/foundation/state/summaries/summaries.ts'

export interface CustomizationInventory extends Customizations {
  /** The Engine has measured the folder, or only what the project's last conversation was told. */
  source: 'workspace' | 'standing'
}

/** The conversation of the project in which something happened last. */
export function latestProjectThread(project: LocalProject, summaries: SummaryIndex): string | null {
  // With one project to choose from, the finder only tells whether a workspace is in it. Archived
  // conversations don't count.
  const projectOf = projectFinder([project])
  const own = [...summaries.values()].filter(({ archived, workspace }) => !archived && projectOf(workspace))
  // Newest first. An empty list has no first entry, which ends as null.
  return own.toSorted((a, b) => timeOf(b.updatedAt) - timeOf(a.updatedAt))[0]?.id ?? null
}

interface Wanted {
  workspace: string
  /** For an Engine that can't tell of a folder. */
  fallbackThreadId: string | null
}

export async function loadProjectCustomizations(
  api: EngineHost,
  { workspace, fallbackThreadId }: Wanted,
): Promise<CustomizationInventory | null> {
  // The measured answer is preferred. An Engine without this ability, or a request that brings
  // nothing, goes on to the conversation's report below.
  if (await supports(api, 'workspace_customizations')) {
    // Without a conversation the key is left out of the query, not sent as null.
    const query = { workspace, ...(fallbackThreadId !== null && { thread_id: fallbackThreadId }) }
    const measured = await look(api, 'GET /v1/workspace/customizations', { query })
    if (measured) return { ...measured, source: 'workspace' }
  }
  // Neither source is left, so the caller gets null and not an empty inventory.
  if (fallbackThreadId === null) return null
  const report = await look(api, 'GET /v1/threads/{id}/context/standing', { params: { id: fallbackThreadId } })
  return report && standingInventory(report.items, report.delivery?.cap_bytes ?? 0, report.not_measured)
}

/**
 * Stands in when the report names no cap. At four bytes to a token that is 65,536 / 4 = 16,384
 * tokens.
 */
const usualBytes = 65_536
const tokensOf = (items: readonly { tokens: number }[]) => items.reduce((sum, { tokens }) => sum + tokens, 0)

/**
 * Builds the inventory out of a conversation's flat report by sorting the items by their origin.
 * What the report doesn't tell is filled with zeros, empty strings or null: skills get a budget of
 * 0, which isOverBudget takes for no limit. Skills and tools without a single item become null,
 * not an empty part, so callers can tell them from a measured empty list.
 */
export function standingInventory(
  items: readonly StandingItem[],
  bytes: number,
  notMeasured: readonly string[],
): CustomizationInventory {
  const from = (wanted: string) =>
    items
      .filter(({ origin }) => origin === wanted)
      .map(({ path, scope, action, tokens_kept: tokens }) => ({ path, scope, action, tokens }))
  const [rules, skills, tools] = [from('rules'), from('skills'), from('connectors')]
  // Used only when the report itself names nothing unmeasured. Agents and memory are named in any
  // case, the other two when no item of theirs came: one skill and no connector give agents,
  // mcp_tool_schemas and memory.
  const unknown = [skills.length === 0 && 'skills', 'agents', tools.length === 0 && 'mcp_tool_schemas', 'memory']
  return {
    source: 'standing',
    rules: {
      ...{ tokens: tokensOf(rules), refused: false, items: rules },
      budget_tokens: Math.round((bytes > 0 ? bytes : usualBytes) / 4),
    },
    skills:
      skills.length > 0
        ? {
            ...{ tokens: tokensOf(skills), budget_tokens: 0, excluded: 0, shortened: 0 },
            items: skills.map(({ path, tokens, action }) => ({
              ...{ name: path, scope: 'global', plugin: null, description: '', tokens, state: action },
            })),
          }
        : null,
    agents: null,
    mcp_tools:
      tools.length > 0
        ? {
            tokens: tokensOf(tools),
            items: tools.map(({ path, tokens }) => ({ server: path, tool_count: 0, tokens })),
          }
        : null,
    not_measured: notMeasured.length > 0 ? [...notMeasured] : unknown.flatMap((word) => word || []),
  }
}

/** More is told than there is room for. */
export function isOverBudget({ rules, skills }: CustomizationInventory): boolean {
  // Filling the budget exactly is not over it: 20 of 20 passes, 21 doesn't.
  const exceeds = (part: { tokens: number; budget_tokens: number }) =>
    part.budget_tokens > 0 && part.tokens > part.budget_tokens
  // A single rule with an action other than 'kept' or 'untrusted' is enough, even where the sum of
  // tokens fits.
  return (
    exceeds(rules) ||
    rules.items.some(({ action }) => action !== 'kept' && action !== 'untrusted') ||
    (skills !== null && skills !== undefined && (exceeds(skills) || skills.excluded > 0 || skills.shortened > 0))
  )
}

/**
 * 30 of 20 gives 150.0%, with no stop at 100; a budget of 0 gives 0.0% and not a division by zero.
 */
export const budgetPercentText = (used: number, budget: number): string =>
  `${(budget > 0 ? (used / budget) * 100 : 0).toFixed(1)}%`
