/*
 * Tests the right panel as the person meets it in a page: its tabs, split, menus and width, the
 * tabs of unsaved files, and how it follows the agent. Small fakes take the place of the panes;
 * through `begun`, `target` and their `data-visible` a test sees which panes were mounted, and
 * with what. A test mostly mounts everything with `showPanel`, acts through tabs, keys or engine
 * events, and then polls, because panes and events arrive later. Two tables check plain functions
 * without a page.
 */
import '#core/look/index.css'
import { useEffect } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { EngineItem } from '#core/engine/conversation.ts'
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { fill } from '#renderer/foundation/slots.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { flushRecord } from '#renderer/foundation/kept/records.ts'
import { writeHash } from '#renderer/foundation/routes/hash.ts'
import { useReviewTarget } from '#renderer/foundation/state/contexts.ts'
import { viewKeys, viewScope } from '#renderer/foundation/state/layout/viewScope.ts'
import { editorDraftStore } from '#renderer/panes/drafts/drafts.ts'
import { PluginsIcon } from '#renderer/kit/icons/icons.ts'
import { ConversationSlot } from '#renderer/shell/slots.ts'
import { openWorkPane, selectEditorTab, setFollowAgent, WorkPaneStore } from '#renderer/shell/stores/workPane.ts'
import { paneOfWork } from './following.ts'
import { PaneTab } from './PanelHeader.tsx'
import type { PaneProps } from './pane.ts'
import { nextRoom, type Room } from './room.ts'
import { PluginTabs } from './slots.ts'
import { clampShare } from './SplitDivider.tsx'
import { one, showPanel, tab } from './testing/panel.tsx'

/**
 * Names of the fakes in the order they were mounted. A pane that was only hidden and shown again
 * must not be in it twice.
 */
let begun: string[] = []
/**
 * The review target as the fake rendered last has read it, whichever pane that was.
 */
let target: unknown

/**
 * The input has no `value` from React, so its text lives in the DOM node alone and is gone after a
 * remount: text that is still there proves that the pane was kept. The effect hangs on `name`
 * only, so a change of `visible` adds nothing to `begun`.
 */
function Fake({ name, visible }: PaneProps & { name: string }) {
  target = useReviewTarget().target
  useEffect(() => void begun.push(name), [name])
  return <input aria-label={name} data-visible={visible} />
}

/**
 * Call it outside of rendering. Each call makes a new component type, and React would mount a pane
 * anew for a new type.
 */
const fake = (name: string) => (props: PaneProps) => <Fake name={name} {...props} />

/**
 * Tests that need a browser or an editor pane spread these and add their own.
 */
const panes = { terminal: fake('terminal'), review: fake('review'), files: fake('files') }
const shown = () => one('[data-right-panel]')?.dataset.activePane
const field = (name: string) => one<HTMLInputElement>(`input[aria-label="${name}"]`)
const run = { kind: 'command_execution', detail: 'npm test' }
/**
 * The tool's input travels as JSON text inside the metadata, so the path is encoded here; the
 * review gets it back as `{ path }`.
 */
const write = (path: string) => ({ kind: 'file_change', metadata: { tool_input: JSON.stringify({ path }) } })

beforeEach(() => {
  begun = []
  target = null
  // Gives the tests places outside the panel for the focus: the button that receives it when the
  // panel closes, and a composer that can take it from a pane.
  fill(ConversationSlot, () => (
    <main data-conversation="">
      <button type="button" data-show-panel="">
        Show panel
      </button>
      <div data-composer="">
        <textarea aria-label="Message" />
      </div>
    </main>
  ))
})

