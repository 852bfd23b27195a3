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
import { aboutAll, aboutFacts, aboutNews, chooseFacts, lineOf } from './choose.ts'
import { type Fact, factsAbout, hasChanged } from './facts.ts'
import { memoryTools, projectOfTurn, type ToolNeeds } from './modelTools.ts'
import { memoryRoutes, type RouteNeeds } from './routes.ts'

export type MemoryNeeds = Omit<ToolNeeds & RouteNeeds, 'store' | 'knows'>

/** What counted when a conversation was last told of it, and what of that it has heard. */
interface Told {
  all: readonly Fact[]
  heard: readonly Fact[]
}

const isIn = (facts: readonly Fact[], { id, text }: Fact) => facts.some((one) => one.id === id && one.text === text)

/** What a model was sent is kept with its conversation. */
function isSentTo({ memory }: Turn) {
  let sent: string | null = null
  return (fact: Fact) => (sent ??= JSON.stringify(memory.read())).includes(JSON.stringify(lineOf(fact)).slice(1, -1))
}

export function createMemory(needs: MemoryNeeds) {
  /** It is opened after the tools are made, and before any turn begins. */
  let store: Store
  /** Null where an Engine before this one has told it. */
  const conversations = createPerThread(() => ({ last: null as Told | null }), 1000)

  const all = memoryTools({
    ...needs,
    store: () => store,
    knows({ threadId }, { id }, now) {
      const conversation = conversations(threadId)
      const change = (facts: readonly Fact[]) => [...facts.filter((fact) => fact.id !== id), ...(now ? [now] : [])]
      const { last } = conversation
      conversation.last = last && { all: change(last.all), heard: change(last.heard) }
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
      const heard = chooseFacts(facts, first)
      conversations(turn.threadId).last = { all: facts, heard }
      return aboutFacts(heard)
    },
    /** What was said stays as it was, or the provider would have to read all of the conversation again. So news follow. */
    async before(turn) {
      if (!needs.isOn()) return []
      const conversation = conversations(turn.threadId)
      const { project, facts, first } = await look(turn)
      const { last } = conversation
      const isOwn = ({ origin }: Fact) => origin === turn.threadId
      const isHeard = last ? (fact: Fact) => isIn(last.heard, fact) : isSentTo(turn)

      const gone = last?.heard.filter((fact) => !isIn(facts, fact)) ?? []
      const isPutRight = ({ id }: Fact) => gone.some((fact) => fact.id === id)
      const fresh = last ? facts.filter((fact) => !isOwn(fact) && !isIn(last.all, fact)) : facts
      const others = fresh.filter((fact) => !isPutRight(fact))
      const chosen = new Set([...fresh.filter(isPutRight), ...chooseFacts(others, first)])

      const heard = facts.filter((fact) => isOwn(fact) || isHeard(fact) || chosen.has(fact))
      conversation.last = { all: facts, heard }
      if (!last) return isOutdated(turn, project) ? aboutAll(heard) : []
      return aboutNews(
        gone,
        fresh.filter((fact) => chosen.has(fact)),
      )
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
