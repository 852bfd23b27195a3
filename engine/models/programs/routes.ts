/*
 * Answers two GET requests about agent programs: which ones there are, and which models and levels
 * one of them offers in a given folder. Both ask the `programs` handed in and reshape what comes
 * back into the form of the response, leaving out controls that the program doesn't offer.
 */
import { externalAgentLines } from '#core/engine/externalAgents.ts'
import { answers } from '#engine/http/answers.ts'
import { ok, problem, type Route } from '#engine/http/route.ts'
import { ProgramTrouble } from './connection.ts'
import type { Programs } from './programs.ts'

export const programRoutes = (programs: Programs): Route[] =>
  answers(externalAgentLines, {
    async 'GET /v1/agents/external'() {
      const agents = (await programs.list()).map(({ id, name, command, custom, isFound, version }) => ({
        ...{ id, name, version, transport: 'acp' as const, transports: ['acp' as const], acp: 'native' as const },
        state: isFound ? 'installed' : 'missing',
        ...(custom && { custom }),
        ...(isFound ? { runnable: true as const } : { reason: `There is no program “${command[0]}”.` }),
      }))
      return ok({ agents })
    },

    async 'GET /v1/agents/external/{agent}/options'({ params: { agent }, query }) {
      // A missing and an empty `cwd` both end in 422, before the program is asked.
      const folder = query.get('cwd')
      if (!folder) return problem(422, 'no_folder', 'An agent program needs a folder to work in.')
      try {
        const { models, levels } = await programs.offers(agent, folder, query.get('model'))
        return ok({
          controls: [
            ...(models ? [{ ...models, id: 'model', kind: 'model', category: 'model' }] : []),
            ...(levels ? [{ ...levels, id: 'config:thought_level', kind: 'config', category: 'thought_level' }] : []),
          ],
        })
      } catch (error) {
        // Only a ProgramTrouble becomes an answer, 404 for `unknown_agent` and 422 otherwise;
        // other errors go on to the caller.
        if (!(error instanceof ProgramTrouble)) throw error
        return problem(error.code === 'unknown_agent' ? 404 : 422, error.code, error.message)
      }
    },
  })
