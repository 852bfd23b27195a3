/** What a start takes longer in another language: Hindi has the largest file of texts, English none. */
import { makePlace } from '#tests/helpers/place.ts'
import { type Figure, median } from './figure.ts'
import { timeToStart } from './start.ts'

export async function measureLanguages(display: string, rounds = 10): Promise<Figure[]> {
  const languages = ['en_US', 'hi_IN'].map((name) => {
    const place = makePlace()
    return { ...place, environment: { ...place.environment, LANG: `${name}.UTF-8` }, times: [] as number[] }
  })
  try {
    // In turn, so that whatever else this computer does slows both. The first start makes the profiles.
    for (let round = 0; round <= rounds; round++) {
      for (const place of languages) {
        const { marked } = await timeToStart(place, display)
        if (round > 0) place.times.push(marked)
      }
    }
  } finally {
    await Promise.all(languages.map(({ clear }) => clear()))
  }
  const [english, hindi] = languages.map(({ times }) => median(times)) as [number, number]
  return [
    { what: 'the first window takes keys, in English, after', value: english, most: null, unit: 'ms' },
    { what: 'the same in Hindi, times English', value: hindi / english, most: 1.1, unit: '×' },
  ]
}
