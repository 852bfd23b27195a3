/*
 * Tests the small shared parts in a real browser page, as they depend on focus, layout, key events
 * and image decoding. Most tests draw a part with `showInWindow`, act on it through roles and
 * keys, and compare what was reported with one expected list. Those that redraw use the `show` it
 * returns, so that state kept between drawings is tested too. Search and quoting are plain
 * functions and are called directly.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { routeHash } from '#renderer/foundation/routes/routes.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { Slider, SliderThumb } from '#renderer/kit/slider/Slider.tsx'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { MeasuredList } from './MeasuredList.tsx'
import { ClipPlayer, ImageThumbnail } from './media.tsx'
import { OptionMenu } from './OptionMenu.tsx'
import { fenceText, quoteForComposer } from './quotes.ts'
import { PercentInput } from './settings/inputs.tsx'
import { pageOfSetting, SettingCopyLink, SettingRow } from './settings/rows.tsx'
import { countMatchesPerPage, matchSettingsRows } from './settings/search.ts'

test('the first nine options of a compact menu are picked by their digits, across its groups', async () => {
  // Both groups report into this one list, so its order shows which key or click picked what.
  const picked: string[] = []
  const groups = ['a', 'b'].map((name) => ({
    options: [1, 2, 3, 4, 5].map((at) => ({ value: name + at, label: name + at, disabled: name + at === 'a2' })),
    onChange: (value: string) => picked.push(value),
  }))
  showInWindow(<OptionMenu compact label="Pick" groups={groups} trigger={<button type="button">Open</button>} />)
  await page.getByRole('button').click()
  // Keys go to whatever has the focus, so typing has to wait until the focus is inside the menu.
  await expect.poll(() => !!document.activeElement?.closest('[role="menu"]')).toBe(true)
  await expect.element(page.getByRole('menuitemradio', { name: 'b5' })).not.toHaveAttribute('aria-keyshortcuts')
  // The 2 falls on the disabled a2 and the 3 is pressed with Alt, so neither picks anything; the 7
  // picks b2 and closes the menu.
  await userEvent.keyboard('2{Alt>}3{/Alt}7')
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  await page.getByRole('button').click()
  await page.getByRole('menuitemradio', { name: 'b5' }).click()
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  await page.getByRole('button').click()
  // The key with the 1 on a French keyboard.
  const key = new KeyboardEvent('keydown', { key: '&', code: 'Digit1', bubbles: true })
  // Dispatched by hand, so that `key` and `code` differ: the digit must be found by the place of
  // the key.
  page.getByRole('menu').element().dispatchEvent(key)
  expect(picked).toEqual(['b2', 'b5', 'a1'])
})

// The field starts at 45. "50 %" loses its sign and space; "045" comes to the same 45, so nothing
// is committed; 9 is under the minimum and an empty field is no number. Escape brings back 45 and
// clears the problem, and Tab commits by leaving the field.
test.each([
  ['50 %{Enter}', '50', ['50'], false],
  ['045{Enter}', '45', [], false],
  ['9{Enter}', '9', [], true],
  ['{Enter}', '', [], true],
  ['9{Enter}{Escape}', '45', [], false],
  ['12.5{Tab}', '12.5', ['12.5'], false],
])('%s in a field for 10 to 100 percent shows %j and commits %j', async (keys, text, commits, hasProblem) => {
  const [onCommit, onProblem] = [vi.fn(), vi.fn()]
  showInWindow(<PercentInput value="45" min={10} max={100} label="Share" {...{ onCommit, onProblem }} />)
  await page.getByRole('textbox').clear()
  await userEvent.type(page.getByRole('textbox'), keys)
  await expect.element(page.getByRole('textbox')).toHaveValue(text)
  // Each change of the text reports null, so the last call tells whether a problem still stands at
  // the end. `flat` turns the calls into the plain list of committed texts.
  expect([onCommit.mock.calls.flat(), onProblem.mock.lastCall?.[0] !== null]).toEqual([commits, hasProblem])
})

// One `change` mock serves all five controls, so a single empty list of calls proves that none
// took input.
test('what an organization has set can be read, and takes no input', async () => {
  const change = vi.fn()
  const options = ['On', 'Off'].map((value) => ({ value, label: value }))
  const controls = (
    <>
      <input aria-label="Plain" defaultValue="1" onChange={change} />
      <Switch aria-label="Switch" checked onCheckedChange={change} />
      <Slider value={5} onValueChange={change}>
        <SliderThumb aria-label="Slider" />
      </Slider>
      <Select label="Select" value="On" options={options} onValueChange={change} />
      <SegmentedControl aria-label="Segments" value="On" options={options} onValueChange={change} />
    </>
  )
  const { element } = showInWindow(<SettingRow id="x" label="X" locked="Northlight" control={controls} />)
  expect(element.querySelector('[data-set-by]')?.textContent).toBe('Set by Northlight')
  // Finding these by role, with their checked and pressed states, shows that the values can still
  // be read while disabled.
  const shown = [
    page.getByRole('textbox', { name: 'Plain', disabled: true }),
    page.getByRole('switch', { name: 'Switch', disabled: true, checked: true }),
    page.getByRole('slider', { name: 'Slider', disabled: true }),
    page.getByRole('combobox', { name: 'Select', disabled: true }),
    page.getByRole('button', { name: 'On', disabled: true, pressed: true }),
    page.getByRole('button', { name: 'Off', disabled: true, pressed: false }),
  ]
  for (const control of shown) {
    const found = control.element() as HTMLElement
    found.focus()
    found.click()
  }
  // With each control disabled, Tab finds no stop among them, and the space and Enter that follow
  // reach none; the focus stays on the body.
  await userEvent.keyboard('{Tab} {Enter}')
  expect([document.activeElement, change.mock.calls]).toEqual([document.body, []])
})

test.each([true, false])('the link to a setting is copied (%s), or else followed', async (isCopied) => {
  // The link is drawn only on a settings route and for a row whose page is known, so both are set
  // up before the first drawing.
  fill(pageOfSetting, () => 'appearance')
  location.hash = routeHash({ kind: 'settings', page: 'appearance' })
  const { element } = showInWindow(<SettingCopyLink id="theme" label="Theme" />)
  const link = element.querySelector('a')!
  let copied: string | undefined
  // Stands in for the browser's copy command. The text is read from the textarea at that very
  // moment, and the returned value decides which way the link goes.
  const copy = vi.spyOn(document, 'execCommand').mockImplementationOnce(() => {
    copied = document.querySelector('textarea')?.value
    return isCopied
  })
  let isFollowed: boolean | undefined
  // Listens on the window, where the click arrives after the link's own handler, so
  // `defaultPrevented` is settled by then. It then prevents the default itself, or the page would
  // follow the link during the test.
  const stay = (event: Event) => {
    isFollowed = !event.defaultPrevented
    event.preventDefault()
  }
  addEventListener('click', stay, { once: true })
  link.click()
  copy.mockRestore()
  expect([copied, isFollowed]).toEqual([link.href, !isCopied])
})

test('a setting is found by all the words around it, in any order', () => {
  const pages = [
    { id: 'appearance', rows: [{ id: 'theme', label: 'Dark mode', section: 'Look', terms: ['night'] }] },
    { id: 'browser', rows: [{ id: 'links', label: 'Links', line: 'In dark pages', section: 'Web' }] },
  ] as const
  const find = (query: string) => matchSettingsRows(query, pages, () => true, String)
  // Case, commas and order don't matter. "night" and "browser" belong to different rows, so
  // nothing matches both; "dark browser" finds the row whose line has "dark" on the page
  // "browser". A query without words gives null, which means no search, unlike the empty set for a
  // search without a find.
  expect(['MODE,  dark', 'night browser', 'dark browser', ' … '].map(find)).toEqual([
    new Set(['theme']),
    new Set(),
    new Set(['links']),
    null,
  ])
  // "web" matches by the section, and a page without matches gets no entry instead of a zero.
  expect([...countMatchesPerPage(find('web'), pages)]).toEqual([['browser', 1]])
})

/**
 * One pixel high, so that only the width can make it too large.
 */
