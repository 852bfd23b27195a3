/** What goes along with every request of a conversation, and what it costs: rules, the list of skills, connectors' tools. */
import { realpath } from 'node:fs/promises'
import { relative } from 'node:path'
import { type StandingItem, standingLines } from '#core/engine/skills.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route } from '#engine/http/route.ts'
import { guidanceIn, longestGuidance } from '#engine/tools/model/guidance.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { KnownSkill, Skills } from './skills.ts'
import { isShortened, linesOfSkills, mostLetters } from './tell.ts'

export interface StandingNeeds {
  workspaces: Workspaces
  skills: Pick<Skills, 'usable'>
  /** Of each connector, how many tools it has, and how many tokens they take. */
  connectors(): Promise<{ server: string; tokens: number; tools: number }[]>
  threadFolder(id: string): string | null | undefined
  /** Where this Engine works. */
  workspace: string
}

const tokensIn = (letters: number) => Math.ceil(letters / 4)
const kept = { action: 'kept', limit: null }
const sum = (list: readonly { tokens: number }[]) => list.reduce((sum, { tokens }) => sum + tokens, 0)

const scopes: Partial<Record<KnownSkill['from'], string>> = { folder: 'project', plugin: 'plugin', program: 'built_in' }

export function standingRoutes({ workspaces, skills, connectors, threadFolder, workspace }: StandingNeeds): Route[] {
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
    async 'GET /v1/workspace/customizations'({ query }) {
      const thread = query.get('thread_id')
      const asked = query.get('workspace') || (thread && threadFolder(thread)) || workspace
      const folder = await realpath(asked).catch(() => null)
      if (folder === null) return problem(404, 'workspace_not_found', 'This folder is no longer there.')
      const [rules, usable, servers] = await Promise.all([rulesOf(folder), skills.usable(folder), connectors()])
      const ruleItems = rules.map(({ path, scope, action, tokens_kept: tokens }) => ({
        ...{ path, scope, tokens },
        // It would fit: only the person's trust is missing.
        action: action === 'skipped' ? 'untrusted' : action,
      }))
      const skillItems = linesOfSkills(usable).map((told) => ({
        ...{ name: told.skill.name, description: told.skill.description, plugin: told.skill.plugin },
        ...{ scope: scopes[told.skill.from] ?? 'global', tokens: tokensIn(told.line.length) },
        state: isShortened(told) ? 'shortened' : 'kept',
      }))
      const tools = servers.map(({ server, tokens, tools }) => ({ server, tokens, tool_count: tools }))
      return ok({
        rules: {
          ...{ tokens: sum(ruleItems), refused: false, items: ruleItems },
          // Each file has room of its own.
          budget_tokens: tokensIn(longestGuidance) * Math.max(1, ruleItems.length),
        },
        skills: {
          ...{ tokens: sum(skillItems), budget_tokens: tokensIn(mostLetters), items: skillItems },
          ...{ excluded: 0, shortened: skillItems.filter(({ state }) => state === 'shortened').length },
        },
        mcp_tools: { tokens: sum(tools), items: tools },
        not_measured: ['memory'],
      })
    },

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
          ...linesOfSkills(usable).map(({ skill, line }) => ({
            ...{ ...kept, path: skill.name, scope: 'user', origin: 'skills', tokens_kept: tokensIn(line.length) },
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
