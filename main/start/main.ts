/** Where the host begins: what it is, where its files lie, whether it may run at all. Then `startup.ts` takes over. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { systemClock } from '#core/clock.ts'
import { createChromiumShell } from '#desktop/chromium/shell.ts'
import { findBrowser } from '#desktop/system/browserFinder.ts'
import { systemEngineNeeds } from '#main/engine/needs.ts'
import { createRedaction } from '#main/secrets/redaction.ts'
import { createHostTexts } from '#main/texts/texts.ts'
import { createHost } from './host.ts'
import { debugPort, readBuild, userDataFolder } from './settings.ts'
import { runStartup } from './startup.ts'

const here = fileURLToPath(new URL('.', import.meta.url))
const environment = process.env
const words = process.argv.slice(2)
const build = readBuild(here)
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
  name: build.name,
  version: build.version,
  arguments: words,
  log: (line) => console.error(`[ridavuz] ${line}`),
  debugPort: debugPort(environment),
})

if ((await shell.app.claimSingleInstance()) === 'refused') process.exit(0)

const named = build.packaged ? undefined : words.find((word) => !word.startsWith('-') && !word.includes('://'))
if (named !== undefined) mkdirSync(named, { recursive: true })

const picture = environment.RIDAVUZ_PICTURE
if (picture) {
  const off = shell.windows.onOpened((window) => {
    off()
    window.onPainted(() => void window.page.picture().then((png) => writeFileSync(picture, png)))
  })
}

const texts = createHostTexts({
  clock: systemClock,
  userData,
  localeFolder: join(here, 'locales'),
  languages: () => shell.app.languages,
})
const secrets = createRedaction()
const host = createHost({
  ...systemEngineNeeds({ userData, build, texts, secrets }),
  shell,
  build,
  texts,
  secrets,
  home: homedir(),
  pageFolder: join(here, 'renderer'),
  folder: named === undefined ? null : resolve(named),
})
host.links.initDeepLinks(words)
await runStartup(host)
