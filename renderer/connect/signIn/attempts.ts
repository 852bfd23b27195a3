/** Two ways to sign in to a provider in the browser: the Engine looks after the sign-in, or the host does. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { isRecord } from '#core/records/open.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'

export type SignInHost = Pick<HostApi, 'request' | 'openExternal' | 'providerSignIn'>

export interface SignInStatus {
  /** 'waiting', 'connected', 'expired', or the word for another failure. */
  status: string
  reason?: string | null | undefined
}

export interface SignInAttempt {
  id: string
  /** Where the person signs in, as it was told: nobody has looked at it yet. */
  url: string | null
  /** Null: nobody answered. */
  poll(): Promise<SignInStatus | null>
  cancel: Cancel
}

/** Answers whether the person had signed in before that. */
export type Cancel = () => Promise<boolean>

/** Only the host can do what this one wants. */
export const isHostSignIn = ({ id }: EngineProvider): boolean => id === 'openai-codex'

export async function beginAtEngine(api: SignInHost, { id: kind }: EngineProvider): Promise<SignInAttempt | null> {
  const { body } = await ask(api, 'POST /v1/providers/{kind}/connect', { params: { kind } })
  if (!body) return null
  const { attemptId: attempt, authorizeUrl } = body
  const params = { kind, attempt }
  return {
    id: attempt,
    url: authorizeUrl || null,
    async poll() {
      const { answer, body } = await ask(api, 'GET /v1/providers/{kind}/connect/{attempt}', { params })
      return answer?.status === 404 || answer?.status === 410 ? { status: 'expired' } : (body ?? null)
    },
    async cancel() {
      const { answer } = await ask(api, 'DELETE /v1/providers/{kind}/connect/{attempt}', { params })
      return isRecord(answer?.body) && answer.body.status === 'connected'
    },
  }
}

/** `onCancel` gets the way back before anything has begun, because the host may take long to begin. */
export async function beginAtHost(
  { providerSignIn }: SignInHost,
  workspace: string | null,
  onCancel: (cancel: Cancel) => void,
): Promise<SignInAttempt | 'connected' | null> {
  if (!providerSignIn) return null
  const flow = crypto.randomUUID()
  const tell = (command: 'start' | 'status' | 'cancel') =>
    providerSignIn({ command, flow, expectedWorkspace: workspace }).catch(() => null)
  const cancel = async () => (await tell('cancel'))?.state === 'connected'
  onCancel(cancel)
  const begun = await tell('start')
  if (begun?.state === 'connected') return 'connected'
  if (begun?.state !== 'waiting') return null
  return {
    id: flow,
    url: begun.url,
    async poll() {
      const now = await tell('status')
      return now && { status: now.state }
    },
    cancel,
  }
}
