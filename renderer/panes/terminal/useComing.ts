/** What the pane does by itself: it runs a command from a message, opens a first shell, and takes the focus when called. */
import { useEffect, useEffectEvent, useState } from 'react'
import { usePaneFocus } from '#renderer/panes/panel/paneFocus.ts'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { subscribePendingShellCommand, takePendingShellCommand } from '#renderer/shell/stores/shellCommand.ts'
import type { LocalTabs, LocalTabsState } from './localTabs.ts'
import type { ScreenControls } from './screen/TerminalScreen.tsx'
import type { useLocalPlace } from './useLocalTabs.ts'

interface Coming {
  local: LocalTabs
  state: LocalTabsState
  place: ReturnType<typeof useLocalPlace>
  canOpen: boolean
  visible: boolean
  /** Nothing is there, and that is sure. */
  isEmpty: boolean
}

/** A command that comes while a shell is being opened waits for its turn. */
export function useCommands({ local, state, place, canOpen, visible }: Coming): void {
  const [handed, setHanded] = useState(0)
  useEffect(() => subscribePendingShellCommand(() => setHanded((before) => before + 1)), [])
  const isFree = visible && place.isKnown && state.terminals !== null && !state.isOpening
  const take = useEffectEvent(() => {
    const command = takePendingShellCommand()
    if (command !== null && canOpen) void local.open({ command })
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another command is the reason to look
  useEffect(() => {
    if (isFree) take()
  }, [isFree, handed])
}

/** Somebody who opens an empty pane wants a shell. Who has closed the last one doesn't. */
export function useFirstShell({ local, state, place, canOpen, visible, isEmpty }: Coming): void {
  const isMissing = visible && isEmpty && state.terminals !== null && !state.hasBegun && !state.isOpening
  const mayOpen = isMissing && canOpen && place.isKnown && place.hasFolder
  const open = useEffectEvent(() => void local.open({ focus: false }))
  useEffect(() => {
    if (mayOpen) open()
  }, [mayOpen])
}

/** Only the person gives a terminal the focus, and not when they are elsewhere by the time it is there. */
export function useWantedFocus(
  local: LocalTabs,
  wanted: LocalTabsState['wanted'],
  key: string | null,
  controls: ScreenControls | undefined,
): void {
  usePaneFocus('terminal', controls !== undefined, () => controls?.focus())
  const take = useEffectEvent(() => {
    const stillWaits = key === null ? null : local.takeWanted(key)
    // What is typed in another terminal meanwhile is meant for one.
    if (stillWaits && (stillWaits() || focusedElement()?.closest('[data-terminal-pane]'))) controls?.focus()
  })
  useEffect(() => {
    if (wanted && controls) take()
    // What had it went with its terminal. Left on nothing, it would go to the composer, and the next command with it.
    else if (wanted && !focusedElement()) giveFocus(document.querySelector<HTMLElement>('[data-terminal-new]'))
  }, [wanted, controls])
}
