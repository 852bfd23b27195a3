/** Which requests begin new work of an agent: they wait while an update does, and keep the computer awake. */
import type { RequestEnvelope } from '#core/records/requests.ts'

const starts = {
  engine:
    /^\/v1\/(threads(\/[^/]+\/(turns|retry|compact|commands|turns\/[^/]+\/steer))?|automations\/[^/]+\/(missed\/)?run)$/,
  platform: /^\/(v1\/threads|api\/environments\/[^/]+\/setup-tests)$/,
}

export function isNewWorkRequest({ target, method, path, body }: RequestEnvelope) {
  if (method !== 'POST') return false
  const place = path.split('?', 1)[0]!
  if (starts[target].test(place)) return true
  if (target !== 'platform' || !/^\/v1\/threads\/[^/]+\/computer$/.test(place)) return false
  const kind = (body as { operation?: { kind?: unknown } | null } | null | undefined)?.operation?.kind
  return kind === 'turn' || kind === 'steer'
}
