/*
 * Finds a folder to work in, asks for the agent's options there, and turns the answer into a short
 * note or none. look decides what to say, and check wraps it with the flags and clears what the
 * last round left. The refusal is kept apart from the note, because the text may hold a command
 * that can be copied.
 */
import { useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import { loadExternalAgentOptions } from '#renderer/foundation/engine/agentOptions.ts'
import { findSetupCommand } from '#renderer/foundation/page/setupCommands.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { agentWorkingFolder } from './setup.ts'

type Note = { key: TextKey } | { text: string }

/** Asks the Engine what an agent offers, which shows whether it can be started at all. */
export function useAgentCheck(api: HostApi, { id }: ExternalAgent, cwd: string | null | undefined) {
  // A ref changes at once, while isChecking waits for the next render. Two clicks within one
  // render would both get past a check of the state.
  const isRunning = useRef(false)
  const [isChecking, setChecking] = useState(false)
  const [note, setNote] = useState<Note | null>(null)
  const [refusal, setRefusal] = useState<string | null>(null)

  async function look(): Promise<Note | null> {
    // The host is asked for its folders only when cwd is blank; a failure there counts as no
    // state.
    const state = cwd?.trim() ? null : await api.state().catch(() => null)
    const folder = agentWorkingFolder(cwd, state)
    if (!folder) return { key: 'settings.needs_folder' }
    const options = await loadExternalAgentOptions(api, id, folder)
    if (options.kind === 'unreachable') return { key: 'connect.agents.unreachable' }
    if (options.kind === 'offered') return null
    setRefusal(options.message)
    // The button that copies the command says it already.
    if (findSetupCommand(options.message)) return null
    return options.message ? { text: options.message } : { key: 'connect.service.attention' }
  }

  async function check() {
    if (isRunning.current) return
    isRunning.current = true
    setChecking(true)
    setNote(null)
    setRefusal(null)
    setNote(await look())
    setChecking(false)
    isRunning.current = false
  }

  return { check: () => void check(), isChecking, note, refusal }
}
