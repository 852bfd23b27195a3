/*
 * Draws one page with the pickers side by side, in states such as filled, empty, disabled and too
 * long for their place. Most selects and comboboxes share one array of options, while the listbox
 * and the command list write their rows out by hand. `App` keeps no state, so the values it passes
 * stay the same on each render. Loading the module is enough to draw it, as the last statement
 * mounts `App`.
 */
import '#core/look/index.css'
import { createRoot } from 'react-dom/client'
import { classes } from '#renderer/kit/styled/classes.ts'
import { FolderIcon, GitBranchIcon, SearchIcon } from '#renderer/kit/icons/icons.ts'
import { Select } from './select/Select.tsx'
import { Combobox } from './combobox/Combobox.tsx'
import { Listbox, ListboxItem, ListboxItemIndicator } from './listbox/Listbox.tsx'
import {
  CommandEmpty,
  CommandGroup,
  CommandGroupLabel,
  CommandInput,
  CommandItem,
  CommandItemPart,
  CommandList,
  QueryCommand,
} from './command/Command.tsx'
/**
 * The last option is disabled, so each picker that gets this array also has a row that can't be
 * chosen. It stands outside `App` and thus stays the same array from one render to the next.
 */
const options = [
  { value: 'ask', label: 'Ask', detail: 'Asks before large changes' },
  { value: 'plan', label: 'Plan', detail: 'Plans first, changes nothing' },
  { value: 'full', label: 'Full access', detail: 'Runs tools without asking' },
  { value: 'off', label: 'Off', detail: 'Not offered here', disabled: true },
]
/**
 * A promise that never settles. As `onSelect` of the "Busy" row, it keeps whatever awaits the
 * result waiting for good.
 */
const forever = () => new Promise(() => {})
/**
 * Four columns of 220 with three gaps of 24 make 952 pixels, or 1000 with the padding on both
 * sides. The empty span is the eighth cell and fills the second row, so "Open" starts the third.
 * The query is fixed at "" with a handler that does nothing, so typing never changes what the
 * command list is given.
 */
function App() {
  return (
    <div
      className="water"
      style={{
        minHeight: '100vh',
        padding: 24,
        display: 'grid',
        gridTemplateColumns: 'repeat(4, 220px)',
        gap: 24,
        alignContent: 'start',
      }}
    >
      <Select label="Rest" value="ask" options={options} />
      <Select label="None" options={options} placeholder="Choose" />
      <Select label="Disabled" value="ask" options={options} disabled />
      <Select label="Long" value="x" options={[{ value: 'x', label: 'A name that is far too long for its place' }]} />
      <Combobox label="Who" openLabel="Show all" empty="No matches" options={options} placeholder="Anyone" />
      <Combobox label="Who" openLabel="Show all" empty="No matches" options={options} value="plan" />
      <Combobox label="Who" openLabel="Show all" empty="No matches" options={options} value="plan" disabled />
      <span />
      <div id="open-select" style={{ minHeight: 240 }}>
        <Select label="Open" value="ask" options={options} />
      </div>
      <div id="open-combobox">
        <Combobox label="OpenC" openLabel="Show all" empty="No matches" options={options} />
      </div>
      <Listbox aria-label="Turns" defaultValue="b" activation="manual">
        {['a', 'b', 'c'].map((value) => (
          <ListboxItem key={value} value={value} className={classes.action}>
            <FolderIcon />{' '}
            <span>
              Row {value}
              <small>Three minutes ago</small>
            </span>
          </ListboxItem>
        ))}
      </Listbox>
      <QueryCommand query="" onQueryChange={() => {}} className={classes.overlay} style={{ padding: 4 }}>
        <div className={classes.action}>
          <SearchIcon />
          <CommandInput aria-label="Search" placeholder="Search" style={{ outline: 'none', minWidth: 0 }} />
        </div>
        <CommandList>
          <CommandGroup>
            <CommandGroupLabel style={{ font: 'var(--type-caption)', color: 'var(--faint)', padding: '6px 8px 2px' }}>
              Go to
            </CommandGroupLabel>
            <CommandItem value="a" className={classes.action}>
              <FolderIcon />
              Open folder<span className={classes.end}>Ctrl+O</span>
            </CommandItem>
            <CommandItem value="b" className={classes.action}>
              <GitBranchIcon />
              Branches
            </CommandItem>
            <CommandItemPart value="c" className={classes.action} onSelect={forever}>
              Busy
            </CommandItemPart>
            <CommandItem value="d" className={classes.action} disabled>
              Disabled
            </CommandItem>
          </CommandGroup>
          <CommandEmpty>None</CommandEmpty>
        </CommandList>
      </QueryCommand>
    </div>
  )
}
// Brings its own container, so the page needs no prepared element, but `document.body` must exist
// by the time this runs.
createRoot(document.body.appendChild(document.createElement('div'))).render(<App />)