function picture(width: number) {
  return Object.assign(document.createElement('canvas'), { width, height: 1 }).toDataURL()
}

test.each([
  ['a drawing', 'data:image/svg+xml;base64,PHN2Zy8+', 'could not be displayed'],
  ['no picture at all', 'data:image/png;base64,AAAA', 'could not be displayed'],
  ['too wide', picture(8001), 'too large to preview'],
])('a picture that is %s says so', async (_, src, why) => {
  showInWindow(<ImageThumbnail src={src} name="cat.png" />)
  await expect.element(page.getByText(/^cat\.png · /)).toHaveTextContent(why)
})

test('a picture opens in a sheet, and a clip that can’t play says so', async () => {
  // The blob holds plain text under the name of a sound, so a player is drawn first and the
  // browser then refuses it.
  const clip = <ClipPlayer file={new Blob(['no sound'])} name="a.mp3" />
  const { show } = showInWindow(<ImageThumbnail src={picture(40)} name="cat.png" />)
  await page.getByRole('button', { name: 'Preview cat.png' }).click()
  await expect.element(page.getByRole('dialog', { name: 'cat.png' }).getByRole('img')).toBeVisible()
  show(clip)
  await expect.element(page.getByText('This format can’t play here.')).toBeVisible()
})

// Eight rows of 20 make 160; five and a half make 110. The scale of 0.9 tells layout size from
// drawn size: a row measured as drawn would give 18 and a list that is too short. `offsetHeight`
// leaves the scale out.
test('a long list shows five rows and a half, and keeps its place, until it is expanded', () => {
  const rows = [...'abcdefgh'].map((name) => <li key={name} style={{ height: 20 }} />)
  const drawn = (expanded: boolean) => (
    <div style={{ scale: 0.9 }}>
      <MeasuredList count={8} label="Rows" expanded={expanded}>
        {rows}
      </MeasuredList>
    </div>
  )
  const { element, show } = showInWindow(drawn(false))
  const list = element.querySelector('ul')!
  // While it scrolls, the list is a stop for Tab, so that it can be scrolled by keys; expanded, it
  // no longer is.
  expect([list.offsetHeight, list.tabIndex]).toEqual([110, 0])
  list.scrollTop = 40
  // Draws the same again with new row elements, which must not throw the list back to its top.
  show(drawn(false))
  expect(list.scrollTop).toBe(40)
  show(drawn(true))
  expect([list.offsetHeight, list.tabIndex]).toEqual([160, -1])
})

test('texts are quoted for the composer', () => {
  expect(quoteForComposer(' a\nb\n')).toBe('> a\n> b\n\n')
  // Line ends become "\n" and those at the end go. Five backticks need a fence of six, or the text
  // would close it. Blank text gives an empty string, not an empty fence.
  expect(['a\r\nb\n\n', '`````', ' \n'].map(fenceText)).toEqual(['```\na\nb\n```\n\n', '``````\n`````\n``````\n\n', ''])
})
