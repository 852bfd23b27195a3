/** What a name after a slash in the composer reaches. */
import type { ActionId } from './order.ts'
import { ACTIONS } from './registry.ts'

/** 'composer': the composer does it itself. 'terminal': it means nothing on a desktop. 'later': not there yet. */
export interface SlashGap {
  kind: 'composer' | 'terminal' | 'later'
}

export type SlashEntry = { kind: 'action'; id: ActionId } | SlashGap

const gaps = (kind: SlashGap['kind'], names: string) => names.split(/\s+/).map((name) => [name, { kind }] as const)

/** Names that the agent knows in a terminal, and that no action answers here. */
export const SLASH_GAPS: ReadonlyMap<string, SlashGap> = new Map([
  ...gaps('composer', 'queue status'),
  ...gaps(
    'terminal',
    `stash exit fullscreen inline pin title color statusline workbar hotbar transcript turn verbose structcopy
     preview-request tools system`,
  ),
  ...gaps(
    'later',
    `attach note share tree branch save load relay purge balance change links init memory anchor constitution task
     network lsp agent rlm lane workflow workflows auto advisor router modeldb translate voice voicesend voicecontrol rc`,
  ),
])

export const canonicalSlashName = (name: string): string => (name === 'pet' ? 'vuzez' : name)

/** An action goes before a gap of the same name. */
export function lookupSlashName(name: string): SlashEntry | null {
  const action = ACTIONS.find(({ slash }) => slash?.includes(canonicalSlashName(name)))
  return action ? { kind: 'action', id: action.id } : (SLASH_GAPS.get(name) ?? null)
}

export const allSlashNames = (): string[] =>
  [...new Set([...ACTIONS.flatMap(({ slash = [] }) => slash), ...SLASH_GAPS.keys()])].sort()

/** Offered whatever the Engine lists. */
export const hostSlashNames = (): string[] => ACTIONS.flatMap(({ hostSlash, slash = [] }) => (hostSlash ? slash : []))
