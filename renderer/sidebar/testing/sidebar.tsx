/** For tests: the sidebar in a window, on an Engine that renames, archives and deletes. */
import { expect } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { createWorld, type World } from '#renderer/foundation/state/testing/world.ts'
import { KeyboardHost } from '#renderer/shell/keyboard/KeyboardHost.tsx'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { Sidebar } from '#renderer/sidebar/frame/Sidebar.tsx'

/**
 * Keyed by conversation id; the values are fields laid over the default listing.
 */
type Listings = Record<string, Record<string, unknown>>

/** Titled like their ids; the later one is the newer. */
export function worldOf(listings: Listings): World {
  const world = createWorld()
  // The given fields come after the title and can replace it. With { a: { session_id: 'known' },
  // fresh: {} } the titles are 'a' and 'fresh'.
  const threads = new Map(Object.entries(listings).map(([id, more]) => [id, world.thread(id, { title: id, ...more })]))
  world.answer = (_line, { method, path, body }) => {
    // Takes the id from the end of the path: '/v1/threads/a' gives 'a'. It is used only for PATCH
    // and DELETE; other requests get undefined.
    const id = path.slice('/v1/threads/'.length)
    if (method === 'PATCH') Object.assign(threads.get(id)?.listing ?? {}, body)
    if (method === 'DELETE') world.remove(id)
    return method === 'PATCH' || method === 'DELETE' ? ok() : undefined
  }
  return world
}

/**
 * Puts the active conversation's id into the page, where activeId below reads it.
 */
const Active = () => <output data-active>{useApp(({ activeId }) => activeId)}</output>

export async function showSidebar(options: Parameters<typeof showInWindow>[1]) {
  await page.viewport(1200, 800)
  const shown = showInWindow(
    <div style={{ width: 268, height: 700 }}>
      <Sidebar />
      <Active />
      <KeyboardHost />
    </div>,
    options,
  )
  // Tests go on only once nothing in the session list is marked busy.
  await expect.poll(() => document.querySelector('[data-sessions] [aria-busy]')).toBeNull()
  return shown
}

/**
 * Searches the page anew on each call, so the readers below can be polled.
 */
const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)]

export const rowIds = () => all('[data-row-id]').map(({ dataset }) => dataset.rowId)
/**
 * Gives undefined in spite of its type when the row isn't there, so wait for the row first.
 */
export const row = (id: string) => all(`[data-row-id="${id}"]`)[0]!
export const activeId = () => all('[data-active]')[0]?.textContent
export const button = (name: string) => page.getByRole('button', { name, exact: true })

/** Goes through a menu and its submenus. */
export async function choose(...labels: string[]) {
  // One click after the other, since a submenu's entries appear only after its parent was chosen.
  // Where a label occurs more than once, the last match is taken.
  for (const label of labels) await userEvent.click(page.getByRole('menu').getByText(label, { exact: true }).last())
}
