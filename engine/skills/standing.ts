/** What goes along with every request of a conversation, and what it costs: rules, the list of skills, connectors' tools. */
import { realpath } from 'node:fs/promises'
import { relative } from 'node:path'
import { type StandingItem, standingLines } from '#core/engine/skills.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route } from '#engine/http/route.ts'
import { guidanceIn } from '#engine/tools/model/guidance.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { Skills } from './skills.ts'
import { linesOfSkills } from './tell.ts'

export interface StandingNeeds {
  workspaces: Workspaces
  skills: Pick<Skills, 'usable'>
  /** Of each connector, how many tokens its tools take. */
  connectors(): Promise<{ server: string; tokens: number }[]>
  threadFolder(id: string): string | null | undefined
}

const tokensIn = (letters: number) => Math.ceil(letters / 4)
const kept = { action: 'kept', limit: null }

export function standingRoutes({ workspaces, skills, connectors, threadFolder }: StandingNeeds): Route[] {
  async function rulesOf(folder: string): Promise<StandingItem[]> {
    const files = await guidanceIn(workspaces, folder)
    const isTrusted = await workspaces.isTrusted(folder)
    return files.map(({ path, bytes, most }) => ({
      ...{ path: relative(folder, path), scope: 'project', origin: 'rules' },
      ...(!isTrusted
        ? { action: 'skipped', limit: null, tokens_kept: 0 }
        : { action: bytes > most ? 'trimmed' : 'kept', limit: null, tokens_kept: tokensIn(Math.min(bytes, most)) }),
    }))
  }

  return answers(standingLines, {
    async 'GET /v1/threads/{id}/context/standing'({ params }) {
      const given = threadFolder(params.id)
      if (given === undefined) return problem(404, 'thread_not_found', 'This conversation no longer exists.')
      const folder = given === null ? null : await realpath(given).catch(() => null)
      const [rules, usable, servers] = await Promise.all([
        folder === null ? [] : rulesOf(folder),
        skills.usable(folder),
        connectors(),
      ])
      return ok({
        items: [
          ...rules,
          ...linesOfSkills(usable).map(({ name, line }) => ({
            ...{ ...kept, path: name, scope: 'user', origin: 'skills', tokens_kept: tokensIn(line.length) },
          })),
          ...servers.map(({ server, tokens }) => ({
            ...{ ...kept, path: server, scope: 'other', origin: 'connectors', tokens_kept: tokens },
          })),
        ],
        estimated: true,
      })
    },
  })
}
