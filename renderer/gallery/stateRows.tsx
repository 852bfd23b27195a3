/** The controls that nearly every page has. */
import { useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, type ButtonProps, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { FlaskIcon, SettingsIcon } from '#renderer/kit/icons/icons.ts'
import { Combobox } from '#renderer/kit/pickers/combobox/Combobox.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { LabelledSlider } from '#renderer/kit/slider/Slider.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import styles from './gallery.module.css'
import type { StateGridRow } from './StateGrid.tsx'
import { doNothing, permissionOptions, themeOptions } from './samples.ts'

/**
 * The key is translated within `draw`, so the text is looked up at each drawing and not when the
 * rows are made. The name stays untranslated: 'primary' gives 'Button · primary'.
 */
const buttonRow = (variant: ButtonProps['variant'], text: TextKey): StateGridRow => ({
  name: `Button · ${variant}`,
  has: ['loading'],
  draw: ({ disabled, loading }) => <Button {...{ variant, disabled, loading }}>{translate(text)}</Button>,
})

/**
 * A component of its own, because `draw` is a plain function and a hook needs a component to
 * belong to. Each cell that draws one keeps its own choice.
 */
function SampleSegments({ disabled }: { disabled: boolean }) {
  // Has to be one of the values in `themeOptions`, or no segment would be chosen at first. The
  // state is a plain string, so the compiler doesn't check that.
  const [value, setValue] = useState('dark')
  return (
    <SegmentedControl
      aria-label={translate('gallery.theme')}
      options={themeOptions()}
      {...{ value, disabled }}
      onValueChange={setValue}
    />
  )
}

/**
 * Holds its value like `SampleSegments`: the select is told what is chosen and reports a change,
 * which is stored here and handed back.
 */
function SampleSelect({ disabled }: { disabled: boolean }) {
  // The first of `permissionOptions`, so the cell opens with a choice already made, unlike
  // `SampleCombobox`.
  const [value, setValue] = useState('one')
  return (
    <Select
      className={styles.narrow}
      label={translate('glass.label')}
      options={permissionOptions()}
      {...{ value, disabled }}
      onValueChange={setValue}
    />
  )
}

function SampleCombobox({ disabled }: { disabled: boolean }) {
  // Null stands for nothing chosen, which is how it starts. The type is spelled out because null
  // alone would tell the compiler nothing about the strings that follow.
  const [value, setValue] = useState<string | null>(null)
  return (
    <Combobox
      className={styles.narrow}
      label={translate('palette.title')}
      openLabel={translate('gallery.open')}
      empty={translate('palette.no_match')}
      placeholder={translate('gallery.sample.placeholder')}
      options={permissionOptions()}
      presentation="auto"
      {...{ value, disabled }}
      onValueChange={setValue}
    />
  )
}

/**
 * The rows are made when the module loads, but `translate` is called only within `draw`. Moved out
 * of it, a text would stay in the language of that moment. The samples with state are drawn as
 * elements, not called as functions, since a call would hand their hooks to whoever draws the row.
 */
export const STATE_GRID_ROWS: readonly StateGridRow[] = [
  buttonRow('primary', 'approval.allow_once'),
  buttonRow('glass', 'action.try_again'),
  buttonRow('danger', 'actions.delete_button'),
  buttonRow('ghost', 'action.cancel'),
  {
    name: 'IconButton',
    draw: ({ disabled }) => (
      <IconButton label={translate('nav.settings')} icon={<SettingsIcon size={16} />} disabled={disabled} />
    ),
  },
  {
    name: 'Chip',
    // A press is taken by `doNothing`, so it changes nothing in the gallery.
    draw: ({ disabled }) => (
      <Chip icon={<FlaskIcon size={14} />} disabled={disabled} onClick={doNothing}>
        {translate('starter.fix_test')}
      </Chip>
    ),
  },
  {
    name: 'Toggle',
    // `defaultChecked` gives only the start; no state is kept here. The next row is the same
    // without it, and so shows the other position.
    draw: ({ disabled }) => <Switch aria-label={translate('glass.label')} defaultChecked disabled={disabled} />,
  },
  {
    name: 'Toggle · off',
    draw: ({ disabled }) => <Switch aria-label={translate('glass.label')} disabled={disabled} />,
  },
  {
    name: 'Toggle · neutral',
    draw: ({ disabled }) => (
      <Switch aria-label={translate('usage_card.line')} tone="neutral" defaultChecked disabled={disabled} />
    ),
  },
  { name: 'Segmented', draw: ({ disabled }) => <SampleSegments disabled={disabled} /> },
  {
    name: 'Slider',
    // 60 is only where the slider starts, as no `value` is passed to hold it there.
    draw: ({ disabled }) => (
      <LabelledSlider
        className={styles.narrow}
        label={translate('glass.label')}
        defaultValue={60}
        disabled={disabled}
      />
    ),
  },
  {
    name: 'Field',
    // No value is given, so the field starts empty and leaves room for the placeholder. The mono
    // field in `FURTHER_ROWS` shows a filled one.
    draw: ({ disabled }) => (
      <TextField
        className={styles.narrow}
        label={translate('settings.row.language')}
        placeholder={translate('gallery.sample.placeholder')}
        description={translate('gallery.sample.hint')}
        disabled={disabled}
      />
    ),
  },
  { name: 'Select', draw: ({ disabled }) => <SampleSelect disabled={disabled} /> },
  { name: 'Combobox', draw: ({ disabled }) => <SampleCombobox disabled={disabled} /> },
]
