import type { Turn, TurnKind } from '#engine/agent/provider.ts'
import type { MoreTools } from '#engine/tools/tool.ts'

/**
 * Which tools a turn has, by what it is. Files, questions, connectors and skills are for all. No tool decides that for
 * itself: whoever joins one names its group here.
 */
const table = {
  commands: ['ordinary', 'plan', 'worker'],
  /** The browser beside the conversation. */
  browser: ['ordinary', 'plan', 'run'],
  /** Programs that have windows: a screen of its own, and the person's. */
  screen: ['ordinary'],
  /** Who does a part of the work. */
  workers: ['ordinary'],
  /** What those have reported since the person last spoke. */
  reports: ['ordinary', 'plan'],
  /** By which one of those says that its part is done. */
  report: ['worker'],
  /** What makes work that runs by itself. */
  routines: ['ordinary'],
  /** What others would find out by commands. */
  overview: ['run'],
  /** What it knows of the person from other conversations. */
  memory: ['ordinary', 'plan', 'run', 'worker'],
} satisfies Record<string, readonly TurnKind[]>

export type ToolGroup = keyof typeof table

/** These are about one person and their own computer. On a cloud computer several people may talk with the agent. */
const atHome: readonly ToolGroup[] = ['browser', 'screen', 'routines', 'overview', 'memory']

export function createTurnTools({ inCloud }: { inCloud: boolean }) {
  const hasTools = ({ kind }: Pick<Turn, 'kind'>, group: ToolGroup) =>
    (table[group] as readonly TurnKind[]).includes(kind) && !(inCloud && atHome.includes(group))

  return {
    hasTools,
    /** Those tools, and what is told of them, for the turns that have the group. */
    forTurns: (group: ToolGroup, { toolsFor, about, before, owed, condenses }: MoreTools) => ({
      toolsFor: async (turn: Turn) => (hasTools(turn, group) ? toolsFor(turn) : []),
      about: async (turn: Turn) => (hasTools(turn, group) && (await about?.(turn))) || '',
      before: async (turn: Turn, words: readonly string[]) =>
        (hasTools(turn, group) && (await before?.(turn, words))) || [],
      ...(owed && { owed: (turn: Turn) => (hasTools(turn, group) ? owed(turn) : '') }),
      ...(condenses && { condenses }),
    }),
  }
}
