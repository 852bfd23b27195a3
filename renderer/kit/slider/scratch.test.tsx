/*
 * Draws a table of the kit's controls, a row for a control and a column for a state, once in the
 * dark and once in the light theme, and prints what axe finds. Each entry of `rows` holds a
 * function that draws its control in a given state; the test calls it for the entries of `states`,
 * and Cell wraps the result and marks elements in it for hover, focus and pressed. Below the table
 * come fuller examples of fields, groups and cards. The page must be rendered before axe runs, as
 * axe reads the live document.
 */
import '#core/look/index.css'
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { cdp, page } from 'vitest/browser'
import { it } from 'vitest'
import { Button, IconButton, SplitButton } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { StyledToolbar, ToolbarItem } from '#renderer/kit/button/StyledToolbar.tsx'
import { ToolbarSeparator } from '#renderer/kit/button/toolbarParts.tsx'
import { Checkbox, CheckboxGroup } from '#renderer/kit/choice/Checkbox.tsx'
import { OptionCard, RadioGroup, RadioOption } from '#renderer/kit/choice/RadioGroup.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { ChevronDownIcon, CopyIcon, GitBranchIcon, PencilIcon, SearchIcon, TrashIcon } from '#renderer/kit/icons/icons.ts'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'

import { LabelledSlider } from './Slider.tsx'
import { Meter, ProgressBar } from './Meter.tsx'

const replacements: [RegExp, string][] = [
  [/(?<=[\w\])-]):hover/g, ':is([data-forced="hover"], :has([data-forced="hover"]))'],
  [/(?<=[\w\])-]):active/g, ':is([data-forced="pressed"], :has([data-forced="pressed"]))'],
  [/(?<=[\w\])-]):focus-visible/g, '[data-forced="focus"]'],
  [/(?<=[\w\])-]):focus-within/g, ':has([data-forced="focus"])'],
  [/(?<=\():focus-visible/g, '[data-forced="focus"]'],
]
function force(rules: CSSGroupingRule | CSSStyleSheet) {
  for (let at = rules.cssRules.length - 1; at >= 0; at--) {
    const rule = rules.cssRules[at]!
    if (rule instanceof CSSStyleRule) {
      let text = rule.selectorText
      for (const [from, to] of replacements) text = text.replace(from, to)
      if (text !== rule.selectorText) rules.insertRule(`${text} { ${rule.style.cssText} }`, at + 1)
    } else if ('cssRules' in rule) force(rule as CSSGroupingRule)
  }
}

/**
 * The columns, from left to right. A control without a form for some state uses that column for
 * something else: the search field turns small under "error", and the text area gets a `maxLength`
 * of 30 under "loading".
 */
const states = ['default', 'hover', 'focus', 'pressed', 'disabled', 'loading', 'error']
/**
 * `querySelectorAll` gives matches in document order, whatever their order here. Hidden inputs,
 * and those hidden from screen readers, are left out, as otherwise one standing before the real
 * control would be taken in its place.
 */
const controls = '[role="switch"], [role="combobox"], input:not([type="hidden"]):not([aria-hidden="true"]), textarea, button, [tabindex]:not([tabindex="-1"])'
/**
 * Marks what it wraps with `data-forced` where the state comes from the user's hand. The
 * attributes are written straight to the DOM after React's commit, so the drawn components know
 * nothing of them.
 */
function Cell({ state, children }: { state: string; children: ReactNode }) {
  const ref = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    // Disabled, loading and error reach a control through the props that `rows` gives it.
    if (!['hover', 'focus', 'pressed'].includes(state)) return
    const all = ref.current!.querySelectorAll(controls)
    const seg = ref.current!.querySelector('[data-slot="toggle-group"]')
    const many = ref.current!.querySelectorAll('[role="checkbox"], [role="radio"], [role="switch"]')
    // Which elements get the mark: every check box, radio and switch where there are some; in a
    // segmented control the second match; else the first match. Where nothing matches, `all[0]` is
    // undefined, and `el?.` passes over it.
    for (const el of many.length ? many : seg ? [all[1]] : [all[0]]) {
      el?.setAttribute('data-forced', state)
      if (state === 'focus') el?.setAttribute('data-show', state)
    }
  })
  return <div ref={ref} style={{ display: 'flex', gap: 16 }}>{children}</div>
}
/**
 * The name serves as the row's heading and as its React key, so no two rows may share one.
 */
