/** All conversations of a person, with what they wait for: for places that list work wherever it goes on. */
import type { Computers } from '#platform/computers/computers.ts'
import type { Talk } from '#platform/computers/talk.ts'
import type { Conversations } from '#platform/conversations/conversations.ts'
import type { Environments } from '#platform/environments/environments.ts'
import { ok, type Route } from '#platform/http/route.ts'

export interface AccountWorkNeeds {
  conversations: Conversations
  environments: Environments
  computers: Computers
  talk: Talk
}

/**
 * The most that one page holds: 120 conversations come as 50, 50 and 20.
 */
const atOnce = 50

export function accountWorkRoutes({ conversations, environments, computers, talk }: AccountWorkNeeds): Route[] {
  type Listed = ReturnType<Conversations['of']>[number]

  function shown({ id, title, updated_at: updatedAt, computer }: Listed) {
    // A computer that can't be loaded leaves `environment` undefined. The conversation is still
    // listed, with its repository told as `none`.
    const { owner = '', environment } = computers.load(computer) ?? {}
    const repo = environment ? environments.load(environment, { id: owner })?.repositories[0]?.repo : undefined
    // There may be no line for a conversation: it then counts as idle and has no engine thread.
    const line = talk.lineOf(id)
    return {
      ...{ threadId: id, title, updatedAt, engineThreadId: line?.thread ?? null },
      session: { binding: 'known', engine: { status: line?.turn ? 'running' : 'idle' } },
      environment: { state: 'known', computerId: computer },
      repository: { state: repo ? 'known' : 'none', repo: repo ?? null },
      pullRequest: { state: 'none', number: null },
      needsYou: { state: 'known', total: talk.asksIn(id) },
    }
  }

  /** Names the last one of a page. The next begins behind it, whatever has moved to the front meanwhile. */
  const markOf = ({ updated_at, id }: Listed) => Buffer.from(`${updated_at} ${id}`).toString('base64url')

  return [
    {
      method: 'GET',
      path: '/v1/work/account',
      handle({ person, query }) {
        // Undoes `markOf`: the time stands before the space, the id after it. Without a cursor
        // `at` is empty, and `isBehind` lets everything through.
        const [at = '', last = ''] = Buffer.from(query.get('cursor') ?? '', 'base64url')
          .toString()
          .split(' ')
        // This must follow the same order as the sort below: latest first, and rising ids within
        // the same time. Behind a mark of 10:00 and id "b" come 10:00 with "c" and anything from
        // 09:59, but neither 10:00 with "a" nor 10:01. If the two disagreed, pages would repeat or
        // skip conversations.
        const isBehind = (one: Listed) => !at || one.updated_at < at || (one.updated_at === at && one.id > last)
        const left = conversations
          .of(person)
          .filter((one) => !one.archived_at && isBehind(one))
          .sort((a, b) =>
            a.updated_at === b.updated_at ? (a.id < b.id ? -1 : 1) : a.updated_at > b.updated_at ? -1 : 1,
          )
        const page = left.slice(0, atOnce)
        // With exactly 50 left this is false, so no cursor leads to an empty page.
        const hasMore = left.length > atOnce
        return ok({ items: page.map(shown), hasMore, nextCursor: hasMore ? markOf(page.at(-1)!) : null })
      },
    },
  ]
}
