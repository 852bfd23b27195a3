import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { PluginRouteRequest } from '#core/plugins/records.ts'
import type { PluginSlot } from '#core/plugins/slots.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { Reply } from './testing/engine.ts'
import { createWorld, type World } from './testing/world.ts'

let world: World
let window: WindowContext
beforeEach(async () => {
  world = await createWorld()
  window = await world.openWindow()
})
afterEach(() => world.engine.stop())

const setUp = 'customize.plugins.detail'
const panel = 'workpane.panel'
const says = (status: number, code?: string): Reply => ({
  status,
  body: JSON.stringify({ error: { code, message: ' Why. ' } }),
})
const unavailable = (reason: string, detail?: string) => ({ kind: 'unavailable', reason, ...(detail && { detail }) })

describe('asked for an interface, the Engine says', () => {
  test.each<[what: string, slot: PluginSlot, reply: Reply | object, answer: object]>([
    ['no such route', panel, { status: 404, body: 'Not found' }, unavailable('no_route')],
    ['none', panel, says(404, 'plugin_ui_not_declared'), { kind: 'absent' }],
    ['none, and why', setUp, says(404, 'plugin_ui_not_declared'), { kind: 'absent', detail: 'Why.' }],
    ['not here', setUp, says(404, 'plugin_ui_seat_not_admitted'), { kind: 'absent' }],
    ['another code', setUp, says(404, 'toString'), unavailable('unavailable')],
    ['changed', setUp, says(412, 'plugin_ui_unsupported'), unavailable('retired', 'Why.')],
    ['not converted', setUp, says(409, 'plugin_ui_unsupported'), unavailable('not_converted', 'Why.')],
    ['a bad question', panel, says(400), unavailable('upgrade')],
    ['a bad question about the set-up', setUp, says(400), unavailable('unavailable')],
    ['no JSON', panel, { body: '{' }, unavailable('invalid')],
    ['too much', panel, { body: ' '.repeat(65_537) }, unavailable('unavailable')],
    ['elsewhere', panel, { status: 302, headers: { location: '/' } }, unavailable('unavailable')],
    ['another slot', panel, { slot: setUp }, unavailable('invalid')],
    ['another port', panel, { base: 'http://127.0.0.1:1/v1/apps/plugins/a/ui/' }, unavailable('invalid')],
    ['a file above its own', panel, { entry: '../entry.js' }, unavailable('invalid')],
    ['no revision', panel, { revision: undefined }, unavailable('upgrade')],
    ['no text as revision', panel, { revision: 0 }, unavailable('invalid')],
  ])('%s (%s)', async (_, slot, reply, answer) => {
    const { engine } = world
    const isReply = 'status' in reply || 'body' in reply
    engine.files['/ui'] = isReply ? reply : engine.describe(slot, reply)
    expect(await world.prepare(window, slot)).toEqual(answer)
    expect(world.retired(window)).toHaveLength(1)
    expect(world.problems).toHaveLength(answer === unavailable ? 1 : world.problems.length)
  })
})
