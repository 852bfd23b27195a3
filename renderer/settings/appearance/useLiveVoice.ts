/** With whom the person talks, as the host keeps it. Changes run one at a time, and only the newest answer counts. */
import { useEffect, useRef, useState } from 'react'
import type { LiveVoiceSettingsCommand, LiveVoiceSettingsView } from '#core/records/voice.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'

export type LiveVoice = Extract<LiveVoiceSettingsView, { ok: true }>['settings']

export function useLiveVoice() {
  const { api } = useSettingsWindow()
  const [settings, setSettings] = useState<LiveVoice | null>(null)
  const [problem, setProblem] = useState<TextKey | null>(null)
  const [isBusy, setBusy] = useState(false)
  // A ref, because the running functions must see a change at once and not after the next render.
  // `last` numbers the questions; `isChanging` marks a running change.
  const turns = useRef({ last: 0, isChanging: false })

  async function ask(command: LiveVoiceSettingsCommand) {
    const turn = ++turns.current.last
    // A missing method gives undefined and a rejected call gives null, so both end in the failure
    // branch below.
    const view = await api.liveVoiceSettings?.(command).catch(() => null)
    // If a read took turn 1 and a change turn 2, the read's late answer finds 2 here and is
    // dropped.
    if (turn !== turns.current.last) return
    if (view?.ok) {
      setSettings(view.settings)
      return setProblem(null)
    }
    // A failed read leaves nothing to show, but a failed change keeps the last known settings.
    const isRead = command.command === 'get'
    if (isRead) setSettings(null)
    if (view?.reason === 'unavailable') return setProblem('vuzez.voice.storage')
    setProblem(isRead ? 'common.not_available' : 'settings.not_saved')
  }

  async function run(command: LiveVoiceSettingsCommand) {
    // A second change is dropped, not queued.
    if (turns.current.isChanging) return
    turns.current.isChanging = true
    setBusy(true)
    await ask(command)
    turns.current.isChanging = false
    setBusy(false)
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: what it needs stays the same
  useEffect(() => {
    const { current } = turns
    const read = () => {
      // A read during a change would take a newer turn, and the change's own answer would then be
      // thrown away.
      if (!current.isChanging) void ask({ command: 'get' })
    }
    read()
    addEventListener('focus', read)
    return () => {
      // Makes answers still under way count as outdated.
      current.last++
      removeEventListener('focus', read)
    }
  }, [api])

  return { settings, problem, isBusy, run }
}
