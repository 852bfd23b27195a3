/** What pages show of what is remembered, and what the person does with it. */
import type { Clock } from '#core/clock.ts'
import { longestFact, MemoryCommand, memoryLines, type MemoryRecord } from '#core/engine/memory.ts'
import { read } from '#core/records/open.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route } from '#engine/http/route.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { projectOf } from '#engine/workspace/repository.ts'
import {
  addFact,
  agreeTo,
  cleaned,
  type Fact,
  factsAbout,
  factsWith,
  forgetFact,
  isDone,
  lastChange,
  loadFact,
  rewriteFact,
} from './facts.ts'

export interface RouteNeeds {
  /**
   * Already open, unlike in `ToolNeeds`, since the routes are made only once the store is there.
   */
  store: Store
  clock: Clock
  /** The Engine's own. */
  folder: string
  isOn(): boolean
}

const usualPage = 100

export function memoryRoutes({ store, clock, folder, isOn }: RouteNeeds): Route[] {
  const off = () => problem(503, 'memory_off', 'The person has switched memory off.')

  // Runs within one `store.write`, so that the checks and the change they allow go by the same
  // state.
  function act(sql: Sql, command: MemoryCommand): Answer<object> {
    const at = clock.now()
    // A request sent twice is answered with ok and done once. This must come before the revision
    // is compared: a repeated 'replace' still names the old revision and would otherwise get a
    // 409.
    if ('request_key' in command && isDone(sql, command.request_key)) return ok({})
    // Cut to one letter over the limit, so that a text that is too long still shows as such
    // without all of it being cleaned. Were the limit 10, a body of 25 letters would be cut to 11
    // and refused.
    const written = 'body' in command ? command.body.slice(0, longestFact + 1) : null
    const text = cleaned(written ?? '')
    if (written !== null && (!text || written.length > longestFact)) {
      return problem(400, 'invalid_fact', `A fact has 1 to ${longestFact} letters.`)
    }
    if (command.action === 'remember') {
      const about = { project: null, folder: null, origin: null, replaces: null }
      addFact(sql, { ...about, text, at, key: command.request_key, status: 'active', by: 'user' })
      return ok({})
    }
    const fact = loadFact(sql, command.id)
    const isForgotten = fact?.status === 'forgotten'
    // What was forgotten has no words that could be another's by now.
    const isSame = fact?.revision === command.revision || (isForgotten && command.action === 'replace')
    // Only a candidate can be approved or rejected. If it has become active, the answer is 409
    // even where the revision fits.
    const isMeant = command.action === 'approve' || command.action === 'reject' ? fact?.status === 'candidate' : true
    if (!fact || !isSame || !isMeant) return problem(409, 'memory_changed', 'This is another one by now.')
    // Rejecting ends in `forgetFact` just as forgetting does. What is forgotten already is left as
    // it is, and the answer is still ok.
    if (command.action === 'replace') rewriteFact(sql, fact, { text, at, key: command.request_key })
    else if (command.action === 'approve') agreeTo(sql, fact, at)
    else if (!isForgotten) forgetFact(sql, fact, at)
    return ok({})
  }

  return answers(memoryLines, {
    async 'GET /v1/memory/lens'({ query }) {
      if (!isOn()) return off()
      const ids = query.get('ids')?.split(',')
      const project = await projectOf(folder)
      const facts = store.read((sql) => (ids ? factsWith(sql, ids) : factsAbout(sql, project)))
      const from = Number(query.get('after')) || 0
      // Missing, zero or unreadable numbers fall back to the defaults. With 250 facts, `after=100`
      // and no limit give those from 100 to 199 and `next_after` "200"; the page after that
      // reaches the end and names no next one.
      const next = from + (Number(query.get('limit')) || usualPage)
      return ok({
        entries: facts.slice(from, next).map((fact) => ({ memory: recordOf(fact) })),
        ...(next < facts.length && { next_after: `${next}` }),
        can_review: true,
        can_forget: true,
      })
    },
    'GET /v1/memory/events'({ query }) {
      if (!isOn()) return off()
      const after = Number(query.get('after')) || 0
      const last = store.read(lastChange)
      // However many changes there were, one event with the latest stands for them. With `after` 7
      // and a last change of 9 the page gets 9 and asks from there; asking with 9 brings an empty
      // list.
      return ok({ events: last > after ? [{ changed: last }] : [], next_after: last, has_more: false })
    },
    async 'POST /v1/memory/lens/actions'({ body }) {
      const command = read(MemoryCommand, body.command)
      if (!command) return problem(400, 'invalid_command', 'This is nothing that can be done with a fact.')
      // Asked inside the write, so that memory switched off just before is heeded.
      return store.write((sql) => (isOn() ? act(sql, command) : off()))
    },
  })
}

/**
 * The revision goes along because `act` compares it with the one a command brings back.
 */
const recordOf = ({ id, revision, status, folder, text, by, replaces, created, updated }: Fact): MemoryRecord => ({
  ...{ id, revision, status },
  draft: {
    ...{ kind: 'fact', title: '', body: text },
    scope: { workspace: folder },
    evidence: [{ kind: by }],
    parent_ids: replaces === null ? [] : [replaces],
  },
  created_at: created,
  updated_at: updated,
})
