import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { type Clock, createTestClock, systemClock } from '#core/clock.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { findAdb } from './deviceTool.ts'
import { createSimulators } from './simulators.ts'

const window = {} as WindowContext
const png = '\\211PNG\\r\\n\\032\\n'
const udid = '0F0E0D0C-0102-0304-0506-0708090A0B0C'

function createAdb(script: string, clock: Clock = systemClock) {
  const home = mkdtempSync(join(tmpdir(), 'phones-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const file = join(home, 'platform-tools/adb')
  mkdirSync(join(home, 'platform-tools'))
  writeFileSync(file, `#!/bin/sh\necho "$@" >> ${home}/asked\n${script}\n`)
  chmodSync(file, 0o755)
  const environment = { PATH: process.env.PATH, ANDROID_HOME: home }
  const simulators = createSimulators({ system: 'linux', home, environment, clock })
  return { ...simulators, asked: () => readFileSync(join(home, 'asked'), 'utf8') }
}

test('shows the phones that run, and puts a finger on one', async () => {
  const { handlers, tapSimulator, asked } = createAdb(`case "$*" in
    'devices -l') printf 'List of devices attached\\nemulator-5554 device product:x model:Pixel_8_Pro\\nemulator-5556 offline\\nR58M device model:Real\\nemulator-5558   device\\n' ;;
    *5554*screencap*) printf '${png}rest' ;;
    *screencap*) echo 'error: closed' ;;
    *tap*) ;;
  esac`)
  expect(await handlers['vl:simulators-list']()).toEqual([
    { id: 'emulator-5554', label: 'Pixel 8 Pro (emulator-5554)' },
    { id: 'emulator-5558', label: 'emulator-5558' },
  ])
  expect(await handlers['vl:simulator-frame'](window, 'emulator-5554')).toMatch(
    /^data:image\/png;base64,iVBORw0KGgpyZXN0$/,
  )
  await expect(handlers['vl:simulator-frame'](window, 'emulator-5558')).rejects.toThrow('Invalid simulator screenshot')
  await expect(handlers['vl:simulator-frame'](window, udid)).rejects.toThrow('Unavailable simulator')
  await tapSimulator('emulator-5554', 12, 34)
  expect(asked()).toContain('-s emulator-5554 shell input tap 12 34\n')
  for (const [id, x] of [
    [udid, 1],
    ['emulator-5554; rm', 1],
    ['emulator-5554', 1.5],
    ['emulator-5554', 40_000],
  ] as const)
    await expect(tapSimulator(id, x, 1)).rejects.toThrow('Invalid emulator tap')
})

test('a tool that fails is no phone', async () => {
  const { handlers } = createAdb('exit 1')
  expect(await handlers['vl:simulators-list']()).toEqual([])
  await expect(handlers['vl:simulator-frame'](window, 'emulator-5554')).rejects.toThrow()
})

test('waits for no tool that hangs, nor for what it has started', async () => {
  const clock = createTestClock()
  const { handlers } = createAdb('sleep 90; echo emulator-5554 device', clock)
  const listed = handlers['vl:simulators-list']()
  await clock.advance(10_000)
  expect(await listed).toEqual([])
  const { handlers: first } = createAdb('echo emulator-5554 device; sleep 90 &')
  expect(await first['vl:simulators-list']()).toHaveLength(1)
})

test('knows the other platform’s phones on its own system alone', async () => {
  const device = { udid, name: 'Phone 15', state: 'Booted', isAvailable: true }
  const told = {
    devices: { one: [device, { ...device, state: 'Shutdown' }, { ...device, udid: 'x' }, 'none'], two: [] },
  }
  const run = async () => Buffer.from(JSON.stringify(told))
  function on(system: NodeJS.Platform) {
    const { handlers } = createSimulators({ system, home: '/nobody', environment: {}, clock: systemClock, run })
    return handlers['vl:simulators-list']()
  }
  expect(await on('darwin')).toContainEqual({ id: udid, label: 'Phone 15' })
  expect(await on('linux')).toEqual([])
})

test('looks for the tools where they are usually kept', () => {
  const find = (environment: Record<string, string>, ...files: string[]) =>
    findAdb({ system: 'linux', home: '/home/ada', environment }, (file) => files.includes(String(file)))
  const own = '/home/ada/Android/Sdk/platform-tools/adb'
  expect(find({ ANDROID_HOME: '/kit' }, own, '/kit/platform-tools/adb')).toBe('/kit/platform-tools/adb')
  expect(find({ ANDROID_HOME: 'kit' }, 'kit/platform-tools/adb', own)).toBe(own)
  expect(find({}, '/usr/bin/adb')).toBe('/usr/bin/adb')
  expect(find({})).toBeNull()
})
