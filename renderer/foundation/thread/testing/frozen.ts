import { EntryList } from '#renderer/foundation/thread/entryList.ts'

const refuse = () => {
  throw new Error('Something that others hold was changed.')
}

/** For tests: the value, with everything in it made so that changing it throws. */
export function frozen<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value
  if (value instanceof Map || value instanceof Set) {
    for (const inner of value.values()) frozen(inner)
    Object.assign(value, { set: refuse, add: refuse, delete: refuse, clear: refuse })
  }
  if (value instanceof EntryList) frozen(value.all)
  Object.freeze(value)
  for (const inner of Object.values(value)) frozen(inner)
  return value
}
