/** Ends plan mode: the agent may work now, and is told to. */
import type { BuildPosture } from '#renderer/composer/view/slots.ts'
import { announceConfigChanged } from '#renderer/foundation/engine/configChanged.ts'
import { patchThreadSettings } from '#renderer/foundation/engine/threadModel.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import type { CommandOutcome } from '#renderer/foundation/thread/types.ts'

/** From the strictest on. */
export const buildPostures = ['ask', 'accept_edits', 'auto_review'] as const satisfies readonly BuildPosture[]

/** For the model, and so in no catalog. */
export const proceedWithPlan = 'Proceed with the plan.'

export interface BuildResult {
  ok: boolean
  /** For the person. */
  message: string | null
}

const failed: BuildResult = { ok: false, message: null }

/** When the words don't arrive, the conversation is in plan mode again. If they may have, the agent must be free to work. */
export async function buildFromPlan(
  host: EngineHost,
  threadId: string,
  posture: BuildPosture,
  send: () => Promise<CommandOutcome>,
): Promise<BuildResult> {
  if (!buildPostures.includes(posture)) return failed
  const answer = await patchThreadSettings(host, threadId, { mode: 'agent', permission_posture: posture })
  if (!answer) return failed
  announceConfigChanged()
  const outcome = await send().catch(() => null)
  if (outcome?.kind === 'sent' || outcome?.kind === 'queued') return { ok: true, message: null }
  if (outcome?.kind !== 'unconfirmed') {
    await patchThreadSettings(host, threadId, { mode: 'plan' })
    announceConfigChanged()
  }
  return { ok: false, message: outcome?.message ?? null }
}
