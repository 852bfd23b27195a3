/** A routine that is being written. No word of it is lost before it is saved or given up, whatever closes the form. */
import {
  WEEKDAY_CODES,
  DEFAULT_SCHEDULE_PLAN,
  rruleRoundTrips,
  rruleToPlan,
  scheduleRepeats,
  type SchedulePlan,
} from '#renderer/foundation/schedule/schedules.ts'
import type { Automation } from '#core/engine/automations.ts'
import { late, z } from '#core/schema.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'

export interface RoutineChoices {
  plan: SchedulePlan
  /** The rule is written by hand. */
  isCustom: boolean
  rule: string
  destination: string
  /** The key of a model that the person has picked. */
  model: string | null
}

const KeptChoices = late(() =>
  z
    .object({
      plan: z.object({
        repeat: z.enum(scheduleRepeats),
        time: z.string(),
        day: z.enum(WEEKDAY_CODES),
        hours: z.number(),
      }),
      isCustom: z.boolean(),
      rule: z.string(),
      destination: z.string(),
      model: z.string().nullable(),
    })
    .partial()
    .catch({}),
)

function keptChoices(text: string): Partial<RoutineChoices> {
  try {
    return KeptChoices.parse(JSON.parse(text || '{}')) as Partial<RoutineChoices>
  } catch {
    return {}
  }
}

const choicesOf = (saved: Automation | null, destination: string): RoutineChoices => ({
  plan: saved ? rruleToPlan(saved.rrule) : DEFAULT_SCHEDULE_PLAN,
  isCustom: saved !== null && !rruleRoundTrips(saved.rrule),
  rule: saved?.rrule ?? '',
  destination: saved ? (saved.destination_thread_id ?? '') : destination,
  model: null,
})

/** `destination`: where a new one reports unless the person says otherwise. */
export function useRoutineDraft(saved: Automation | null, destination: string) {
  const folder = useHost(({ state }) => state.workspace)
  const field = (name: string) => JSON.stringify(['routine', folder, saved?.id ?? null, name])
  const name = useKeptText(field('name'), saved?.name)
  const prompt = useKeptText(field('prompt'), saved?.prompt)
  const rest = useKeptText(field('choices'))
  const changed = keptChoices(rest.text)
  const choices = { ...choicesOf(saved, destination), ...changed }
  return {
    ...{ name, prompt, choices },
    field: field('request'),
    choose: (more: Partial<RoutineChoices>) => rest.write(JSON.stringify({ ...changed, ...more })),
    /** It has been saved, or given up. */
    forget() {
      for (const text of [name, prompt, rest]) text.write('')
    },
  }
}

export type RoutineDraft = ReturnType<typeof useRoutineDraft>