describe('the panel', () => {
  it('keeps what was open once, and lets it rest out of sight', async () => {
    await showPanel({ panes })
    tab('terminal').click()
    await expect.poll(() => field('terminal')?.dataset.visible).toBe('true')
    // Written past React, straight into the node. Were the pane unmounted when out of sight, the
    // last check would find an empty field.
    field('terminal')!.value = 'half a command'
    tab('files').click()
    await expect.poll(() => field('terminal')?.dataset.visible).toBe('false')
    one('[data-close-panel]')!.click()
    await expect.poll(() => field('files')?.dataset.visible).toBe('false')
    // The closed panel must not keep the focus; it goes to the button that opens the panel again.
    await expect.poll(() => document.activeElement?.textContent).toBe('Show panel')
    expect([field('terminal')?.value, begun]).toEqual(['half a command', ['terminal', 'files']])
  })

  it('shows what a double click began with, when the tabs have moved under it', async () => {
    await showPanel({ panes })
    // Sends the two events of a press by hand, so that the pointer's place is exact. The second
    // press is 1 pixel from the first and still belongs to it, though another tab lies there; the
    // third is 29 pixels further and is a choice of its own.
    const press = (name: string, clientX: number) => {
      const facts = { bubbles: true, cancelable: true, clientX, detail: 1 }
      tab(name).dispatchEvent(new PointerEvent('pointerdown', facts))
      tab(name).dispatchEvent(new MouseEvent('click', facts))
    }
    press('terminal', 100)
    await expect.poll(shown).toBe('terminal')
    press('files', 101)
    await expect.poll(() => field('terminal')?.dataset.visible).toBe('true')
    expect(shown()).toBe('terminal')
    press('files', 130)
    await expect.poll(shown).toBe('files')
  })

  it('shows a detail over the overview until another pane is opened', async () => {
    await showPanel({ panes })
    tab('files').click()
    await expect.poll(shown).toBe('files')
    tab('more').click()
    await page.getByRole('menuitemcheckbox', { name: 'Context' }).click()
    await expect.poll(shown).toBe('context')
    expect([tab('more').ariaPressed, tab('overview').ariaPressed]).toEqual(['true', 'false'])
    tab('files').click()
    await expect.poll(shown).toBe('files')
    // The detail doesn't come back here: after another pane, this tab leads to the overview
    // itself.
    tab('overview').click()
    await expect.poll(shown).toBe('overview')
  })

  it('has two panes side by side, and no place for one that isn’t there', async () => {
    // Kept from an earlier time, before the panel is mounted. No simulator is there now, so the
    // split must not leave an empty half.
    writePref('workpane.split', 'simulator')
    await showPanel({ panes })
    tab('terminal').click()
    await expect.poll(shown).toBe('terminal')
    expect(one('[data-workspace-split]')).toBeNull()
    tab('more').click()
    await page.getByRole('menuitem', { name: 'Show side by side' }).click()
    await page.getByRole('menuitemcheckbox', { name: 'Review' }).click()
    await expect.poll(() => field('review')?.dataset.visible).toBe('true')
    expect(field('terminal')?.dataset.visible).toBe('true')
    const [first, second] = [field('terminal')!, field('review')!].map((one) => one.closest('[data-pane-slot]')!)
    // Only the two slots count, not the divider between them.
    const share = () => first!.clientHeight / (first!.clientHeight + second!.clientHeight)
    expect(share()).toBeCloseTo(0.5, 1)
    // The menu has to be gone before the divider takes the focus, so that the keys reach the
    // divider.
    await expect.poll(() => one('[role="menu"]')).toBeNull()
    one('[data-workspace-divider]')!.focus()
    await userEvent.keyboard('{End}')
    await expect.poll(share).toBeCloseTo(0.8, 1)
    // Ten repeats of a held key, one percent each: from 80 down to 70.
    await userEvent.keyboard('{ArrowUp>10/}')
    await expect.poll(share).toBeCloseTo(0.7, 1)
  })

  // Rounded to whole percents and held within 20 to 80: 64.6 becomes 65, while -10 and 99 end at
  // the limits.
  it.each([
    [-10, 20],
    [64.6, 65],
    [99, 80],
  ])('a border at %d %% stands at %d', (at, percent) => expect(clampShare(at)).toBe(percent))
})

it('leaves no tab of a plugin out of sight', async () => {
  const noted = { pane: 'plugin', icon: PluginsIcon, isPressed: false, onChoose() {} }
  const add = (words: string[]) =>
    fill(PluginTabs, () => words.map((word) => <PaneTab key={word} {...noted} word={word} />))
  add(['Calendar', 'Notepad'])
  // The slot outlives the test, so it is emptied even when an expectation fails.
  onTestFinished(() => add([]))
  await showPanel({ panes })
  tab('review').click()
  const strip = page.getByRole('toolbar', { name: 'Panels' })
  // Review makes the panel grow. Measured before that, the strip would be judged at a width it
  // doesn't keep.
  await expect.poll(() => one('[data-right-panel]')!.clientWidth).toBeGreaterThan(500)
  await expect.poll(() => strip.element().scrollWidth - strip.element().clientWidth).toBe(0)
})

