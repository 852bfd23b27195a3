/** Where the host begins: everything is made and joined here, and nowhere else. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { systemClock } from '#core/clock.ts'
import { version } from '#core/version.ts'
import { createChromiumShell } from '#desktop/chromium/shell.ts'
import { findBrowser } from '#desktop/system/browserFinder.ts'
import { systemEngineNeeds } from '#main/engine/needs.ts'
import { createEngineSupervisor } from '#main/engine/supervisor.ts'
import { createRedaction } from '#main/secrets/redaction.ts'
import { createHostTexts } from '#main/texts/texts.ts'
import { appEntryUrl, serveAppProtocol } from '#main/web/appProtocol.ts'
import { openFirstRoad } from './firstRoad.ts'
import { debugPort, userDataFolder } from './settings.ts'

const here = fileURLToPath(new URL('.', import.meta.url))
const environment = process.env
const userData = resolve(userDataFolder(environment))
mkdirSync(userData, { recursive: true, mode: 0o700 })

const browser = findBrowser()
if (!browser) {
  console.error('Ridavuz needs a browser of the Chromium family. Install one, or name it in RIDAVUZ_BROWSER.')
  process.exit(1)
}

const shell = createChromiumShell({
  dataFolder: userData,
  browser,
  bridgeScript: readFileSync(join(here, 'bridge.js'), 'utf8'),
  files: join(here, 'shell'),
  name: 'Ridavuz',
  version,
  log: (line) => console.error(`[ridavuz] ${line}`),
  debugPort: debugPort(environment),
})

if ((await shell.app.claimSingleInstance()) === 'refused') process.exit(0)

// The folder to work in: the one that was named, else a place of our own.
const folder = resolve(
  process.argv[2] ?? join(environment.RIDAVUZ_HOME || join(homedir(), '.ridavuz'), 'scratch/default'),
)
mkdirSync(folder, { recursive: true, mode: 0o700 })

const engine = createEngineSupervisor(
  { kind: 'launch', workspace: folder },
  systemEngineNeeds({
    userData,
    build: { packaged: false, resources: null },
    texts: createHostTexts({
      clock: systemClock,
      userData,
      localeFolder: join(here, 'locales'),
      languages: () => shell.app.languages,
    }),
    secrets: createRedaction(),
  }),
)
engine.start()

const road = openFirstRoad(shell, {
  view: () => ({ state: engine.view.state, message: engine.view.message, folder }),
  target: () => {
    const connection = engine.connection()
    return connection && { endpoint: connection.endpoint.href, token: connection.token }
  },
})
engine.onChange(road.tell)
serveAppProtocol(shell, join(here, 'renderer'))

async function end(code: number) {
  road.close()
  await engine.stop()
  await shell.app.exit(code)
}
process.on('exit', () => engine.stopNow())
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => void end(0))
shell.app.onAllWindowsClosed(() => void end(0))
shell.app.onGone((why) => {
  console.error(`[ridavuz] the browser is gone: ${why}`)
  void end(1)
})

const started = await shell.app.start()
if (started.kind === 'failed') {
  console.error(started.message)
  await end(1)
} else if (started.debugAddress) console.log(`Debugging: ${started.debugAddress}`)
const window = await shell.windows.open({
  url: appEntryUrl,
  title: 'Ridavuz',
  bounds: { x: 80, y: 40, width: 1280, height: 820 },
  minimumSize: { width: 720, height: 480 },
  background: shell.app.dark === false ? '#f4f7fc' : '#05070b',
})

const picture = environment.RIDAVUZ_PICTURE
if (picture) {
  window.onPainted(() => void window.page.picture().then((png) => writeFileSync(picture, png)))
}
