/**
 * Twelve windows ask twelve times for the same list. Equal questions share one answer as long as nothing can have
 * changed it: every write, and every event that a page hears, ends the sharing, so whoever asks after that gets the new
 * state.
 */
import type { Clock } from '#core/clock.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import type { AllowedPath } from '#core/routes/allowed.ts'

/** Lists, settings, plugins and git: an answer to these serves for a moment after it was asked for, too. */
const lasting = new Set<string>([
  '/v1/threads/summary',
  '/v1/sessions/summary',
  '/v1/sessions',
  '/v1/agent-runs',
  '/v1/automations',
  '/v1/config',
  '/v1/providers',
  '/v1/apps/plugins',
  '/v1/workspace/status',
  '/v1/workspace/diff',
  '/v1/changes',
  '/v1/diff',
  '/v1/git',
  '/v1/worktrees',
  '/api/plugins',
] satisfies AllowedPath[])

const lastsMs = 1_000

export type Sharing = ReturnType<typeof createSharing>

/** Only plain questions are equal. What a terminal has written is never given twice. */
export const canShare = ({ method, path, body, operationKey, ifMatch, artifactBinding }: RequestEnvelope) =>
  method === 'GET' &&
  [body, operationKey, ifMatch, artifactBinding].every((own) => own === undefined) &&
  !path.includes('/terminals/')

export function createSharing(clock: Clock) {
  const answers = {
    engine: new Map<string, Promise<RequestResult>>(),
    platform: new Map<string, Promise<RequestResult>>(),
  }
  return {
    /** `from` names the service and the key to it: another person, or a restarted Engine, has another one. */
    read(target: 'engine' | 'platform', path: string, from: string, ask: () => Promise<RequestResult>) {
      const shared = answers[target]
      const key = `${from} ${path}`
      const known = shared.get(key)
      if (known) return known
      const began = clock.now()
      const answer = ask()
      const forget = () => {
        if (shared.get(key) === answer) shared.delete(key)
      }
      shared.set(key, answer)
      void answer.then(({ status }) => {
        const left = status < 300 && lasting.has(path.split('?', 1)[0]!) ? began + lastsMs - clock.now() : 0
        if (left > 0) clock.after(left, forget)
        else forget()
      }, forget)
      return answer
    },
    /** Something has changed there. All Engines work on one store, so what changes one answer can change any. */
    end(target: 'engine' | 'platform') {
      answers[target].clear()
    },
  }
}
