/*
 * Checks how plugins share a seat and how a frame lives through grants that are lost, refused or
 * renewed. The components run in a real browser page against a fake host that numbers its grants,
 * so the name of an iframe tells which grant it was drawn with. Tests change the host first, then
 * tell the window or the plugin signal, and poll until the page has followed. Where nothing may
 * happen, they wait a short fixed time instead.
 */
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { PluginRecord } from '#core/engine/plugins.ts'
import type { PreparedPluginUi } from '#core/plugins/records.ts'
import { createSignal } from '#core/signal.ts'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { pluginsIn, seatAllowances, seatFrameHeightCap } from './eligible.ts'
import { PluginPanelView } from './PluginPanelView.tsx'
import { PluginSeatFrame } from './PluginSeatFrame.tsx'

/**
 * Later spreads win, and `ui` is replaced as a whole, so `{ ui: { seats: [] } }` leaves no seat
 * behind. The defaults make a plugin that is eligible for the sidebar.
 */
const plugin = (id: string, fields: object = {}) =>
  ({
    ...{ id, name: id, active: true, enabled: true, state: 'enabled', trust_status: 'trusted', compatibility: 'full' },
    ...{ diagnostics: [], ui: { seats: ['sidebar.section'] }, host_services: [], content_hash: 'x' },
    ...fields,
  }) as unknown as PluginRecord

// The inactive plugin, the one not reviewed and the one without this seat drop out before places
// are counted. With three frames, a, b and c draw. Once a is silent it stays in the list without
// using a frame, so d comes in and the answer is "abcd".
it('gives three plugins a place, and that of a silent one to the next', () => {
  const off = [plugin('off', { active: false }), plugin('new', { trust_status: 'not-reviewed' })]
  const all = [...off, ...['a', 'b', 'c', 'd', 'e'].map((id) => plugin(id)), plugin('elsewhere', { ui: { seats: [] } })]
  const shown = (silent: string[]) =>
    seatAllowances(pluginsIn('sidebar.section', all), new Set(silent), 'sidebar.section')
      .map(({ id }) => id)
      .join('')
  expect([shown([]), shown(['a'])]).toEqual(['abc', 'abcd'])
  // The total of 360 is shared out, but no frame gets more than 240: 360/1 is cut to 240, 360/2
  // gives 180 and 360/3 gives 120.
  expect([1, 2, 3].map((count) => seatFrameHeightCap('sidebar.section', count))).toEqual([240, 180, 120])
})

/** A host that grants what it is asked for, and counts what is in use. */
function createGrants(answer?: PreparedPluginUi) {
  const held = new Set<string>()
  const retired = createSignal<[string]>()
  // Counts questions, not grants: a refused one uses up a number too, so ids can skip.
  let count = 0
  const grants = {
    held,
    isAway: false,
    asked: () => count,
    retire(id: string) {
      held.delete(id)
      retired.tell(id)
    },
    pluginUi: {
      async prepare(): Promise<PreparedPluginUi> {
        const id = `grant-${++count}`
        // A fixed answer comes before `isAway` and is never entered in `held`.
        if (answer) return answer
        if (grants.isAway) return { kind: 'unavailable', reason: 'unavailable' }
        held.add(id)
        const base = 'http://127.0.0.1:4000/v1/apps/plugins/a/ui/'
        return { kind: 'ready', mount: { id, slot: 'sidebar.section', base, entry: 'a.js' } }
      },
      bind: async () => true,
      release: async (id: string) => void held.delete(id),
      readService: async () => null,
      requestRoute: async () => {
        throw new Error('none')
      },
      onRetired: retired.on,
    },
  }
  return grants
}

/**
 * Names are joined with commas, so comparing with a single name also proves that no second frame
 * is there.
 */
const frames = () => [...document.querySelectorAll<HTMLIFrameElement>('iframe')].map(({ name }) => name).join()

function show(grants: ReturnType<typeof createGrants>, isAsked = false) {
  const { pluginUi } = grants
  return showInWindow(<PluginSeatFrame plugin={plugin('a')} slot="sidebar.section" most={240} isAsked={isAsked} />, {
    ...{ world: createWorld(), state: hostState(), host: { pluginUi } },
  })
}

