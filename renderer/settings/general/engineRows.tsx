/** What the Engine obeys in all conversations. */
import { type ReactNode, useState } from 'react'
import { FullAccessDialog } from '#renderer/composer/permissions/FullAccessDialog.tsx'
import { permissionModeOptions, postureOptions } from '#renderer/foundation/permissions/options.ts'
import {
  type PermissionPosture,
  parsePermissionMode,
  parsePosture,
  postureSetting,
} from '#renderer/foundation/permissions/words.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  SchemaSelectRow,
  SchemaToggleRow,
  SetElsewhereChip,
  SettingOrigin,
  WriteDefaultButton,
} from '#renderer/settings/schemaRows/SchemaRows.tsx'
import { schemaRowValue, useConfigWriter, useSchemaRow } from '#renderer/settings/schemaRows/schema.ts'
import { PercentInput } from '#renderer/shell/pieces/settings/inputs.tsx'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'

/**
 * Values are translated both ways. The text of the setting goes through `parsePosture` to be
 * matched with an option, and a pick goes through `postureSetting` to become what is written. Both
 * have to stay in step, or a saved choice would not be found again among the options. Full access
 * alone is given a dialog to confirm it.
 */
export function PermissionPostureRow(): ReactNode {
  const row = useSchemaRow('permission_posture')
  // Undefined while the schema has no such row or the row lists no options; `postureOptions` has
  // to cope with that.
  const offered = row?.options?.map(({ value }) => value)
  return (
    <SchemaSelectRow
      id="permission_posture"
      options={postureOptions(offered, parsePosture(schemaRowValue(row)))}
      showDetail
      normalize={(text) => parsePosture(text) ?? ''}
      toWire={(value) => postureSetting(value as PermissionPosture)}
      confirm={{ value: 'full_access', Dialog: FullAccessDialog }}
    />
  )
}

export const DefaultModeRow = (): ReactNode => (
  <SchemaSelectRow id="default_mode" options={permissionModeOptions()} normalize={parsePermissionMode} />
)

/**
 * A visible managed setting takes the place of the switch: its value becomes the hint and the chip
 * stands where the control was, so nothing can be written from here. The row keeps the id
 * 'allow_shell' either way, so it is found under the same name.
 */
export function AllowShellRow(): ReactNode {
  const managed = useSchemaRow('managed_allow_shell')
  if (!managed?.visible) return <SchemaToggleRow id="allow_shell" />
  return (
    <SettingRow
      id="allow_shell"
      label={translate('settings.row.allow_shell')}
      line={translate('settings.row.allow_shell.line')}
      extra={<p className={styles.hint}>{managed.value}</p>}
      control={<SetElsewhereChip />}
    />
  )
}

/**
 * One string serves as schema key, as config key for the write and as row id, and the page's
 * catalogue uses it as well.
 */
const THRESHOLD = 'auto_compact_threshold_percent'

/**
 * A number that is typed comes back through `onCommit` and is written; a complaint about it comes
 * through `onProblem` and is shown below as an alert. The shown value is 80 when the schema gives
 * none, and passes through a number on its way, so '85.0' appears as '85'. A row that can't be
 * edited disables the field and swaps the reset button for the chip.
 */
export function AutoCompactThresholdRow(): ReactNode {
  const row = useSchemaRow(THRESHOLD)
  const write = useConfigWriter()
  const [problem, setProblem] = useState<string | null>(null)
  // Only after the hooks, whose order must not change once the row arrives.
  if (!row) return null

  const label = translate('settings.row.auto_compact_threshold_percent')
  // Serves the field and the reset button. An old complaint is cleared before the write, so it
  // doesn't outlast a good number. The promise is returned for the field to wait on; the reset
  // lets it go.
  function change(percent: string) {
    setProblem(null)
    return write(THRESHOLD, percent)
  }
  return (
    <SettingRow
      id={THRESHOLD}
      label={label}
      line={translate('settings.row.auto_compact_threshold_percent.line')}
      origin={<SettingOrigin row={row} />}
      extra={
        problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )
      }
      control={
        <>
          {row.editable ? (
            <WriteDefaultButton row={row} name={(value) => `${value} %`} onReset={(value) => void change(value)} />
          ) : (
            <SetElsewhereChip />
          )}
          <PercentInput
            label={label}
            value={String(Number(schemaRowValue(row) ?? 80))}
            min={10}
            max={100}
            whole
            disabled={!row.editable}
            onCommit={change}
            onProblem={setProblem}
          />
        </>
      }
    />
  )
}
