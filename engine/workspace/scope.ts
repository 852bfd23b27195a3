/** The folder that a request means, and what happens when it can't be worked in. */
import type { Query } from '#engine/http/answers.ts'
import { type Answer, problem } from '#engine/http/route.ts'
import { FileConflict } from './files.ts'
import { type Inside, PathRefused, type Refusal } from './paths.ts'
import type { Workspaces } from './workspaces.ts'

export interface ScopeNeeds {
  workspaces: Pick<Workspaces, 'enter' | 'files' | 'git' | 'trust'>
  /** The folder that this Engine was started in. */
  folder: string
  /** Where a conversation works; null when in no folder of its own, undefined when there is no such conversation. */
  threadFolder?(id: string): string | null | undefined
}

/** Answers from the folder that is meant, as it is now, and refuses what doesn't lie in it. */
export function createScope({ workspaces, folder, threadFolder }: ScopeNeeds) {
  async function enter(thread: string | null): Promise<Inside> {
    if (thread === null) return workspaces.enter(folder)
    if (!threadFolder) throw new Refused(problem(400, 'thread_scope_unsupported', 'Only the open folder can be read.'))
    const own = threadFolder(thread)
    if (own === undefined) throw new Refused(problem(404, 'thread_not_found', 'There is no such conversation.'))
    return workspaces.enter(own ?? folder)
  }

  return <Asked extends { query: Query<'thread_id'> }, Body>(
    answer: (inside: Inside, asked: Asked) => Promise<Answer<Body>>,
  ) =>
    async (asked: Asked): Promise<Answer<Body>> => {
      try {
        return await answer(await enter(asked.query.get('thread_id')), asked)
      } catch (error) {
        return refusal(error)
      }
    }
}

/** An answer that is thrown, to leave by the shortest way. */
class Refused extends Error {
  readonly answer: Answer<never>
  constructor(answer: Answer<never>) {
    super()
    this.answer = answer
  }
}

const statuses: Record<Refusal, number> = {
  folder_gone: 410,
  invalid_path: 400,
  outside: 403,
  closed: 403,
  not_found: 404,
  not_a_file: 400,
  not_a_folder: 400,
  too_large: 413,
}

/** What isn't a refusal is thrown on. */
export function refusal(error: unknown): Answer<never> {
  if (error instanceof Refused) return error.answer
  if (error instanceof PathRefused) return problem(statuses[error.why], error.why, error.message)
  if (error instanceof FileConflict) return problem(409, `file_${error.why}`, error.message)
  throw error
}

export function count<Name extends string>(query: Query<Name>, name: Name): number | undefined {
  const given = query.get(name)
  if (given === null) return undefined
  if (!/^\d{1,15}$/.test(given)) throw new Refused(problem(400, 'invalid_number', `${name} is a whole number.`))
  return Number(given)
}
