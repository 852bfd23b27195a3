/*
 * Joins the person's shells and the agent's terminals into one list of tabs, the person's first.
 * Each tab carries the record it came from, and a title kept under its key wins over the name
 * derived here.
 */
import type { TerminalProfile, TerminalSummary } from '#core/records/terminals.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { localKey } from './localTabs.ts'
import type { EngineTerminal } from './transport/listing.ts'

/** A terminal of the person's or one of the agent's, as the pane lists both. */
export interface TerminalTab {
  key: string
  name: string
  local?: TerminalSummary
  engine?: EngineTerminal
}

export const profileName = ({ kind, name }: TerminalProfile): string => `${kind.toUpperCase()} · ${name}`

export const engineKey = (id: string): string => `engine:${id}`

export function tabsOf(
  locals: readonly TerminalSummary[],
  engines: readonly EngineTerminal[],
  titles: Readonly<Record<string, string>>,
): TerminalTab[] {
  const tabs: TerminalTab[] = [
    ...locals.map((local) => ({
      key: localKey(local.id),
      name: local.profile ? profileName(local.profile) : translate('terminal.local', { n: local.serial }),
      local,
    })),
    ...engines.map((engine) => ({ key: engineKey(engine.id), name: engine.name, engine })),
  ]
  // Only a missing title falls back to the derived name; an empty string would stay, as `??`
  // passes over null and undefined alone.
  return tabs.map((tab) => ({ ...tab, name: titles[tab.key] ?? tab.name }))
}
