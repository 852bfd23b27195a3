/*
 * Turns what is known of a connector into one status line for the list. The mark comes from the
 * record and the live state together, and its words are translated here.
 */
import type { ReactNode } from 'react'
import type { McpServer } from '#core/engine/connectors.ts'
import { type ConnectorLive, connectorStatus } from '#renderer/apps/connectors/status.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'

interface ConnectorStatusCellProps {
  server: McpServer
  live?: ConnectorLive | undefined
}

/** How a connector is doing, and what it wants of the person. */
export function ConnectorStatusCell({ server, live }: ConnectorStatusCellProps): ReactNode {
  const mark = connectorStatus(server, live)
  // No mark means there is no state to tell, and the line reads as off.
  if (!mark) return <StatusLine state="off" word={translate('connectors.off')} />
  // Translated first, because it is put into the longer text when the mark also says what is
  // wanted.
  const state = translate(mark.word)
  return (
    <StatusLine
      state={mark.state}
      word={mark.what ? translate('state.with', { state, what: translate(mark.what) }) : state}
    />
  )
}
