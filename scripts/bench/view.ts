/** How long a person waits for a long conversation, in the browser that shows it: from the Engine's answer to its rows. */
import { type Figure, median } from './figure.ts'
import { inPage } from './inPage.ts'

export function measureView(): Promise<Figure[]> {
  return inPage('view.ts', async (page) => {
    const { opened, added } = (await page.evaluate('measure(10000, 15)')) as Record<'opened' | 'added', number[]>
    return [
      { what: 'a conversation of 10,000 entries opens after', value: median(opened), most: 300, unit: 'ms' },
      { what: 'one more word in it, with its view', value: median(added), most: null, unit: 'ms' },
    ]
  })
}
