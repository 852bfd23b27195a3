/** A screen for each kind of terminal. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { folderLabel } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TerminalSummary } from '#core/records/terminals.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { usePortsPlace } from '#renderer/panes/ports/usePorts.ts'
import type { LocalTabs } from './localTabs.ts'
import { TerminalScreen, type TerminalScreenProps } from './screen/TerminalScreen.tsx'
import { EngineTerminalTransport, type EngineTransport } from './transport/engine.ts'
import type { EngineTerminal } from './transport/listing.ts'
import { LocalTerminalTransport } from './transport/local.ts'
import type { EngineTabs } from './useEngineTabs.ts'

/**
 * What the owner passes for either kind; the two components below fill in the rest of the props.
 */
type Shared = Pick<TerminalScreenProps, 'name' | 'onTitle' | 'register'>

/** Whoever goes to another conversation finds the same shell, and would type for the wrong copy of the files. */
function useElsewhere({ place, profile }: TerminalSummary): string | null {
  const own = usePortsPlace()
  const { workspace, scratchFolder } = useHost(({ state }) => state)
  // Null means that there is no place of its own to compare with, and the workspace of the host is
  // taken.
  const other = own === null ? workspace : own
  // No notice without a folder to compare, for a terminal with a profile, or when both paths are
  // the same.
  if (!other || profile || samePath(place, other)) return null
  return translate('terminal.elsewhere', {
    folder: folderLabel(place, scratchFolder),
    other: folderLabel(other, scratchFolder),
  })
}

export function LocalTerminalScreen({
  terminal,
  tabs,
  onClose,
  onEnd,
  ...shared
}: Shared & {
  terminal: TerminalSummary
  tabs: LocalTabs
  onClose(): void
  onEnd(id: string): Promise<boolean>
}): ReactNode {
  const { id } = terminal
  const api = useHost(({ api }) => api.terminal)!
  const notice = useElsewhere(terminal)
  // useScreen calls this once per mounting, when the emulator is ready. A changed id alone doesn't
  // connect again; another terminal needs a new mounting.
  const connect = () => LocalTerminalTransport(api, id, { end: () => onEnd(id), heard: () => tabs.heard(id) })
  const deeds = { onRestart: () => void tabs.restart(id), onClose }
  return <TerminalScreen {...shared} {...deeds} id={id} connect={connect} notice={notice} />
}

export function EngineTerminalScreen({
  terminal,
  engine,
  onSwitch,
  ...shared
}: Shared & { terminal: EngineTerminal; engine: EngineTabs; onSwitch(): void }): ReactNode {
  const [notice, setNotice] = useState<string | null>(null)
  // Keeps the transport that connect made within reach of the effect below. Nothing is drawn from
  // it, so it needs no state.
  const transport = useRef<EngineTransport>(null)
  const { lost } = terminal
  useEffect(() => {
    if (lost) transport.current?.halt()
  }, [lost])

  function connect() {
    // The scope must be set by the time the screen connects, as the assertion takes it for
    // granted.
    transport.current = EngineTerminalTransport(engine.scope!, terminal.id, { notice: setNotice, lost: engine.look })
    return transport.current
  }
  // Offers the switch for a lost terminal, except for one that is "missing", which gets no notice.
  const after = lost && lost !== 'missing' && (
    <>
      {translate('terminal.reset')}
      <Button variant="ghost" onClick={onSwitch}>
        {translate('terminal.switch')}
      </Button>
    </>
  )
  // Any loss marks the screen as stopped, even if the shell reported no end. From then on the
  // transport's own notice gives way to the one above. No onRestart or onClose is passed here, so
  // the footer has its text but no buttons.
  return (
    <TerminalScreen
      {...shared}
      id={terminal.id}
      connect={connect}
      isStopped={lost !== null}
      notice={lost ? after : notice}
    />
  )
}
