/*
 * Drives the window's two panel stores through the widths and folders a person would go through,
 * and reads them back as drawn modes. Each `open()` builds new stores and enters the same scope,
 * so whatever a second one finds has come through the kept preferences alone.
 */
import { beforeEach, expect, test } from 'vitest'
import '#core/look/index.css'
import { MEDIUM_QUERY, WIDE_QUERY } from './breakpoints.ts'
import { createWindowLayout, panelModes } from './layout.ts'
import { viewScope } from './viewScope.ts'

// The tests share one scope, so a right panel or pane kept by one would otherwise open in the
// next.
beforeEach(() => {
  localStorage.clear()
  sessionStorage.clear()
})

const widths = {
  wide: { wide: true, medium: true },
  medium: { wide: false, medium: true },
  narrow: { wide: false, medium: false },
}
/**
 * Scopes differ by folder on a desktop host alone; elsewhere each is null and '/work' and '/other'
 * would share their keys.
 */
const scope = viewScope('/work', null)

/**
 * `set` is a snapshot: its setters go on working, but its values grow stale, so `now` reads the
 * store anew. Pass false for the home page.
 */
function open(isOpen = true) {
  const panels = createWindowLayout(widths.wide)
  panels.enter(scope, isOpen, false)
  const { layout, panes } = panels
  return { ...panels, now: () => panelModes(layout.getState(), true), set: layout.getState(), panes: panes.getState }
}

test('the widths are those of the look', () => {
  const style = getComputedStyle(document.documentElement)
  const width = (name: string) => `(min-width: ${style.getPropertyValue(`--breakpoint-${name}`).trim()})`
  expect([WIDE_QUERY, MEDIUM_QUERY]).toEqual([width('wide'), width('medium')])
})

test('panels give way to a narrow window and come back with the room', () => {
  const { now, set, setWidths } = open()
  set.setRight(true)
  setWidths(widths.medium)
  expect(now()).toEqual({ left: 'inline', right: 'parked' })
  // `wide` doesn't change here, so `setWidths` returns early and the right panel stays parked
  // while the left one closes.
  setWidths(widths.narrow)
  expect(now()).toEqual({ left: null, right: 'parked' })
  setWidths(widths.wide)
  expect(now()).toEqual({ left: 'inline', right: 'inline' })
  setWidths(widths.medium)
  set.setRight(true)
  expect(now().right).toBe('overlay')
  // Either choice by hand clears `comesBack`, so the return to a wide window finds nothing to
  // reopen.
  set.setRight(false)
  setWidths(widths.wide)
  expect(now().right, 'closed by hand').toBeNull()
})

test('each folder has its pane, and its panel where a conversation is open', () => {
  const { now, panes, enter, opened, closed } = open()
  panes().openPane('files')
  panes().setBrowserMode('mine')
  enter(viewScope('/other', null), true, false)
  expect([now().right, panes().pane, panes().browserMode]).toEqual([null, 'overview', null])
  enter(scope, false, false)
  expect([now().right, panes().pane]).toEqual([null, 'files'])
  opened(true)
  expect(now().right).toBe('inline')
  closed()
  expect(now().right, 'only the overview is about a conversation').toBe('inline')
  // Staying writes the pane and the open panel under the keys of '/third', which the last `enter`
  // reads back.
  enter(viewScope('/third', null), true, true)
  enter(scope, true, false)
  enter(viewScope('/third', null), true, false)
  expect([now().right, panes().pane], 'brought along').toEqual(['inline', 'files'])
})

test('a panel that was opened on the home page, or in a narrow window, is there after the next start', () => {
  const atHome = open(false)
  atHome.panes().openPane('files')
  // On the home page `keepRight` writes nothing; the panel is kept now, once there is a
  // conversation.
  atHome.opened(true)
  expect(open().now().right).toBe('inline')

  const narrow = open()
  narrow.set.setRight(false)
  narrow.setWidths(widths.medium)
  narrow.set.setRight(true)
  // The overlay itself wasn't kept; widening makes it inline, and `setWidths` then writes it.
  narrow.setWidths(widths.wide)
  expect(open().now().right).toBe('inline')
})
