/*
 * Shows the engine's switch for tool details as a choice between two levels of detail. The value
 * comes from the schema row, and a choice goes back through the config writer; nothing is kept
 * here in between. A row that isn't editable shows a chip and a disabled control.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { SetElsewhereChip, SettingOrigin } from '#renderer/settings/schemaRows/SchemaRows.tsx'
import { schemaRowValue, useConfigWriter, useSchemaRow } from '#renderer/settings/schemaRows/schema.ts'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'

const KEY = 'show_tool_details'

export function TranscriptDetailRow(): ReactNode {
  const write = useConfigWriter()
  const row = useSchemaRow(KEY)
  // Without a schema row there is nothing to show or write. The hooks are above, so that they run
  // on every draw.
  if (!row) return null

  // The value is compared as text: 'true' means verbose, and anything else counts as default.
  const shown = schemaRowValue(row) === 'true' ? 'verbose' : 'default'
  const choose = (detail: 'default' | 'verbose') => {
    // Choosing what already shows writes nothing. Otherwise 'verbose' is written as 'true' and
    // 'default' as 'false', so a reset stores 'false' and doesn't remove the key.
    if (detail !== shown) void write(KEY, String(detail === 'verbose'))
  }
  return (
    <SettingRow
      id="transcript_detail"
      label={translate('settings.row.transcript_detail')}
      line={translate('settings.row.transcript_detail.line')}
      origin={<SettingOrigin row={row} />}
      control={
        <>
          {!row.editable && <SetElsewhereChip />}
          {row.editable && shown === 'verbose' && (
            <Button variant="ghost" data-reset="transcript_detail" onClick={() => choose('default')}>
              {translate('settings.reset')}
            </Button>
          )}
          <SegmentedControl
            aria-label={translate('settings.row.transcript_detail')}
            value={shown}
            disabled={!row.editable}
            onValueChange={choose}
            options={[
              { value: 'default', label: translate('settings.transcript.default') },
              { value: 'verbose', label: translate('settings.transcript.verbose') },
            ]}
          />
        </>
      }
    />
  )
}
