/**
 * What it takes to get a coding agent of another maker going: commands that the person copies, or finds typed in a terminal.
 * Nothing here runs one.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import { findSetupCommand, type SetupCommand } from '#renderer/foundation/page/setupCommands.ts'
import { SHOW_TERMINAL_EVENT } from '#renderer/foundation/routes/navigation.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { isCliRunnable } from './lines.ts'

export interface SetupAction {
  key: 'install' | 'update' | 'terminal' | 'login'
  label: TextKey
  command: string
  /** Typed into a new terminal, not copied. */
  terminal: boolean
}

const quoted = (command: string | null | undefined) => (command ? findSetupCommand(`\`${command}\``) : null)

/** What would get it going now. Only a command that can be checked is ever offered. */
export function primarySetupAction({ found, needsUpdate, upgrade }: ExternalAgent, terminal: boolean) {
  const command = quoted(upgrade)?.command
  if (!command || (found && !needsUpdate)) return null
  const action: SetupAction = found
    ? { key: 'update', label: 'plugins.update', command, terminal }
    : { key: 'install', label: 'plugins.install', command, terminal }
  return action
}

/** Signing in to it, where there is a terminal for that. */
export function signInAction({ found, login }: ExternalAgent): SetupAction | null {
  const command = found ? quoted(login)?.command : undefined
  return command ? { key: 'terminal', label: 'connect.service.open_login', command, terminal: true } : null
}

/** To copy, for whoever knows what to do with them. */
export function advancedSetupActions({ found, needsUpdate, upgrade, login }: ExternalAgent): SetupAction[] {
  const copy = (key: 'install' | 'update' | 'login', text: string | null | undefined): SetupAction[] => {
    const command = quoted(text)?.command
    return command ? [{ key, label: copyCommandLabel(key), command, terminal: false }] : []
  }
  if (!found) return copy('install', upgrade)
  return [...(needsUpdate ? copy('update', upgrade) : []), ...copy('login', login)]
}

/** `refusal`: what the Engine said when it was last asked about the agent. */
export function copySetupCommand(agent: ExternalAgent, refusal?: string | null): SetupCommand | null {
  const { found, needsUpdate, runnable, auth, reason, upgrade, login } = agent
  return (
    findSetupCommand(refusal) ??
    (isCliRunnable(agent) ? null : findSetupCommand(reason)) ??
    (!found || needsUpdate ? quoted(upgrade) : null) ??
    (found && (auth === 'signed_out' || !runnable) ? quoted(login) : null)
  )
}

export const copyCommandLabel = (kind: SetupCommand['kind']) => `connect.service.copy_${kind}` as const

/** Answers whether the command stands in a new terminal. The person looks at it and presses Enter. */
export async function runInTerminal({ terminal, state }: HostApi, command: string): Promise<boolean> {
  if (!terminal) return false
  const workspace = (await state().catch(() => null))?.workspace ?? null
  const opened = await terminal.open({ cols: 80, rows: 24 }, null, workspace).catch(() => null)
  if (opened?.kind !== 'open') return false
  if (!(await terminal.write(opened.id, command).catch(() => false))) return false
  dispatchEvent(new Event(SHOW_TERMINAL_EVENT))
  return true
}

/** Where an agent would work: the first folder that there is. */
export function agentWorkingFolder(
  cwd: string | null | undefined,
  state: { workspace: string | null; scratchFolder?: string | undefined; homeDir?: string | undefined } | null,
): string | null {
  const folders = [cwd, state?.workspace, state?.scratchFolder, state?.homeDir]
  return folders.map((folder) => folder?.trim()).find(Boolean) ?? null
}
