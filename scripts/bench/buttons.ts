/** What the kit adds to a button, in the production build: every toolbar, row and card has some. */
import { type Figure, median } from './figure.ts'
import { inPage } from './inPage.ts'

export function measureButtons(): Promise<Figure[]> {
  return inPage('buttons.tsx', async (page) => {
    const { plain, kit } = (await page.evaluate('measure(1000, 25)')) as Record<'plain' | 'kit', number[]>
    return [
      { what: '1,000 plain buttons with an icon', value: median(plain), most: null, unit: 'ms' },
      { what: '… icon buttons of the kit, times as long', value: median(kit) / median(plain), most: 3, unit: '×' },
    ]
  })
}
