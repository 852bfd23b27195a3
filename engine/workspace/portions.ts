/** So many names fit on a command line anywhere. */
const mostLetters = 24_000

/** Many paths, in as many portions as commands are needed to name them all. */
export function* portionsOf(paths: readonly string[], most = mostLetters) {
  let some: string[] = []
  let length = 0
  for (const path of paths) {
    if (some.length && length + path.length > most) {
      yield some
      some = []
      length = 0
    }
    some.push(path)
    length += path.length + 1
  }
  if (some.length) yield some
}
