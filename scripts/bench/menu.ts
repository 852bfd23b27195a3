/** What it costs to open a long menu of the kit, in the production build with its styles. */
import { type Figure, median } from './figure.ts'
import { inPage } from './inPage.ts'

export function measureMenu(): Promise<Figure[]> {
  return inPage(
    'menu.tsx',
    async (page) => {
      const { plain, kit } = (await page.evaluate('measure(25)')) as Record<'plain' | 'kit', number[]>
      return [
        { what: 'a plain popover with 200 buttons opens after', value: median(plain), most: null, unit: 'ms' },
        { what: '… a menu with as many items, times as long', value: median(kit) / median(plain), most: 3, unit: '×' },
      ]
    },
    { hasStyles: true },
  )
}
