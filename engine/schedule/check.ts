/** What can't run is refused when it is saved. Nobody wants to learn that in the morning. */
import { longestInstructions, longestRoutineName } from '#core/engine/automations.ts'
import type { Catalog } from '#engine/models/route.ts'
import type { ThreadSummary } from '#engine/records.ts'
import { findFolder } from '#engine/threads/routes/turns.ts'
import { notBound, notTrusted } from './begin.ts'
import type { ModelChoice, Routine } from './kept.ts'
import { type ReadRule, type Rule, RuleMistake } from './rules.ts'

export interface CheckNeeds {
  catalog: Pick<Catalog, 'mindFor' | 'routeTo'>
  isTrusted(folder: string): Promise<boolean>
}

/** Why it can't be saved, in words for the person. */
export class Refusal extends Error {}

export function checkWords({ name, prompt }: Pick<Routine, 'name' | 'prompt'>) {
  if (!name || name.length > longestRoutineName) {
    throw new Refusal(`An automation needs a name, of at most ${longestRoutineName} characters.`)
  }
  if (!prompt || prompt.length > longestInstructions) {
    throw new Refusal(`An automation needs instructions, of at most ${longestInstructions} characters.`)
  }
}

export function checkRule(readRule: ReadRule, { rrule, begins }: Pick<Routine, 'rrule' | 'begins'>, now: number): Rule {
  try {
    const rule = readRule(rrule, begins)
    if (rule.next(now) !== null) return rule
  } catch (error) {
    if (error instanceof RuleMistake) throw new Refusal(error.message)
    throw error
  }
  throw new Refusal('This schedule never comes due. Choose another one.')
}

/** What holds when it is saved may hold no more when it runs. `folder`: as a real path. */
export async function checkRights(folder: string, target: ThreadSummary | null, { isTrusted }: CheckNeeds) {
  if (target?.executor) throw new Refusal(notBound)
  if (!(await isTrusted(folder))) throw new Refusal(notTrusted)
}

/** `target`: the conversation that it goes on in. Answers the folder in which it works, as a real path. */
export async function checkPlace(folder: string, target: ThreadSummary | null, needs: CheckNeeds) {
  const place = findFolder(folder)
  if (!place) throw new Refusal(`The folder ${folder} is not there, or can’t be read.`)
  if (target && findFolder(target.workspace) !== place) {
    throw new Refusal('That session works in another folder. Choose one of this folder, or a new one every time.')
  }
  await checkRights(place, target, needs)
  return place
}

export async function checkModel(chosen: ModelChoice, target: ThreadSummary | null, { catalog }: CheckNeeds) {
  const { model, model_provider: provider, model_provider_id: routeId } = chosen.model ? chosen : (target ?? {})
  const program = target?.executor ?? null
  const wanted = { model: model ?? null, provider: provider ?? null, routeId: routeId ?? null, program }
  const mind = await catalog.mindFor(wanted)
  if (mind === 'none') throw new Refusal('No model is connected yet. Connect one first.')
  const route = mind === 'model' ? await catalog.routeTo(wanted) : null
  if (route && 'refusal' in route) throw new Refusal(route.refusal)
}
