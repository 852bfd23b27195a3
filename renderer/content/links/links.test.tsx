/*
 * Follows links from a rendered message to the place where they open. Pointer and keys work on the
 * message, and the outcome is read from the mocked host, the composer or WorkPaneStore. That store
 * and the hasWorkPane slot outlive a test, so both are put back after each one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { hasWorkPane } from '#renderer/content/slots.ts'
import { ComposerContext } from '#renderer/foundation/kept/composer.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { PortalContainerContext } from '#renderer/kit/core/react/portal.ts'
import { WorkPaneStore } from '#renderer/shell/stores/workPane.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { openLink, openLinkOrLocal } from './openLink.ts'

/**
 * `get` answers with a promise, so the preference isn't known at the moment of the first link.
 */
function hostThatPrefers(openLinksIn: string) {
  const browserPrefs = { get: async () => ({ openLinksIn }), onChange: () => () => {} }
  return { openExternal: vi.fn(async () => {}), browserPrefs } as unknown as HostApi
}

const confirm = () => document.querySelector('[data-link-confirm]')
/**
 * Stands for a window with a place beside the conversation. Without it the file links stay plain
 * text and web links can't open there.
 */
const withPanes = () => fill(hasWorkPane, () => true)

afterEach(() => {
  fill(hasWorkPane, () => false)
  WorkPaneStore.setState(WorkPaneStore.getInitialState())
})

test('a link asks before it opens, by pointer and by key', async () => {
  const host = hostThatPrefers('external')
  showInWindow(<MarkdownView text="https://a.org/b and http://c.org" />, { host })
  const [safe, plain] = page.getByRole('link').all()

  await safe!.click()
  await expect.element(page.getByRole('dialog', { name: 'https://a.org/b' })).toBeVisible()
  // The second click has to close the popover. The press lies outside it, and if that closed it
  // already, the click would open it again.
  await safe!.click()
  await expect.poll(confirm).toBeNull()
  expect(host.openExternal).not.toHaveBeenCalled()

  // Enter works on the link, which has the focus again after the popover has closed.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  // Cancel comes first in the popover, so a second Enter alone would open nothing. Tab moves on to
  // the opening button.
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.poll(() => host.openExternal).toHaveBeenCalledExactlyOnceWith('https://a.org/b')
  await expect.element(safe!).toHaveFocus()
  await expect.poll(confirm).toBeNull()

  await plain!.click()
  // The address is followed by Cancel alone: with this host and no pane, a plain http address has
  // no opener.
  await expect.poll(() => confirm()?.textContent).toBe('http://c.org/Cancel')
})

test('the first link waits for the preference; the side browser takes it only where there is one', async () => {
  const api = hostThatPrefers('builtin')
  const openPane = vi.fn()
  withPanes()
  openLink('http://a.org/', { api, openPane })
  // Polled because openLink returns before the preference has arrived.
  await expect.poll(() => WorkPaneStore.getState().pendingBrowserUrl).toBe('http://a.org/')

  // The preference is known by now, so the calls can be read at once. No openPane is given, so the
  // side browser takes nothing although it is preferred. Of the five, only the https and mailto
  // addresses reach the host.
  for (const url of ['https://b.org/', 'http://c.org/', 'mailto:d@e.org', 'file:///f', 'g']) openLink(url, { api })
  expect(vi.mocked(api.openExternal).mock.calls).toEqual([['https://b.org/'], ['mailto:d@e.org']])

  openLinkOrLocal('http://0.0.0.0:3000/', { api: hostThatPrefers('external'), openPane })
  expect(WorkPaneStore.getState().pendingBrowserUrl).toBe('http://127.0.0.1:3000/')
})

test('what the agent serves on this computer opens beside the conversation, whatever the person prefers', async () => {
  // Prefers the external browser on purpose: the local address must go to the pane all the same.
  const host = hostThatPrefers('external')
  withPanes()
  showInWindow(<MarkdownView text="It runs on http://localhost:4173" />, { host })
  await page.getByRole('link').click()
  await page.getByRole('button', { name: 'Open in browser' }).click()
  expect(WorkPaneStore.getState().pendingBrowserUrl).toBe('http://localhost:4173/')
  expect(host.openExternal).not.toHaveBeenCalled()
})

test('an issue is a chip, and its menu hands it to the agent', async () => {
  const url = 'https://github.com/o/r/issues/7'
  const composer = { insert: vi.fn(), focus() {} }
  showInWindow(
    <ComposerContext value={composer}>
      <PortalContainerContext value={document.body}>
        <MarkdownView text={`[Slow start](${url}) [#8](https://github.com/o/r/pull/8)`} />
      </PortalContainerContext>
    </ComposerContext>,
    { state: hostState({}, 'ann') },
  )
  // The words `#8` only repeat the number, so the label has no title, unlike that of the other
  // chip.
  await expect.element(page.getByRole('link', { name: 'Pull request o/r #8, State unknown' })).toBeVisible()
  await page.getByRole('link', { name: 'Issue o/r #7, Slow start, State unknown' }).click({ button: 'right' })
  // The person is signed in, so the text is handed over at once, without the popover that asks for
  // it.
  await page.getByRole('menuitem', { name: 'Ask your vuzez' }).click()
  expect(composer.insert).toHaveBeenCalledWith(`@vuzez take a look at ${url}`)
})

test('files of the folder open the editor, once there is one', async () => {
  const text = '[start](/work/src/a.ts#L4), `src/b.ts:9` and [far](/etc/c.ts)'
  const { element, show } = showInWindow(<MarkdownView text={text} />)
  // Without a pane no file has an opener, and addresses without a scheme fall back to plain text.
  expect(element.querySelector('a, button')).toBeNull()

  withPanes()
  // The new key mounts the message afresh, so its links find the pane that has come since.
  show(<MarkdownView key="anew" text={text} />)
  // `/etc/c.ts` lies outside the folder and stays text. The inline code is a button, so it isn't
  // among the anchors.
  expect([...element.querySelectorAll('a')].map((link) => link.textContent)).toEqual(['start'])
  await userEvent.keyboard('{Tab}{Enter}')
  expect(WorkPaneStore.getState()).toMatchObject({ editorPath: 'src/a.ts', editorLine: 4 })
  await page.getByRole('button', { name: 'src/b.ts:9' }).click()
  // The second file joins the first in the tabs, and the line is now its own.
  expect(WorkPaneStore.getState()).toMatchObject({ editorTabs: ['src/a.ts', 'src/b.ts'], editorLine: 9 })
})