it('every unsaved file has its tab, in each conversation, and each has its own in front', async () => {
  const drafts = ['a.ts', 'b.ts'].map((path) => editorDraftStore(null, '/work', path))
  for (const { store } of drafts) {
    store.setState({ value: { baseRevision: 'a'.repeat(64), baseText: '', text: 'new' } })
  }
  const listing = { workspace: '/work' }
  const { world, id } = await showPanel({ panes: { ...panes, editor: fake('editor') }, listing })
  const unsaved = () => one('[data-pane-count="editor"]')?.textContent
  await expect.poll(unsaved).toBe('2')
  expect([shown(), WorkPaneStore.getState().editorTabs]).toEqual(['overview', ['a.ts', 'b.ts']])
  selectEditorTab('b.ts')
  world.thread('other', listing)
  writeHash('#/c/other')
  // The target is text that holds the conversation's id in quotes. Until it has changed, the path
  // in front is still that of the first conversation.
  await expect.poll(() => WorkPaneStore.getState().editorTarget).toContain('"other"')
  const inFront = () => WorkPaneStore.getState().editorPath
  // Nothing was chosen in this conversation, so the first file is in front; the choice of `b.ts`
  // belongs to the other one and is found again there.
  await expect.poll(inFront).toBe('a.ts')
  expect([unsaved(), WorkPaneStore.getState().editorTabs]).toEqual(['2', ['a.ts', 'b.ts']])
  writeHash(`#/c/${id}`)
  await expect.poll(inFront).toBe('b.ts')
  // Drafts outlive the test, in their stores and in what is kept. Each is cleared, and the flush
  // awaited, before the next test begins.
  for (const { key, store } of drafts) {
    store.setState({ value: null })
    await flushRecord(key)
  }
})

it('the editor has its tab while it is shown, even without a file', async () => {
  await showPanel({ panes: { ...panes, editor: fake('editor') } })
  expect(tab('editor')).toBeNull()
  // No draft exists here, so only being shown gives the editor its tab.
  openWorkPane(() => {}, 'editor')
  await expect.poll(() => tab('editor')?.ariaPressed).toBe('true')
})

it('unsaved files of the window’s folder have no tab where a conversation works in a copy', async () => {
  const { key, store } = editorDraftStore(null, '/work', 'a.ts')
  store.setState({ value: { baseRevision: 'a'.repeat(64), baseText: '', text: 'new' } })
  await flushRecord(key)
  const { world } = await showPanel({ panes: { ...panes, editor: fake('editor') }, listing: { workspace: '/copy' } })
  const other = editorDraftStore(null, '/copy', 'b.ts')
  other.store.setState({ value: { baseRevision: 'b'.repeat(64), baseText: '', text: 'new' } })
  await flushRecord(other.key)
  world.thread('next', { workspace: '/copy' })
  writeHash('#/c/next')
  // Only the draft of `/copy` is listed; `a.ts` of `/work` is still unsaved, but belongs to
  // another folder.
  await expect.poll(() => WorkPaneStore.getState().editorTabs).toEqual(['b.ts'])
  for (const kept of [{ key, store }, other]) {
    kept.store.setState({ value: null })
    await flushRecord(kept.key)
  }
})

describe('the panel’s width', () => {
  /** Each step: the width as it is found, and whether the pane is wide. */
  const widths = (...steps: [number, boolean][]) => {
    // Carried from step to step, as `useRoom` does it. In the first row 320 grows to 560 and is
    // remembered, 560 goes back to 320, and then it grows again. In the second, 400 is found where
    // 560 was expected: more than 2 pixels off, so it counts as moved by hand and is left alone
    // from then on.
    let room: Room = { compact: null, expected: 320, manual: false }
    return steps.map(([width, isWide]) => {
      const [next, given] = nextRoom(room, width, isWide, 560)
      room = next
      return given
    })
  }
  it.each([
    [
      'grows and shrinks back',
      [
        [320, true],
        [560, false],
        [320, true],
      ],
      [560, 320, 560],
    ],
    [
      'is the person’s once they have moved it',
      [
        [320, true],
        [400, false],
        [400, true],
      ],
      [560, null, null],
    ],
    [
      'stays when it is large enough',
      [
        [320, false],
        [700, true],
      ],
      [null, null],
    ],
  ] as [string, [number, boolean][], (number | null)[]][])('%s', (_, steps, given) =>
    expect(widths(...steps)).toEqual(given),
  )
})

