/*
 * Shows where an account connector stands as a status line, with mark and word both taken from one
 * text key.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { type AccountConnectorRow, accountRowStateKey } from './connectorRows.ts'

/**
 * States that are not listed here get the 'off' mark, yet keep their own translated word.
 */
const marks: Partial<Record<TextKey, string>> = {
  'account.sign_in_again': 'needs-you',
  'state.blocked': 'blocked',
  'account_connectors.verified': 'ready',
  'account_connectors.signed_in': 'ready',
}

export function AccountConnectorState({ row, detail }: { row: AccountConnectorRow; detail?: ReactNode }): ReactNode {
  const key = accountRowStateKey(row)
  return <StatusLine state={marks[key] ?? 'off'} word={translate(key)} detail={detail || null} />
}
