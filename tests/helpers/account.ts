/** An application that has a platform, and somebody who signs in there. */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { answerSignIn } from '#platform/testing/person.ts'
import { placeForTest, startForTest } from './forTest.ts'
import type { Place } from './place.ts'
import { until } from './processes.ts'
import { windowOf } from './window.ts'

const openedFile = ({ root }: Place) => join(root, 'opened address')

/** The environment in which the system's browser only notes where it was sent. */
export function withoutBrowser(place: Place) {
  const programs = join(place.root, 'programs')
  const opened = openedFile(place)
  mkdirSync(programs)
  const browser = `#!/bin/sh\nprintf %s "$1" > '${opened}.new' && mv '${opened}.new' '${opened}'\n`
  writeFileSync(join(programs, 'xdg-open'), browser, { mode: 0o755 })
  return { PATH: programs + delimiter + place.environment['PATH'] }
}

/** The same, where host and Engines use this platform, and need no keyring. */
export function withPlatform(place: Place, url: string) {
  const settings = join(place.root, 'platform.toml')
  writeFileSync(settings, `platform_url = "${url}"\n`)
  return {
    ...withoutBrowser(place),
    RIDAVUZ_PLATFORM_URL: url,
    RIDAVUZ_PLATFORM_FILE: settings,
    RIDAVUZ_SECRET_BACKEND: 'file',
  }
}

/** Where the system's browser was sent. Each time is answered once. */
export async function openedAddress(place: Place): Promise<string> {
  const opened = openedFile(place)
  const address = await until('the browser is opened', () => (existsSync(opened) ? readFileSync(opened, 'utf8') : null))
  rmSync(opened)
  return address
}

/** Goes the whole way, through the platform's page and back to the host. Answers the account as the page then has it. */
export async function signIn(page: Page, place: Place, name: string) {
  const ended = page.evaluate(() => (globalThis as unknown as PageGlobals).ridavuz.signIn({}))
  const address = await openedAddress(place)
  const { to } = await answerSignIn(address, name)
  await (await fetch(to!)).text()
  return (await ended).account
}

/** Somebody at an application of their own. `more` is what that needs besides the platform's address. */
export async function colleague(name: string, platform: string, place = placeForTest(), more = {}) {
  const environment = { ...withPlatform(place, platform), ...more }
  const application = await startForTest(place, { environment })
  await signIn(application.page, place, name)
  return { ...windowOf(application.page), application }
}
