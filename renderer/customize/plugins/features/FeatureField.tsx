/*
 * Draws one setting of a feature: its name, its description, a way back to the default and a
 * control that fits its kind. Nothing is kept here: the value comes from the parent's draft, and
 * each edit or reset goes back through `onChange`. What comes back may still be unfinished text in
 * a number field, so the parent has to check it before saving.
 */
import type { ReactNode } from 'react'
import { readableId } from '#renderer/foundation/texts/names.ts'
import type { CatalogSettingsField } from '#renderer/apps/features/settingsFields.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { Input } from '#renderer/kit/field/Input.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { isSame, settingValueText, typedNumber } from './draft.ts'
import styles from './features.module.css'

interface FeatureFieldProps {
  field: CatalogSettingsField
  value: unknown
  disabled: boolean
  onChange(value: unknown): void
}

export function FeatureField({ field, value, disabled, onChange }: FeatureFieldProps): ReactNode {
  const { key, label, description, default: usual } = field
  const name = label || readableId(key)
  // A field without a default never counts as changed and so has no reset. Values are compared as
  // JSON text, so with a default of 1 the unfinished text "1." counts as changed.
  const isChanged = usual !== undefined && !isSame(value, usual)
  return (
    <div className={styles.field}>
      <div>
        <b>{name}</b>
        {isChanged && <small>{translate('plugins.config.overridden')}</small>}
        {description && <p>{description}</p>}
      </div>
      {isChanged && (
        <Button
          variant="ghost"
          data-size="compact"
          aria-label={`${translate('settings.reset')}: ${name}`}
          disabled={disabled}
          onClick={() => onChange(usual)}
        >
          {translate('settings.reset')}
        </Button>
      )}
      <Control {...{ field, value, disabled, onChange, name }} />
    </div>
  )
}

/**
 * The kind chooses the control. Whatever isn't a boolean or a select with options ends in the text
 * field, so a select whose options are missing can still be edited.
 */
function Control({ field, value, disabled, onChange, name }: FeatureFieldProps & { name: string }) {
  const { kind, options } = field
  if (kind === 'boolean') {
    return <Switch aria-label={name} checked={Boolean(value)} disabled={disabled} onCheckedChange={onChange} />
  }
  // A value that isn't a string is shown as the default, or else as the first option. That is for
  // display only; the draft keeps its value until the person picks one.
  if (kind === 'select' && options?.length) {
    return (
      <Select
        label={name}
        value={typeof value === 'string' ? value : settingValueText(field.default ?? options[0]!.value)}
        options={options.map((option) => ({ value: option.value, label: option.label || option.value }))}
        disabled={disabled}
        onValueChange={onChange}
      />
    )
  }
  // In a number field "12" is passed on as the number 12, while "1." stays text, since turning it
  // into 1 would swallow the point before "1.5" is written. The input mode only hints at a
  // keyboard, so "abc" gets into the draft too, and saving refuses it.
  return (
    <Input
      className={fields.box}
      aria-label={name}
      inputMode={kind === 'number' ? 'decimal' : undefined}
      value={settingValueText(value)}
      disabled={disabled}
      onValueChange={(text) => onChange(kind === 'number' ? typedNumber(text) : text)}
    />
  )
}
