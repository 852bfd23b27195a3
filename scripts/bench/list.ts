/** What a key costs in a long list of the kit, in the production build: in one that is to choose from, and in a search. */
import { type Figure, median } from './figure.ts'
import { inPage } from './inPage.ts'

export function measureLists(): Promise<Figure[]> {
  return inPage('list.ts', async (page) => {
    const measure = async (lists: string[], keys: string[]) => {
      const times = (await page.evaluate(
        `measure(${JSON.stringify(lists)}, ${JSON.stringify(keys)}, 10)`,
      )) as number[][]
      return times.map(median)
    }
    const arrow = Math.max(...(await measure(['choice', 'search'], ['ArrowDown'])))
    const [search, plainSearch] = await measure(['search', 'plainSearch'], ['1', 'x'])
    const [choice, plainChoice] = await measure(['choice', 'plainChoice'], ['all'])
    return [
      { what: 'an arrow key in a list of 5,000 rows', value: arrow, most: 16, unit: 'ms' },
      { what: '… hiding and showing them, beside plain rows', value: search! / plainSearch!, most: 2, unit: '×' },
      { what: '… choosing them all, beside plain rows', value: choice! / plainChoice!, most: 2, unit: '×' },
    ]
  })
}
