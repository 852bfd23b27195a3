/*
 * Times the same file reads straight from the test and through the page, then prints both in
 * milliseconds without asserting any speed.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'vitest'
import { placeForTest, startForTest } from './helpers/forTest.ts'

test('real', async () => {
  const place = placeForTest()
  // Each é takes two bytes in UTF-8: 2,000,000 here against 1,000,000 below, for equal character
  // counts.
  writeFileSync(join(place.folder, 'big.txt'), 'é'.repeat(1_000_000))
  writeFileSync(join(place.folder, 'ascii.txt'), 'e'.repeat(1_000_000))
  const application = await startForTest(place)
  const { page } = application
  const engine = await application.engine()
  await page.getByText('Engine ready').waitFor()
  for (const name of ['big', 'ascii', 'big', 'ascii']) {
    const path = `/v1/workspace/files/read?path=${name}.txt&limit=4194304`
    const t = performance.now()
    await engine.request('GET', path)
    const direct = performance.now() - t
    // Both clock readings happen inside the page, which keeps the cost of evaluate out of the
    // figure.
    const through = await page.evaluate(`(async () => { const b = performance.now(); await ridavuz.request({target:'engine',method:'GET',path:'${path}'}); return performance.now() - b })()`)
    console.log(name, direct.toFixed(0), Number(through).toFixed(0))
  }
  await application.quit()
})