type Row = [string, (state: string) => ReactNode, string?]
const btn = (variant: 'primary' | 'glass' | 'ghost' | 'danger', text: string): Row => [
  variant,
  (s) => <Button variant={variant} disabled={s === 'disabled'} loading={s === 'loading'} {...(s === 'error' ? { 'data-error': '' } : {})}>{text}</Button>,
]
const off = (s: string) => s === 'disabled'
/**
 * The functions turn the state's name into props. For the segmented control "disabled" switches
 * off just Board, while "loading" switches off the whole, and its value stays "a" since
 * `onValueChange` does nothing.
 */
const rows: Row[] = [
  btn('primary', 'Connect'), btn('glass', 'Allow'), btn('ghost', 'Not now'), btn('danger', 'Delete'),
  ['with icon', (s) => <Button icon={<PencilIcon />} disabled={off(s)} loading={s === 'loading'}>Edit</Button>],
  ['Icon button', (s) => <IconButton label="Search" icon={<SearchIcon />} disabled={off(s)} {...(s === 'error' ? { 'data-error': '' } : {})} />],
  ['Icon button, on', (s) => <IconButton label="Search" icon={<SearchIcon />} aria-pressed disabled={off(s)} />],
  ['Split', (s) => <SplitButton><Button disabled={off(s)} loading={s === 'loading'}>Allow</Button><Button disabled={off(s)} aria-label="More"><ChevronDownIcon size={12} /></Button></SplitButton>],
  ['Text field', (s) => <TextField label="Branch" defaultValue={s === 'default' ? undefined : 'fix-upload'} placeholder="Branch" disabled={off(s)} error={s === 'error' ? 'No spaces, please' : undefined} description={s === 'loading' ? 'Checking the name' : undefined} />],
  ['Search field', (s) => <SearchField label="Search" placeholder="Search" defaultValue={s === 'default' ? '' : 'offset'} disabled={off(s)} busy={s === 'loading'} busyDelay={0} size={s === 'error' ? 'small' : 'default'} />],
  ['Text area', (s) => <TextArea rows={2} label="Instructions" labelHidden defaultValue="Prefer small commits" disabled={off(s)} error={s === 'error' ? 'Not saved' : undefined} maxLength={s === 'loading' ? 30 : undefined} />],
  ['Check box', (s) => <>{[false, true].map((c) => <Checkbox key={`${c}`} label="Tick" defaultChecked={c} disabled={off(s)} error={s === 'error' && !c ? ' ' : undefined} />)}<Checkbox label="Tick" indeterminate disabled={off(s)} /></>],
  ['Radio', (s) => <RadioGroup legend="Legend" defaultValue="b" disabled={off(s)}><RadioOption value="a" label="Ask" /><RadioOption value="b" label="Plan" /></RadioGroup>],
  ['Switch', (s) => <>{[false, true].map((c) => <Switch key={`${c}`} aria-label="Sounds" defaultChecked={c} disabled={off(s)} aria-busy={s === 'loading' && c ? true : undefined} aria-invalid={s === 'error' && !c ? true : undefined} />)}<Switch tone="neutral" aria-label="x" defaultChecked disabled={off(s)} /></>],
  ['Slider', (s) => <LabelledSlider label="Size" defaultValue={62} disabled={off(s)} />],
  ['Meter', (s) => <div style={{width: 120}}><Meter label="Size" value={62} /><ProgressBar label="Sizes" value={62} valueText="62%" /><ProgressBar label="Some" /></div>],
  ['Segmented', (s) => <SegmentedControl aria-label="View" value="a" onValueChange={() => {}} options={[{ value: 'a', label: 'List' }, { value: 'b', label: 'Board', disabled: off(s) }]} disabled={s === 'loading'} />],
]

