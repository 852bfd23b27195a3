/** What connectors cost a turn that uses none of them, and what one hears while nobody needs it. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { startApplication } from '#tests/helpers/application.ts'
import { changeConnectors } from '#tests/helpers/connectors.ts'
import { type Engine, startEngine } from '#tests/helpers/engine.ts'
import { makePlace, type Place } from '#tests/helpers/place.ts'
import { until } from '#tests/helpers/processes.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { startModelService } from '#tests/modelService/service.ts'
import { nameInSettings } from '#tests/modelService/settings.ts'
import { type Figure, median } from './figure.ts'

/**
 * measureConnectors runs two Engines against one model service, one bare and one with connectors,
 * and compares when their requests arrive and how many tokens they hold. measureQuietConnector
 * runs the whole application with one connector, copies what that is sent into a file, and counts
 * the lines a quiet minute adds.
 */
const connectors = 20
const tools = 400
/** Those that the program has anyway, and shows the model. */
const ownTools = 10
const rounds = 25

const program = fileURLToPath(new URL('../../engine/connectors/testing/toolProgram.mjs', import.meta.url))

const connect = (engine: Engine, name: string, command: string, ...args: string[]) =>
  changeConnectors(engine, 'POST', '', { name, enabled: true, command, args })

const listed = async ({ request }: Engine) =>
  (await request<{ tools: unknown[] }>('GET', '/v1/apps/mcp/tools')).tools.length

export async function measureConnectors(): Promise<Figure[]> {
  const service = await startModelService()
  const places = { bare: makePlace(), full: makePlace() }
  const start = (place: Place) => {
    nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
    return startEngine(place, place.folder)
  }
  try {
    const engines = { bare: await start(places.bare), full: await start(places.full) }
    // 400 tools among 20 connectors are 20 each, of which the program has 10 anyway, so it is
    // asked for 10 others. It is text because it becomes an argument of a command.
    const others = `${tools / connectors - ownTools}`
    for (let at = 0; at < connectors; at++) {
      await connect(engines.full, `service-${at}`, process.execPath, program, 'well', others)
    }
    await askModel(engines.full, places.full)
    // Rounds timed before all tools are there would make the full side look cheaper than it is.
    await until('all tools are known', async () => (await listed(engines.full)) >= tools, 120_000)

    const late = { bare: [] as number[], full: [] as number[] }
    // They take turns, so that a busy computer slows both. The first round only loads what is needed.
    for (let round = 0; round <= rounds; round++) {
      for (const side of ['bare', 'full'] as const) {
        const took = await askModel(engines[side], places[side])
        // Round 0 is falsy and thus left out, so 25 times remain for each side.
        if (round) late[side].push(took)
      }
    }
    // The last round asked for bare and then for full, and askModel waits for the end of a turn,
    // so the last two requests are in that order. Turning the sides around would turn the sign of
    // the token figure.
    const [less, more] = service.requests.slice(-2).map(({ usage }) => usage.input) as [number, number]
    const plain = median(late.bare)
    return [
      { what: 'a turn’s first request leaves after', value: plain, most: null, unit: 'ms' },
      { what: '… later with 20 connectors and 400 tools', value: median(late.full) - plain, most: 50, unit: 'ms' },
      { what: '… and they take of it', value: more - less, most: 6_000, unit: 'tokens' },
    ]
  } finally {
    await Promise.all([places.bare.clear(), places.full.clear()])
    await service.end()
  }
}

/** The service answers with the time at which it was asked. */
async function askModel(engine: Engine, { folder }: Place): Promise<number> {
  // A new thread each time, so that no request grows by what was said before.
  const thread = await engine.begin(folder)
  const began = Date.now()
  await engine.say(thread, 'play\nclock 1')
  let said = ''
  await engine.events(thread, ({ event, payload }) => {
    // The answer may come in pieces that split the number, so they are joined before it is looked
    // for.
    if (event === 'item.delta') said += payload['delta']
    return event === 'turn.completed'
  })
  // Milliseconds since 1970 have 13 digits. Asked at 1700000000000 and answered with
  // 1700000000042, the request took 42 ms to arrive. Both times must come from the same clock.
  return Number(/\d{13}/.exec(said)![0]) - began
}

const minuteMs = 60_000

/** It has been used, and a window shows the conversation in which that was. */
export async function measureQuietConnector(display: string): Promise<Figure[]> {
  const place = makePlace()
  const service = await startModelService()
  try {
    nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
    const application = await startApplication(place, { display })
    const window = windowOf(application.page)
    await window.trust()
    const engine = await application.engine()
    const heard = join(place.root, 'heard')
    writeFileSync(heard, '')
    // What is written to the connector passes through `tee`, which appends it to the file and
    // hands it on to the program, so the connector works as usual while it is overheard.
    await connect(engine, 'quiet', 'sh', '-c', `tee -a '${heard}' | '${process.execPath}' '${program}'`)
    const thread = await engine.begin(place.folder)
    await engine.say(thread, 'play\ncall mcp_quiet_look {}\nthen\nsay I have looked.')
    await engine.events(thread, ({ event }) => event === 'turn.completed')
    // It was said without the window.
    await window.reload()
    await window.open('play')
    await window.answered()
    // Leaves time for what still follows from the turn and the reload, so that it falls before the
    // first count.
    await wait(5_000)
    // Counts line ends: two full lines split into three parts, less one. An empty file gives 0.
    const lines = () => readFileSync(heard, 'utf8').split('\n').length - 1
    const before = lines()
    // A connector that never ran would also hear nothing, and the measure would pass without
    // having tested anything.
    if (!before) throw new Error('The connector was not used.')
    await wait(minuteMs)
    const more = lines() - before
    await application.quit()
    return [{ what: 'sent in a minute to a connector nobody needs', value: more, most: 0, unit: '' }]
  } finally {
    await place.clear()
    await service.end()
  }
}
