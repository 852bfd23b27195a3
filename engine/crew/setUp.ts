import type { Programs } from '#engine/models/programs/programs.ts'
import type { ExecutorRecord, ThreadRecord } from '#engine/records.ts'
import type { Settings } from '#engine/settings/settings.ts'
import { usualFor } from '#engine/threads/newThread.ts'
import { readSettings } from '#engine/threads/routes/settings.ts'
import type { Specialist } from './specialists.ts'

export interface SetUpNeeds {
  settings: Pick<Settings, 'value'>
  programs?: Pick<Programs, 'executorFrom'> | undefined
}

type SetUp = Partial<ThreadRecord>

/** What belongs together: half of it would name a model that its provider doesn't have, or let more be done than was said. */
const parts: readonly (readonly (keyof ThreadRecord)[])[] = [
  ['title'],
  ['system_prompt'],
  ['permission_posture', 'auto_approve'],
  ['model', 'model_provider', 'model_provider_id', 'executor'],
]

function settingsOf(given: Record<string, unknown>): SetUp {
  const read = readSettings(given)
  if (typeof read === 'string') throw new Error(read)
  return read as SetUp
}

export const usualSetUp = ({ settings }: SetUpNeeds): SetUp => settingsOf(usualFor(settings))

/** How a conversation of this specialist begins. */
export function setUpFor({ id, name, ...one }: Specialist, soul: string, needs: SetUpNeeds): SetUp {
  const { external_agent_id: agent, permission_posture } = one
  const [model, model_provider_id] = agent === null ? [one.model, one.model_provider_id] : [null, null]
  return {
    ...usualSetUp(needs),
    ...settingsOf({ title: name, system_prompt: soul, model, model_provider: null, model_provider_id }),
    ...(permission_posture !== null && settingsOf({ permission_posture })),
    vuzez_id: id,
    executor: agent === null ? undefined : executorFor(agent, one.model, needs.programs),
  }
}

/** One that isn't here any more is named all the same: its conversation says so, and no other does its work. */
const executorFor = (agent_id: string, model: string | null, programs: SetUpNeeds['programs']): ExecutorRecord =>
  programs?.executorFrom({ agent_id, config: { model } }) ?? {
    ...{ kind: 'acp', agent_id, agent_name: agent_id, transport: 'acp' },
    ...(model && { model }),
  }

/** What is other now. The rest stays as the person has it in that conversation. */
export function changesOf(before: SetUp, now: SetUp): SetUp {
  const isOther = (name: keyof SetUp) => JSON.stringify(before[name]) !== JSON.stringify(now[name])
  const others = parts.filter((part) => part.some(isOther)).flat()
  return Object.fromEntries(others.map((name) => [name, now[name]]))
}
