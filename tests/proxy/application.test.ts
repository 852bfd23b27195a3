/*
 * Puts a simulated person into the page of the real application and lets them talk to an Engine
 * through a faulty proxy. The person's code is bundled in memory and evaluated over a DevTools
 * session, where it uses the page's own `ridavuz` as its host. After sixteen messages the proxy is
 * calmed, and the Engine, asked directly, must have exactly the messages the person counted as
 * taken. The page must then show what a fresh store shows from the same snapshot.
 */
import { fileURLToPath } from 'node:url'
import { build, type Rollup } from 'vite'
import { expect, test } from 'vitest'
import { createEngines, token } from '#engine/testing/engines.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { windowOf } from '../helpers/window.ts'
import type { Person } from './person.ts'
import { startProxy } from './proxy.ts'
import { whole } from './whole.ts'

/** The person's code as one script that gives the page `person`. */
async function bundlePerson() {
  const made = await build({
    configFile: false,
    logLevel: 'error',
    root: fileURLToPath(new URL('../..', import.meta.url)),
    build: {
      write: false,
      target: 'chrome120',
      lib: { entry: 'tests/proxy/person.ts', name: 'person', formats: ['iife'] },
    },
  })
  // Vite gives one output or a list of them, and `flat` makes both a list. The first item of the
  // output is the entry's script.
  return ([made].flat()[0] as Rollup.RollupOutput).output[0].code
}

test('in the application, too, a bad line to the Engine costs nothing that was said', async () => {
  const engines = await createEngines()
  const engine = await engines.start()
  const proxy = await startProxy(engine.url)
  const application = await startForTest(placeForTest(), {
    environment: { RIDAVUZ_ENGINE_URL: proxy.url, RIDAVUZ_ENGINE_TOKEN: token },
  })
  await windowOf(application.page).ready()
  const thread = await engine.createThread()

  // Straight to the page: its policy lets nothing run that came as text.
  const page = await application.context.newCDPSession(application.page)
  async function run<Answer>(expression: string) {
    const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    })
    // An error thrown in the page arrives as part of a successful reply, so it has to be thrown
    // again here to fail the test.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value as Answer
  }
  // `sitting` is kept on the global object because the later calls are separate evaluations. The
  // closing 0 is the value handed back, as a person made of functions can't be returned by value.
  await run(`${await bundlePerson()}; globalThis.sitting = person.sitDown(ridavuz, '${thread}'); 0`)
  const { taken, problems } = await run<Awaited<ReturnType<Person['talk']>>>('sitting.talk(16)')
  proxy.calm()

  const { snapshot, said, shows } = await whole(engine, thread)
  expect(problems).toEqual([])
  expect(said).toEqual(taken)
  expect(await run(`sitting.shows(${snapshot.latest_seq})`)).toEqual(shows)
  expect(await application.quit()).toBe(0)
  await proxy.stop()
  await engines.end()
})
