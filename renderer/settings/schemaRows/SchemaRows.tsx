/** Rows for settings of the Engine, which says what there is to choose. */
import { type ComponentType, type ReactNode, useState } from 'react'
import type { SettingsSchemaRow } from '#core/engine/settings.ts'
import { NeedsEngine } from '#renderer/connect/gate/NeedsEngine.tsx'
import { resetDefaultMode } from '#renderer/foundation/engine/config.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import type { PickerOption } from '#renderer/kit/pickers/OptionContent.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import {
  defaultToWrite,
  isForgotten,
  schemaRowValue,
  settingOrigin,
  useConfigReport,
  useConfigWriter,
  useSchemaRow,
} from './schema.ts'

/**
 * Wraps rows that need a running Engine. NeedsEngine decides first whether they can show at all;
 * the check for the schema only comes inside it.
 */
interface SettingsEngineGateProps {
  /** The rows are made from what the Engine says of its settings: unread, there would be none. */
  needsSchema?: boolean
  children: ReactNode
}

/** Around the rows of a card that are the Engine's. */
export function SettingsEngineGate({ needsSchema = true, children }: SettingsEngineGateProps): ReactNode {
  const { host, api, ready, settled, schema } = useSettingsWindow()
  return (
    <NeedsEngine
      {...{ host, api, ready, settled }}
      folderNotice={translate('settings.needs_folder')}
      elsewhereNotice={translate('settings.open_desktop')}
    >
      {needsSchema && !schema ? <Unread /> : children}
    </NeedsEngine>
  )
}

/**
 * After a successful try the button makes way for the rows, so the focus goes to the card around
 * it.
 */
const handsFocusToCard = handsFocusWithin('section')

/**
 * Takes the place of all rows in the gate. Its button reloads through the settings window, and
 * when the schema arrives the gate shows the rows again.
 */
function Unread() {
  const { reload } = useSettingsWindow()
  return (
    <div role="alert" className={styles.row}>
      <p className={styles.words}>{translate('settings.unread')}</p>
      <Button ref={handsFocusToCard} onClick={reload}>
        {translate('action.try_again')}
      </Button>
    </div>
  )
}

/** Stands where a setting could be set back, if it could be changed here. */
export const SetElsewhereChip = (): ReactNode => <Chip tone="muted">{translate('settings.set_elsewhere')}</Chip>

/**
 * Says where the setting applies and, if it is saved or a default, that too. For "elsewhere" and
 * "unknown" only the scope is shown, while the data attribute still carries the exact origin.
 */
export function SettingOrigin({ row }: { row: SettingsSchemaRow }): ReactNode {
  const origin = settingOrigin(row)
  const scope = translate(row.key === 'default_mode' ? 'settings.search_third_party.scope' : 'connectors.this_computer')
  const whose = { saved: 'editor.saved', default: 'settings.default', elsewhere: null, unknown: null } as const
  const key = whose[origin]
  return (
    <span data-settings-origin={origin}>{key ? translate('common.pair', { a: scope, b: translate(key) }) : scope}</span>
  )
}

/** Once there is nothing to set back, the button is gone. */
export const handsFocusToRow = handsFocusWithin('[data-setting]', '[role="combobox"], [role="switch"], input')

interface WriteDefaultButtonProps {
  row: SettingsSchemaRow
  /** What the value is called. */
  name?(value: string): string
  /**
   * Gets the default as the Engine spells it, not the name shown on the button.
   */
  onReset(value: string): void
}

/**
 * Writes the default out as a value of its own, unlike the reset in SchemaSelectRow, which has the
 * stored value forgotten. Where defaultToWrite finds nothing to write, there is no button.
 */
export function WriteDefaultButton({ row, name = String, onReset }: WriteDefaultButtonProps): ReactNode {
  const value = defaultToWrite(row)
  if (value === null) return null
  return (
    <Button ref={handsFocusToRow} variant="ghost" data-reset={row.key} onClick={() => onReset(value)}>
      {translate('settings.write_default', { value: name(value) })}
    </Button>
  )
}

/** `id` is that of the row, and the Engine's name of the setting. */
export function SchemaToggleRow({ id }: { id: string }): ReactNode {
  const { visible } = useSettingsWindow()
  const write = useConfigWriter()
  const row = useSchemaRow(id)
  // Both have a say: the Engine's flag on the row, and the settings window by id. The hooks stand
  // above this return, because React needs them in the same order on each render.
  if (!row?.visible || !visible(id)) return null

  const label = translate(`settings.row.${id}`)
  // The Engine's values are strings. Anything but "true" is called off, just as the switch below
  // shows it.
  const name = (value: string) => translate(value === 'true' ? 'settings.on' : 'settings.off')
  return (
    <SettingRow
      {...{ id, label }}
      line={translate(`settings.row.${id}.line`)}
      origin={<SettingOrigin row={row} />}
      control={
        <>
          {row.editable ? (
            <WriteDefaultButton {...{ row, name }} onReset={(value) => void write(id, value)} />
          ) : (
            <SetElsewhereChip />
          )}
          <Switch
            aria-label={label}
            checked={schemaRowValue(row) === 'true'}
            disabled={!row.editable}
            onCheckedChange={(checked) => void write(id, String(checked))}
          />
        </>
      }
    />
  )
}

