/**
 * What the agent remembers from one conversation to the next. What the person asked for counts at once; what it has noticed
 * by itself, or remembers after it has read what strangers wrote, only once the person agrees.
 */
import type { Turn } from '#engine/agent/provider.ts'
import type { Route } from '#engine/http/route.ts'
import type { Store } from '#engine/store/store.ts'
import { turnBeforeBegan } from '#engine/threads/turns.ts'
import { createPerThread } from '#engine/tools/model/perThread.ts'
import type { MoreTools } from '#engine/tools/tool.ts'
import { aboutAll, aboutFacts, aboutNews, chooseFacts } from './choose.ts'
import { type Fact, factsAbout, hasChanged } from './facts.ts'
import { memoryTools, projectOfTurn, type ToolNeeds } from './modelTools.ts'
import { memoryRoutes, type RouteNeeds } from './routes.ts'

export type MemoryNeeds = Omit<ToolNeeds & RouteNeeds, 'store' | 'knows'>

export function createMemory(needs: MemoryNeeds) {
  /** It is opened after the tools are made, and before any turn begins. */
  let store: Store
  /** As each conversation knows them; null where an Engine before this one has told it. */
  const conversations = createPerThread(() => ({ known: null as readonly Fact[] | null }), 1000)

  const all = memoryTools({
    ...needs,
    store: () => store,
    knows({ threadId }, { id }, now) {
      const conversation = conversations(threadId)
      const others = conversation.known?.filter((fact) => fact.id !== id) ?? null
      conversation.known = others && now ? [...others, now] : others
    },
  })

  /** What counts there, and what it was begun with. */
  async function look(turn: Turn) {
    const project = await projectOfTurn(turn)
    return store.read((sql) => ({
      project,
      facts: factsAbout(sql, project).filter(({ status }) => status === 'active'),
      first:
        sql.get<{ detail: string | null }>(
          "select detail from items where thread = ? and kind = 'user_message' order by n limit 1",
          turn.threadId,
        )?.detail ?? '',
    }))
  }

  /** Since its last turn has begun, and heard of them. */
  const isOutdated = ({ threadId, turnId }: Turn, project: string | null) =>
    store.read((sql) => {
      const heard = turnBeforeBegan(sql, threadId, turnId)
      return heard > 0 && hasChanged(sql, project, heard, threadId)
    })

  const tools: MoreTools = {
    toolsFor: async () => (needs.isOn() ? all : []),
    async about(turn) {
      if (!needs.isOn()) return ''
      const { facts, first } = await look(turn)
      conversations(turn.threadId).known = facts
      return aboutFacts(chooseFacts(facts, first))
    },
    /** What was said stays as it was, or the provider would have to read all of the conversation again. So news follow. */
    async before(turn) {
      if (!needs.isOn()) return []
      const conversation = conversations(turn.threadId)
      const { known } = conversation
      const { project, facts, first } = await look(turn)
      conversation.known = facts
      if (!known) return isOutdated(turn, project) ? aboutAll(chooseFacts(facts, first)) : []
      const isIn = (all: readonly Fact[], { id, text }: Fact) => all.some((one) => one.id === id && one.text === text)
      const gone = chooseFacts(known, first).filter((fact) => !isIn(facts, fact))
      const fresh = facts.filter((fact) => fact.origin !== turn.threadId && !isIn(known, fact))
      return aboutNews(gone, chooseFacts(fresh, first))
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
