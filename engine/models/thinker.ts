/** Hands each turn to whoever thinks in that conversation. */
import type { Provider, Turn } from '#engine/agent/provider.ts'
import type { Catalog } from './route.ts'

/** Whoever can work on turns. */
export type Thinker = Pick<Provider, 'run' | 'makesRoom' | 'nameFor'>

type Asked = Pick<Turn, 'model' | 'provider'>

export interface ThinkerNeeds {
  catalog: Pick<Catalog, 'mindFor'>
  guide: Thinker
  /** Works with a language model. */
  model: Thinker
  /** Hands the turn to an agent program. */
  program?: Thinker
}

export function createThinker({ catalog, guide, model, program }: ThinkerNeeds): Thinker {
  async function whoFor({
    model: wanted,
    provider: { kind, routeId, program: named = null },
  }: Asked): Promise<Thinker | null> {
    const mind = await catalog.mindFor({ provider: kind, routeId, model: wanted, program: named })
    return { guide, model, program: program ?? null, none: null }[mind]
  }
  return {
    async run(turn) {
      const who = await whoFor(turn)
      if (!who) throw new Error('No model is connected yet. Connect one, then say it again.')
      await who.run(turn)
    },
    makesRoom: async (thread) => (await (await whoFor(thread))?.makesRoom?.(thread)) ?? false,
    nameFor: async (turn, wanted) => (await (await whoFor(turn))?.nameFor?.(turn, wanted)) ?? null,
  }
}
