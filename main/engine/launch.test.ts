import { expect, onTestFinished, test } from 'vitest'
import { spawnReady } from './launch.ts'
import { EngineStartError } from './startFailure.ts'
import { createStandIn, type Manners } from './testing/standIn.ts'
import { createRealWorld } from './testing/world.ts'

function prepare(manners: Manners) {
  const standIn = createStandIn(manners)
  const world = createRealWorld(standIn.path)
  const alive = () => standIn.starts().filter(({ pid }) => world.needs.processes.isProcessAlive(pid))
  onTestFinished(async () => {
    for (const { pid } of alive()) await world.needs.processes.stopProcess(pid)
  })
  return { standIn, ...world, alive, start: () => spawnReady({ folder: world.folder }, world.needs) }
}

test('an Engine is started in its folder, with a key of its own and without what is meant for the host', async () => {
  const { standIn, start, folder, needs } = prepare({})
  needs.environment.RIDAVUZ_PLATFORM_URL = 'http://127.0.0.1:1'
  needs.environment.NODE_OPTIONS = '--no-warnings'
  const engine = await start()
  expect(engine.identity).toEqual({ version: '0.10.5', commit: 'abcdef1' })
  const [{ pid, cwd, env }] = standIn.starts() as [ReturnType<typeof standIn.starts>[0]]
  expect({ pid, cwd }).toEqual({ pid: engine.program.pid, cwd: folder })
  expect(env.RIDAVUZ_RUNTIME_TOKEN).toBe(engine.token)
  expect(engine.token).toMatch(/^[\w-]{43}$/)
  expect(Object.keys(env)).not.toEqual(expect.arrayContaining(['RIDAVUZ_PLATFORM_URL']))
  expect(env).not.toHaveProperty('NODE_OPTIONS')
  expect(env).not.toHaveProperty('RIDAVUZ_ENGINE_BIN')
})

test('three starts that fail give one reason, from the last one’s first words, and leave nothing running', async () => {
  const { standIn, start, home, told, alive } = prepare({ fails: [] })
  const mistake = `failed to parse config at "${home}/.ridavuz/config.toml" (line 7, column 2)\n`
  standIn.behave({ fails: ['permission denied', '', `${mistake}${'noise\n'.repeat(3000)}the very end`] })
  const begun = Date.now()
  const error = await start().catch((error) => error)
  expect(Date.now() - begun).toBeGreaterThan(1500)
  expect(error).toBeInstanceOf(EngineStartError)
  expect(error.message).toBe(
    'Your settings file has a mistake on line 7: ~/.ridavuz/config.toml. Fix or remove it, then try again.',
  )
  expect(error.settingsFile).toBe(`${home}/.ridavuz/config.toml`)
  expect(standIn.starts()).toHaveLength(3)
  expect(alive()).toEqual([])
  expect(told).toHaveLength(1)
  expect(told[0]?.detail).toMatch(/^exit status: 3; .*\nstderr \(last 4 KB\):\n(noise\n)+the very end$/)
})

test('an Engine that listens on another port than it was given is found there', async () => {
  const { start } = prepare({ elsewhere: true })
  const engine = await start()
  expect(engine.startup.stdoutListenerMs).not.toBeNull()
  expect(engine.identity.version).toBe('0.10.5')
})

test('an Engine that knows our key but speaks another version fails at once', async () => {
  const { standIn, start, alive, told } = prepare({ info: { ridavuz_version: '0.11.0' } })
  await expect(start()).rejects.toThrow('This version of Ridavuz can’t run with the Ridavuz it found.')
  expect(told, 'a start that is waited out is reported').toEqual([])
  expect(standIn.starts()).toHaveLength(1)
  expect(alive()).toEqual([])
})
