/** Ways to choose and to find one's way that are too large for a cell of the table. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Checkbox, CheckboxGroup } from '#renderer/kit/choice/Checkbox.tsx'
import { OptionCard, RadioGroup } from '#renderer/kit/choice/RadioGroup.tsx'
import { TableGrid, TableGridCell, TableGridRow } from '#renderer/kit/choice/TableGrid.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { FolderIcon } from '#renderer/kit/icons/icons.ts'
import { Breadcrumbs } from '#renderer/kit/layout/breadcrumbs/Breadcrumbs.tsx'
import { CollapsibleSection, SectionGroup } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { Tabs } from '#renderer/kit/layout/tabs/Tabs.tsx'
import { MenuItem } from '#renderer/kit/menu/Menu.tsx'
import {
  Command,
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
} from '#renderer/kit/pickers/command/Command.tsx'
import { Listbox, ListboxItem, ListboxItemIndicator } from '#renderer/kit/pickers/listbox/Listbox.tsx'
import { OptionContent, optionClass } from '#renderer/kit/pickers/OptionContent.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './gallery.module.css'
import { Block } from './pieces.tsx'
import { doNothing, permissionOptions } from './samples.ts'

/**
 * Each label is at once the React key, the value and the text of its item, so no two may be alike.
 */
const commands = ['New session', 'Open a folder', 'Show the changes']

/**
 * The first row is the head. The first cell of a row is that row's React key, and each text is the
 * key of its cell, so first cells must differ from row to row, and texts within a row. `42` may
 * appear in two rows, but not twice in one.
 */
const table = [
  ['File', 'Added', 'Removed'],
  ['resume.ts', '42', '7'],
  ['upload.ts', '12', '30'],
]

/**
 * The grid is told its size apart from its content: `rows` follows the table and includes the
 * head, three here, while `cols` is written by hand and has to be changed along with the columns.
 * Each cell gets its place counted from 0, so `resume.ts` is at row 1, column 0. Row 0 alone
 * becomes `columnheader`, and so a table without a head would have its first data announced as
 * one.
 */
const SampleTable = () => (
  <TableGrid aria-label="Changes" className={styles.table} rows={table.length} cols={3}>
    <tbody>
      {table.map((cells, row) => (
        <TableGridRow key={cells[0]}>
          {cells.map((text, col) => (
            <TableGridCell
              key={text}
              {...{ row, col }}
              kind={row === 0 ? 'columnheader' : 'gridcell'}
              data-ring="inside"
            >
              {text}
            </TableGridCell>
          ))}
        </TableGridRow>
      ))}
    </tbody>
  </TableGrid>
)

/**
 * Nothing here holds state: the pieces get at most a `defaultValue` to begin with and look after
 * themselves from then on, so a choice made in the gallery isn't reported anywhere. A
 * `defaultValue` has to name a value that is among the choices, as `here` and `changes` do. In the
 * group of checkboxes `allValues` has `needed` and `done` but not `mail`, whose box is disabled;
 * with `needed` set at first, one of those two is on and the parent box is shown between on and
 * off. Disabled choices carry their reason as text. The breadcrumb needs something to press, and
 * `doNothing` fills that place.
 */
export const ChoiceBlocks = (): ReactNode => (
  <>
    <Block name="CheckboxGroup">
      <CheckboxGroup legend="Tell me when" allValues={['needed', 'done']} defaultValue={['needed']}>
        <Checkbox parent label="Anything happens" />
        <Checkbox value="needed" label="I am needed" description={translate('gallery.sample.hint')} />
        <Checkbox value="done" label="A session is done" />
        <Checkbox value="mail" label="Mail arrives" disabledReason="No account is connected." />
      </CheckboxGroup>
    </Block>
    <Block name="OptionCard">
      <RadioGroup legend="Runs on" layout="cards" defaultValue="here">
        <OptionCard value="here" title="This computer" description="With your files and tools." />
        <OptionCard value="cloud" title="The cloud" disabledReason="Sign in first." />
      </RadioGroup>
    </Block>
    <Block name="Listbox">
      <Listbox aria-label="Listbox" defaultValue="one">
        {permissionOptions().map(({ value, label }) => (
          <ListboxItem key={value} {...{ value, label }} className={optionClass}>
            <OptionContent indicator={(check) => <ListboxItemIndicator>{check}</ListboxItemIndicator>} text={label} />
          </ListboxItem>
        ))}
      </Listbox>
    </Block>
    <Block name="Command">
      <Command className={styles.block}>
        <CommandInput
          className={fields.box}
          aria-label={translate('palette.title')}
          placeholder={translate('gallery.sample.placeholder')}
        />
        <CommandList aria-label={translate('palette.title')}>
          {commands.map((label) => (
            <CommandItem key={label} value={label} label={label} className={classes.action}>
              {label}
            </CommandItem>
          ))}
        </CommandList>
        <CommandEmpty className={styles.nothing}>{translate('palette.no_match')}</CommandEmpty>
      </Command>
    </Block>
    <Block name="Tabs" caption="Tabs · count, waiting · Breadcrumbs">
      <Tabs
        aria-label="Work"
        items={[
          { value: 'review', label: 'Review', count: 3 },
          { value: 'agents', label: 'Agents', waiting: true },
          { value: 'files', label: 'Files' },
        ]}
      />
      <Breadcrumbs
        label="Breadcrumbs"
        items={[{ key: 'project', label: 'tidepool', mark: <FolderIcon size={14} />, onPress: doNothing }]}
        current={{ label: 'Uploads' }}
        switcher={<MenuItem label="Cold start" />}
        switcherLabel="Uploads, other sessions"
      />
    </Block>
    <Block name="Sections" caption="SectionGroup · CollapsibleSection">
      <SectionGroup defaultValue={['changes']}>
        <CollapsibleSection value="changes" title="Changes" count={2}>
          {translate('gallery.sample.hint')}
        </CollapsibleSection>
        <CollapsibleSection value="checks" title="Checks" aside="All passed">
          {translate('gallery.sample.hint')}
        </CollapsibleSection>
      </SectionGroup>
    </Block>
    <Block name="TableGrid">
      <SampleTable />
    </Block>
  </>
)
