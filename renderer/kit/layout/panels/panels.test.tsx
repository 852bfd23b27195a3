/*
 * Mounts the resizable panels and the glass control in a real browser page and drives them by
 * keyboard and click. Each test gets a fresh React root in its own div and an empty localStorage,
 * so that no stored choice reaches the next one. Assertions read measured widths, attributes of
 * the document element and the stored choice rather than component internals.
 */
import '#core/look/index.css'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { glassFallback, installGlassLevel, readGlassChoice } from '#renderer/foundation/page/look/glass.ts'
import { GlassLevelControl } from './GlassLevelControl.tsx'
import { ResizableGroup, ResizablePanel, ResizeHandle } from './Resizable.tsx'

let root: Root
/**
 * The render is committed before this returns, so the lines after it can already query the page.
 */
const show = (node: ReactNode) => flushSync(() => root.render(node))

beforeEach(() => {
  localStorage.clear()
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
  vi.restoreAllMocks()
})

it('lets the keyboard move the border between two panels, within their limits', async () => {
  show(
    <div style={{ width: 400, height: 100 }}>
      <ResizableGroup orientation="horizontal">
        <ResizablePanel id="left" defaultSize="50%" minSize="20%">
          Left
        </ResizablePanel>
        <ResizeHandle label="Resize the terminals" />
        <ResizablePanel id="right" defaultSize="50%" minSize="20%">
          Right
        </ResizablePanel>
      </ResizableGroup>
    </div>,
  )
  const handle = page.getByRole('separator', { name: 'Resize the terminals' })
  // Rounded, because a share of the group's width need not come to whole pixels.
  const width = () => Math.round(document.querySelector('#left')!.getBoundingClientRect().width)
  await vi.waitFor(() => expect(width()).toBe(200))
  await userEvent.tab()
  await expect.element(handle).toHaveFocus()
  await userEvent.keyboard('{ArrowRight}')
  await vi.waitFor(() => expect(width()).toBeGreaterThan(200))
  await userEvent.keyboard('{Home}')
  // Home goes to the smallest size of the left panel: 20% of the 400 px box is 80.
  await vi.waitFor(() => expect(width()).toBe(80))
})

it('offers the levels of glass, and keeps no choice where the system would choose the same', async () => {
  const uninstall = installGlassLevel()
  show(<GlassLevelControl />)
  const pick = (name: string) => page.getByRole('button', { name }).click()
  await expect.element(page.getByRole('group', { name: 'Glass' })).toBeVisible()
  await pick('Clear')
  expect([document.documentElement.dataset['glass'], readGlassChoice()]).toEqual(['clear', 'clear'])
  // Picks the very level that the system would fall back to. The page still shows it, but the
  // stored choice becomes null, so a later change of the system is not overruled.
  await pick(glassFallback() === 'solid' ? 'Solid' : 'Frosted')
  expect([document.documentElement.dataset['glass'], readGlassChoice()]).toEqual([glassFallback(), null])
  uninstall()
})

it('says why the level stays solid while the system asks for more contrast', async () => {
  // Taken before the spy replaces it: the mock passes other queries on to it, and would call
  // itself without end if it asked window.matchMedia instead.
  const real = window.matchMedia
  vi.spyOn(window, 'matchMedia').mockImplementation((query) =>
    query.includes('contrast') ? ({ ...real(query), matches: true } as MediaQueryList) : real(query),
  )
  show(<GlassLevelControl />)
  const solid = page.getByRole('button', { name: 'Solid' })
  await expect.element(solid).toHaveAttribute('aria-pressed', 'true')
  await expect.element(solid).toBeDisabled()
  await expect.element(page.getByText('Your system asks for more contrast')).toBeVisible()
})