describe('following', () => {
  it('shows what the agent works on until the person chooses a pane', async () => {
    const { start, call, say } = await showPanel({ panes })
    start()
    await expect.poll(() => one('[data-pane-follow]')).not.toBeNull()
    one('[data-pane-follow]')!.click()
    call('a', write('src/a.ts'))
    await expect.poll(shown).toBe('review')
    await expect.poll(() => target).toEqual({ path: 'src/a.ts' })
    call('b', run)
    await expect.poll(shown).toBe('terminal')
    // Is heard of only once it is completed; even so the panel has to follow it.
    const quick = { id: 'quick', turn_id: 'next', status: 'completed', summary: '', ...write('src/b.ts') }
    say('item.completed', { item: quick }, { item_id: 'quick' })
    await expect.poll(shown).toBe('review')
    expect(target).toEqual({ path: 'src/b.ts' })
    tab('files').click()
    await expect.poll(() => WorkPaneStore.getState().followAgent).toBe(false)
    call('c', run)
    // What must not happen can't be polled for, so a wrong change gets 100 ms to appear.
    await new Promise((done) => setTimeout(done, 100))
    expect(shown()).toBe('files')
  })

  it('leads to the agent’s own screen, and nowhere while it uses the person’s', async () => {
    await showPanel({ panes: { ...panes, browser: fake('browser') } })
    const paneFor = (screen?: string) => {
      const metadata = { tool_name: 'computer', tool_input: JSON.stringify({ action: 'look', screen }) }
      return paneOfWork(
        EngineItem.parse({ id: 'i', turn_id: 't', kind: 'tool_call', status: 'completed', metadata }),
        null,
      )
    }
    expect([paneFor(), paneFor('person')]).toEqual(['browser', null])
  })

  it('waits for hands that type in the panel, and then shows only the last', async () => {
    const { start, call } = await showPanel({ panes })
    start()
    tab('files').click()
    await expect.poll(() => field('files')).not.toBeNull()
    // Choosing the tab has ended the following, so it is turned on again.
    setFollowAgent(true)
    await userEvent.click(field('files')!)
    call('a', run)
    await userEvent.keyboard('every ')
    call('b', write('b.ts'))
    await userEvent.keyboard('letter')
    expect([shown(), field('files')!.value]).toEqual(['files', 'every letter'])
    // Takes the focus out of the panel, which lets the waiting pane show. The second call has
    // replaced the first, so the terminal is never mounted and is missing from `begun`.
    await userEvent.click(one('[data-composer] textarea')!)
    await expect.poll(shown).toBe('review')
    expect(begun).toEqual(['files', 'review'])
  })

  it('takes the keyboard along when the pane that had it gives way', async () => {
    const { start, call } = await showPanel({ panes: { ...panes, browser: () => <button type="button">a.ts</button> } })
    start()
    tab('browser').click()
    // A button has the focus, not a field, so nothing waits: the pane gives way at once, and the
    // focus moves to the new pane's tab.
    await userEvent.click(page.getByRole('button', { name: 'a.ts' }))
    setFollowAgent(true)
    call('a', run)
    await expect.poll(shown).toBe('terminal')
    await expect.poll(() => document.activeElement).toBe(tab('terminal'))
  })

  it('lets the agent’s browser lie over nothing in a narrow window', async () => {
    let show = () => {}
    // Keeps the listener that the panel hands to the host, so that the test can play the host's
    // call itself.
    const onShow = (heard: () => void) => {
      show = heard
      return () => {}
    }
    await showPanel({ panes, width: 1100, host: { browser: { onShow } as unknown as HostApi['browser'] } })
    show()
    // The choice is kept for the next opening, although the panel stays shut.
    expect(readPref(viewKeys(viewScope('/work', null)).pane)).toBe('browser')
    await new Promise((done) => setTimeout(done, 100))
    expect(one('[data-shell]')?.dataset.right).toBe('none')
  })

  it('leaves the panel shut for a turn in which it was closed', async () => {
    const { start, end, call } = await showPanel({ panes })
    setFollowAgent(true)
    start()
    call('a', run)
    await expect.poll(shown).toBe('terminal')
    one('[data-close-panel]')!.click()
    const isOpen = () => one('[data-shell]')?.dataset.right
    await expect.poll(isOpen).toBe('none')
    call('b', write('b.ts'))
    // The pane still changes inside the shut panel; only the opening is withheld.
    await expect.poll(shown).toBe('review')
    expect(isOpen()).toBe('none')
    end()
  })
})

it('the review counts what the open conversation has changed, and not what else lies in its folder', async () => {
  const file = { path: 'a.ts', added: 1, deleted: 0, revision: '1' }
  const made = { path: 'made.ts', change: 'added', added: 1, removed: 0, diff: '@@ -0,0 +1 @@\n+x' }
  const answers = {
    'GET /v1/workspace/diff': { git_repo: true, truncated: false, files: [file], diff: '' },
    'GET /v1/threads/{id}/turns/next/calls/a/changes': { state: 'captured', files: [made], truncated: false },
  }
  const { world, start, say } = await showPanel({ panes, answers })
  // Lets the folder's answer arrive first, else the missing count would prove nothing.
  await world.settle()
  const count = () => one('[data-pane-count="review"]')?.textContent
  expect(count()).toBeUndefined()
  start()
  // `turn_id` and `tool_use_id` have to match the `next` and `a` in the address answered above.
  // The count is then 1, for `made.ts` alone, and not 2 with the folder's `a.ts`.
  const item = { id: 'a', turn_id: 'next', status: 'completed', summary: '', ...run, metadata: { tool_use_id: 'a' } }
  say('item.completed', { item }, { item_id: 'a' })
  await expect.poll(count).toBe('1')
})