// No frame here ever reports that it has drawn, so no grant counts as steady. Losing grant-1 leads
// to one new question, losing grant-2 so soon after is shown as a problem. The retry while the
// host is away is question 3 and gets no grant, which is why the last frame belongs to grant-4.
it('asks once more when its grant is taken back, and then says so', async () => {
  const grants = createGrants()
  show(grants)
  await expect.poll(frames).toBe('vl-plugin-grant-1')
  grants.retire('grant-1')
  await expect.poll(frames).toBe('vl-plugin-grant-2')
  grants.retire('grant-2')
  await expect.poll(() => document.querySelector('[role="status"]')?.textContent).toContain('access or connection')
  expect([grants.asked(), grants.held.size]).toEqual([2, 0])
  // A busy button doesn't match, so polling for this waits until another click is possible.
  const retry = () => document.querySelector<HTMLElement>('[role="status"] button:not([aria-busy])')
  grants.isAway = true
  retry()!.click()
  await expect.poll(grants.asked).toBe(3)
  await expect.poll(() => document.querySelector('[role="status"]')?.textContent).toContain('couldn’t')
  grants.isAway = false
  await expect.poll(retry).not.toBeNull()
  retry()!.click()
  await expect.poll(frames).toBe('vl-plugin-grant-4')
})

it('tells whoever has opened it why it doesn’t come', async () => {
  show(createGrants({ kind: 'unavailable', reason: 'timeout' }), true)
  await expect.poll(() => document.querySelector('[role="status"] button')).not.toBeNull()
})

it('takes no frame from whoever works in it while the Engine starts anew', async () => {
  const grants = createGrants()
  const { tell } = show(grants)
  await expect.poll(frames).toBe('vl-plugin-grant-1')
  // As if there were a plugin that has drawn something.
  document.querySelector('[inert]')!.removeAttribute('inert')
  await userEvent.keyboard('{F6}')
  // With the focus in the iframe, `whenLeft` holds back the next question.
  document.querySelector('iframe')!.focus()
  const { engine, ...state } = hostState()
  grants.isAway = true
  grants.retire('grant-1')
  // This follows the loss of the grant without a wait between, so that the refused answer finds no
  // connection and leaves the old frame standing.
  tell({ ...state, engine: { ...engine, state: 'starting' } })
  await expect.poll(grants.asked).toBe(2)
  grants.isAway = false
  tell({ ...state, engine })
  // That nothing happens can't be polled for, as the first look would already pass. The count must
  // still be 2 after this pause.
  await new Promise((done) => setTimeout(done, 50))
  expect([frames(), grants.asked()]).toEqual(['vl-plugin-grant-1', 2])
  // Moving the focus out of the iframe lets the held back question go, which is the third.
  document.body.appendChild(document.createElement('input')).focus()
  await expect.poll(frames).toBe('vl-plugin-grant-3')
})

it('leaves an open panel as it is when its plugin is updated, until somebody wants the new one', async () => {
  const grants = createGrants()
  const world = createWorld()
  let now: object = { content_hash: 'one' }
  // Reads `now` at each request, so a test step sets `now` first and then calls
  // `notifyPluginsChanged`.
  world.answer = (line) => {
    const plugins = [plugin('a', { ui: { seats: ['workpane.panel'] }, ...now })]
    return line === 'GET /v1/apps/plugins' ? ok({ plugins }) : undefined
  }
  showInWindow(<PluginPanelView plugin="a" />, { world, state: hostState(), host: { pluginUi: grants.pluginUi } })
  await expect.poll(frames).toBe('vl-plugin-grant-1')
  // Nobody has looked at the new one yet.
  now = { content_hash: 'two', active: false, trust_status: 'content-changed' }
  notifyPluginsChanged()
  await expect.element(page.getByRole('button', { name: 'Review plugin' })).toBeVisible()
  expect(frames()).toBe('vl-plugin-grant-1')
  // Without the other two fields the plugin is active and trusted again, but keeps the new hash.
  // Only now is there something to reload.
  now = { content_hash: 'two' }
  notifyPluginsChanged()
  const reload = page.getByRole('button', { name: 'Reload' })
  await expect.element(reload).toBeVisible()
  expect(frames()).toBe('vl-plugin-grant-1')
  await reload.click()
  await expect.poll(frames).toBe('vl-plugin-grant-2')
  expect(reload.query()).toBeNull()
})

it('is silent about what nobody has asked for', async () => {
  const grants = createGrants({ kind: 'unavailable', reason: 'timeout' })
  show(grants)
  await expect.poll(grants.asked).toBe(1)
  await new Promise((done) => setTimeout(done, 50))
  expect(document.querySelector('[role="status"] button')).toBe(null)
})
