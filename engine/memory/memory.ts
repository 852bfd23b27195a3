/**
 * What the agent remembers from one conversation to the next. What the person asked for counts at once; what it has noticed
 * by itself, or remembers after it has read what strangers wrote, only once the person agrees.
 */
import type { Route } from '#engine/http/route.ts'
import type { Store } from '#engine/store/store.ts'
import type { MoreTools } from '#engine/tools/tool.ts'
import { aboutFacts, chooseFacts } from './choose.ts'
import { factsAbout } from './facts.ts'
import { memoryTools, projectOfTurn, type ToolNeeds } from './modelTools.ts'
import { memoryRoutes, type RouteNeeds } from './routes.ts'

export type MemoryNeeds = Omit<ToolNeeds & RouteNeeds, 'store'>

export function createMemory(needs: MemoryNeeds) {
  /** It is opened after the tools are made, and before any turn begins. */
  let store: Store
  const all = memoryTools({ ...needs, store: () => store })

  const tools: MoreTools = {
    toolsFor: async () => (needs.isOn() ? all : []),
    async about(turn) {
      if (!needs.isOn()) return ''
      const project = await projectOfTurn(turn)
      const { facts, first } = store.read((sql) => ({
        facts: factsAbout(sql, project).filter(({ status }) => status === 'active'),
        first: sql.get<{ detail: string | null }>(
          "select detail from items where thread = ? and kind = 'user_message' order by n limit 1",
          turn.threadId,
        ),
      }))
      return aboutFacts(chooseFacts(facts, first?.detail ?? ''))
    },
  }

  return {
    tools,
    routes(opened: Store): Route[] {
      store = opened
      return memoryRoutes({ ...needs, store })
    },
  }
}
