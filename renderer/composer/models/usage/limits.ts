/** How much the agent programs on this computer may still do, by their own plans. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { probeExternalAgents } from '#renderer/shell/pieces/usage/probeAgents.ts'

/**
 * One limit of an agent in the form that is shown: the share already used is turned into the share
 * that is left.
 */
export interface LimitWindow {
  name: string
  /** 0 to 100; null when the agent doesn't say. */
  percentLeft: number | null
  /** A date as a text. */
  resetsAt: string | null
}

/** Without windows it tells nothing of its limits. */
export interface AgentQuota {
  id: string
  name: string
  windows: LimitWindow[]
}

/** Of the agents that are installed. */
export async function loadAgentQuotas(host: EngineHost & Pick<HostApi, 'state'>): Promise<AgentQuota[]> {
  // Both requests run side by side. Any outcome of the quota request other than 'done' becomes
  // null, which costs the windows but not the agents.
  const [probe, told] = await Promise.all([
    probeExternalAgents(host),
    ask(host, 'GET /v1/agents/external/quota').then(({ kind, body }) => (kind === 'done' ? body?.agents : null)),
  ])
  // The probe decides who is listed, so without its list the quotas that were told are dropped
  // too.
  if (probe.kind !== 'ready' || probe.value.kind !== 'available') return []
  const quotas = new Map(told?.map(({ id, quota }) => [id, quota]))
  return probe.value.agents
    .filter(({ found }) => found)
    .map(({ id, name }) => {
      const quota = quotas.get(id)
      // An agent without a known quota stays in the list with no windows.
      const windows = quota?.status === 'known' ? (quota.windows ?? []) : []
      return {
        ...{ id, name },
        windows: windows.map(({ name, used_percent: used, resets_at: resetsAt = null }) => ({
          ...{ name, resetsAt },
          percentLeft: percentLeft(used),
        })),
      }
    })
}

/**
 * 82 used leaves 18; 130 used is held at 0, and -5 at 100. A missing number gives null and not 0,
 * so that unknown doesn't look used up.
 */
const percentLeft = (used: number | null | undefined) =>
  typeof used === 'number' ? Math.round(Math.min(100, Math.max(0, 100 - used))) : null

export const usageTone = (percentLeft: number) =>
  percentLeft >= 25 ? 'live' : percentLeft >= 10 ? 'attention' : 'danger'

/** Agents write them in many ways: "5_hours", "Weekly". */
const windows: readonly [names: string[], label: TextKey][] = [
  [['5h', 'fivehour', '5hour', '5hours'], 'usage.limit.5h'],
  [['daily', 'day', '24h'], 'usage.limit.daily'],
  [['weekly', 'week', '7d'], 'usage.limit.weekly'],
  [['monthly', 'month'], 'usage.limit.monthly'],
]

export function usageWindowLabel(name: string): string {
  // "5_hours" becomes "5hours", which the first row of the table holds.
  const plain = name.toLowerCase().replace(/[\s_-]/g, '')
  const [, label] = windows.find(([names]) => names.includes(plain)) ?? []
  if (label) return translate(label)
  // A name that isn't in the table is shown itself, cut to 40; if only control characters or
  // blanks were in it, the generic label stands in.
  const own = name
    .replace(/\p{Cc}/gu, '')
    .trim()
    .slice(0, 40)
  return own || translate('usage.limit.generic')
}

export function usageResetText(resetsAt: string | null, now = Date.now()): string | null {
  // Null and a text that isn't a date both end as NaN, which Math.floor passes on to the next
  // check.
  const left = Math.floor((Date.parse(resetsAt ?? '') - now) / 60_000)
  if (Number.isNaN(left)) return null
  // A moment that has already passed gives a negative number and lands here too.
  if (left < 1) return translate('usage.resets_soon')
  // 1565 minutes give 1 day, 2 hours and 5 minutes; once there are days, the minutes aren't shown.
  const [d, h, m] = [Math.floor(left / 1440), Math.floor((left % 1440) / 60), left % 60]
  if (d > 0) return translate('usage.resets_dh', { d, h })
  return h > 0 ? translate('usage.resets_hm', { h, m }) : translate('usage.resets_m', { m })
}
