/*
 * Draws the choice of kind and the one text field that serves commands and addresses alike. It
 * holds no state: both controls report kind and target together through `onChange`, and the parent
 * passes them back.
 */
import type { ReactNode, Ref } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { CONNECTOR_KINDS, type ConnectorKind } from './destination.ts'

interface TargetFieldsProps {
  kind: ConnectorKind
  target: string
  /** It can't be written here, and this is why. */
  fixed?: string | undefined
  /** The id of what is wrong with it. */
  describedBy?: string | undefined
  onChange(kind: ConnectorKind, target: string): void
  ref?: Ref<HTMLInputElement>
}

/**
 * `http` and `sse` both take an address, so they share a label and a placeholder.
 */
const isElsewhere = (kind: ConnectorKind) => kind !== 'command'

/** Whether the connector is a command or an address, and which. */
export function TargetFields({ kind, target, fixed, describedBy, onChange, ref }: TargetFieldsProps): ReactNode {
  // Switching between `http` and `sse` keeps the typed address. Switching to or from `command`
  // empties the field, since a command is no address. A `fixed` text makes the field read-only and
  // takes the place of the `sse` note.
  return (
    <>
      <SegmentedControl
        aria-label={translate('connectors.add.kind')}
        value={kind}
        onValueChange={(next) => onChange(next, isElsewhere(next) === isElsewhere(kind) ? target : '')}
        options={CONNECTOR_KINDS.map((value) => ({ value, label: translate(`connectors.kind.${value}`) }))}
      />
      <TextField
        ref={ref}
        mono
        label={translate(isElsewhere(kind) ? 'connectors.add.url' : 'connectors.add.command')}
        placeholder={isElsewhere(kind) ? 'https://' : 'npx -y @modelcontextprotocol/server-everything'}
        description={fixed ?? (kind === 'sse' ? translate('connectors.add.sse_note') : undefined)}
        aria-describedby={describedBy}
        readOnly={fixed !== undefined}
        autoComplete="off"
        autoCapitalize="off"
        spellCheck={false}
        value={target}
        onValueChange={(next) => onChange(kind, next)}
      />
    </>
  )
}
