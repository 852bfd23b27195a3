/** What pages are made of: cards of rows, of which only those show that have something to set and that the search has found. */
import { Fragment, type ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { SettingsEngineGate } from '#renderer/settings/schemaRows/SchemaRows.tsx'
import { AdvancedSettings, SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { useSettingsWindow } from './context.ts'

interface RowsSectionProps {
  title: TextKey
  /** By their ids. */
  rows: Readonly<Record<string, ReactNode>>
  /** They are the Engine's: without it, or what it says of its settings, the card says why. Some need only its values. */
  ofEngine?: boolean | 'values'
  action?: ReactNode
  /** Below the card. */
  children?: ReactNode
}

export function RowsSection({ title, rows, ofEngine = false, action, children }: RowsSectionProps): ReactNode {
  const { visible } = useSettingsWindow()
  const shown = Object.entries(rows).filter(([id]) => visible(id))
  if (shown.length === 0) return null
  const list = shown.map(([id, row]) => <Fragment key={id}>{row}</Fragment>)
  return (
    <SettingsSection title={translate(title)} action={action} below={children}>
      {ofEngine ? <SettingsEngineGate needsSchema={ofEngine === true}>{list}</SettingsEngineGate> : list}
    </SettingsSection>
  )
}

/** Folded away until one of its rows is looked for. */
export function AdvancedRows({ rows, children }: { rows: readonly string[]; children: ReactNode }): ReactNode {
  const { visible, matches, targetRow } = useSettingsWindow()
  if (!rows.some(visible)) return null
  const isSought = rows.some((id) => id === targetRow || matches?.has(id))
  return <AdvancedSettings forceOpen={isSought}>{children}</AdvancedSettings>
}
