/** Places and applications that last as long as one test. */
import { mkdirSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { onTestFinished } from 'vitest'
import { startApplication } from './application.ts'
import { makePlace, type Place } from './place.ts'

const pictures = fileURLToPath(new URL('../../.build/pictures/', import.meta.url))

/** Where a test's picture goes: beside the sources, because a name in the shared temporary folder may be taken. */
export function pictureFile(name: string) {
  mkdirSync(pictures, { recursive: true })
  return `${pictures}${name.replace(/[^\p{L}\p{N}]+/gu, '-')}.png`
}

export function placeForTest(options?: Parameters<typeof makePlace>[0]) {
  const place = makePlace(options)
  onTestFinished(place.clear)
  return place
}

/** When the test fails, it leaves a picture of each window and what the host said. */
export async function startForTest(place: Place, options?: Parameters<typeof startApplication>[1]) {
  const application = await startApplication(place, options)
  onTestFinished(async ({ task }) => {
    if (task.result?.state !== 'fail') return
    const names: string[] = []
    for (const [at, page] of application.pages().entries()) {
      const path = pictureFile(`failed ${task.name} ${at + 1}`)
      await page.screenshot({ path, timeout: 5_000 }).then(
        () => names.push(path),
        () => {},
      )
    }
    console.error(`${names.join('\n')}\n${application.output()}`)
  })
  return application
}
