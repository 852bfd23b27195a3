/** A screen for each kind of terminal. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TerminalSummary } from '#core/records/terminals.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import type { LocalTabs } from './localTabs.ts'
import { TerminalScreen, type TerminalScreenProps } from './screen/TerminalScreen.tsx'
import { EngineTerminalTransport, type EngineTransport } from './transport/engine.ts'
import type { EngineTerminal } from './transport/listing.ts'
import { LocalTerminalTransport } from './transport/local.ts'
import type { EngineTabs } from './useEngineTabs.ts'

type Shared = Pick<TerminalScreenProps, 'name' | 'onTitle' | 'register'>

export function LocalTerminalScreen({
  terminal: { id },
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
  const api = useHost(({ api }) => api.terminal)!
  const connect = () => LocalTerminalTransport(api, id, { end: () => onEnd(id), heard: () => tabs.heard(id) })
  return <TerminalScreen {...shared} connect={connect} onRestart={() => void tabs.restart(id)} onClose={onClose} />
}

export function EngineTerminalScreen({
  terminal,
  engine,
  onSwitch,
  ...shared
}: Shared & { terminal: EngineTerminal; engine: EngineTabs; onSwitch(): void }): ReactNode {
  const [notice, setNotice] = useState<string | null>(null)
  const transport = useRef<EngineTransport>(null)
  const { lost } = terminal
  useEffect(() => {
    if (lost) transport.current?.halt()
  }, [lost])

  function connect() {
    transport.current = EngineTerminalTransport(engine.scope!, terminal.id, { notice: setNotice, lost: engine.look })
    return transport.current
  }
  const after = lost && lost !== 'missing' && (
    <>
      {translate('terminal.reset')}
      <Button variant="ghost" onClick={onSwitch}>
        {translate('terminal.switch')}
      </Button>
    </>
  )
  return <TerminalScreen {...shared} connect={connect} isStopped={lost !== null} notice={lost ? after : notice} />
}