it.each(['dark', 'light'])('pictures %s', async (theme) => {
  // Makes the browser's page larger than the 1440 by 1500 px frame that the next line asks for, so
  // the frame fits into it whole. It speaks the DevTools protocol, so the test needs a Chromium
  // browser.
  await (cdp() as any).send('Emulation.setDeviceMetricsOverride', { width: 1800, height: 1900, deviceScaleFactor: 1, mobile: false })
  await page.viewport(1440, 1500)
  document.documentElement.dataset.theme = theme
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  // `root.render` alone would just schedule the work. Flushed, the elements are in the document
  // and the cells have set their marks before the next statement.
  flushSync(() =>
    root.render(
      <div className="water" style={{ padding: '32px 48px', minHeight: 1500 }}>
        <table style={{ width: '100%', tableLayout: 'fixed', borderCollapse: 'collapse' }}>
          <tbody>
            {rows.map(([name, draw]) => (
              <tr key={name}>
                <th style={{ width: 148, font: 'var(--type-label)', textAlign: 'start', color: 'var(--muted)' }}>{name}</th>
                {states.map((state) => (
                  <td key={state} style={{ height: 40, paddingInlineEnd: 24, verticalAlign: 'middle' }}><Cell state={state}>{draw(state)}</Cell></td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
        <div style={{ display: 'grid', gridTemplateColumns: 'repeat(3, 1fr)', gap: 48, marginTop: 40 }}>
          <div style={{ display: 'grid', gap: 20 }}>
            <StyledToolbar aria-label="Text">
              <ToolbarItem label="Copy" icon={<CopyIcon />} />
              <ToolbarItem label="Edit" icon={<PencilIcon />} />
              <ToolbarSeparator />
              <ToolbarItem label="Branch" icon={<GitBranchIcon />}>Branch</ToolbarItem>
              <ToolbarItem label="Delete" icon={<TrashIcon />} disabledReason="No">Delete</ToolbarItem>
            </StyledToolbar>
            <Checkbox label="Send diagnostics" description="Counts of what is used, never words." defaultChecked />
            <Checkbox label="Stage all changes" disabledReason="Nothing has changed." />
            <Checkbox label="I have read it" error="Please confirm first." />
            <TextField label="Name" description="Shown to others." defaultValue="Ann" />
            <TextField label="Command" mono defaultValue="npm test -- main/web" />
          </div>
          <CheckboxGroup legend="Connectors" description="What the agent may use." defaultValue={['b']} allValues={['a', 'b', 'c']}>
            <Checkbox parent label="All" />
            <Checkbox value="a" label="Tracker" description="Issues and their comments." />
            <Checkbox value="b" label="Calendar" />
            <Checkbox value="c" label="Mail" disabledReason="Not connected." />
          </CheckboxGroup>
          <RadioGroup legend="Where it runs" layout="cards" defaultValue="local" error="Choose one">
            <OptionCard value="local" title="This computer" description="Uses your files as they are." thumbnail={<div style={{ height: 60, background: 'var(--wash)' }} />} />
            <OptionCard value="cloud" title="Cloud" disabledReason="Sign in to use it." thumbnail={<div style={{ height: 60, background: 'var(--wash)' }} />} />
            <OptionCard value="box" title="A box" description="Alone with a copy." />
          </RadioGroup>
          <RadioGroup legend="How far it may go" description="You can change it at any time." defaultValue="a">
            <RadioOption value="a" label="Ask" description="Asks before large changes." />
            <RadioOption value="b" label="Plan" />
            <RadioOption value="c" label="Full access" disabledReason="Not in this folder." />
          </RadioGroup>
        </div>
      </div>,
    ),
  )
  const code = await (await fetch('/node_modules/.shots-fields/axe.min.js?raw')).text()
  // The server may answer with a module that exports the file as one string. `export default ` is
  // 15 characters long, so the slice begins at the opening quote, and it ends after the last
  // double quote. What is left is a JSON string, and parsing it undoes the escapes.
  const text = code.startsWith('export default') ? JSON.parse(code.slice(15, code.lastIndexOf('"') + 1)) : code
  // A function made this way runs in the global scope and not in this module; the script puts
  // `axe` on `window`, where the call below looks for it.
  new Function(text)()
  await new Promise((done) => setTimeout(done, 500))
  const found = await (window as any).axe.run(document.body)
  // Printed and not asserted, so a violation doesn't fail the test. Three elements at most are
  // shown for a violation, with their HTML and the summary cut to 300 characters each.
  for (const v of found.violations) console.log(theme, v.impact, v.id, v.help, v.nodes.length, v.nodes.slice(0, 3).map((n: any) => n.html.slice(0, 300) + ' // ' + n.failureSummary.slice(0, 300)).join('\n   '))
  console.log('incomplete', found.incomplete.map((v: any) => v.id + ' ' + v.nodes.length + ' ' + v.nodes[0].html.slice(0, 150)).join(' | '))
  root.unmount()
  return
  await document.fonts.ready
  await new Promise((done) => setTimeout(done, 600))
  await page.screenshot({ path: `/work/main/node_modules/.shots-fields/all-${theme}.png` })
  root.unmount()
})
