import { hookLines } from '#core/engine/hooks.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, type Route } from '#engine/http/route.ts'
import type { Hooks } from './hooks.ts'

/** `workspace` is where this Engine works. */
export const hookRoutes = ({ hooks, workspace }: { hooks: Hooks; workspace: string }): Route[] =>
  answers(hookLines, { 'GET /v1/hooks': async () => ok(await hooks.list(workspace)) })
