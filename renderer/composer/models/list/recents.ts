/** The models that a person has chosen lately. */
import { choiceByPerson, type Person, textsIn } from './byPerson.ts'

const most = 5

const kept = choiceByPerson<readonly string[]>('model-recents', {
  none: [],
  read(stored) {
    const keys = textsIn(stored).slice(0, most)
    return keys.length > 0 ? keys : null
  },
})

/** Keys of models, the newest first. */
export const useRecentModels = (person: Person): readonly string[] => kept.use(person)

export function rememberRecentModel(person: Person, key: string): void {
  if (kept.get(person)[0] !== key) kept.change(person, (keys) => [key, ...keys])
}
