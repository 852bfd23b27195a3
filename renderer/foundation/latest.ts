/**
 * Of several questions only the last one's answer counts. Whoever asks anew, or leaves, makes the earlier answers late:
 *
 *   const begin = latest()
 *   async function show(path: string) {
 *     const isLatest = begin()
 *     const file = await load(path)
 *     if (isLatest()) draw(file)
 *   }
 *
 * A view that closes calls `begin()` once more, and nothing that is still under way reaches it.
 */
export function latest(): () => () => boolean {
  let last = 0
  return () => {
    const own = ++last
    return () => own === last
  }
}
