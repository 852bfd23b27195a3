/** The phones that are simulated on this computer: what they show, and a finger on them. */
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import { record, someWords, words } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { personEnvironment } from '#main/run/tool.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { type Computer, findAdb, runDeviceTool } from './deviceTool.ts'

export interface SimulatorsNeeds extends Computer {
  clock: Clock
  /** What stands for starting the real tools. */
  run?: typeof runDeviceTool
}

export interface SimulatorEntry {
  id: string
  label: string
}

const patience = 10_000
const tapPatience = 5_000
const farthest = 32_767

const xcrun = '/usr/bin/xcrun'
const emulator = /^emulator-\d{1,5}$/
const appleId = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i
const pngStart = Buffer.from('89504e470d0a1a0a', 'hex')

const AppleDevices = record(() => ({
  devices: z.record(
    z.string(),
    z.array(
      record(() => ({ udid: someWords, name: words, state: words, isAvailable: z.boolean() }))
        .nullable()
        .catch(null),
    ),
  ),
}))

export function createSimulators(needs: SimulatorsNeeds) {
  const { system, clock, run = runDeviceTool } = needs
  const environment = personEnvironment(needs.environment)
  const ask = (file: string, args: readonly string[], limitMs = patience) =>
    run(file, args, { environment, clock, limitMs })
  const adb = () => findAdb({ ...needs, environment })

  async function listEmulators(): Promise<SimulatorEntry[]> {
    const file = adb()
    if (!file) return []
    const told = `${await ask(file, ['devices', '-l'])}`
    return told.split('\n').flatMap((line) => {
      const [id = '', state, ...facts] = line.trim().split(/\s+/)
      if (!emulator.test(id) || state !== 'device') return []
      const model = facts.find((fact) => fact.startsWith('model:'))?.slice('model:'.length)
      return { id, label: model ? `${model.replaceAll('_', ' ')} (${id})` : id }
    })
  }

  async function listApple(): Promise<SimulatorEntry[]> {
    if (system !== 'darwin') return []
    const told = JSON.parse(`${await ask(xcrun, ['simctl', 'list', 'devices', 'booted', '-j'])}`)
    return Object.values(AppleDevices.parse(told).devices)
      .flat()
      .flatMap((device) =>
        device?.isAvailable && device.state === 'Booted' && appleId.test(device.udid)
          ? { id: device.udid, label: device.name }
          : [],
      )
  }

  function pictureOf(id: string): Promise<Buffer> {
    const file = emulator.test(id) ? adb() : null
    if (file) return ask(file, ['-s', id, 'exec-out', 'screencap', '-p'])
    if (system !== 'darwin' || !appleId.test(id)) throw new Error('Unavailable simulator')
    return ask(xcrun, ['simctl', 'io', id, 'screenshot', '--type=png', '-'])
  }

  /** One half that can't tell leaves the other. */
  async function listSimulators(): Promise<SimulatorEntry[]> {
    const none = () => []
    return (await Promise.all([listEmulators().catch(none), listApple().catch(none)])).flat()
  }

  async function captureSimulatorFrame(id: string): Promise<string> {
    const picture = await pictureOf(id)
    if (!picture.subarray(0, pngStart.length).equals(pngStart)) throw new Error('Invalid simulator screenshot')
    return `data:image/png;base64,${picture.toString('base64')}`
  }

  return {
    async tapSimulator(id: string, x: number, y: number): Promise<void> {
      const file = adb()
      const isOnScreen = [x, y].every((at) => Number.isInteger(at) && at >= 0 && at <= farthest)
      if (!file || !emulator.test(id) || !isOnScreen) throw new Error('Invalid emulator tap')
      await ask(file, ['-s', id, 'shell', 'input', 'tap', `${x}`, `${y}`], tapPatience)
    },
    handlers: {
      'vl:simulators-list': listSimulators,
      'vl:simulator-frame': (_, id) => captureSimulatorFrame(id),
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
