/**
 * Twelve windows ask twelve times for the same list. Equal questions share one answer as long as nothing can have
 * changed it: every write, and every event that a page hears, ends the sharing, so whoever asks after that gets the new
 * state.
 */
import type { Clock } from '#core/clock.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import type { AllowedPath } from '#core/routes/allowed.ts'

/** The folder and git change without a word to us: a window that asks again wants to know what is new. */
const unannounced = new Set<string>([
  '/v1/workspace/status',
  '/v1/workspace/diff',
  '/v1/changes',
  '/v1/diff',
  '/v1/git',
  '/v1/worktrees',
] satisfies AllowedPath[])

/** An answer to these, and to lists, settings and plugins, serves for a moment after it was asked for, too. */
const lasting = new Set<string>([
  ...unannounced,
  ...([
    '/v1/threads/summary',
    '/v1/sessions/summary',
    '/v1/sessions',
    '/v1/agent-runs',
    '/v1/automations',
    '/v1/config',
    '/v1/providers',
    '/v1/apps/plugins',
    '/api/plugins',
  ] satisfies AllowedPath[]),
])

const lastsMs = 1_000

export type Sharing = ReturnType<typeof createSharing>

/** Only plain questions are equal. What a terminal has written is never given twice. */
export const canShare = ({ method, path, body, operationKey, ifMatch, artifactBinding }: RequestEnvelope) =>
  method === 'GET' &&
  [body, operationKey, ifMatch, artifactBinding].every((own) => own === undefined) &&
  !path.includes('/terminals/')

interface Shared {
  answer: Promise<RequestResult>
  /** The windows that have asked for it. */
  askers: Set<unknown>
  isThere: boolean
}

export function createSharing(clock: Clock) {
  const answers = { engine: new Map<string, Shared>(), platform: new Map<string, Shared>() }
  return {
    /** `from` names the service and the key to it: another person, or a restarted Engine, has another one. */
    read(
      target: 'engine' | 'platform',
      path: string,
      from: string,
      window: unknown,
      ask: () => Promise<RequestResult>,
    ) {
      const shared = answers[target]
      const key = `${from} ${path}`
      const place = path.split('?', 1)[0]!
      const known = shared.get(key)
      if (known && !(known.isThere && known.askers.has(window) && unannounced.has(place))) {
        known.askers.add(window)
        return known.answer
      }
      const began = clock.elapsed()
      const own: Shared = { answer: ask(), askers: new Set([window]), isThere: false }
      const forget = () => {
        if (shared.get(key) === own) shared.delete(key)
      }
      shared.set(key, own)
      void own.answer.then(({ status }) => {
        own.isThere = true
        const left = status < 300 && lasting.has(place) ? began + lastsMs - clock.elapsed() : 0
        if (left > 0) clock.after(left, forget)
        else forget()
      }, forget)
      return own.answer
    },
    /** Something has changed there. All Engines work on one store, so what changes one answer can change any. */
    end(target: 'engine' | 'platform') {
      answers[target].clear()
    },
  }
}