interface SchemaSelectRowProps {
  id: string
  options: readonly PickerOption[]
  /** It can't be changed now. */
  lock?: boolean
  /** Says below the row what the chosen option means. */
  showDetail?: boolean
  /** From what the Engine says to an option, and back. */
  normalize?(value: string | null): string
  /**
   * Has to fit normalize: if normalize(toWire(x)) isn't x, the picker won't show x as chosen after
   * it was written.
   */
  toWire?(value: string): string
  /** This value is only taken after a question. */
  confirm?: { value: string; Dialog: ComponentType<{ open: boolean; onAnswer(isWanted: boolean): void }> }
}

/**
 * The picker needs a string, also where the Engine has no value.
 */
const orEmpty = (value: string | null) => value ?? ''

export function SchemaSelectRow(props: SchemaSelectRowProps): ReactNode {
  const { id, options, lock = false, showDetail = false, normalize = orEmpty, toWire = String, confirm } = props
  const { visible, api } = useSettingsWindow()
  const write = useConfigWriter()
  const report = useConfigReport()
  const row = useSchemaRow(id)
  const [isForgetting, setForgetting] = useState(false)
  /** What is written if the person says yes. */
  const [pending, setPending] = useState<string | null>(null)
  if (!row || !visible(id)) return null

  // Compared in the picker's terms, so that several spellings of the Engine can lead to one
  // option.
  const current = normalize(schemaRowValue(row))
  // Undefined if the Engine holds a value that isn't on offer; the row then shows no detail.
  const chosen = options.find(({ value }) => value === current)
  // Locks the picker only. The reset button follows `lock` alone, to keep its focus while it
  // works.
  const isLocked = lock || isForgetting || !row.editable
  const label = translate(`settings.row.${id}`)

  // `option` is what the picker knows and is compared with; `text` is what gets written. The
  // question is only asked on the way to the guarded value: if that is already the current one, it
  // is written straight away.
  function choose(option: string, text: string) {
    if (confirm?.value === option && current !== option) setPending(text)
    else void write(id, text)
  }

  // Locks the picker until the outcome is reported, so that no new choice runs into the reset.
  async function forget(value: string) {
    setForgetting(true)
    await report(resetDefaultMode(api, value))
    setForgetting(false)
  }

  // Clearing the state closes the dialog, but `pending` here is still the value of this render, so
  // the write below gets the text that was asked about. A no writes nothing, and the picker never
  // left the old value.
  function answer(isWanted: boolean) {
    setPending(null)
    if (isWanted && pending !== null) void write(id, pending)
  }

  // Only a value that was really saved can be forgotten; with a mere default there is no reset
  // button.
  const stored = row.persisted && row.value ? row.value : null
  // A default that matches no option is named by its raw text.
  const nameOf = (text: string) => options.find(({ value }) => value === normalize(text))?.label ?? text
  // There are two ways back. A setting that can be forgotten drops its stored value; for others
  // the default is written through choose, so a default that needs a yes is asked about as well.
  const wayBack = isForgotten(row) ? (
    stored && (
      <Button
        ref={handsFocusToRow}
        variant="ghost"
        data-reset={id}
        // Disabled while it works, it would lose the focus.
        disabled={lock}
        onClick={() => void (isForgetting || forget(stored))}
      >
        {translate('settings.reset')}
      </Button>
    )
  ) : (
    <WriteDefaultButton row={row} name={nameOf} onReset={(text) => choose(normalize(text), text)} />
  )

  return (
    <>
      <SettingRow
        {...{ id, label }}
        line={translate(`settings.row.${id}.line`)}
        origin={<SettingOrigin row={row} />}
        extra={
          showDetail &&
          chosen?.detail && (
            <p className={styles.hint} data-setting-detail={id}>
              {chosen.detail}
            </p>
          )
        }
        control={
          <>
            {row.editable ? wayBack : <SetElsewhereChip />}
            <Select
              className={styles.value}
              label={label}
              value={current}
              options={options}
              disabled={isLocked}
              onValueChange={(value) => choose(value, toWire(value))}
            />
          </>
        }
      />
      {confirm && <confirm.Dialog open={pending !== null} onAnswer={answer} />}
    </>
  )
}
