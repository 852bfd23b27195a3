/** How it stands with a coding agent of another maker, in one line. */
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import type { AgentChoices } from '#renderer/foundation/engine/agentOptions.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'

/**
 * Falsy parts drop out, the empty string among them, so the dot stands only between parts that are
 * there. With '1.2.0' missing and 'CLI' given, the answer is 'CLI' alone; with nothing left it is
 * '', which agentRowLine counts on.
 */
const joined = (...parts: (string | null | undefined | false)[]) => parts.filter(Boolean).join(' · ')

/**
 * Only a leading digit gets the 'v': '1.2.0' becomes 'v1.2.0', while 'v1.2.0' or a word stays as
 * it is.
 */
export const formatAgentVersion = (version: string): string => (/^\d/.test(version) ? `v${version}` : version)

const versionOf = ({ version }: ExternalAgent) => version && formatAgentVersion(version)

/** It runs as a command, once for each request. */
export const isCliRunnable = ({ found, runnable, transport }: ExternalAgent): boolean =>
  found && runnable && transport === 'cli'

/**
 * An unreachable acp is enough by itself. An agent that cannot run counts only when it comes with
 * a reason.
 */
const needsAttention = ({ acp, runnable, reason }: ExternalAgent) =>
  acp === 'unreachable' || (!runnable && Boolean(reason))

const found = (version: string | null | undefined) =>
  version ? translate('connect.service.found', { version }) : translate('connect.service.found_plain')

export function agentStatusLine(agent: ExternalAgent): string {
  const version = versionOf(agent)
  if (!agent.found) return translate('connect.service.not_found')
  // Needs both versions to fill the sentence; if either is missing, the cases below decide.
  if (agent.needsUpdate && version && agent.minimum) {
    return translate('connect.service.needs_update', { version, minimum: formatAgentVersion(agent.minimum) })
  }
  // Stands before needsAttention, so an agent that runs as a command is shown as found even where
  // its acp is unreachable.
  if (isCliRunnable(agent)) return joined(found(version), 'CLI')
  if (needsAttention(agent)) return translate('connect.service.attention')
  if (agent.acp !== 'adapter') return found(version)
  return version
    ? translate('connect.service.found_adapter', { version })
    : translate('connect.service.found_plain_adapter')
}

/** Shorter, for lists that say in other ways that it is there. `place`: the computer that it is on. */
export function agentRowLine(agent: ExternalAgent, place?: string): string {
  if (!agent.found) return translate('connect.service.not_found')
  if (isCliRunnable(agent)) return joined(versionOf(agent), 'CLI', place)
  if (needsAttention(agent)) return translate('connect.service.attention')
  // Here the empty string from joined matters: with neither version nor place, the plain words
  // step in.
  return joined(versionOf(agent), place) || translate('connect.service.found_plain')
}

/** "GPT-5 · 4 models · 3 thinking" */
export function agentModelsSummary(models: AgentChoices | null, levels: AgentChoices | null): string | null {
  if (!models) return null
  const { current, choices } = models
  // A current model that is not among the choices is shown by its raw value.
  const name = current && (choices.find(({ value }) => value === current)?.name ?? current)
  return joined(
    name,
    (choices.length > 1 || !current) && translatePlural('connect.agent.models', choices.length),
    levels && translatePlural('connect.agent.levels', levels.choices.length),
  )
}
