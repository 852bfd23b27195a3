/** How long a person who is in another program waits until what they type to the Vuzez arrives, beside a new ordinary window. */
import type { Page } from 'playwright'
import { startApplication } from '#tests/helpers/application.ts'
import { otherProgram } from '#tests/helpers/otherProgram.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { until } from '#tests/helpers/processes.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { type Figure, median } from './figure.ts'

const rounds = 7

const fieldIsThere = () => document.activeElement instanceof HTMLTextAreaElement

/** When the letter stands in the page's field, beside what was written there before. */
const letterArrives = (letter: string) =>
  new Promise<number>((done) => {
    const hasCome = () => document.querySelector('textarea')?.value.includes(letter)
    const look = () => (hasCome() ? done(Date.now()) : setTimeout(look, 5))
    look()
  })

const alphabet = 'abcdefghijklmnopqrstuvwxyz'

export async function measureFloating(display: string): Promise<Figure[]> {
  const place = makePlace()
  try {
    const application = await startApplication(place, { display })
    const { page: main } = application
    await windowOf(main).trust()
    const program = await otherProgram(display)

    let measured = 0
    /** From the press to the first letter. Who typed all the while would keep the window manager from giving up the focus. */
    async function letters(press: () => void, find: () => Page | undefined) {
      const letter = alphabet[measured++]!
      const began = Date.now()
      press()
      await until('a field', () => find()?.evaluate(fieldIsThere).catch(notThereYet), 60_000)
      const typing = setInterval(() => program.press(letter), 20)
      const arrived = await find()!.evaluate(letterArrives, letter)
      clearInterval(typing)
      return arrived - began
    }
    const small = () => application.pages().find((page) => page.url().includes('#/floating/'))
    const isOpen = () => main.evaluate<boolean>('ridavuzFloating.state().then(({ open }) => open)')
    async function putAway() {
      program.press('Escape')
      await until('it is away', async () => !(await isOpen()))
    }

    const taken = { ordinary: [] as number[], first: [] as number[], again: [] as number[] }
    for (let round = 0; round <= rounds; round++) {
      // The other program's new window may take the keys only now.
      await program.use()
      await main.bringToFront()
      await until('the program has the keys', async () => !(await program.hasFocus()))
      const before = application.pages()
      const added = () => application.pages().find((page) => !before.includes(page))
      const ordinary = await letters(() => program.press(control, shift, 'N'), added)
      await added()!.close()

      await program.use()
      const first = await letters(program.ask, small)
      await putAway()
      await program.use()
      const again = await letters(program.ask, small)
      await putAway()
      await small()!.close()
      await until('it is gone', () => !small())
      // The first of each kind also fills the browser's caches.
      if (round === 0) continue
      taken.ordinary.push(ordinary)
      taken.first.push(first)
      taken.again.push(again)
    }
    await application.quit()
    const [ordinary, first, again] = [taken.ordinary, taken.first, taken.again].map(median) as [number, number, number]
    return [
      { what: 'letters arrive in a new ordinary window after', value: ordinary, most: null, unit: 'ms' },
      {
        what: '  … in the small one above other programs, times as long',
        value: first / ordinary,
        most: 0.8,
        unit: '×',
      },
      { what: '  … and when it was open before', value: again / ordinary, most: 0.25, unit: '×' },
    ]
  } finally {
    await place.clear()
  }
}

/** A page that is still loading can't be asked. */
const notThereYet = () => null

const [control, shift] = [0xffe3, 0xffe1]
