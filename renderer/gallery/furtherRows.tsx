/** The kit's other controls. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton, SplitButton } from '#renderer/kit/button/Buttons.tsx'
import { StyledToolbar, ToolbarItem } from '#renderer/kit/button/StyledToolbar.tsx'
import { Checkbox, type CheckboxProps } from '#renderer/kit/choice/Checkbox.tsx'
import { RadioGroup, RadioOption } from '#renderer/kit/choice/RadioGroup.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { ChevronDownIcon, CopyIcon, PencilIcon, PlusIcon, WrapTextIcon } from '#renderer/kit/icons/icons.ts'
import { Tabs } from '#renderer/kit/layout/tabs/Tabs.tsx'
import styles from './gallery.module.css'
import type { StateGridRow } from './StateGrid.tsx'

/**
 * Three rows differ only in `props`. An empty object leaves just the label and the state of the
 * cell.
 */
const checkboxRow = (name: string, props: Partial<CheckboxProps>): StateGridRow => ({
  name,
  has: ['error'],
  // The state is spread last, so `disabled` and `error` of the cell win over the same keys in
  // `props`.
  draw: ({ disabled, error }) => <Checkbox label="Run tests" {...props} {...{ disabled, error }} />,
})

/**
 * Each row names in `has` the further states that its `draw` reads, `loading` or `error`;
 * `disabled` is read by all of them and isn't named. A `draw` that begins to read another state
 * needs it in `has` too, to keep the two in step.
 */
export const FURTHER_ROWS: readonly StateGridRow[] = [
  {
    name: 'Button · compact',
    has: ['loading'],
    draw: ({ disabled, loading }) => (
      <Button data-size="compact" icon={<PlusIcon size={14} />} {...{ disabled, loading }}>
        Add
      </Button>
    ),
  },
  {
    name: 'IconButton · on',
    // `aria-pressed` without a value is true in JSX. Nothing here changes it, so the button stays
    // on however often it is pressed.
    draw: ({ disabled }) => <IconButton label="Wrap lines" icon={<WrapTextIcon />} aria-pressed disabled={disabled} />,
  },
  {
    name: 'SplitButton',
    has: ['loading'],
    // Only the half that acts is told of `loading`; `disabled` goes to both. The second half holds
    // nothing but an icon, so its name comes from `aria-label`.
    draw: ({ disabled, loading }) => (
      <SplitButton>
        <Button {...{ disabled, loading }}>Allow</Button>
        <Button aria-label="More ways to allow" disabled={disabled}>
          <ChevronDownIcon size={14} />
        </Button>
      </SplitButton>
    ),
  },
  {
    name: 'Toolbar',
    // The toolbar itself isn't told of the state: an item added here has to take `disabled` on its
    // own.
    draw: ({ disabled }) => (
      <StyledToolbar aria-label="Toolbar">
        <ToolbarItem label={translate('action.copy')} icon={<CopyIcon />} disabled={disabled} />
        <ToolbarItem label="Edit" icon={<PencilIcon />} disabled={disabled}>
          Edit
        </ToolbarItem>
      </StyledToolbar>
    ),
  },
  {
    name: 'Tabs',
    // Here too `disabled` goes to each item and not to the whole. The default is the second tab,
    // so the chosen one isn't simply the first.
    draw: ({ disabled }) => (
      <Tabs
        aria-label="Tabs"
        defaultValue="plan"
        items={[
          { value: 'files', label: 'Files', disabled },
          { value: 'plan', label: 'Plan', disabled },
        ]}
      />
    ),
  },
  checkboxRow('Checkbox', { defaultChecked: true }),
  checkboxRow('Checkbox · off', {}),
  checkboxRow('Checkbox · some', { indeterminate: true }),
  {
    name: 'RadioGroup',
    has: ['error'],
    // The group takes the state, the options don't. `defaultValue` has to equal the `value` of one
    // option, here the first.
    draw: ({ disabled, error }) => (
      <RadioGroup legend="Merge by" defaultValue="squash" {...{ disabled, error }}>
        <RadioOption value="squash" label="Squashing" />
        <RadioOption value="rebase" label="Rebasing" />
      </RadioGroup>
    ),
  },
  {
    name: 'Field · mono',
    has: ['error'],
    draw: ({ disabled, error }) => (
      <TextField className={styles.narrow} label="Branch" mono defaultValue="fix-upload" {...{ disabled, error }} />
    ),
  },
  {
    name: 'SearchField',
    has: ['loading'],
    // The state `loading` goes in as `busy`, with a delay of zero, so that the cell needn't wait
    // to show it.
    draw: ({ disabled, loading }) => (
      <SearchField
        className={styles.narrow}
        label="Search"
        defaultValue="offset"
        busy={loading}
        busyDelay={0}
        disabled={disabled}
      />
    ),
  },
  {
    name: 'TextArea',
    has: ['error'],
    draw: ({ disabled, error }) => (
      <TextArea
        className={styles.narrow}
        label="Instructions"
        labelHidden
        rows={2}
        defaultValue="Prefer small commits"
        {...{ disabled, error }}
      />
    ),
  },
]
