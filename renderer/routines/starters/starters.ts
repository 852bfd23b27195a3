/** Routines that are ready to be started. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { createAutomation, type ErrorText } from '#renderer/foundation/schedule/client.ts'
import { DEFAULT_SCHEDULE_PLAN, planToRrule } from '#renderer/foundation/schedule/schedules.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

export const starterIds = ['brief', 'evening'] as const
export type StarterId = (typeof starterIds)[number]

const times: Record<StarterId, string> = { brief: '08:00', evening: '17:00' }

/** In the language of now; a routine keeps the words that it was made with. */
export const starterRoutine = (id: StarterId) => ({
  name: translate(`routines.${id}.name`),
  prompt: translate(`routines.${id}.prompt`),
  rrule: planToRrule({ ...DEFAULT_SCHEDULE_PLAN, repeat: 'weekdays', time: times[id] }),
})

/** Where the window's folder is the Vuzez's home it reports there, else in a new conversation each time. */
export async function createStarterRoutine(
  app: Pick<AppState, 'homeFits' | 'ensureHome'>,
  api: HostApi,
  workspace: string | null,
  id: StarterId,
): Promise<ErrorText> {
  const home = app.homeFits ? await app.ensureHome() : null
  if (app.homeFits && home === null) return ''
  return createAutomation(api, {
    ...starterRoutine(id),
    ...(home !== null && { destination_thread_id: home }),
    ...(workspace !== null && { cwds: [workspace] }),
  })
}
